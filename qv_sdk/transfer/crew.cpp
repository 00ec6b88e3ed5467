#include "qv_sdk/transfer/crew.hpp"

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

constexpr Logger LOG("qv_sdk.transfer.crew");

constexpr RealSeconds LAST_MOMENT{0.5};           // for files that are whole when a stop comes
constexpr RealSeconds UNTIL_THERE_IS_ROOM{0.02};  // between two attempts to emit, while the core is behind
constexpr std::size_t MOST_UNSETTLED = 1000;

constexpr const char* FILTERED = "filtered";  // the reason if the plug-in gives none

/// Replaces what isn't UTF-8. The parameters may quote a server, and no frame could carry its bytes.
JsonObject as_text(const JsonObject& params) {
  return text::object_of(params, [](const std::string&, const Json& value) {
    const auto* const said = value.get_if<std::string>();
    return said == nullptr ? value : Json(text::replace_invalid(*said));
  });
}

}  // namespace

/// How a file that was started counts in its bucket: as working, or as aside.
struct Crew::Turn {
  Crew& crew;
  Bucket& bucket;
  bool is_aside = false;

  void step(bool aside) {
    if (std::exchange(is_aside, aside) != aside) {
      bucket.working += aside ? -1 : 1;
      bucket.aside += aside ? 1 : -1;
      crew.bring_forward(bucket);
    }
  }

  void end() {
    --(is_aside ? bucket.aside : bucket.working);
    crew.bring_forward(bucket);
  }
};

void Crew::add(const std::string& host, Newcomer file) {
  Bucket& bucket = buckets_[services_.gates.limits_for(host).bucket];
  bucket.host = host;
  bucket.waiting.push_back(std::move(file));
  if (bucket.waiting.size() == 1) {  // otherwise those before it wait for room, too
    bring_forward(bucket);
  }
}

/// Starts files, up to twice as many as the host allows at once, so that the next is ready when a connection comes
/// free.
void Crew::bring_forward(Bucket& bucket) {
  const std::int64_t most = 2 * services_.gates.limits_for(bucket.host).connections;
  while (!bucket.waiting.empty() && bucket.working < most && bucket.aside < MOST_ASIDE) {
    ++bucket.working;
    files_.start(serve(bucket, std::move(bucket.waiting.front())));
    bucket.waiting.pop_front();
  }
}

awaitable<void> Crew::serve(Bucket& bucket, Newcomer newcomer) {
  Wanted file = Wanted::from_text(newcomer.form);
  const std::string key = file.key();
  if (const auto newer = services_.inheritance.take_newer(key)) {
    file = Wanted::from_text(*newer);
    newcomer.free_target.clear();  // it may have another name by now
  }
  Turn turn{*this, bucket};
  auto failure = co_await attempt(file, std::move(newcomer.free_target), turn);
  while (const auto newer = services_.inheritance.end(key, failure.has_value())) {
    file = Wanted::from_text(*newer);
    failure = co_await attempt(file, {}, turn);
  }
  services_.context->transfer_done(key);
  missed_.erase(key);
  if (failure && newcomer.is_inherited) {
    missed_.emplace(key, Missed{file.to_text(), *failure});
  } else {
    if (failure) {
      co_await report(file, *failure);
    }
    ended_.push_back(key);
  }
  turn.end();
  if (ended_.size() >= MOST_UNSETTLED) {
    co_await settle();
  }
}

/// Returns why the file can't be had, or `std::nullopt` if it has ended well.
awaitable<std::optional<work::TransferError>> Crew::attempt(const Wanted& file, PathText free_target, Turn& turn) {
  std::optional<std::filesystem::filesystem_error> unwritten;
  try {
    co_await see_to(file, std::move(free_target), turn);
    co_return std::nullopt;
  } catch (const work::TransferError& error) {
    co_return error;
  } catch (const std::filesystem::filesystem_error& error) {
    unwritten = error;
  } catch (const std::exception& error) {
    loop::rethrow_cancellation();
    LOG.because(std::current_exception()).error("fetching {} blew up", text::quote(file.key()));
    co_return work::TransferError("download.unexpected", {{"detail", work::in_short(error)}});
  }
  co_return co_await explain(file, *std::move(unwritten));
}

/// Returns why the file can't be written. If no other could be written either, ends the run and cancels all files, this
/// one included: nothing is reported of them, and they are still owed.
awaitable<work::TransferError> Crew::explain(const Wanted& file, std::filesystem::filesystem_error failure) {
  const bool is_every_files = co_await services_.loop.pool().run(
      [folders = services_.folders, failure] { return folders.end_run_for(failure); });
  if (is_every_files) {
    files_.close();
    files_.cancel();
    throw boost::system::system_error(boost::asio::error::operation_aborted);
  }
  if (failure.code() == std::errc::not_a_directory) {
    co_return work::TransferError("download.file_in_the_way", {{"path", failure.path1().string()}});
  }
  co_return work::TransferError("download.unwritable",
                                {{"path", file.relative_path()}, {"detail", failure.code().message()}});
}

