// AI apps and the core: over HTTP, through the bridge, and as a person connects and stops them.

#include <gmock/gmock.h>

#include <csignal>
#include <fstream>
#include <future>

#include "qv_core/api/routes/handlers.hpp"
#include "qv_core/mcp/rpc.hpp"
#include "qv_core/mcp/shim.hpp"
#include "qv_sdk/support/files.hpp"
#include "tests/end_to_end/bridge.hpp"
#include "tests/end_to_end/core_fixture.hpp"
#include "tests/end_to_end/installed_plugins.hpp"
#include "tests/loopback_site.hpp"

namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;
using testing::HasSubstr;

/// Asks until each plug-in has answered. On a busy machine, that can take longer than the core lets an app wait.
std::string ask_until_complete(const std::function<std::string()>& ask) {
  // The response lives outside the lambda so that the one returned is the very one that passed the
  // check. Asking once more after the wait could bring a different one.
  std::string response;
  wait_until([&] { return (response = ask()).find(qv_core::mcp::INCOMPLETE) == std::string::npos; });
  return response;
}

// Tests install plug-ins in `home` first and then start the core with `core.emplace`. Emplacing
// again with the same `home` is a restart that finds the earlier state.
class McpClients : public CoreFixture {
 protected:
  // Needs a core in `core`. The User-Agent is what the list of activity later shows as the client.
  HttpResponse post(const std::string& body) {
    return core->client().ask("POST /api/mcp", "User-Agent: app/1\r\n", body);
  }

  // Depends on `home` alone, so a bridge can be started while no core runs.
  std::vector<std::string> bridge() const { return {PROGRAM, "--mcp", "--install-dir", home.path() / "install"}; }

  // Plug-ins leave marker files beside their own code, and the tests look for them here.
  fs::path plugin_folder(const std::string& plugin) const { return home.path() / "install/plugins" / plugin; }
};

