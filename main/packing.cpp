#include "main/packing.hpp"

#include <iostream>
#include <optional>
#include <stdexcept>

#include "main/worker.hpp"
#include "qv_core/engines/pack.hpp"
#include "qv_core/frozen.hpp"
#include "qv_core/support/arguments.hpp"

namespace {

int pack(const qv_core::engines::Request& request) {
  std::vector<std::string> arguments = {
      std::to_string(qv_core::engines::REFUSED),
      request.wheel,
      request.out / qv_core::engines::ARCHIVE_NAME,
      request.plugin_dir,
      request.package,
      request.version,
  };
  arguments.insert(arguments.end(), request.extras.begin(), request.extras.end());
  return qv_sdk::python::run_module(workers_surroundings(), "_qv_pack_engine", arguments);
}

}  // namespace

int pack_engine(const std::vector<std::string>& arguments) {
  if (arguments.size() != 1) {
    std::cerr << qv_core::PACK_ENGINE << " needs the path of one request file\n";
    return qv_core::USAGE_ERROR;
  }
  std::optional<qv_core::engines::Request> request;
  try {
    request = qv_core::engines::Request::read(arguments.front());
  } catch (const std::invalid_argument& error) {
    std::cerr << qv_core::PACK_ENGINE << ": " << error.what() << '\n';
    return qv_core::USAGE_ERROR;
  }
  return pack(*request);
}
