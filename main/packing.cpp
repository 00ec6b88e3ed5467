/*
 * Packs and tries a version of an engine by running Python modules inside this program's own
 * interpreter, with the same paths that a worker gets. The first role checks its request file and
 * flattens it into a list of words for the packing module. That list begins with the word of the
 * second role, whose arguments go to the trial module as they are. Both return the exit code of
 * their module.
 */
#include <fmt/core.h>

#include <algorithm>
#include <filesystem>
#include <iostream>
#include <iterator>
#include <optional>
#include <stdexcept>

#include "main/roles.hpp"
#include "main/worker.hpp"
#include "qv_core/engines/declaration.hpp"
#include "qv_core/engines/pack.hpp"
#include "qv_core/frozen.hpp"
#include "qv_core/platform/child.hpp"
#include "qv_core/support/arguments.hpp"

using qv_core::engines::ARCHIVE_NAME;
using qv_core::engines::REFUSED;
using qv_core::engines::Request;

namespace {

/// Returns the extras that the plug-in wants of its packages, as "package/extra". They decide what the packages
/// require.
std::vector<std::string> requested_extras(const Request& request) {
  qv_core::engines::Pins found;
  try {
    found = qv_core::engines::read_pins(request.plugin_dir);
  } catch (const std::filesystem::filesystem_error&) {  // then it asks for none  NOLINT(bugprone-empty-catch)
  }
  // The request decides for its own package, whatever the pins say. The brackets add the package
  // if it has no pin yet, as when the file couldn't be read.
  found.pins[request.package].extras = request.extras;
  std::vector<std::string> extras;
  // A package "a" with the extras "x" and "y" gives "a/x" and "a/y"; one without extras gives
  // nothing.
  for (const auto& [package, pin] : found.pins) {
    for (const std::string& extra : pin.extras) {
      extras.push_back(fmt::format("{}/{}", package, extra));
    }
  }
  return extras;
}

}  // namespace

int pack_engine(const std::vector<std::string>& arguments) {
  if (arguments.size() != 1) {
    std::cerr << qv_core::PACK_ENGINE << " needs the path of one request file\n";
    return qv_core::USAGE_ERROR;
  }
  std::optional<Request> request;
  try {
    // Only a request that is invalid counts as a usage error; other exceptions leave this
    // function.
    request = Request::read(arguments.front());
  } catch (const std::invalid_argument& error) {
    std::cerr << qv_core::PACK_ENGINE << ": " << error.what() << '\n';
    return qv_core::USAGE_ERROR;
  }
  // The module gets these by position, so their order must match what it expects. The extras
  // follow at the end, because their number varies.
  std::vector<std::string> job = {
      std::string(qv_core::TRY_ENGINE),
      std::to_string(REFUSED),
      request->wheel,
      request->out / ARCHIVE_NAME,
      request->plugin_dir,
      request->package,
      request->version,
      request->replaced,
  };
  std::ranges::move(requested_extras(*request), std::back_inserter(job));
  return qv_sdk::python::run_module(worker_paths(), "_qv_pack_engine", job);
}

int try_engine(const std::vector<std::string>& arguments) {
  qv_core::platform::end_group_with_parent();  // an engine may start programs as it is imported
  return qv_sdk::python::run_module(worker_paths(), "_qv_try_engine", arguments);
}
