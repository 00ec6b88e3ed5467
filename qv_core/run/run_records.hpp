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
#include "qv_sdk/loop/thread_pool.hpp"

namespace qv_core::run {

/// A run's connection to its project's records. All work on them happens in the pool, one piece at a time: each commit
/// waits for the disk, and a worker's frame may hold tens of thousands of records.
///
/// If another connection holds the database's lock, be it a person's SQLite browser or a backup, the work waits until
/// the lock is free, however long that takes, unless `limit_waiting` was called.
class RunRecords {
 public:
  /// `run_began` is in the form that the records have.
  RunRecords(loop::ThreadPool& pool, std::filesystem::path project_dir, std::string plugin_id,
             std::filesystem::path destination, std::string run_began)
      : pool_(pool),
        state_(std::make_shared<State>(std::move(project_dir), std::move(plugin_id), std::move(destination),
                                       std::move(run_began))) {}
  RunRecords(const RunRecords&) = delete;
  RunRecords& operator=(const RunRecords&) = delete;
  ~RunRecords() { limit_waiting(); }

  /// Calls `work` with the ProjectRegistry in the pool, and returns its result. `work` must own all else that it
  /// touches, since it may outlive a caller that is cancelled. After `close`, the records are opened for this call
  /// alone.
  template <class Work>
  auto with(Work work) {
    return pool_.run([state = state_, work = std::move(work)] {
      const std::lock_guard lock(state->mutex);  // a task that was cancelled leaves its work behind
      const ConnectionGuard guard(*state);
      return work(state->registry());
    });
  }

  /// To be called before `apply`, with the threads for work on the project's files, and with where their disk is
  /// mounted.
  void set_destination_disk(loop::ThreadPool& threads, std::filesystem::path mount) {
    disk_threads_ = &threads;
    mount_ = std::move(mount);
  }

  /// Like `ProjectRegistry::apply`, but looks for the files first. Their disk may have to wake up, and nobody is kept
  /// from the records meanwhile.
  awaitable<ApplyResult> apply(std::vector<qv_sdk::text::JsonArray> frames);

  /// From now on, work throws a DatabaseError once it has waited for a lock for `storage::BUSY_TIMEOUT_MS`, as it does
  /// everywhere else in the core.
  void limit_waiting() { state_->waits_for_locks = false; }

  awaitable<void> close() {
    return pool_.run([state = state_] {
      const std::lock_guard lock(state->mutex);
      state->is_closed = true;
      state->connection.reset();
    });
  }

 private:
  struct State;
  struct Connection {
    explicit Connection(State& state);

    storage::Database db;
    ProjectRegistry registry;
  };
  struct State {
    State(std::filesystem::path dir, std::string plugin, std::filesystem::path files, std::string began)
        : project_dir(std::move(dir)),
          plugin_id(std::move(plugin)),
          destination(std::move(files)),
          run_began(std::move(began)) {}

    ProjectRegistry& registry();
    bool keeps_waiting();

    const std::filesystem::path project_dir;
    const std::string plugin_id;
    const std::filesystem::path destination;
    const std::string run_began;
    std::mutex mutex;
    std::optional<Connection> connection;  ///< opened by the first work
    bool is_closed = false;
    std::atomic<bool> waits_for_locks = true;
    bool has_logged_lock = false;
  };

  /// Closes the connection if the work throws, since the connection may be at fault: the next work opens a new one.
  /// After `RunRecords::close`, closes it in any case.
  class ConnectionGuard {
   public:
    explicit ConnectionGuard(State& state) : state_(state) {}
    ConnectionGuard(const ConnectionGuard&) = delete;
    ConnectionGuard& operator=(const ConnectionGuard&) = delete;
    ~ConnectionGuard() {
      if (state_.is_closed || std::uncaught_exceptions() > exceptions_) {
        state_.connection.reset();
      }
    }

   private:
    State& state_;
    const int exceptions_ = std::uncaught_exceptions();
  };

  loop::ThreadPool& pool_;
  loop::ThreadPool* disk_threads_ = nullptr;
  std::filesystem::path mount_;
  std::shared_ptr<State> state_;
};

}  // namespace qv_core::run
