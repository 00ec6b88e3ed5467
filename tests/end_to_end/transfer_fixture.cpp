#include "tests/end_to_end/transfer_fixture.hpp"

#include <fmt/core.h>

#include "qv_core/storage/project_db.hpp"
#include "qv_sdk/support/files.hpp"
#include "tests/plugin_files.hpp"
#include "tests/qv_core/storage/storage.hpp"

namespace {

namespace fs = std::filesystem;

constexpr const char* PLUGIN = R"(
import os, signal, time
from pathlib import Path
from qv_sdk import *
from qv_sdk.body import Drop, Keep
from qv_sdk.headers import Abort, Download
from qv_sdk.refusals import GiveUp, HoldHost, RetryLater
from qv_sdk.transfer import Pump, Wanted

def kill_worker():
 os.kill(os.getpid(), signal.SIGKILL)

class Site(Plugin):
 def discover(self, ctx):
  script = Path(__file__).with_name(ctx.sources[0].rsplit("/", 1)[-1] + ".py").read_text()
  def hook(name):
   return lambda view: eval(view.known.get(name, "None"), globals(), {"view": view, "ctx": ctx})
  hooks = {name: hook(name) for name in ("on_headers", "on_body", "on_refusal") if name in script}
  with Pump(ctx, **hooks) as pump:
   def want(name, url, fallbacks=(), transport=None, key=None, **known):
    pump.submit(Wanted(key or name, url, name, fallbacks=list(fallbacks), transport=transport, known=known))
   exec(script, globals() | locals())

serve(Site())
)";

}  // namespace

std::string Transfers::body(char version) {
  std::string bytes;
  for (int i = 0; bytes.size() < SIZE; ++i) {
    bytes += fmt::format("{}{:07}", version, i);
  }
  return bytes;
}

Transfers::Handler Transfers::response(const std::string& status, const std::string& headers,
                                       const std::string& bytes) {
  return [=](Visit& visit) { visit.respond(status, headers, bytes); };
}

Transfers::Handler Transfers::whole_file(char version) {
  return response("200 OK", fmt::format("ETag: \"{}\"\r\n", version), body(version));
}

Transfers::Handler Transfers::cut_off(const std::string& headers, std::size_t end) {
  return [=](Visit& visit) {
    visit.send(response_head(headers) + body('A').substr(0, end));
    visit.hang_up();
  };
}

void Transfers::stall(Visit& visit) {
  visit.send(response_head(TAG) + body('A').substr(0, CUT));
  visit.wait(std::chrono::minutes(1));
}

Transfers::Handler Transfers::partial_file(char version, const std::string& headers, const std::string& total,
                                           std::size_t end) {
  return [=](Visit& visit) {
    const std::size_t begin = range_begin(visit);
    visit.respond("206 Partial Content",
                  fmt::format("{}Content-Range: bytes {}-{}/{}\r\n", headers, begin, end - 1, total),
                  body(version).substr(begin, end - begin));
  };
}

Transfers::Handler Transfers::rest_of_file(char version) {
  return partial_file(version, fmt::format("ETag: \"{}\"\r\n", version));
}

std::string Transfers::response_head(const std::string& headers) {
  return fmt::format("HTTP/1.1 200 OK\r\n{}Content-Length: {}\r\n\r\n", headers, SIZE);
}

std::size_t Transfers::range_begin(const Visit& visit) {
  const std::string range = visit.request().header("range");
  return range.empty() ? 0 : std::stoul(range.substr(range.find('=') + 1));
}

Transfers::Transfers() {
  write_manifest("");
  home.write("install/plugins/site/worker.py", PLUGIN);
}

void Transfers::write_manifest(const std::string& more) {
  write_plugin(home, "install/plugins/site", R"("settings_schema": [{"use": "sdk:transfer"}])" + more);
}

void Transfers::start_core(std::vector<std::string> environment) {
  environment.emplace_back("QV_TEST_CLOCK_SCALE=0.01");
  core.emplace(home.path(), std::vector<std::string>(), environment);
  ask("PATCH /api/settings/handler:http", R"({"values": {"read_timeout": 1}})");
  ASSERT_EQ(status, 200);
}

void Transfers::write_script(const std::string& name, const std::string& lines) {
  home.write("install/plugins/site/" + name + ".py", lines);
}

std::string Transfers::create_project_in(const fs::path& folder, const std::string& script,
                                         const std::string& on_existing) {
  return create_project(script, script, fmt::format(R"({{"on_existing": "{}"}})", on_existing), folder);
}

void Transfers::respond(const std::string& target, std::vector<Handler> handlers) {
  const std::lock_guard lock(mutex_);
  handlers_[target] = std::move(handlers);
}

void Transfers::handle(Visit& visit) {
  Handler next = response("404 Not Found");
  {
    const std::lock_guard lock(mutex_);
    if (const auto found = handlers_.find(visit.request().target); found != handlers_.end()) {
      next = found->second.front();
      if (found->second.size() > 1) {
        found->second.erase(found->second.begin());
      }
    }
  }
  next(visit);
}

std::string Transfers::requested_offsets(const LoopbackSite& at, const std::string& target) const {
  std::string offsets;
  for (const LoopbackSite::Request& request : at.requests()) {
    if (request.target == target) {
      const std::string range = request.header("range");
      offsets += (offsets.empty() ? "" : " ") + (range.empty() ? "0" : range.substr(6, range.size() - 7));
    }
  }
  return offsets;
}

std::string Transfers::items(const std::string& id) const {
  qv_core::storage::Database db = qv_core::storage::open_project_db(home.path() / "install/projects" / id);
  return table(db, "SELECT key, state, path, size FROM item ORDER BY key");
}

std::string Transfers::files(const std::string& project) const {
  std::map<std::string, std::string> contents;
  for (const auto& entry : fs::recursive_directory_iterator(file(project, ""))) {
    if (entry.is_regular_file()) {
      const std::string bytes = qv_sdk::read_file(entry);
      contents[fs::relative(entry, file(project, "")).string()] = bytes.size() < 20         ? bytes
                                                                  : bytes == body(bytes[0]) ? bytes.substr(0, 1)
                                                                                            : "broken";
    }
  }
  std::string lines;
  for (const auto& [path, content] : contents) {
    lines += fmt::format("{}: {}\n", path, content);
  }
  return lines;
}
