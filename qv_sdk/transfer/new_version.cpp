#include "qv_sdk/transfer/new_version.hpp"

#include <utility>
#include <vector>

#include "qv_sdk/platform/file.hpp"
#include "qv_sdk/support/scoped_count.hpp"
#include "qv_sdk/transfer/contents.hpp"

namespace qv_sdk::transfer {

namespace fs = std::filesystem;

NewVersion::NewVersion(const Services& services, const std::string& key, Place& place, std::int64_t kept)
    : services_(services),
      key_(key),
      place_(place),
      kept_(kept),
      part_(services.destination.open(key_, place, kept)),
      size_(kept) {}

void NewVersion::add(std::string bytes) {
  size_ += static_cast<std::int64_t>(bytes.size());
  unwritten_ = unwritten_.empty() ? std::move(bytes) : unwritten_.append(bytes);
}

awaitable<bool> NewVersion::write() {
  const ScopedCount writing(services_.waits);
  try {
    co_await services_.pool.run([part = part_, bytes = std::exchange(unwritten_, {})] { part->write(bytes); });
  } catch (const fs::filesystem_error& error) {
    const bool is_addition = kept_ > 0 && part_->begun() == kept_;
    const bool is_limit = platform::is_disk_full(error.code()) || error.code() == std::errc::file_too_large;
    if (!is_addition || is_limit) {
      throw;
    }
    co_return false;
  }
  place_.begun = part_->begun();
  co_return true;
}

awaitable<void> NewVersion::drop_received() {
  co_await services_.pool.run([part = part_, size = kept_] { part->truncate(size); });
  place_.begun = part_->begun();
}

/// Writes the last bytes, so that others can read the whole file.
awaitable<void> NewVersion::finish() {
  co_await services_.pool.run([part = part_, bytes = std::exchange(unwritten_, {})] { part->finish(bytes); });
  place_.begun = part_->begun();
}

awaitable<void> NewVersion::compare(bool is_whole) {
  const ScopedCount comparing(services_.waits);
  if (place_.trace.replaces) {
    co_return co_await compare_with_older(is_whole);
  }
  co_await compare_with_similar(is_whole);
  if (is_whole && place_.presence == Presence::TO_FETCH) {
    co_await compare_with_neighbours();  // last, since it waits for a project that has just taken a similar file
  }
}

/// Compares the file with those that were there before the run.
awaitable<void> NewVersion::compare_with_similar(bool is_whole) {
  if (!services_.destination.may_exist(place_)) {
    co_return;
  }
  const auto total = is_whole ? size_ : place_.trace.size;
  if (!total) {
    co_return;
  }
  const auto beginning = place_.begun
                             ? co_await services_.pool.run([part = place_.part] { return hash_of_beginning_of(part); })
                             : std::optional(hash_of_beginning(unwritten_));
  if (!beginning) {
    co_return;
  }
  std::vector<std::string> names = co_await services_.destination.find_similar(place_, *total, *beginning);
  if (names.empty()) {
    co_return;
  }
  if (is_whole) {
    co_await finish();
  }
  if (auto found = co_await services_.destination.find_same_file(key_, place_, std::move(names), is_whole)) {
    co_await services_.destination.discard(key_, place_);
    place_ = *std::move(found);
  }
}

/// Where titles repeat, projects number them by their own lists. So another one may have the file under another number.
/// While it runs, it may also have fetched another version a moment ago.
awaitable<void> NewVersion::compare_with_neighbours() {
  const auto other = co_await services_.destination.confirm_name(key_, place_);
  if (other && other->size == size_) {
    co_await finish();
    co_await services_.destination.recognise(key_, place_, other->name, !place_.has_live_neighbours);
  }
}

/// A person's change can't be told from a file that was cut short by their sizes. But what was cut short holds the same
/// bytes as the server's, as far as it goes.
awaitable<void> NewVersion::compare_with_older(bool is_whole) {
  if (is_whole) {
    co_await finish();  // the plug-in reads it before it replaces the older one
  }
  if (!place_.existing) {
    co_return;  // somebody has removed it since an earlier run began to refresh it
  }
  ExistingFile& older = *place_.existing;
  const bool is_as_long = (is_whole ? size_ : place_.trace.size) == older.size();
  if (is_as_long ? !is_whole : !older.is_changed) {
    co_return;
  }
  const bool agrees =
      co_await services_.pool.run([part = place_.part, target = place_.target] { return agree(part, target); });
  if (is_as_long && agrees) {
    Version version = place_.trace.version();
    if (older.version) {
      version.follow(*older.version);
    }
    older.version = std::move(version);
    place_.presence = Presence::RECOGNISED;
  } else if (!is_as_long && (!agrees || (is_whole && older.size() > size_))) {
    place_.presence = Presence::LEFT_ALONE;
  }
}

awaitable<bool> NewVersion::put_in_place() {
  const ScopedCount finishing(services_.waits);
  while (!co_await services_.finisher.finish(part_, std::exchange(unwritten_, {}), place_)) {
    place_.begun = part_->begun();
    if (co_await services_.destination.recognise(key_, place_, place_.trace.name, false)) {
      co_return false;
    }
    if (place_.is_on_record) {
      place_.presence = Presence::LEFT_ALONE;
      co_return false;
    }
    if (place_.trace.replaces) {  // an older file, which must stay then, unless it has gone
      place_.trace.replaces = false;
      place_.existing.reset();
    } else {
      co_await services_.destination.rename(key_, place_);
    }
  }
  place_.begun.reset();
  co_return true;
}

}  // namespace qv_sdk::transfer
