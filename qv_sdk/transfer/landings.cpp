#include "qv_sdk/transfer/landings.hpp"

#include <exception>
#include <map>
#include <utility>

#include "qv_sdk/platform/folder.hpp"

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
  const bool is_large = file->begun().has_value();  // it may take seconds, for which no other has to wait
  const auto landing = std::make_shared<Landing>(std::move(file), std::move(bytes), std::move(name), std::move(target));
  if (is_large) {
    co_await pool_.run([landing] { carry_out({landing}); });
  } else {
    co_await land_together(landing);
  }
  if (landing->failure) {
    std::rethrow_exception(landing->failure);
  }
  co_return landing->is_in_place;
}

awaitable<void> Landings::land_together(std::shared_ptr<Landing> landing) {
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
}

/// Each step for all of them before the next one: the first that waits for the disk takes the others' along.
void Landings::carry_out(const std::vector<std::shared_ptr<Landing>>& landings) {
  for (const auto& landing : landings) {
    landing->attempt([&] { landing->file->announce(); });
  }
  for (const auto& landing : landings) {
    landing->attempt([&] {
      if (!landing->file->begun()) {
        landing->file->write(std::exchange(landing->bytes, {}));
      }
    });
  }
  for (const auto& landing : landings) {
    landing->attempt([&] {
      landing->file->finish(std::exchange(landing->bytes, {}));
      landing->is_in_place = landing->file->put_in_place(landing->name, landing->target);
    });
  }
  flush_names(landings);
}

/// Flushes each folder once. If that fails, so does every landing in it: a power cut could take the names back.
void Landings::flush_names(const std::vector<std::shared_ptr<Landing>>& landings) {
  std::map<std::filesystem::path, std::exception_ptr> failures;
  for (const auto& landing : landings) {
    if (!landing->is_in_place) {
      continue;
    }
    const auto [folder, is_new] = failures.try_emplace(landing->target.parent_path());
    if (is_new) {
      try {
        platform::Folder(folder->first).flush();
      } catch (const std::filesystem::filesystem_error&) {
        folder->second = std::current_exception();
      }
    }
    landing->failure = folder->second;
  }
}

}  // namespace qv_sdk::transfer
