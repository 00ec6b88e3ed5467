#include "qv_core/disk_threads.hpp"

#include <fmt/core.h>

#include <algorithm>
#include <iterator>
#include <optional>
#include <tuple>

#include "qv_sdk/loop/background.hpp"
#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/platform/real_path.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core {
namespace {

namespace fs = std::filesystem;
namespace text = qv_sdk::text;
using qv_sdk::platform::Mounts;

constexpr int MAX_DISKS = 10;  ///< that links may lead to, one after the other

}  // namespace

DiskTimeout::DiskTimeout(const fs::path& folder)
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
    : executor_(std::move(executor)), timeout_(patience), questions_(executor_, "the questions to disks") {}

awaitable<loop::ThreadPool*> DiskThreads::of(fs::path folder) {
  fs::path place = fs::current_path() / folder;
  for (int disks = 1;; ++disks) {
    const auto mounts = mounts_now();
    Disk& disk = disks_.try_emplace(mounts->above(place).id, executor_.context()).first->second;
    const auto question = std::make_shared<Question>(place);
    const loop::Deadline latest = disk.unanswered.empty() ? loop::after(timeout_) : disk.unanswered.front();
    if (loop::now() < latest) {
      questions_.start(ask(disk, question, mounts));
    }
    if (!co_await question->answered.wait([&] { return question->is_answered; }, latest)) {
      throw DiskTimeout(folder);
    }
    if (!question->elsewhere || disks == MAX_DISKS) {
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
  const auto own = disk.unanswered.insert(disk.unanswered.end(), loop::after(timeout_));
  question->elsewhere = co_await disk.threads.run([mounts, folder = question->folder] {
    std::error_code unknown;
    std::ignore = fs::space(mounts->above(folder).folder, unknown);  // a share may remember all else, but not this
    return mounts->way_off(folder);
  });
  disk.unanswered.erase(own);
  question->is_answered = true;
  question->answered.notify();
}

awaitable<loop::ThreadPool*> DiskThreads::wait_for(fs::path folder, RealSeconds most) {
  constexpr RealSeconds PAUSE(1);
  for (const loop::Deadline latest = loop::after(most);; co_await loop::sleep(PAUSE)) {
    try {
      co_return co_await of(folder);
    } catch (const DiskTimeout&) {
      if (loop::now() >= latest) {
        throw;
      }
    }
  }
}

awaitable<void> DiskThreads::until_timeout(fs::path folder, RealSeconds most) {
  try {
    while (true) {
      co_await loop::sleep(timeout_);
      co_await wait_for(folder, most);
    }
  } catch (const DiskTimeout&) {  // as expected  NOLINT(bugprone-empty-catch)
  }
}

awaitable<std::vector<DiskThreads::ResolvedPath>> DiskThreads::resolve(std::vector<fs::path> folders,
                                                                       RealSeconds most) {
  const auto places = std::make_shared<std::vector<ResolvedPath>>();
  std::vector<ResolvedPath> ways;
  std::ranges::transform(folders, std::back_inserter(ways),
                         [](const fs::path& folder) { return ResolvedPath(folder, folder); });
  co_await loop::with_limit(follow(std::move(ways), 1, places), most);
  co_return std::move(*places);
}

/// Each disk is asked in its own threads, and for all its folders at once. `disks` is how many the ways have come to.
awaitable<void> DiskThreads::follow(std::vector<ResolvedPath> ways, int disks,
                                    std::shared_ptr<std::vector<ResolvedPath>> places) {
  const auto mounts = mounts_now();
  std::map<fs::path, std::vector<ResolvedPath>> by_disk;
  for (ResolvedPath& way : ways) {
    by_disk[mounts->above(way.second).folder].push_back(std::move(way));
  }
  const auto follow_on = [=, this](fs::path disk, std::vector<ResolvedPath> some) -> awaitable<void> {
    const auto look = [mounts, some = std::move(some)] {
      std::vector<ResolvedPath> found;
      std::vector<ResolvedPath> others;
      for (const auto& [folder, path] : some) {
        if (qv_sdk::platform::is_free_of_links(path)) {
          found.emplace_back(folder, path);
        } else if (auto elsewhere = mounts->way_off(path)) {
          others.emplace_back(folder, *std::move(elsewhere));
        } else {
          found.emplace_back(folder, qv_sdk::platform::real_path(path));
        }
      }
      return std::pair(std::move(found), std::move(others));
    };
    try {
      auto [found, others] = co_await run(std::move(disk), look);
      std::ranges::move(found, std::back_inserter(*places));
      if (!others.empty() && disks < MAX_DISKS) {
        co_await follow(std::move(others), disks + 1, places);
      }
    } catch (const DiskTimeout&) {  // its folders are left out  NOLINT(bugprone-empty-catch)
    }
  };
  std::vector<awaitable<void>> works;
  works.reserve(by_disk.size());
  for (auto& [disk, some] : by_disk) {
    works.push_back(follow_on(disk, std::move(some)));
  }
  co_await loop::all(std::move(works));
}

awaitable<void> DiskThreads::close() {
  co_await loop::stop_background(questions_);
  for (auto& [id, disk] : disks_) {
    disk.threads.close();
  }
}

}  // namespace qv_core
