#include "qv_sdk/transfer/file_queue.hpp"

#include <algorithm>

#include "qv_sdk/loop/background.hpp"
#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/records.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_sdk::transfer {
namespace {

using text::Json;
using text::JsonObject;

constexpr Logger LOG("qv_sdk.transfer.file_queue");

constexpr RealSeconds LAST_MOMENT{0.5};           // for files that are whole when a stop comes
constexpr RealSeconds UNTIL_THERE_IS_ROOM{0.02};  // between two attempts to emit, while the core is behind
constexpr std::size_t MAX_UNREPORTED = 1000;

constexpr const char* FILTERED = "filtered";  // the reason if the plug-in gives none

/// Replaces what isn't UTF-8. The parameters may quote a server, and no frame could carry its bytes.
JsonObject as_text(const JsonObject& params) {
  return text::object_of(params, [](const std::string&, const Json& value) {
    const auto* const said = value.get_if<std::string>();
    return said == nullptr ? value : Json(text::replace_invalid(*said));
  });
}

}  // namespace

/// A file that was started. Its bucket counts it as active, or as idle while it only waits.
struct FileQueue::ActiveFile {
  FileQueue& queue;
  Bucket& bucket;
  bool is_idle = false;

  void set_idle(bool idle) {
    if (std::exchange(is_idle, idle) != idle) {
      bucket.active += idle ? -1 : 1;
      bucket.idle += idle ? 1 : -1;
      queue.start_next(bucket);
    }
  }

  void end() {
    --(is_idle ? bucket.idle : bucket.active);
    queue.start_next(bucket);
  }
};

void FileQueue::add(const std::string& host, QueuedFile file) {
  Bucket& bucket = buckets_[services_.gates.limits_for(host).bucket];
  bucket.host = host;
  if (file.decided_name.empty()) {
    enqueue(bucket, std::move(file));
  } else {
    enqueue_undecided(bucket, std::move(file));
  }
}

void FileQueue::enqueue(Bucket& bucket, QueuedFile file) {
  bucket.waiting.push_back(std::move(file));
  if (bucket.waiting.size() == 1) {  // otherwise those before it wait for room, too
    start_next(bucket);
  }
}

/// Lets a file wait until all names are known, or until another file is to get the same one.
void FileQueue::enqueue_undecided(Bucket& bucket, QueuedFile file) {
  const PlannedNames& names = services_.destination.planned_names();
  std::string name = services_.destination.folded(file.decided_name);
  if (names.are_all_known() || names.is_repeated(name)) {
    enqueue(bucket, std::move(file));
  } else {
    undecided_by_name_[std::move(name)].push_back(undecided_.size());
    undecided_.emplace_back(&bucket, std::move(file));
  }
}

void FileQueue::start_decided() {
  PlannedNames& names = services_.destination.planned_names();
  const auto start = [this](std::pair<Bucket*, QueuedFile>& waiting) {
    if (QueuedFile file = std::exchange(waiting.second, {}); !file.form.empty()) {  // or it has started before
      enqueue(*waiting.first, std::move(file));
    }
  };
  for (const std::string& name : names.take_repeated()) {
    for (const std::size_t index : undecided_by_name_[name]) {
      start(undecided_[index]);
    }
    undecided_by_name_.erase(name);
  }
  if (names.are_all_known()) {
    std::ranges::for_each(std::exchange(undecided_, {}), start);
    undecided_by_name_.clear();
  }
}

/// Starts files, up to twice as many as the host allows at once, so that the next is ready when a connection comes
/// free.
void FileQueue::start_next(Bucket& bucket) {
  const std::int64_t most = 2 * services_.gates.limits_for(bucket.host).connections;
  while (!bucket.waiting.empty() && bucket.active < most && bucket.idle < MAX_IDLE) {
    ++bucket.active;
    files_.start(process(bucket, std::move(bucket.waiting.front())));
    bucket.waiting.pop_front();
  }
}

