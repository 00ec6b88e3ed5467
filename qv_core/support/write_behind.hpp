#pragma once

#include <cstdint>
#include <exception>
#include <functional>
#include <string>

#include "qv_core/support/loop.hpp"
#include "qv_sdk/loop/condition.hpp"
#include "qv_sdk/loop/task_group.hpp"

namespace qv_core {

/// Writes to the disk what has changed on the loop, without holding up the loop: while others write there, a disk may
/// take a second.
///
///   WriteBehind writing(executor, "the list", [&] {
///     return pool.run([text = text_of(list)] { replace_file(PATH, text); });
///   });
///   list.add(entry);
///   writing.note_change();             // it is on its way
///   co_await writing.until_written();  // it is there
class WriteBehind {
 public:
  /// Writes all that has changed when it is called. It is called again only after it has ended, so the changes that
  /// come meanwhile are written together.
  using Write = std::function<awaitable<void>()>;

  WriteBehind(loop::Executor executor, std::string name, Write write)
      : write_(std::move(write)), tasks_(std::move(executor), std::move(name)) {}

  /// Says that something has changed. The write begins on a later turn of the loop.
  void note_change();

  /// Waits until all that has changed by now is on the disk.
  ///
  /// Once a write has failed, this always throws its exception. The system forgets what it couldn't write, so a second
  /// try would succeed and prove nothing.
  awaitable<void> until_written();

  /// Writes what is left. Throws if any write has failed, or isn't done within `loop::CEILING`.
  awaitable<void> close();

 private:
  awaitable<void> write_all();

  Write write_;
  std::uint64_t changes_ = 0;
  std::uint64_t written_ = 0;  ///< how many of them are on the disk
  std::exception_ptr failure_;
  bool is_writing_ = false;
  loop::Condition progress_;
  loop::TaskGroup tasks_;
};

}  // namespace qv_core
