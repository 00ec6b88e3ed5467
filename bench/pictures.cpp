// What a thumbnail costs, beside `vipsthumbnail` on the same pictures and at the same size, and what the core's other
// clients notice while thousands are made.

#include <benchmark/benchmark.h>

#include <algorithm>

#include "bench/measuring.hpp"
#include "bench/other_client.hpp"
#include "bench/test_project.hpp"
#include "qv_core/frozen.hpp"
#include "qv_core/storage/project_db.hpp"
#include "qv_core/thumbs/drawing.hpp"
#include "qv_sdk/platform/pipe.hpp"
#include "qv_sdk/support/files.hpp"
#include "tests/loopback_site.hpp"

namespace {

namespace fs = std::filesystem;
namespace thumbs = qv_core::thumbs;

/// Pictures that look like photographs to their codecs: soft shapes of several sizes, and a camera's noise.
class Gallery {
 public:
  // Each command reads files that earlier ones wrote, so the order matters. 6000 by 4000 is 24
  // megapixels. Scaling both sides by 0.7071 halves the area to 12, and 0.3536 leaves an eighth,
  // 3. The files are named after these numbers.
  Gallery() {
    vips({"gaussnoise", "noise.v", "6000", "4000", "--sigma", "6", "--mean", "120"});
    std::string bands;
    // Each round makes one colour band with shapes of its own size. soft.v and strong.v are
    // overwritten every time, and only the sum is kept, as 400.v, 150.v and 60.v.
    for (const std::string cell : {"400", "150", "60"}) {
      vips({"perlin", "soft.v", "6000", "4000", "--cell-size", cell});
      // Perlin noise lies between -1 and 1, so this spreads it to 90 on either side of zero. With
      // the mean of 120 from noise.v, most values stay within a byte.
      vips({"linear", "soft.v", "strong.v", "90", "0"});
      vips({"add", "strong.v", "noise.v", cell + ".v"});
      bands += cell + ".v ";
    }
    // The names go in as a single argument, separated by spaces, which is how vips takes a list of
    // images.
    vips({"bandjoin", bands, "bands.v"});
    vips({"cast", "bands.v", "bytes.v", "uchar"});
    vips({"copy", "bytes.v", "24.v", "--interpretation", "srgb"});
    vips({"resize", "24.v", "12.v", "0.7071"});
    vips({"resize", "24.v", "3.v", "0.3536"});
    vips({"jpegsave", "24.v", "24.jpg", "--Q", "90"});
    vips({"pngsave", "12.v", "12.png"});
    vips({"webpsave", "12.v", "12.webp", "--Q", "85"});
    vips({"heifsave", "12.v", "12.avif", "--compression", "av1", "--Q", "60"});
    vips({"jpegsave", "3.v", "3.jpg", "--Q", "90"});
  }

  fs::path operator/(std::string_view name) const { return folder_.path() / name; }

 private:
  // Runs in the gallery's folder, so the commands can use bare file names. A failure throws,
  // because later steps would lack their input.
  void vips(std::vector<std::string> command) const {
    command.insert(command.begin(), "/usr/bin/vips");
    if (const ProcessResult result = run_program(command, {}, folder_.path()); result.code != 0) {
      throw std::runtime_error(result.err);
    }
  }

