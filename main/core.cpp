/*
 * Turns the command line into the options of the core and serves until the core ends. The order
 * matters: arguments are read first, since the log's folder and level come from them, and the log
 * is set up before serving, so that whatever stops the core can be written there. Two expected
 * refusals become exit code 1; other errors go on to the caller.
 */
#include <iostream>

#include "main/roles.hpp"
#include "main/trusted_keys.hpp"
#include "qv_core/api/installation.hpp"
#include "qv_core/api/server.hpp"
#include "qv_core/http/server.hpp"
#include "qv_core/logs.hpp"
#include "qv_core/paths.hpp"
#include "qv_core/platform/process.hpp"
#include "qv_core/support/arguments.hpp"
#include "qv_sdk/support/logger.hpp"

namespace {

constexpr qv_sdk::Logger LOG("qv_core.main");

// The returned function keeps a reference, so the variable must outlive the command line that
// holds it.
auto store_in(auto& variable) {
  return [&variable](std::string_view value) { variable = value; };
}

// The options write straight into both parameters, so these must live until `read` is done. What
// isn't given on the command line keeps the value that it had before.
qv_core::CommandLine command_line(qv_core::api::ServeOptions& options, std::string& log_level) {
  return {
      "qv-core",
      "Quivane core",
      {
          {"--install-dir", "FOLDER", "where the core database and the access token live",
           [&](std::string_view value) { options.install_dir = value.empty() ? "." : value; }, /*required=*/true},
          {"--portable-root", "FOLDER",
           "the folder a portable installation moves by; destinations inside it are stored relative to it",
           store_in(options.portable_root)},
          {"--spa-dir", "FOLDER", "built frontend to serve; omit in development, where Vite serves it",
           store_in(options.spa_dir)},
          {"--host", "HOST", "loopback only until authentication exists", store_in(options.host)},
          {"--port", "PORT", "",
           [&](std::string_view value) {
             // The bounds are those of 16 bits, 0 to 65535, so that the cast keeps the number.
             options.port = static_cast<std::uint16_t>(qv_core::int_value(value, 0, UINT16_MAX));
           }},
          {"--log-level", "LEVEL", "", store_in(log_level)},
          {"--exit-with-parent", "",
           "stop when the process that started the core goes away; needs a pipe on stdin, which it holds",
           [&](std::string_view /*none*/) { options.exit_with_parent = true; }},
          {"--health-tag", "WORD",
           "answer /health with this word, so whoever started the core can tell its answer from another core's",
           store_in(options.health_tag)},
      },
  };
}

}  // namespace

int serve_from_arguments(const std::vector<std::string>& arguments) {
  // No option on the command line sets these keys.
  qv_core::api::ServeOptions options{.catalog_keys = trusted_keys()};
  std::string log_level = "INFO";
  if (const auto end = command_line(options, log_level).read(arguments)) {
    (end->code == 0 ? std::cout : std::cerr) << end->text;
    return end->code;
  }

  qv_core::platform::secure_standard_output();
  // The log is configured while the arguments of this call are evaluated, thus before its first
  // line is written.
  LOG.info("core log in {}", qv_core::logs::configure(qv_core::expand_home(options.install_dir), log_level).string());
  try {
    qv_core::api::serve(options);
  } catch (const qv_core::api::InstallationInUse& refusal) {
    LOG.error("{}", refusal.what());
    return 1;
  } catch (const qv_core::http::PortInUse& refusal) {
    LOG.error("{}; --port chooses another", refusal.what());
    return 1;
  } catch (...) {
    // This is logged here because `main` only writes the message of an exception to standard
    // error.
    LOG.because(std::current_exception()).error("the core stopped on an unhandled error");
    throw;
  }
  return 0;
}
