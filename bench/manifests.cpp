// What the plug-ins add to the core's start: 200 manifests of 30 KB, beside Python merely decoding the same files.

#include <benchmark/benchmark.h>
#include <fmt/core.h>

#include "qv_core/plugins/registry.hpp"
#include "tests/end_to_end/program.hpp"
#include "tests/plugin_files.hpp"

namespace {

constexpr std::size_t PLUGINS = 200;
// A lower bound in bytes: the loops below stop at the first entry that reaches it.
constexpr std::size_t SIZE = 30'000;

/// Installs the plug-ins. `form_size` bytes of each manifest are fields, which cost the most, and the rest is
/// translations.
void install(const TemporaryFolder& root, std::size_t form_size) {
  // Grows as text, without the outer braces, because these are only members of a manifest.
  std::string members = R"("settings_schema": [{"use": "sdk:transfer"}, {"id": "s", "label": "s", "fields": [)";
  for (int i = 0; members.size() < form_size; ++i) {
    members += fmt::format(R"({{"id": "field_{0}", "type": "choice", "label": "field_{0}.label", "default": "low",
        "options": [{{"value": "low", "label": "low"}}, {{"value": "high", "label": "high"}}]}},)",
                           i);
  }
  // Turns the comma after the last field into the end of the list. form_size must leave room for
  // at least one field, or this would overwrite the opening bracket.
  members.back() = ']';
  members += R"(}], "i18n": {"uk": {)";
  // Adds nothing when form_size is SIZE, since the fields have then filled the manifest.
  for (int i = 0; members.size() < SIZE; ++i) {
    members += fmt::format(R"("settings.field_{}.label": "Найбільша висота відео",)", i);
  }
  // Comes last and without a comma, which makes the comma after the last translation valid.
  members += R"("name": "Сайт"}})";
  for (std::size_t i = 0; i < PLUGINS; ++i) {
    write_plugin(root, fmt::format("site-{}", i), members);
  }
}

void discover_plugins(benchmark::State& state) {
  const TemporaryFolder root;
  install(root, static_cast<std::size_t>(state.range()));
  for (auto _ : state) {
    // A manifest that was turned down would cost less, so the time counts only if all of them were
    // installed.
    if (qv_core::plugins::discover_plugins(root.path()).installed.size() != PLUGINS) {
      state.SkipWithError("not all of them loaded");
      break;
    }
  }
}

void python_decoding_manifests(benchmark::State& state) {
  const TemporaryFolder root;
  install(root, static_cast<std::size_t>(state.range()));
  for (auto _ : state) {
    // Python times itself and prints the seconds, which leaves out the start of the interpreter.
    state.SetIterationTime(std::stod(run_program({PLAIN_PYTHON, "-I", "-c", R"(
import json, pathlib, sys, time
start = time.perf_counter()
read = [json.loads(path.read_bytes()) for path in pathlib.Path(sys.argv[1]).glob("*/plugin.json")]
print(time.perf_counter() - start)
)",
                                                  root.path()})
                                         .out));
  }
}

// The two sizes show a manifest that is one third fields and one that is nearly all fields.
BENCHMARK(discover_plugins)->ArgName("form_size")->Arg(10'000)->Arg(SIZE)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(python_decoding_manifests)
    ->ArgName("form_size")
    ->Arg(10'000)
    ->Arg(SIZE)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
