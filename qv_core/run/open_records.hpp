#pragma once

#include <atomic>
#include <exception>
#include <filesystem>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "qv_core/run/registry.hpp"
#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/pool.hpp"

namespace qv_core::run {

/// A project's records for as long as a run writes them. All work on them happens in the pool, one piece at a time:
/// each commit waits for the disk, and a worker's frame may hold tens of thousands of records.
///
/// When another connection holds the database's lock, be it a person's SQLite browser or a backup, the work waits until
/// it is free, however long that takes.
class OpenRecords {
 public:
  OpenRecords(loop::Pool& pool, std::filesystem::path project_dir, std::string plugin_id,
              std::filesystem::path destination)
      : pool_(pool),
        held_(std::make_shared<Held>(std::move(project_dir), std::move(plugin_id), std::move(destination))) {}
  OpenRecords(const OpenRecords&) = delete;
  OpenRecords& operator=(const OpenRecords&) = delete;
  ~OpenRecords() { limit_waiting(); }

  /// Gives what `work` makes of the ProjectRegistry. It must own all else that it touches. After `close`, the records
  /// are open only for as long as that takes.
  template <class Work>
  auto with(Work work) {
    return pool_.run([held = held_, work = std::move(work)] {
      const std::lock_guard lock(held->mutex);  // a task that was cancelled leaves its work behind
      const Use use(*held);
      return work(held->registry());
    });
  }

  /// Does `ProjectRegistry::apply`. The disk with the files may sleep, and keeps nobody from the records meanwhile.
  awaitable<Written> apply(std::vector<qv_sdk::text::JsonArray> frames);

  /// From now on, work fails that has waited `storage::BUSY_TIMEOUT_MS` for a lock, as it does everywhere else.
  void limit_waiting() { held_->is_patient = false; }

  awaitable<void> close() {
    return pool_.run([held = held_] {
      const std::lock_guard lock(held->mutex);
      held->is_closed = true;
      held->open.reset();
    });
  }

 private:
  struct Held;
  struct Open {
    explicit Open(Held& held);

    storage::Database db;
    ProjectRegistry registry;
  };
  struct Held {
    Held(std::filesystem::path dir, std::string plugin, std::filesystem::path files)
        : project_dir(std::move(dir)), plugin_id(std::move(plugin)), destination(std::move(files)) {}

    ProjectRegistry& registry();
    bool keeps_waiting();

    const std::filesystem::path project_dir;
    const std::string plugin_id;
    const std::filesystem::path destination;
    std::mutex mutex;
    std::optional<Open> open;  ///< from the first work on
    bool is_closed = false;
    std::atomic<bool> is_patient = true;
    bool has_told_of_lock = false;
  };

  /// Whatever is wrong with a connection on which work has failed, the next work needn't suffer from it.
  class Use {
   public:
    explicit Use(Held& held) : held_(held) {}
    Use(const Use&) = delete;
    Use& operator=(const Use&) = delete;
    ~Use() {
      if (held_.is_closed || std::uncaught_exceptions() > failures_) {
        held_.open.reset();
      }
    }

   private:
    Held& held_;
    const int failures_ = std::uncaught_exceptions();
  };

  loop::Pool& pool_;
  std::shared_ptr<Held> held_;
};

}  // namespace qv_core::run