TEST_F(McpClients, ToolCallsAndStop) {
  // The file "busy" tells the test that the call has reached the plug-in. The loop ends only when
  // `raise_if_stopping` raises, so the call lasts until somebody stops it.
  install_plugin(home, "works", R"(
 def tools(self, ctx): return Tools([tool("wait")], "About works.")
 def call_tool(self, ctx, name, arguments):
  Path(__file__).with_name("busy").touch()
  while True:
   ctx.raise_if_stopping()
   time.sleep(0.01))");
  install_plugin(home, "looks", " pass", "");
  core.emplace(home.path());

  EXPECT_THAT(ask_until_complete([&] { return post(request("initialize")).body; }), HasSubstr("About works."));
  EXPECT_THAT(post(call("report_issue")).body, HasSubstr("UNKNOWN_TOOL"));  // it is for development alone
  // The order counts: the core's own tools come before those of plug-ins.
  EXPECT_THAT(post(request("tools/list")).body,
              testing::ContainsRegex(R"("name": "identify".*"name": "get_environment".*"name": "wait")"));
  EXPECT_THAT(post(call("get_environment")).body, HasSubstr(R"("mode": "server")"));
  // The answer names the plug-in, yet no worker process of it is found afterwards.
  EXPECT_THAT(post(call("identify", R"({"url": "http://127.0.0.1/"})")).body, HasSubstr(R"("plugin": "looks")"));
  EXPECT_TRUE(worker_pids(home, "looks").empty());
  const Json rows = ask("GET /api/agent/activity?locale=de&since=0")["rows"];
  EXPECT_EQ(to_text(rows.as<JsonArray>().at(1)["line"]), "Nachgesehen, was diese Installation kann");
  EXPECT_EQ(to_text(rows.as<JsonArray>().at(0)["client"]), "app/1");

  // The call blocks until the tool ends, so it needs a thread of its own while this one stops it.
  auto waiting = std::async(std::launch::async, [&] { return post(call("wait")).body; });
  // Without this wait, the stop could come before the tool has started, and there would be no
  // running worker to check.
  wait_until([&] { return fs::exists(plugin_folder("works") / "busy"); });
  EXPECT_TRUE(is_true(ask("POST /api/agent/stop")["stopped"]));
  // Signal 0 delivers nothing and only asks whether the process exists, so a result other than 0
  // means that the worker is gone once the stop has been answered. Its pid must still be listed,
  // or `at(0)` throws.
  EXPECT_NE(kill(worker_pids(home, "works").at(0), 0), 0);
  EXPECT_THAT(waiting.get(), HasSubstr("AGENT_STOPPED"));

  // A stop by the person outlasts a restart: the new core refuses calls until it is told to
  // resume.
  core->stop();
  core.emplace(home.path());
  EXPECT_THAT(post(call("get_environment")).body, HasSubstr("AGENT_STOPPED"));
  EXPECT_FALSE(is_true(ask("POST /api/agent/resume")["stopped"]));
  EXPECT_THAT(post(call("get_environment")).body, HasSubstr(R"("isError": false)"));
  // Only two calls were made since the restart, so a count of 5 shows that earlier activity was
  // kept.
  EXPECT_EQ(to_text(ask("DELETE /api/agent/activity")["cleared"]), "5");
}

TEST_F(McpClients, ToolCallWhileCoreStops) {
  // Unlike the tool in the test above, this one doesn't look for a stop and sleeps for ten
  // minutes, so the core has to end the call by itself.
  install_plugin(home, "works", R"(
 def tools(self, ctx): return Tools([tool("wait")])
 def call_tool(self, ctx, name, arguments):
  Path(__file__).with_name("busy").touch()
  time.sleep(600))");
  core.emplace(home.path());
  auto waiting = std::async(std::launch::async, [&] { return post(call("wait")).body; });
  wait_until([&] { return fs::exists(plugin_folder("works") / "busy"); });
  core->stop();
  EXPECT_THAT(waiting.get(), HasSubstr("Quivane was closed during the call."));
}

TEST_F(McpClients, MessagesAndBatches) {
  core.emplace(home.path());
  const std::string ping = request("ping");
  const std::string pong = R"({"jsonrpc": "2.0", "id": 1, "result": {}})";
  const std::string note = R"({"jsonrpc": "2.0", "method": "notifications/initialized"})";
  // JSON allows spaces at its end, so padding makes a valid message of exactly the limit. One more
  // space, in the last case, is refused with 413.
  const std::string longest = ping + std::string(qv_core::api::MCP_BODY_LIMIT - ping.size(), ' ');
  // A message without an id gets no response. Hence ping, note, ping gives two pongs, and a batch
  // of notes alone gives 202 with an empty body, not an empty list.
  const std::pair<std::string, std::string> cases[] = {
      {ping, "200 " + pong},
      {note, "202 "},
      {"[" + ping + "," + note + "," + ping + "]", "200 [" + pong + ", " + pong + "]"},
      {"[" + note + "]", "202 "},
      {"[]", R"(400 {"jsonrpc": "2.0", "id": null, "error": {"code": -32600, "message": "empty batch"}})"},
      {"{", R"(400 {"jsonrpc": "2.0", "id": null, "error": {"code": -32700, "message": "not JSON"}})"},
      {longest, "200 " + pong},
      {longest + ' ', "413 "},
  };
  for (const auto& [sent, expected] : cases) {
    EXPECT_EQ(post(sent).summary(), expected) << sent.substr(0, 100);
  }
  // The body is empty, so the summary is "405 " and the header completes it to "405 POST".
  const HttpResponse response = core->client().ask("GET /api/mcp");
  EXPECT_EQ(response.summary() + response.header("Allow"), "405 POST");
}

TEST_F(McpClients, BridgeFindsRestartedCore) {
  // Each run of the tool adds a line to "calls", so the file tells how often it ran. The file is
  // closed before the sleep, which makes the line visible while the call is still open.
  install_plugin(home, "works", R"(
 def tools(self, ctx): return Tools([tool("count")])
 def call_tool(self, ctx, name, arguments):
  with Path(__file__).with_name("calls").open("a") as calls: print(arguments, file=calls)
  time.sleep(600))");
  home.write("install/x", "");
  // This one bridge process stays up while cores come, die and move to another address.
  Bridge app(bridge());
  const std::string without_core = app.ask(request("initialize", R"({"clientInfo": {"name": "Ünï", "version": 1}})"));
  EXPECT_THAT(without_core,
              testing::EndsWith(R"("instructions": "Quivane is not running right now. Ask the person to start )"
                                R"(it; the tools answer as soon as it is up."}})"));
  // A tool call without an id: it must neither be answered nor run the tool. If it were answered,
  // the next `ask` would read that answer in place of its own.
  const std::string note = R"({"jsonrpc": "2.0", "method": "tools/call", "params": {"name": "count"}})";
  app.send(note);
  EXPECT_THAT(app.ask("[" + note + ", " + call("count") + "]"),
              testing::MatchesRegex(R"(\[\{.*"code": "NOT_RUNNING".*\])"));

  core.emplace(home.path());
  // The note adds nothing to the batch's response, which is a list with one element. That is why
  // the single response further down equals it once put in brackets.
  const std::string tools_list = app.ask("[" + request("tools/list") + ", " + note + "]");
  EXPECT_THAT(tools_list, HasSubstr(R"("name": "count")"));
  // The name alone is as long as the limit, so the message around it takes it over.
  EXPECT_THAT(app.ask(call(std::string(qv_core::api::MCP_BODY_LIMIT, 'x'))), HasSubstr("larger than Quivane takes"));
  app.send(note);
  app.send("\r");
  app.send(call("count"));
  // Opening the file creates it before the text is written, so its existence alone isn't enough.
  wait_until(
      [&] { return fs::exists(plugin_folder("works") / "calls") && !fs::is_empty(plugin_folder("works") / "calls"); });
  EXPECT_EQ(to_text(ask("GET /api/agent/state")["last_client"]), "None");
  // SIGKILL can't be caught, so the core has no chance to answer the open call, as it does when it
  // is stopped in order.
  kill(core->process.id(), SIGKILL);
  EXPECT_THAT(app.receive(), HasSubstr(R"("code": "CONNECTION_LOST")"));
  core->process.wait();  // it may still listen for a moment
  // One line means one run: the notes didn't run the tool, and the bridge didn't repeat the call
  // whose connection broke.
  EXPECT_EQ(qv_sdk::read_file(plugin_folder("works") / "calls"), "{}\n");
  // No core runs now, so the bridge answers with the list it got earlier.
  EXPECT_EQ("[" + app.ask(request("tools/list")) + "]", tools_list);

  const bool has_ipv6 = std::ifstream("/proc/net/if_inet6").peek() != EOF;  // a container may have none
  // The bridge was only told the install folder, so it has to find the new address by itself.
  core.emplace(home.path(), std::vector<std::string>{"--host", has_ipv6 ? "::1" : "127.0.0.1"});
  EXPECT_THAT(app.ask(call("get_environment")), HasSubstr(R"("isError": false)"));
  core->stop();
  core.emplace(home.path());
  // The name and version were sent while no core ran. They still reach a later core, and outlast
  // its restart.
  EXPECT_EQ(to_text(ask("GET /api/agent/state")["last_client"]), "Ünï 1");
  const ProcessResult result = app.end();
  EXPECT_EQ(result.code, 0);
  EXPECT_EQ(result.err, "");
}

TEST_F(McpClients, ToolListWithoutCore) {
  install_plugin(home, "removed", "\n def tools(self, ctx): return Tools([tool('from_removed')])");
  install_plugin(home, "slow", R"(
 def tools(self, ctx):
  if Path(__file__).with_name("is-slow").exists():
   time.sleep(2.5)
   os._exit(1)  # which ends the core's wait for the list
  return Tools([tool("from_slow")], "About slow."))");
  const std::string initialize = request("initialize");
  const std::string tools_list = request("tools/list");
  // A new bridge has no memory of earlier answers, so what it says without a core comes from what
  // was stored. Call this only while `core` holds a core.
  const auto without_core = [&] {
    core->stop();
    Bridge app(bridge());
    return app.ask(initialize) + app.ask(tools_list);
  };
  const auto knows_slow = testing::AllOf(HasSubstr("About slow."), HasSubstr("from_slow"));
  Bridge app(bridge());
  const auto ask_for_complete = [&](const std::string& message) {
    return ask_until_complete([&] { return app.ask(message); });
  };
  core.emplace(home.path());
  EXPECT_THAT(ask_for_complete(initialize) + ask_for_complete(tools_list),
              testing::AllOf(knows_slow, HasSubstr("from_removed")));
  core->stop();

  fs::remove_all(plugin_folder("removed"));
  home.write("install/plugins/slow/is-slow", "");
  core.emplace(home.path());
  // "slow" fails to answer in time, so this list is incomplete and has the tools of neither
  // plug-in.
  EXPECT_THAT(app.ask(initialize) + app.ask(tools_list),
              testing::Not(testing::AnyOf(HasSubstr("slow"), HasSubstr("removed"))));
  // The incomplete list hasn't replaced the stored complete one, so even the tool of the removed
  // plug-in is still there.
  EXPECT_THAT(without_core(), testing::AllOf(knows_slow, HasSubstr("from_removed")));

  fs::remove(plugin_folder("slow") / "is-slow");
  core.emplace(home.path());
  // Called for its effect: a complete list replaces the stored one, and the removed plug-in's tool
  // goes with it.
  ask_for_complete(tools_list);
  EXPECT_THAT(without_core(), testing::AllOf(knows_slow, testing::Not(HasSubstr("from_removed"))));
}

TEST_F(McpClients, ConnectInSettingsFileOfApp) {
  const std::string before = "# mine\nkey = 'secret' # too\n";
  const fs::path real = home.write("dotfiles/config.toml", before);
  fs::permissions(real, fs::perms::owner_read | fs::perms::owner_write);
  // The target is relative to the folder of the link, so `.codex` leads to `dotfiles` in `home`.
  // The response names the file by way of the link, but the backup lies beside the real file.
  fs::create_symlink("dotfiles", home.path() / ".codex");
  core.emplace(home.path(), std::vector<std::string>(), std::vector{"QV_CLIENT_HOME=" + home.path().string()});

  const std::string settings = home.path() / ".codex/config.toml";
  EXPECT_EQ(repr(ask("POST /api/agent/connect/codex")),
            fmt::format("{{'file': '{}', 'changed': True, 'backup': '{}.before-quivane'}}", settings, real.string()));
  // Connecting twice changes nothing the second time, and so makes no backup.
  EXPECT_EQ(repr(ask("POST /api/agent/connect/codex")),
            fmt::format("{{'file': '{}', 'changed': False, 'backup': None}}", settings));
  EXPECT_EQ(fs::status(real).permissions(), fs::perms::owner_read | fs::perms::owner_write);

  const Json connection = ask("GET /api/agent/connect");
  std::vector<std::string> command = texts_in(connection["args"]);
  command.insert(command.begin(), to_text(connection["command"]));
  EXPECT_EQ(qv_sdk::read_file(real),
            fmt::format("{}\n[mcp_servers.quivane]\ncommand = \"{}\"\nargs = [\"--mcp\", \"--install-dir\", \"{}\"]\n",
                        before, command.at(0), core->install_dir.string()));
  // Runs the very command that was written to the settings, to show that an app could start it.
  EXPECT_THAT(Bridge(command).ask(request("initialize")), HasSubstr("Quivane downloads files"));

  EXPECT_EQ(core->client().ask("POST /api/agent/connect/claude-desktop").summary(),
            fmt::format(R"(409 {{"detail":{{"code":"APP_NOT_FOUND","message":"no {}"}}}})",
                        (home.path() / ".config/Claude").string()));
  EXPECT_EQ(core->client().ask("POST /api/agent/connect/vim").summary(),
            R"(404 {"detail":"no settings file is known for 'vim'"})");
}

TEST(McpBridge, ForwardsResponsesAndErrors) {
  const TemporaryFolder install;
  std::string status;
  std::string body;
  // Answers with whatever `status` and `body` hold at that moment. An empty status stands for a
  // connection that breaks without an answer.
  LoopbackSite fake_core([&](LoopbackSite::Visit& visit) {
    if (status.empty()) {
      visit.hang_up();
    }
    visit.respond(status, "", body);
  });
  install.write("access-token", " secret\n");
  // The pid has to be that of a living process, so the test gives its own.
  install.write("core-listen", fmt::format(R"({{"port": {}, "pid": {}}})", fake_core.port(), getpid()));

  const auto error = [](std::string_view text) {
    return fmt::format("'error': {{'code': -32603, 'message': '{}'}}", text);
  };
  struct Case {
    const char* status;
    const char* body;
    std::string response;
  };
  // Numbers come through as written: 1.0 stays 1.0, and 1e400, too large for a double, is kept. An
  // error status with a JSON-RPC body is passed on, while other bodies become an error that names
  // the status. After 401 and 403, the ping gets the same empty result as when no core runs.
  const Case cases[] = {
      {"200 OK", R"({"a": 1.0})", "{'a': 1.0}"},
      {"400 Bad", R"({"jsonrpc": "2.0", "id": 1e400})", "{'jsonrpc': '2.0', 'id': 1e400}"},
      {"431 Too Long", R"({"detail": "d"})", error("the core answered 431")},
      {"200 OK", "null", "(none)"},
      {"202 Accepted", "", "(none)"},
      {"401 Unauthorized", "{}", "'result': {}"},
      {"403 Forbidden", "{}", "'result': {}"},
      {"413 Too Large", "", error("the request is larger than Quivane takes")},
      {"500 Oh", "", error("the core answered 500 with nothing")},
      {"500 Oh", "<", error("the core answered 500")},
      {"", "", error("The connection to Quivane broke during the call.")},
  };
  qv_core::mcp::Shim shim(install.path());
  const Json ping = read_json(request("ping"));
  for (const Case& expected : cases) {
    std::tie(status, body) = std::tie(expected.status, expected.body);
    const auto response = shim.forward(ping);
    EXPECT_THAT(response ? repr(*response) : "(none)", HasSubstr(expected.response)) << status;
  }
  // One request for each case: even after the broken connection, the bridge doesn't try again.
  EXPECT_EQ(fake_core.requests().size(), std::size(cases));
  EXPECT_EQ(fake_core.requests()[0].header("Authorization"), "Bearer secret");

  // Linux gives out no pid this high, so the entry counts as left over from a dead core. The ping
  // is answered without a request, as the unchanged count shows.
  install.write("core-listen", fmt::format(R"({{"port": {}, "pid": 999999999}})", fake_core.port()));
  EXPECT_THAT(repr(*shim.forward(ping)), HasSubstr("'result': {}"));
  EXPECT_EQ(fake_core.requests().size(), std::size(cases));
}

}  // namespace
