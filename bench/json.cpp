// A frame of 100 items through the reader and the writer, compared with Boost.JSON. Every record of every run passes
// both.

#include <benchmark/benchmark.h>
#include <fmt/core.h>

#include <boost/json/src.hpp>

#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/json_writer.hpp"

namespace {

using namespace qv_sdk::text;

// The records mix what a reader and a writer treat differently: letters beyond ASCII, quotes and a
// line break that need escapes, whole and broken numbers, a boolean, and nested objects and
// arrays. The factor 7919 only spreads the numbers in the addresses, so record 2 has 00015838.jpg.
std::string frame() {
  JsonArray records;
  for (int i = 0; i < 100; ++i) {
    const std::string url = fmt::format("https://files.example.org/galleries/2026/original/{:08}.jpg", i * 7919);
    records.emplace_back(JsonObject{
        {"kind", "item"},
        {"key", url},
        {"url", url + "?size=full"},
        {"relative_path", fmt::format("Été à la mer/{:03} beach.jpg", i)},
        {"size_hint", 1'000'000 + i * 4099},
        {"mime_hint", "image/jpeg"},
        {"parent", "gallery-17"},
        {"position", i},
        {"description", "Taken on the \"long\" walk.\nAll rights reserved by those who were there."},
        {"published_at", "2026-03-01T10:00:00Z"},
        {"meta", JsonObject{{"width", 4000}, {"rating", 4.5}, {"tags", JsonArray{"sea", "summer"}}}},
        {"outside", false},
    });
  }
  return write_json(JsonObject{{"class", "state"}, {"to", "core"}, {"records", std::move(records)}}, COMPACT);
}

// Keeps each result from being optimized away. The result is also destroyed within the iteration,
// so freeing a document is part of what reading costs.
void repeat(benchmark::State& state, const auto& work) {
  for (auto _ : state) {
    benchmark::DoNotOptimize(work());
  }
}

void read_frame(benchmark::State& state) {
  // The capture is initialized once, before the loop, so building the text is not measured.
  repeat(state, [text = frame()] { return read_json(text); });
}
void read_frame_with_boost(benchmark::State& state) {
  repeat(state, [text = frame()] { return boost::json::parse(text); });
}
void write_frame(benchmark::State& state) {
  // Both writers start from the same frame, each already parsed into its own library's values, so
  // that only writing is measured.
  repeat(state, [value = read_json(frame())] { return write_json(value, COMPACT); });
}
void write_frame_with_boost(benchmark::State& state) {
  repeat(state, [value = boost::json::parse(frame())] { return boost::json::serialize(value); });
}

BENCHMARK(read_frame)->Unit(benchmark::kMicrosecond);
BENCHMARK(read_frame_with_boost)->Unit(benchmark::kMicrosecond);
BENCHMARK(write_frame)->Unit(benchmark::kMicrosecond);
BENCHMARK(write_frame_with_boost)->Unit(benchmark::kMicrosecond);

}  // namespace