  const TemporaryFolder folder_;
};

// Made on first use and then shared, because drawing and encoding the pictures takes long.
const Gallery& gallery() {
  static const Gallery pictures;
  return pictures;
}

/// Waits for the program to end. Returns the most memory that it had, in MB.
double peak_until_end(const Process& process) {
  double peak = 0;
  while (!process.has_ended()) {
    // The system itself keeps this maximum, so a short peak between two looks is not lost, except
    // in the last moment before the end. A process that has just ended gives 0, which changes
    // nothing.
    peak = std::max(peak, megabytes_of(process.id(), "VmHWM:"));
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return peak;
}

/// Starts a new process for each picture. The core would use one for many.
void draw_with_core(benchmark::State& state, const char* name) {
  const std::string path = gallery() / name;
  // The size is that of the path in bytes, which follows the order in the pipe, and not that of
  // the picture.
  const thumbs::DrawingOrder order{.shape = qv_core::pictures::Shape::THUMBNAIL, .is_file = true, .size = path.size()};
  double peak = 0;
  for (auto _ : state) {
    qv_sdk::platform::Pipe orders;
    qv_sdk::platform::write_some(orders.writing, std::string(thumbs::bytes_of(order)) + path);
    // Lets go of the writing end before the program starts, so that its input ends after this one
    // order.
    orders.writing = {};
    Process process({PROGRAM, std::string(qv_core::DRAW_PICTURES), "0", "1"}, {}, ".", orders.reading.number());
    peak = std::max(peak, peak_until_end(process));
    // A WebP file carries this word in its header, so its absence means that no picture came out.
    if (process.out().find("WEBP") == std::string::npos) {
      state.SkipWithError("no thumbnail was made");
      break;
    }
  }
  state.counters["peak_MB"] = peak;
}

void draw_with_vips(benchmark::State& state, const char* name) {
  double peak = 0;
  for (auto _ : state) {
    // Runs in the gallery's folder, where the bare name is found and the thumbnail is overwritten
    // each time.
    Process process({"/usr/bin/vipsthumbnail", "--size", "512", "-o", "thumbnail.webp[Q=80]", name}, {},
                    gallery() / "");
    peak = std::max(peak, peak_until_end(process));
    if (process.wait().code != 0) {
      state.SkipWithError("no thumbnail was made");
      break;
    }
  }
  state.counters["peak_MB"] = peak;
}

// Registers both programs under the same case name and with the same picture, so their results can
// be set side by side. The last semicolon is left to the place of use.
#define COMPARE(name, file)                                                                    \
  BENCHMARK_CAPTURE(draw_with_core, name, file)->UseRealTime()->Unit(benchmark::kMillisecond); \
  BENCHMARK_CAPTURE(draw_with_vips, name, file)->UseRealTime()->Unit(benchmark::kMillisecond)
COMPARE(jpeg_24_megapixels, "24.jpg");
COMPARE(png_12_megapixels, "12.png");
COMPARE(webp_12_megapixels, "12.webp");
COMPARE(avif_12_megapixels, "12.avif");

/// A run lands `state.range(0)` photographs, and each gets its thumbnail.
void thumbnails_of_a_run(benchmark::State& state) {
  // Read once and answered from memory to every request, whatever its path, so the site costs
  // little beside the thumbnails.
  const std::string photo = qv_sdk::read_file(gallery() / "3.jpg");
  const LoopbackSite photos([&](LoopbackSite::Visit& visit) { visit.respond("200 OK", "", photo); });
  double longest_ms = 0;
  for (auto _ : state) {
    // Doubled braces survive the formatting as single ones, so Python sees {n} in its own
    // f-strings, while the plain ones take the count and the address.
    TestProject project(fmt::format(R"(
  from qv_sdk.transfer import Pump, Wanted
  with Pump(ctx) as pump:
   for n in range({}):
    pump.submit(Wanted(key=str(n), url=f"{}{{n}}", relative_path=f"{{n}}.jpg")))",
                                    state.range(0), photos.address("/")),
                        MEMORY);
    OtherClient other(project.client());
    project.run();
    qv_core::storage::Database records = qv_core::storage::open_project_db(project.project_dir());
    // The run's end is not enough: the iteration lasts until every photograph has its thumb_at.
    // Looking every 50 ms keeps the polling light and can lengthen the result by about as much.
    while (records.value<std::int64_t>("SELECT COUNT(*) FROM item WHERE thumb_at IS NOT NULL") < state.range(0)) {
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
    // Ends this iteration's other client and keeps the worst wait of all iterations.
    longest_ms = std::max(longest_ms, other.longest_wait_ms());
  }
  state.counters["longest_wait_of_another_ms"] = longest_ms;
}

BENCHMARK(thumbnails_of_a_run)->Arg(2000)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
