#include "qv_core/plugins/requirements.hpp"

#include <gmock/gmock.h>

#include "qv_core/plugins/importable.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "tests/end_to_end/program.hpp"
#include "tests/plugin_files.hpp"
#include "tests/qv_sdk/logged.hpp"

namespace qv_core::plugins {
namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;
using namespace std::string_literals;
using enum qv_sdk::PredicateKind;

TEST(PluginRequirements, UnmetDetails) {
  const TemporaryFolder home;
  const std::string plain_file = home.write("plain", "");
  qv_sdk::Manifest manifest = qv_sdk::load_manifest(write_plugin(home, "site"));
  manifest.global_settings = {{.id = "s", .fields = {{.id = "secret", .type = qv_sdk::SettingType::SECRET}}}};
  const JsonObject settings = {{"no", false},         {"zero", 0},           {"empty", ""},
                               {"none", JsonArray()}, {"there", plain_file}, {"gone", "~/no/such"},
                               {"secret", "password"}};

  const std::tuple<qv_sdk::PredicateKind, std::string, std::string> cases[] = {
      {EXECUTABLE, PLAIN_PYTHON, ""},
      {EXECUTABLE, plain_file, plain_file + " not found on PATH"},
      {EXECUTABLE, PLAIN_PYTHON + "\0x"s, PLAIN_PYTHON + "\0x not found on PATH"s},
      {SETTING, "no", ""},
      {SETTING, "zero", ""},
      {SETTING, "empty", "setting 'empty' is not set"},
      {SETTING, "none", "setting 'none' is not set"},
      {PATH, plain_file, ""},
      {PATH, "{setting:there}", ""},
      {PATH, "{setting:there}/a", "{setting:there}/a does not exist"},
      {PATH, "{setting:gone}", "~/no/such does not exist"},
      {PATH, "{setting:secret}", "{setting:secret} does not exist"},
      {PATH, "{setting:other}", "setting referenced by '{setting:other}' is not set"},
      {PYTHON_MODULE, "json.no_such_part", ""},
      {PYTHON_MODULE, "nowhere.json", "python module 'nowhere' is not importable"},
      {PYTHON_MODULE, ".json", "python module '' is not importable"},
  };
  std::vector<std::string> expected;
  for (const auto& [kind, subject, detail] : cases) {
    manifest.requirements.push_back({kind, subject});
    expected.push_back(detail);
  }
  std::erase(expected, "");
  EXPECT_EQ(repr(array_of(evaluate(manifest, settings), &Unmet::detail)), repr(array_of(expected)));
}

TEST(PluginRequirements, ImportableModules) {
  const TemporaryFolder home;
  const fs::path folder = write_plugin(home, "site", R"("entry": "src/worker.py")");
  for (const char* file : {"above.py", "src/beside.py", "src/text.txt", "libs/bare/part.py", "libs/native.abi3.so"}) {
    home.write(folder / file, "raise SystemExit('imported')");
  }
  const fs::path script = home.write(folder / "src/worker.py", R"(
import importlib.util, json, os, sys, zipfile
from qv_sdk import engine

libs = os.path.dirname(__file__) + "/../libs"
with zipfile.ZipFile(libs + "/packed.zip", "w") as archive:
    archive.comment = b"made elsewhere"
    for name in "packed/__init__.py", "single.py", "packed_native.so", "implied/part.py", "listed/":
        archive.writestr(name, "")
with open(libs + "/damaged.zip", "w") as damaged:
    damaged.write("no archive")
engine.mount(libs)

own = "above beside text bare native packed single packed_native implied listed bare/part certifi qv_sdk qv_core"
print(json.dumps({name: bool(importlib.util.find_spec(name)) for name in [*own.split(), *sys.stdlib_module_names]}))
)");
  const ProcessResult worker = run_program({PROGRAM, "--run-worker", script});
  ASSERT_EQ(worker.code, 0) << worker.err;
  const Json found = read_json(worker.out);
  ASSERT_EQ(repr(JsonArray{found["packed"], found["above"]}), "[True, False]");

  const qv_sdk::Manifest manifest = qv_sdk::load_manifest(folder);
  const LogCapture warnings;
  for (const auto& [name, is_found] : found.as<JsonObject>()) {
    EXPECT_EQ(is_importable(name, manifest), is_found.as<bool>()) << name;
  }
}

}  // namespace
}  // namespace qv_core::plugins
