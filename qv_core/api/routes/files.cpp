/*
 * Serves a project's files and what is recorded about them. A request names an item by its key;
 * the records turn the key into a path, and the path must lead to a place inside the project's
 * destination before the file is used. Records are read in the core's pool, while work on the
 * files runs on threads that the disk service chooses by path. Lists, thumbnails and covers build
 * on the same two steps, and changes to items go through the files service.
 */
#include <map>

#include "qv_core/api/project_form.hpp"
#include "qv_core/api/routes/handlers.hpp"
#include "qv_core/api/services.hpp"
#include "qv_core/api/serving.hpp"
#include "qv_core/filename.hpp"
#include "qv_core/http/served_file.hpp"
#include "qv_core/run/file_list.hpp"
#include "qv_core/thumbs/kinds.hpp"
#include "qv_sdk/loop/race.hpp"
#include "qv_sdk/platform/disks.hpp"
#include "qv_sdk/platform/real_path.hpp"

namespace qv_core::api {
namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;
using storage::ItemState;

constexpr const char* NO_ITEM = "no such item";
constexpr const char* NO_FILE = "no file for this item";
constexpr const char* NO_PICTURE = "this file has no picture in it";

/// Up to this many files are counted anew for each page of their list, which takes a millisecond.
constexpr std::int64_t MAX_RECOUNTED = 10'000;

constexpr ClockSeconds THUMB_BUDGET{3.0};  ///< how long a request waits while its thumbnail is made

/// Returns `look(records)`, or a default value if the project has no records.
auto read_records(const Call& call, const std::string& project_id, const auto& look) {
  // The project is looked up while the captures are made, before the pool gets the work, so an
  // unknown id throws right here. `look` is copied into the work, since the caller's own may be
  // gone by the time it runs.
  const CoreServices& core = call.services;
  return core.pool.run(
      [=, plugin_id = core.projects.get(project_id).plugin_id, project_dir = core.paths.project_dir(project_id)] {
        return run::with_existing_records(project_dir, plugin_id, look);
      });
}

// An item without a recorded path gives an empty result, which `locate_file` turns into 404.
auto path_of(const Call& call, const std::string& project_id, const std::string& key) {
  return read_records(call, project_id, [=](run::ProjectRegistry& records) { return records.files().path_of(key); });
}

/// Where an item's file is, if it is there at all.
struct FileLocation {
  fs::path path;
  loop::ThreadPool* threads;  ///< for work on the file
};

/// `recorded` is the path in the project's records. Throws HttpError 404 if it leads nowhere in the destination.
awaitable<FileLocation> locate_file(const Call& call, std::string project_id, std::optional<std::string> recorded) {
  if (!recorded) {
    throw http::HttpError(404, NO_FILE);
  }
  // A copy, since the coroutine waits twice below and the project may change meanwhile.
  const fs::path destination = call.services.projects.get(project_id).destination;
  // The threads are chosen by the file's whole path, not by the destination alone, because a link
  // below it can lead to another disk.
  loop::ThreadPool* const threads = co_await call.services.disks.threads_for(destination / to_path(*recorded));
  // Runs on those threads because it may have to ask the disk. A path that leads outside gets the
  // same 404 as an item without a file.
  auto path = co_await threads->run([=] { return inside_destination(destination, *recorded); });
  if (!path) {
    throw http::HttpError(404, NO_FILE);
  }
  co_return FileLocation{*std::move(path), threads};
}

/// Like `locate_file`, but also throws if no file is there.
awaitable<FileLocation> locate_existing_file(const Call& call, std::string project_id,
                                             std::optional<std::string> recorded) {
  FileLocation location = co_await locate_file(call, std::move(project_id), std::move(recorded));
  // A folder doesn't count as a file, and an error while looking counts as absence instead of
  // throwing.
  const auto is_there = [path = location.path] {
    std::error_code unknown;
    return fs::is_regular_file(path, unknown);
  };
  if (!co_await location.threads->run(is_there)) {
    throw http::HttpError(404, NO_FILE);
  }
  co_return location;
}

/// Looks for the recorded files of a project. What it finds is never stored, since the disk may only be unplugged. A
/// file that a link has on another disk isn't looked for, and counts as there: that disk may not respond.
class RecordedFiles {
 public:
  // Resolving the destination asks the disk, so create this object on the disk's threads, as
  // `list_items` does.
  explicit RecordedFiles(const fs::path& destination) : destination_(qv_sdk::platform::real_path(destination)) {}

