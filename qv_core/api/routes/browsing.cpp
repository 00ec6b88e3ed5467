/*
 * Lets a person walk through folders and create new ones. Work on a given path goes through the
 * disk service, and the coroutine waits for its result. The list of roots needs no path, so it is
 * answered directly.
 */
#include "qv_core/api/browse.hpp"
#include "qv_core/api/routes/handlers.hpp"
#include "qv_core/api/services.hpp"

namespace qv_core::api {
namespace {

using qv_sdk::text::JsonArray;
using qv_sdk::text::JsonObject;

JsonArray wire_form(const std::vector<browse::Entry>& entries) {
  return qv_sdk::text::array_of(
      entries, [](const auto& entry) { return JsonObject{{"name", entry.name}, {"path", entry.path}}; });
}

}  // namespace

awaitable<JsonObject> browse_folder(const Call& call, std::optional<std::string> path) {
  // An empty path counts as none. Only this answer has `root` set to true, with null for both
  // `path` and `parent`.
  if (!path || path->empty()) {
    co_return JsonObject{
        {"path", nullptr}, {"parent", nullptr}, {"entries", wire_form(browse::roots())}, {"root", true}};
  }
  const browse::Listing found =
      co_await call.services.disks.run(browse::typed_path(*path), [path] { return browse::listing(*path); });
  co_return JsonObject{
      {"path", found.resolved}, {"parent", found.parent}, {"entries", wire_form(found.children)}, {"root", false}};
}

awaitable<JsonObject> create_directory(const Call& call, JsonObject body) {
  const std::string path = text_member(body["path"]);
  // The work gets its own copies of both texts. The answer has the path that `create` returns, not
  // the folder that was asked for.
  const std::string created = co_await call.services.disks.run(
      browse::typed_path(path), [path, name = text_member(body["name"])] { return browse::create(path, name); });
  co_return JsonObject{{"path", created}};
}

}  // namespace qv_core::api