awaitable<void> FileQueue::process(Bucket& bucket, QueuedFile queued) {
  Wanted file = Wanted::from_text(queued.form);
  const std::string key = file.key();
  const auto renew = [&](std::string newer) {  // it may have another name by now
    queued = {.form = std::move(newer), .is_inherited = queued.is_inherited};
    file = Wanted::from_text(queued.form);
  };
  if (auto newer = services_.inherited.take_newer(key)) {
    renew(*std::move(newer));
  }
  ActiveFile active{*this, bucket};
  Outcome outcome = co_await try_fetch(file, queued, active);
  while (!outcome.undecided) {
    auto newer = services_.inherited.end(key, outcome.failure.has_value());
    if (!newer) {
      break;
    }
    renew(*std::move(newer));
    outcome = co_await try_fetch(file, queued, active);
  }
  if (outcome.undecided) {
    queued.free_target.clear();
    queued.decided_name = std::move(outcome.undecided->name);
    active.end();
    enqueue_undecided(bucket, std::move(queued));
    co_return;
  }
  const std::optional<work::TransferError>& failure = outcome.failure;
  failed_.erase(key);
  if (failure && queued.is_inherited) {
    failed_.emplace(key, FailedFile{file.to_text(), *failure});
  } else {
    if (failure) {
      co_await report(file, *failure);
    }
    ended_.push_back(key);
  }
  services_.context->transfer_done(key);  // once it counts as ended, or the bar would go back for a moment
  active.end();
  if (ended_.size() >= MAX_UNREPORTED) {
    co_await forget_ended();
  }
}

awaitable<FileQueue::Outcome> FileQueue::try_fetch(const Wanted& file, const QueuedFile& queued, ActiveFile& active) {
  std::optional<std::filesystem::filesystem_error> unwritten;
  try {
    co_return Outcome{.undecided = co_await fetch_file(file, queued, active)};
  } catch (const work::TransferError& error) {
    co_return Outcome{error};
  } catch (const Stopped&) {  // before the core has said whose a name is, or the plug-in whether it wants the file
    end_all();
  } catch (const std::filesystem::filesystem_error& error) {
    unwritten = error;
  } catch (const std::exception& error) {
    loop::rethrow_cancellation();
    LOG.because(std::current_exception()).error("fetching {} blew up", text::quote(file.key()));
    co_return Outcome{work::TransferError("download.unexpected", {{"detail", work::in_short(error)}})};
  }
  co_return Outcome{co_await explain_failure(file, *std::move(unwritten))};
}

/// Cancels all files, the caller's included: nothing is reported of them, and they are still owed.
void FileQueue::end_all() {
  files_.close();
  files_.cancel();
  throw boost::system::system_error(boost::asio::error::operation_aborted);
}

/// Returns why the file can't be written. If no other could be written either, ends the run and all files.
awaitable<work::TransferError> FileQueue::explain_failure(const Wanted& file,
                                                          std::filesystem::filesystem_error failure) {
  const bool is_every_files = co_await services_.loop.pool().run(
      [folders = services_.folders, failure] { return folders.end_run_for(failure); });
  if (is_every_files) {
    end_all();
  }
  if (failure.code() == std::errc::file_too_large) {
    co_return work::TransferError("download.too_large_for_disk", {{"path", file.relative_path()}});
  }
  if (failure.code() == std::errc::not_a_directory) {
    co_return work::TransferError("download.file_in_the_way", {{"path", failure.path1().string()}});
  }
  co_return work::TransferError("download.unwritable",
                                {{"path", file.relative_path()}, {"detail", failure.code().message()}});
}

/// Returns `std::nullopt` once the file has ended well.
awaitable<std::optional<Undecided>> FileQueue::fetch_file(const Wanted& file, const QueuedFile& queued,
                                                          ActiveFile& active) {
  const std::string key = file.key();
  std::optional<Place> place;
  if (!queued.free_target.empty()) {
    place = services_.destination.place_at(file.relative_path(), queued.free_target);
  } else if (is_settled(key)) {
    place = co_await place_to_refresh(key);
    if (!place) {
      traceless_.push_back(key);
      co_return std::nullopt;
    }
  } else if (!queued.decided_name.empty()) {
    // Most are there, and needn't wait behind others that are fetched. Those with one title take turns, or a new one
    // would get a high number.
    Destination& destination = services_.destination;
    const bool is_alone = !destination.planned_names().is_repeated(destination.folded(queued.decided_name));
    active.set_idle(is_alone);
    place = co_await destination.place_for(file, queued.decided_name);
    active.set_idle(false);
  }
  const Observer observer{.progress =
                              [this, &key](std::int64_t downloaded, std::optional<std::int64_t> total) {
                                services_.context->transfer(key, downloaded, total);
                              },
                          .idle_changed = [&active](bool is_idle) { active.set_idle(is_idle); }};
  TransferLoop::FetchResult result = co_await services_.transfers.fetch(file, place, observer);
  if (auto* const undecided = std::get_if<Undecided>(&result)) {
    co_return std::move(*undecided);
  }
  if (const auto* const landed = std::get_if<FileInPlace>(&result)) {
    co_await report(file, *landed);
    const bool is_new_to_core = place->presence == Presence::LANDED;
    if (is_new_to_core && services_.destination.rules().refreshes() && adopted_.insert(key).second) {
      place.reset();
      co_return co_await fetch_file(file, queued, active);  // it may be out of date, like any other that is there
    }
  } else if (const auto* const refusal = std::get_if<Abort>(&result)) {
    const std::string reason = refusal->reason_key.value_or("");
    co_await report(file, ItemResult::FILTERED, reason.empty() ? FILTERED : reason);
  } else {
    ++left_alone_;  // a report would put the changed file on record, and the next run would replace it
  }
  traceless_.push_back(key);
  co_return std::nullopt;
}

