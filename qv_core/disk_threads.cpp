#include "qv_core/disk_threads.hpp"

#include <fmt/core.h>

#include <optional>
#include <tuple>

#include "qv_sdk/loop/background.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core {
namespace {

namespace fs = std::filesystem;
namespace text = qv_sdk::text;
using qv_sdk::platform::Mounts;

constexpr int MOST_DISKS = 10;  ///< that links may lead to, one after the other

}  // namespace

DiskSilent::DiskSilent(const fs::path& folder)
    : std::runtime_error(fmt::format("The folder “{}” doesn't answer. Its disk or server may be asleep or away.",
                                     text::replace_invalid(folder.string()))),
      folder_(text::replace_invalid(folder.string())) {}

struct DiskThreads::Question {
  fs::path folder;
  bool is_answered = false;
  std::optional<fs::path> elsewhere{};  ///< where a link on the way leads to another disk
  loop::Condition answered{};
};

DiskThreads::DiskThreads(loop::Executor executor, RealSeconds patience)
    : executor_(std::move(executor)), patience_(patience), questions_(executor_, "the questions to disks") {}

awaitable<loop::Pool*> DiskThreads::of(fs::path folder) {
  fs::path place = fs::current_path() / folder;
  for (int disks = 1;; ++disks) {
    const auto mounts = mounts_now();
    Disk& disk = disks_.try_emplace(mounts->above(place).id, executor_.context()).first->second;
    const auto question = std::make_shared<Question>(place);
    const loop::Deadline latest = disk.unanswered.empty() ? loop::after(patience_) : disk.unanswered.front();
    if (loop::now() < latest) {
      questions_.start(ask(disk, question, mounts));
    }
    if (!co_await question->answered.wait([&] { return question->is_answered; }, latest)) {
      throw DiskSilent(folder);
    }
    if (!question->elsewhere || disks == MOST_DISKS) {
      co_return &disk.threads;
    }
    place = *std::move(question->elsewhere);
  }
}

/// Reads the list once a second at most: with a hundred mounts, that takes longer than most of the work.
std::shared_ptr<const Mounts> DiskThreads::mounts_now() {
  if (!mounts_ || loop::now() >= mounts_end_) {
    mounts_ = std::make_shared<const Mounts>();
    mounts_end_ = loop::after(RealSeconds(1));
  }
  return mounts_;
}

awaitable<void> DiskThreads::ask(Disk& disk, std::shared_ptr<Question> question, std::shared_ptr<const Mounts> mounts) {
  const auto own = disk.unanswered.insert(disk.unanswered.end(), loop::after(patience_));
  question->elsewhere = co_await disk.threads.run([mounts, folder = question->folder] {
    std::error_code unknown;
    std::ignore = fs::space(mounts->above(folder).folder, unknown);  // a share may remember all else, but not this
    return mounts->way_off(folder);
  });
  disk.unanswered.erase(own);
  question->is_answered = true;
  question->answered.notify();
}

awaitable<loop::Pool*> DiskThreads::wait_for(fs::path folder, RealSeconds most) {
  constexpr RealSeconds PAUSE(1);
  for (const loop::Deadline latest = loop::after(most);; co_await loop::sleep(PAUSE)) {
    try {
      co_return co_await of(folder);
    } catch (const DiskSilent&) {
      if (loop::now() >= latest) {
        throw;
      }
    }
  }
}

awaitable<void> DiskThreads::until_silent(fs::path folder, RealSeconds most) {
  try {
    while (true) {
      co_await loop::sleep(patience_);
      co_await wait_for(folder, most);
    }
  } catch (const DiskSilent&) {  // as expected  NOLINT(bugprone-empty-catch)
  }
}

awaitable<void> DiskThreads::close() {
  co_await loop::stop_background(questions_);
  for (auto& [id, disk] : disks_) {
    disk.threads.close();
  }
}

}  // namespace qv_core
