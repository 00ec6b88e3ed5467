/*
 * Maps the exceptions of the subsystems to HTTP statuses by their type. `throw_as_http` rethrows
 * the stored failure and lets the first matching clause replace it with an HttpError, which then
 * leaves the function, as sibling clauses don't catch what one of them throws. Most clauses pass
 * on the message alone, while those that go through `refuse` add a code that clients can tell
 * apart. A type without a clause passes through unchanged, so control never returns to the caller.
 */
#include <filesystem>

#include "qv_core/api/browse.hpp"
#include "qv_core/api/router.hpp"
#include "qv_core/bookmarks.hpp"
#include "qv_core/catalog/project_recipes.hpp"
#include "qv_core/disk_threads.hpp"
#include "qv_core/filename.hpp"
#include "qv_core/http/response.hpp"
#include "qv_core/mcp/client_config.hpp"
#include "qv_core/platform/space.hpp"
#include "qv_core/run/file_changes.hpp"
#include "qv_core/run/status.hpp"
#include "qv_core/settings/checks.hpp"
#include "qv_core/trash.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::api {

namespace text = qv_sdk::text;

namespace {

/// For a refusal that the interface puts into words itself, by its `code`.
[[noreturn]] void refuse(unsigned status, std::string_view code, const std::exception& refusal) {
  throw http::HttpError(status, text::JsonObject{{"code", code}, {"message", refusal.what()}});
}

// The switch has no default, so a compiler can warn when a new kind isn't handled. FAILED leaves
// the switch to share the final return, which also covers a value outside the enumeration.
unsigned status_of(catalog::InstallRefused::Kind kind) {
  switch (kind) {
    case catalog::InstallRefused::Kind::UNKNOWN:
      return 404;
    case catalog::InstallRefused::Kind::TOO_NEW:
      return 409;
    case catalog::InstallRefused::Kind::FAILED:
      break;
  }
  return 502;
}

}  // namespace

// One clause for each type of refusal. A derived type must stand before its base, and the compiler insists on that.
void throw_as_http(const std::exception_ptr& failure) {
  try {
    // An exception_ptr doesn't reveal its type, so throwing it again is the way to select a
    // clause.
    std::rethrow_exception(failure);
  } catch (const browse::BrowseError& refusal) {
    throw http::HttpError(400, refusal.what());
  } catch (const settings::SettingsError& refusal) {
    throw http::HttpError(400, refusal.what());
  } catch (const UnknownProject& refusal) {
    throw http::HttpError(404, "no project " + refusal.id());
  } catch (const ProjectError& refusal) {
    throw http::HttpError(400, refusal.what());
  } catch (const run::UnknownRun& refusal) {
    throw http::HttpError(404, refusal.what());
  } catch (const run::RunError& refusal) {
    throw http::HttpError(409, refusal.what());
  } catch (const run::FileError& refusal) {
    throw http::HttpError(409, refusal.what());
  } catch (const run::UnreadableRecords& refusal) {
    // Replaces bytes that aren't valid UTF-8, which a JSON response can't carry.
    throw http::HttpError(409, text::replace_invalid(refusal.what()));
  } catch (const mcp::ClientConfigError& refusal) {
    refuse(409, refusal.code(), refusal);
  } catch (const catalog::InstallRefused& refusal) {
    // The kind decides both parts: TOO_NEW, for example, gives a 409 whose code is the text of
    // that kind.
    refuse(status_of(refusal.kind()), text::text_of(refusal.kind()), refusal);
  } catch (const catalog::NotCatalogRecipe& refusal) {
    refuse(409, "not_catalog", refusal);
  } catch (const catalog::SubmitFailed& failure) {
    refuse(502, "failed", failure);
  } catch (const catalog::BadRequest& refusal) {
    throw http::HttpError(422, refusal.what());
  } catch (const filename::BadFileName& refusal) {
    throw http::HttpError(400, refusal.what());
  } catch (const UnknownRecord& refusal) {
    throw http::HttpError(404, "no trash record " + refusal.id());
  } catch (const bookmarks::UnknownBookmark& refusal) {
    throw http::HttpError(404, refusal.what());
  } catch (const bookmarks::FixedRoot& refusal) {
    throw http::HttpError(400, refusal.what());
  } catch (const bookmarks::FolderLoop& refusal) {
    throw http::HttpError(409, refusal.what());
  } catch (const bookmarks::IconTooBig& refusal) {
    throw http::HttpError(413, refusal.what());
  } catch (const bookmarks::BadBookmark& refusal) {
    throw http::HttpError(422, refusal.what());
  } catch (const DiskTimeout& failure) {
    throw http::HttpError(503, failure.what());
  } catch (const qv_sdk::SealingFailed& failure) {  // a 500 with its message, since only the person can mend it
    throw http::HttpError(500, failure.what());
  } catch (const storage::DatabaseError& failure) {
    // Only a full disk gets a status of its own, 507. Other database errors are no refusals.
    if (failure.is_out_of_space()) {
      throw http::HttpError(507, text::replace_invalid(failure.what()));
    }
    // A bare `throw` passes on the original exception with its full type, where `throw failure`
    // would copy it as a DatabaseError.
    throw;
  } catch (const std::filesystem::filesystem_error& failure) {
    if (platform::is_out_of_space(failure.code())) {
      // Names the first path of the failed operation. File names may hold arbitrary bytes on some
      // platforms, hence the replacement.
      throw http::HttpError(507,
                            "there is no room left on the disk for " + text::replace_invalid(failure.path1().string()));
    }
    throw;
  }
}

}  // namespace qv_core::api