  // Works through `is_elsewhere_`, which it fills as it goes, so one object mustn't be used by
  // several threads at once.
  bool is_missing(const std::string& recorded) {
    const fs::path file = destination_ / to_path(recorded);
    // The key is the path up to its last slash: "a/b/c.jpg" gives "a/b/". For "c.jpg", `rfind`
    // returns `npos`, adding 1 makes that 0, and the key is empty. The mounts are asked once for
    // each such folder, not for each file.
    const auto [folder, is_new] = is_elsewhere_.try_emplace(recorded.substr(0, recorded.rfind('/') + 1));
    if (is_new) {
      folder->second = mounts_.path_on_other_disk(file.parent_path()).has_value();
    }
    std::error_code unknown;
    // The order matters: the file is followed only when neither its folder nor the file as a link
    // leads to another disk. A path outside the destination becomes an empty path, which is no
    // regular file, and so counts as missing.
    return !folder->second && !(fs::is_symlink(file, unknown) && mounts_.path_on_other_disk(file)) &&
           !fs::is_regular_file(inside_destination(destination_, recorded).value_or(fs::path()), unknown);
  }

 private:
  const fs::path destination_;
  const qv_sdk::platform::Mounts mounts_;
  std::map<std::string, bool> is_elsewhere_;  ///< by the files' folders, which thousands may share
};

// Takes the list out of `body`, so look at `keys` before this call, as `mark_items` does. The
// texts are converted in the pool, since a list may be long. The result is never null, though it
// may be empty.
awaitable<run::Keys> keys_in(const Call& call, JsonObject& body) {
  co_return co_await call.services.pool.run([list = body.move_out("keys")]() mutable {
    return std::make_shared<const std::vector<std::string>>(texts_in(std::exchange(list, {})));
  });
}

// Tells three cases apart: absent or null means that the mark stays as it is, and otherwise the
// value sets or clears it. So {"favorite": false} clears one mark and doesn't touch `seen`.
std::optional<bool> mark_in(const JsonObject& body, std::string_view name) {
  return body[name].is_null() ? std::nullopt : std::optional(is_true(body[name]));
}

}  // namespace

// `is_running` isn't a parameter: `list_items` and `locate_item` set it themselves. Only the exact
// text "desc" reverses the order; "DESC" sorts upwards.
run::Selection ListQuery::bind(const RequestParameters& raw) {
  return {.state = OptionalQuery<>{"state"}.bind(raw),
          .unseen = Query<bool>{"unseen", false}.bind(raw),
          .favorite = Query<bool>{"favorite", false}.bind(raw),
          .category = OptionalQuery<>{"category"}.bind(raw),
          .search = OptionalQuery<>{"search"}.bind(raw),
          .order = Query<>{"order", std::string(run::ARRIVAL)}.bind(raw),
          .descending = Query<>{"dir", "asc"}.bind(raw) == "desc"};
}

