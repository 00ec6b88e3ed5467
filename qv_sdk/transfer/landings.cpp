#include "qv_sdk/transfer/landings.hpp"

#include <exception>
#include <utility>

namespace qv_sdk::transfer {
namespace {

constexpr std::chrono::milliseconds MOMENT(1);

}  // namespace

struct Landings::Landing {
  std::shared_ptr<PartFile> file;
  std::string bytes;
  std::string name;
  std::filesystem::path target;
  bool is_in_place = false;
  std::exception_ptr failure{};
  bool is_over = false;

  /// One file's trouble is no other's.
  void attempt(const auto& step) {
    try {
      if (!failure) {
        step();
      }
    } catch (...) {
      failure = std::current_exception();
    }
  }
};

awaitable<bool> Landings::land(std::shared_ptr<PartFile> file, std::string bytes, std::string name,
                               std::filesystem::path target) {
  const auto landing = std::make_shared<Landing>(std::move(file), std::move(bytes), std::move(name), std::move(target));
  gathered_.push_back(landing);
  if (!std::exchange(is_gathering_, true)) {
    co_await loop::sleep(MOMENT);
    const CountingGate::Place place = co_await under_way_.enter();
    is_gathering_ = false;
    const auto together = std::exchange(gathered_, {});
    co_await pool_.run([together] { carry_out(together); });
    for (const auto& each : together) {
      each->is_over = true;
    }
    landed_.notify();
  }
  co_await landed_.wait([&] { return landing->is_over; });
  if (landing->failure) {
    std::rethrow_exception(landing->failure);
  }
  co_return landing->is_in_place;
}

/// The first flush takes along what was written of the others.
void Landings::carry_out(const std::vector<std::shared_ptr<Landing>>& landings) {
  for (const auto& landing : landings) {
    landing->attempt([&] { landing->file->write(std::exchange(landing->bytes, {})); });
  }
  for (const auto& landing : landings) {
    landing->attempt([&] {
      landing->file->finish();
      landing->is_in_place = landing->file->put_in_place(landing->name, landing->target);
    });
  }
}

}  // namespace qv_sdk::transfer