awaitable<void> Crew::see_to(const Wanted& file, PathText free_target, Turn& turn) {
  const std::string key = file.key();
  std::optional<Place> place;
  if (!free_target.empty()) {
    place = services_.destination.place_at(file.relative_path(), std::move(free_target));
  } else if (services_.not_to_fetch->contains(key)) {
    place = co_await place_to_refresh(key);
    if (!place) {
      traceless_.push_back(key);
      co_return;
    }
  }
  const TransferLoop::Ending ending =
      co_await services_.transfer.fetch(file, std::move(place),
                                        {.progress =
                                             [this, &key](std::int64_t downloaded, std::optional<std::int64_t> total) {
                                               services_.context->transfer(key, downloaded, total);
                                             },
                                         .stepped = [&turn](bool is_aside) { turn.step(is_aside); }});
  if (const auto* const landed = std::get_if<Landed>(&ending)) {
    co_await report(file, *landed);
  } else {
    const std::string reason = std::get<Abort>(ending).reason_key.value_or("");
    co_await report(file, ItemResult::FILTERED, reason.empty() ? FILTERED : reason);
  }
  traceless_.push_back(key);
}

/// Returns the place of a file that the project has, if it is to be refreshed. Otherwise returns `std::nullopt`, and
/// removes what another run has begun of it.
awaitable<std::optional<Place>> Crew::place_to_refresh(std::string key) {
  Destination& destination = services_.destination;
  if (destination.rules().on_existing == OnExisting::REFRESH) {
    const auto name =
        co_await services_.loop.pool().run([items = CoreItems(services_.context), key] { return items.name_of(key); });
    if (name) {
      co_return co_await destination.place_of_own(std::move(key), *name);
    }
  }
  if (auto left = co_await destination.left_of(key)) {
    co_await destination.discard(std::move(key), *std::move(left));
  }
  co_return std::nullopt;
}

awaitable<void> Crew::report(const Wanted& file, const Landed& landed) {
  recognised_ += landed.was_there ? 1 : 0;
  JsonObject record = file.item;
  record.erase("relative_path");
  record.set("path", landed.name);
  if (landed.is_persons) {
    record.set("recognised", true);  // it isn't the project's to delete
  }
  const Json said(std::move(record));
  while (!services_.context->try_emit(said)) {
    co_await loop::sleep(UNTIL_THERE_IS_ROOM);
  }
}

awaitable<void> Crew::report(const Wanted& file, const work::TransferError& failure) {
  return report(file, ItemResult::FAILED, failure.key(), as_text(failure.params()));
}

/// Reports a file that has failed or was filtered. If the project has it already, that file stays, and only the journal
/// tells.
awaitable<void> Crew::report(const Wanted& file, ItemResult result, std::string reason, JsonObject params) {
  const Json record =
      Resolution{.key = file.key(), .result = result, .reason_key = reason, .params = params}.to_record();
  const std::string name(text::after_last(file.relative_path(), "/"));
  params.update({{"key", file.key()}, {"name", name}, {"url", file.url()}});
  const bool is_refresh = services_.not_to_fetch->contains(file.key());
  const auto say = [&] {
    return is_refresh ? services_.context->try_log(reason, params, result == ItemResult::FAILED ? "error" : "filter")
                      : services_.context->try_emit(record);
  };
  while (!say()) {
    co_await loop::sleep(UNTIL_THERE_IS_ROOM);
  }
}

/// Lets the ledger forget the files that have ended, but only once the core has them on record.
awaitable<void> Crew::settle() {
  if (ended_.empty()) {
    co_return;
  }
  co_await services_.loop.pool().run([items = CoreItems(services_.context), ledger = services_.ledger,
                                      ended = std::exchange(ended_, {}), traceless = std::exchange(traceless_, {})] {
    items.catch_up();
    try {
      ledger->settle(ended);
      ledger->forget(traceless);
    } catch (const std::filesystem::filesystem_error& error) {
      LOG.warning("what has ended is left for the next run to settle: {}", error.what());
    }
  });
}

awaitable<void> Crew::finish() {
  co_await files_.wait();
  for (const auto& [key, file] : missed_) {
    co_await report(Wanted::from_text(file.form), file.failure);
    ended_.push_back(key);
  }
  co_await settle();
}

/// Also settles what has landed, if that is quick. Its traces name partial files that are gone, and from now on other
/// programs may use these names.
awaitable<void> Crew::stop() {
  co_await loop::stop_background(files_, LAST_MOMENT);
  try {
    co_await loop::with_limit(settle(), LAST_MOMENT);
  } catch (const std::exception& error) {
    loop::rethrow_cancellation();
    LOG.debug("what has landed is left for the next run to settle: {}", error.what());
  }
}

}  // namespace qv_sdk::transfer