awaitable<http::Response> list_items(const Call& call, std::string project_id, run::Selection selection,
                                     std::optional<std::int64_t> since, std::int64_t offset, std::int64_t limit) {
  // A default one is what `read_records` returns for a project without records, so that project
  // gets an empty page and no error.
  struct Found {
    run::Listing listing{};
    run::Counts counts{};
  };
  run::RunManager& runs = call.services.runs;
  const Project project = call.services.projects.get(project_id);
  const auto known = co_await runs.counts_of(project);
  // Has to be set before `look` is made, since the lambda copies the selection.
  selection.is_running = runs.is_running(project_id);
  const auto look = [=](run::ProjectRegistry& records) {
    // A known total of 10,000 is still counted anew, while 10,001 uses the known counts. Without
    // known counts, the records are counted whatever their number.
    const run::Counts counts = known && known->total > MAX_RECOUNTED ? *known : records.counts();
    return Found{records.files().listing(selection, {since, offset, limit}, counts), counts};
  };
  Found found = co_await read_records(call, project_id, look);
  // Runs on the disk's threads because it looks for the files of the page. The JSON is written
  // there too, once every row has its `missing` member.
  auto write_response = [is_running = selection.is_running, destination = project.destination,
                         found = std::move(found)]() mutable {
    auto& [listing, counts] = found;
    RecordedFiles files(destination);
    for (Json& item : listing.items) {
      auto& row = *item.get_if<JsonObject>();
      // Only a finished item with a path is looked for. Any other gets an empty text here, and so
      // `missing` is false.
      const std::string path = row["state"] == Json(ItemState::DONE) ? optional_text(row["path"]).value_or("") : "";
      row.set("missing", !path.empty() && files.is_missing(path));
    }
    // Without a run nothing can be active, so items that the records still count as active are
    // shown as pending.
    return http::json_response(JsonObject{{"items", std::move(listing.items)},
                                          {"matched", listing.matched},
                                          {"offset", listing.offset},
                                          {"latest_seq", listing.latest_landed},
                                          {"counts", (is_running ? counts : counts.active_as_pending()).to_dict()}});
  };
  co_return co_await call.services.disks.run(project.destination, std::move(write_response));
}

awaitable<JsonObject> locate_item(const Call& call, std::string project_id, std::string key, run::Selection selection) {
  // Set as in `list_items`: the index fits a list only if both used the same selection.
  selection.is_running = call.services.runs.is_running(project_id);
  const auto look = [=](run::ProjectRegistry& records) { return records.files().locate(key, selection); };
  const auto index = co_await read_records(call, project_id, look);
  // A project without records ends here too, since `read_records` then returns an empty index.
  if (!index) {
    throw http::HttpError(404, NO_ITEM);
  }
  co_return JsonObject{{"index", *index}};
}

awaitable<JsonObject> item_meta(const Call& call, std::string project_id, std::string key) {
  const auto look = [=](run::ProjectRegistry& records) { return records.files().meta_of(key); };
  // An item without such data gets empty fields, not a 404.
  co_return (co_await read_records(call, project_id, look))
      .value_or(JsonObject{{"fields", JsonObject()}, {"dropped", 0}});
}

awaitable<JsonObject> mark_items(const Call& call, std::string project_id, JsonObject body) {
  // Called for its exception, so an unknown project is refused before the body is judged.
  call.services.projects.get(project_id);
  const bool has_keys = !body["keys"].is_null();
  // Exactly one of the two must be given. With neither, false equals false and the request is
  // refused; with both, true equals true. Only a difference passes.
  if (has_keys == (body["scope"] == Json("all"))) {  // a forgotten member must never mark every file
    throw http::HttpError(400, "give either keys or scope=all, not both");
  }
  if (has_keys && !body["keys"].is<JsonArray>()) {
    throw http::HttpError(400, "keys must be a list");
  }
  const run::Marks marks{.seen = mark_in(body, "seen"), .favorite = mark_in(body, "favorite")};
  if (!marks.seen && !marks.favorite) {
    throw http::HttpError(400, "nothing to set: give seen or favorite");
  }
  // Null stands for all files. An empty list stays distinct from it, since `keys_in` never returns
  // null.
  const run::Keys keys = has_keys ? co_await keys_in(call, body) : nullptr;
  co_return JsonObject{{"marked", co_await call.services.files.mark(project_id, keys, marks)}};
}

