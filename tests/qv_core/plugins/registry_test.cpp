#include "qv_core/plugins/registry.hpp"

#include <gmock/gmock.h>

#include <future>

#include "qv_sdk/loop/event_loop.hpp"
#include "qv_sdk/loop/task.hpp"
#include "tests/plugin_files.hpp"
#include "tests/qv_sdk/logged.hpp"
#include "tests/refusal.hpp"

namespace qv_core::plugins {
namespace {

namespace fs = std::filesystem;
using qv_sdk::text::JsonObject;

std::string ids(const std::vector<InstalledPlugin>& plugins) {
  return repr(qv_sdk::text::array_of(plugins, &InstalledPlugin::id));
}

JsonObject no_values(const qv_sdk::Manifest& /*manifest*/) { return {}; }

TEST(PluginAddressMasks, MatchSourceOrHost) {
  const std::tuple<std::string, std::string, bool> cases[] = {
      {"*", "", true},
      {"*.PICS.example", " https://me:pw@A.b.pics.Example:8080/x ", true},
      {"*.pics.example", "https://pics.example/", false},
      {"*.pics.example", "a.pics.example", true},
      {"*.pics.example", "a.pics.example/x", false},
      {"pics.example", "https://pics.example@other.example/", false},
      {"pics.example", "https://pics.example./", false},
      {"*.example", "https://[a.example/", false},
      {"*.example", "https://other.test\uff0f.example/", false},
      {"::1", "http://[::1]:80/", true},
      {"magnet:?xt=*", "MAGNET:?xt=urn:btih:0", true},
      {"b?cher.example", "http://BÜCHER.example/", true},
      {"*a*a*a*a*a*a*a*a*a*a*b", std::string(100'000, 'a'), false},
  };
  for (const auto& [mask, source, expected] : cases) {
    qv_sdk::Manifest manifest;
    manifest.addresses = {"never", mask};
    EXPECT_EQ(claims(manifest, source), expected) << mask << " over " << source.substr(0, 80);
  }
}

class PluginRegistryTest : public testing::Test {
 protected:
  const TemporaryFolder home;
  const fs::path root = home.path() / "plugins";
  LogCapture logged;
  loop::EventLoop loop;
};

TEST_F(PluginRegistryTest, InstalledAndCandidates) {
  EXPECT_EQ(ids(PluginRegistry(root, loop.pool(), no_values).installed()), "[]");
  write_plugin(home, "plugins/yt-dlp", R"("addresses": ["other.example"])");
  write_plugin(home, "plugins/b", R"("protocol": 2)");
  write_plugin(home, "plugins/a", R"("requires": [{"kind": "setting", "id": "key"}])");
  for (const char* stray : {"video-downloader", "bare/worker.py", "odd/plugin.json/file"}) {
    home.write(root / stray, "");
  }
  const PluginRegistry registry(root, loop.pool(), no_values);
  EXPECT_EQ(logged.take(), "");
  EXPECT_EQ(ids(registry.installed()), "['a', 'b', 'yt-dlp']");
  EXPECT_EQ(ids(registry.candidates_for("https://site.example/")), "['a', 'b']");
  EXPECT_EQ(registry.find("b")->manifest->protocol, 2);
  EXPECT_FALSE(registry.find("B"));
}

TEST_F(PluginRegistryTest, ReloadKeepsUnreadableFolders) {
  const auto make_unreadable = [](const fs::path& folder) {  // with a link to itself, which not even root can follow
    fs::remove_all(folder);
    fs::create_symlink(folder.filename(), folder);
  };
  write_plugin(home, "plugins/gone");
  write_plugin(home, "plugins/locked");
  write_plugin(home, "plugins/locked-and-broken", R"("id": 1)");
  PluginRegistry registry(root, loop.pool(), no_values);
  const InstalledPlugin copy_of_run = registry.find("gone").value();

  loop.run([&]() -> awaitable<void> {
    fs::remove_all(root / "gone");
    make_unreadable(root / "locked");
    make_unreadable(root / "locked-and-broken");
    write_plugin(home, "plugins/new");
    co_await registry.reload();
    EXPECT_EQ(ids(registry.installed()), "['locked', 'new']");

    make_unreadable(root);
    logged.take();
    co_await registry.reload();
    EXPECT_THAT(logged.take(), testing::HasSubstr("can't be listed"));
  }());
  EXPECT_EQ(ids(registry.installed()), "['locked', 'new']");
  EXPECT_EQ(registry.broken().size(), 1);
  EXPECT_EQ(copy_of_run.id(), "gone");
}

TEST_F(PluginRegistryTest, OverlappingReloads) {
  PluginRegistry registry(root, loop.pool(), no_values);
  home.write(root / "slow/plugin.json", "");

  // The first reload is blocked at its warning about the folder "slow", when it has listed the others already.
  std::promise<void> may_continue;
  std::atomic<bool> is_blocked = false;
  qv_sdk::exchange_log_sink({qv_sdk::LogLevel::WARNING, [&](const qv_sdk::LogLine& /*line*/) {
                               is_blocked = true;
                               may_continue.get_future().wait();
                             }});
  loop.run([&]() -> awaitable<void> {
    loop::Task first(loop.executor(), "first", registry.reload());
    while (!is_blocked) {
      co_await loop::sleep(std::chrono::milliseconds(1));
    }
    fs::remove_all(root);
    write_plugin(home, "plugins/new");
    co_await registry.reload();
    may_continue.set_value();
    co_await first.wait();
  }());
  EXPECT_EQ(ids(registry.installed()), "['new']");
}

}  // namespace
}  // namespace qv_core::plugins
