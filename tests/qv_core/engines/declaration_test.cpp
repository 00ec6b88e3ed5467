#include "qv_core/engines/declaration.hpp"

#include <gtest/gtest.h>

#include "tests/plugin_files.hpp"
#include "tests/qv_sdk/logged.hpp"

namespace qv_core::engines {
namespace {

/// Returns the pin of "foo" for a plug-in with this `libs.txt`, or why there is none.
std::string pinned(const std::string& libs) {
  const TemporaryFolder home;
  home.write("site/libs.txt", libs);
  const Pins found = read_pins(home.path() / "site");
  if (const auto pin = found.pins.find("foo"); pin != found.pins.end()) {
    std::string text = pin->second.version;
    for (const std::string& extra : pin->second.extras) {
      text += " " + extra;
    }
    return text;
  }
  const auto other = found.unpinned.find("foo");
  return other == found.unpinned.end() ? "" : other->second;
}

TEST(EngineDeclaration, PinsInLibsFile) {
  const std::string unread = "lists it in a line that does not read";
  const std::string unmet = "lists it only under a marker this runtime does not meet";
  const std::string unpinned = "lists it without ==";
  const std::pair<std::string, std::string> cases[] = {
      {"", ""},
      {"# foo==1\n-r foo\n./foo\nfoo.bar==2", ""},
      {"Foo == 2024.01.05 # held back", "2024.01.05"},
      {"foo[socks, cli,socks]==1.0", "1.0 cli socks"},
      {"foo==1\u2028foo==1.1\r\nfoo>=2", "1.1"},
      {"foo==1.0; python_version >= '3.10'", "1.0"},
      {"foo==1.0; implementation_name == 'pypy'", unmet},
      {"foo>=1.0; extra == 'socks'", unmet},
      {"foo==1.0#held", unread},
      {"foo==1.0 \\\n --hash=sha256:ab", unread},
      {"\uFEFFfoo==1.0", ""},
      {"foo", unpinned},
      {"foo==1.0,<2", unpinned},
      {"foo===1.0", unpinned},
      {"foo @ file:///foo.whl", unpinned},
      {"foo==1.0.*", "pins it to '1.0.*', which is not a version"},
  };
  for (const auto& [libs, expected] : cases) {
    EXPECT_EQ(pinned(libs), expected) << libs;
  }
}

TEST(EngineDeclaration, DeclaredAndPinnedEngines) {
  const TemporaryFolder home;
  const auto engines = [&](const std::string& packages) {
    return engines_of(qv_sdk::load_manifest(write_plugin(home, "site", "\"engine_updates\": [" + packages + "]")))
        .size();
  };
  LogCapture logged;
  EXPECT_EQ(engines(""), 0);
  EXPECT_EQ(logged.take(), "");
  const std::string two = R"({"package": "F.oo", "channel": "stable"}, {"package": "Bar", "channel": "nightly"})";
  EXPECT_EQ(engines(two), 0);
  EXPECT_TRUE(logged.take().ends_with("its engines stay as shipped\n"));
  home.write("site/libs.txt", "f_oo==1.0");
  EXPECT_EQ(engines(two), 1);
  EXPECT_EQ(logged.take(),
            "Plugin site declares engine_updates for Bar, but its libs.txt does not list it; that engine stays as "
            "shipped\n");
}

}  // namespace
}  // namespace qv_core::engines