awaitable<JsonObject> discard_items(const Call& call, std::string project_id, JsonObject body) {
  call.services.projects.get(project_id);
  const run::Keys keys = co_await keys_in(call, body);
  // Unlike in `mark_items`, there is no way to mean all files here.
  if (keys->empty()) {
    throw http::HttpError(400, "keys must be a non-empty list");
  }
  const auto [discarded, removal] = co_await call.services.files.discard(project_id, keys);
  co_return JsonObject{
      {"discarded", discarded}, {"files_removed", removal.files_removed}, {"files_kept", removal.files_kept}};
}

awaitable<JsonObject> rename_item(const Call& call, std::string project_id, JsonObject body) {
  call.services.projects.get(project_id);
  const auto* const key = body["key"].get_if<std::string>();
  const auto* const name = body["name"].get_if<std::string>();
  // An empty name passes this test: judging the name is left to `check_file_name`, whose result is
  // what the file is renamed to.
  if (key == nullptr || key->empty() || name == nullptr) {
    throw http::HttpError(400, "give a key and a name");
  }
  const std::string path = co_await call.services.files.rename(project_id, *key, filename::check_file_name(*name));
  co_return JsonObject{{"key", *key}, {"path", path}};
}

awaitable<http::Response> project_file(const Call& call, std::string project_id, std::string key) {
  // `locate_file` is enough, since opening the file below shows whether it is there.
  const auto [path, threads] = co_await locate_file(call, project_id, co_await path_of(call, project_id, key));
  const auto open = [path] {
    auto found = http::ServedFile::open(path);
    std::string type = found ? content_type_of(path, *found) : "";
    return std::pair(std::move(found), std::move(type));
  };
  const auto [file, type] = co_await threads->run(open);
  if (!file) {
    throw http::HttpError(404, NO_FILE);
  }
  // A client that already has this version gets 304 with the tag and no content. The serving
  // headers are added to either response.
  http::Response response = http::matches_etag(call.request, file->etag())
                                ? http::Response{304, {{"ETag", file->etag()}}}
                                : file->response(call.request, type, *threads);
  response.headers.add(serving_headers(path, call.request));
  co_return response;
}

awaitable<JsonObject> project_file_where(const Call& call, std::string project_id, std::string key) {
  // Nothing opens the file here, so its existence has to be checked explicitly.
  const FileLocation location =
      co_await locate_existing_file(call, project_id, co_await path_of(call, project_id, key));
  co_return JsonObject{{"path", location.path.string()}};
}