/// Returns whether the file needn't be fetched: the core has it on record, or the person doesn't want it.
bool FileQueue::is_settled(const std::string& key) const {
  return services_.not_to_fetch->contains(key) || adopted_.contains(key);
}

/// Returns the place of a file that the project has, if it is to be refreshed. Otherwise returns `std::nullopt`, and
/// removes what another run has begun of it.
awaitable<std::optional<Place>> FileQueue::place_to_refresh(std::string key) {
  Destination& destination = services_.destination;
  if (destination.rules().refreshes()) {
    auto file =
        co_await services_.loop.pool().run([items = CoreItems(services_.context), key] { return items.file_of(key); });
    if (file) {
      co_return co_await destination.place_on_record(std::move(key), *std::move(file));
    }
  }
  auto refreshed = co_await destination.place_if_landed(key);
  if (refreshed && services_.thrown_away.contains(key)) {
    co_await destination.discard(std::move(key), *refreshed);
    refreshed.reset();
  }
  co_return refreshed;
}

awaitable<void> FileQueue::report(const Wanted& file, const FileInPlace& landed) {
  recognised_ += landed.was_there ? 1 : 0;
  JsonObject record = file.item;
  record.erase("relative_path");
  record.set("path", landed.name);
  if (landed.is_persons) {
    record.set("recognised", true);  // it isn't the project's to delete
  }
  if (landed.size) {
    record.set("size", *landed.size);
  }
  if (landed.version) {
    record.set("version", landed.version->to_json());
  }
  const Json said(std::move(record));
  while (!services_.context->try_emit(said)) {
    co_await loop::sleep(UNTIL_THERE_IS_ROOM);
  }
}

awaitable<void> FileQueue::report(const Wanted& file, const work::TransferError& failure) {
  return report(file, ItemResult::FAILED, failure.key(), as_text(failure.params()));
}

/// Reports a file that has failed or was filtered. If the project has it already, that file stays, and only the journal
/// tells.
awaitable<void> FileQueue::report(const Wanted& file, ItemResult result, std::string reason, JsonObject params) {
  const Json record =
      Resolution{.key = file.key(), .result = result, .reason_key = reason, .params = params}.to_record();
  const std::string name(text::after_last(file.relative_path(), "/"));
  params.update({{"key", file.key()}, {"name", name}, {"url", file.url()}});
  const bool is_refresh = is_settled(file.key());
  const auto say = [&] {
    return is_refresh ? services_.context->try_log(reason, params, result == ItemResult::FAILED ? "error" : "filter")
                      : services_.context->try_emit(record);
  };
  while (!say()) {
    co_await loop::sleep(UNTIL_THERE_IS_ROOM);
  }
}

/// Lets the ledger forget the files that have ended, but only once the core has them on record.
awaitable<void> FileQueue::forget_ended() {
  if (ended_.empty()) {
    co_return;
  }
  co_await services_.loop.pool().run([items = CoreItems(services_.context), ledger = services_.ledger,
                                      ended = std::exchange(ended_, {}), traceless = std::exchange(traceless_, {})] {
    items.catch_up();
    try {
      ledger->remove_owed(ended);
      ledger->remove_traces(traceless);
    } catch (const std::filesystem::filesystem_error& error) {
      LOG.warning("what has ended is left for the next run to settle: {}", error.what());
    }
  });
}

awaitable<void> FileQueue::finish(bool are_some_missing) {
  if (services_.transfers.asks_for_names()) {
    co_await files_.wait();  // not all have their names before
  }
  services_.destination.planned_names().close(are_some_missing);
  start_decided();
  co_await files_.wait();
  for (const auto& [key, file] : failed_) {
    co_await report(Wanted::from_text(file.form), file.failure);
    ended_.push_back(key);
  }
  co_await forget_ended();
}

/// Also settles what has landed, if that is quick. Its traces name partial files that are gone, and from now on other
/// programs may use these names.
awaitable<void> FileQueue::stop() {
  co_await loop::stop_background(files_, LAST_MOMENT);
  try {
    co_await loop::with_timeout(forget_ended(), LAST_MOMENT);
  } catch (const std::exception& error) {
    loop::rethrow_cancellation();
    LOG.debug("what has landed is left for the next run to settle: {}", error.what());
  }
}

}  // namespace qv_sdk::transfer