namespace {

// Tries the cheapest source first: the stored thumbnail, and only then the file itself. The answer
// is 404 without a file or for a kind that has no thumbnails, 422 if no picture can be had from
// it, and 202 if making one takes too long.
awaitable<http::Response> find_thumb(const Call& call, std::string project_id, std::string item, bool is_last_try) {
  CoreServices& core = call.services;
  const auto look = [=](run::ProjectRegistry& records) { return records.thumbs().thumb_state(item); };
  const std::optional<run::ThumbState> state = co_await read_records(call, project_id, look);
  if (!state || !state->has_file()) {
    throw http::HttpError(404, NO_FILE);
  }
  if (!co_await core.thumbs.can_make(to_path(*state->path))) {
    throw http::HttpError(404, "no thumbnail for this kind of file");
  }
  const fs::path project_dir = core.paths.project_dir(project_id);
  if (state->fresh()) {  // also when the file itself is on a disk that isn't plugged in
    // If the stored thumbnail can't be read although the records call it fresh, the code goes on
    // and makes it again.
    if (auto cached = co_await core.thumbs.read(project_dir, item)) {
      const std::string tag = thumb_etag(*state->thumb_at);
      if (!http::matches_etag(call.request, tag)) {
        co_return thumb_response(*std::move(cached), tag);
      }
      http::Response unchanged{304, {{"ETag", tag}}};
      unchanged.headers.add(THUMB_HEADERS);
      co_return unchanged;
    }
  }
  // Comes before the test for `refused`, so a file that has gone gives 404 and not 422.
  const FileLocation location = co_await locate_existing_file(call, project_id, state->path);
  if (state->refused()) {
    throw http::HttpError(422, NO_PICTURE);
  }
  const thumbs::ThumbRequest request{project_dir, item, location.path,
                                     core.projects.get(project_id).plugin_id.value_or("")};
  // The result has three layers. An empty `result` means that the 3 seconds ran out, an empty
  // `thumb` that the attempt came to nothing, and a `thumb` without data that the file gave no
  // picture. Only the second is worth another try.
  auto result = co_await loop::with_timeout(core.thumbs.make_now(request), qv_sdk::system_clock(), THUMB_BUDGET);
  if (!result) {
    co_return http::Response{202, {{"Retry-After", "2"}}};
  }
  auto& thumb = *result;
  if (!thumb && !is_last_try) {  // the file was renamed meanwhile, or the drawing process was killed
    // Starts again from the records, and so finds the new path after a rename. The flag limits
    // this to one repetition.
    co_return co_await find_thumb(call, std::move(project_id), std::move(item), /*is_last_try=*/true);
  }
  if (!thumb || !thumb->data) {
    throw http::HttpError(422, NO_PICTURE);
  }
  // Sent without a tag: `state` was read before this thumbnail was made, so its `thumb_at` doesn't
  // belong to it.
  co_return thumb_response(*std::move(thumb->data));
}

}  // namespace

awaitable<http::Response> project_thumb(const Call& call, std::string project_id, std::string item) {
  return find_thumb(call, std::move(project_id), std::move(item), /*is_last_try=*/false);
}

awaitable<JsonObject> set_project_cover(const Call& call, std::string project_id, JsonObject body, std::string locale) {
  CoreServices& core = call.services;
  const std::string key = text_or_empty(body["key"]);
  const auto origin = core.covers.origin(core.paths.project_dir(project_id), key);
  const fs::path source =
      (co_await locate_existing_file(call, project_id, co_await path_of(call, project_id, key))).path;
  // The file itself is sharper than its thumbnail. For a video, the thumbnail is the very frame that the person has
  // chosen.
  bool is_saved = !thumbs::is_video(source) && co_await core.covers.save(origin, source);
  // Also reached when another kind of file couldn't be saved as a cover. The thumbnail is only
  // read, never made here, so a video without a stored one ends in 422.
  if (!is_saved) {
    const auto thumbnail = co_await core.thumbs.read(origin->project_dir, key);
    is_saved = thumbnail && co_await core.covers.save(origin, *thumbnail);
  }
  if (!is_saved) {
    throw http::HttpError(422, NO_PICTURE);
  }
  // Published only once the cover is saved, so that whoever reacts to the change finds the new
  // one.
  core.publish_change(project_id, "updated");
  co_return co_await core.pool.run([form = ProjectForm(core, std::move(locale)),
                                    project = core.projects.get(project_id)] { return form.brief(project); });
}

awaitable<http::Response> project_cover(const Call& call, std::string project_id) {
  const CoreServices& core = call.services;
  // Called for its exception, so an unknown project isn't reported as one without a cover.
  core.projects.get(project_id);
  // The cover lies in the project's own folder, not in its destination, so the core's pool reads
  // it and no disk threads are asked for.
  const auto cover = co_await core.pool.run(
      [path = thumbs::cover_path(core.paths.project_dir(project_id))] { return http::ServedFile::open(path); });
  if (!cover) {
    throw http::HttpError(404, "this project has no cover");
  }
  http::Response response = cover->response(call.request, "image/webp", core.pool);
  response.headers.add(THUMB_HEADERS);
  co_return response;
}

}  // namespace qv_core::api
