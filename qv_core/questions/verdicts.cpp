/*
 * Keeps verdicts in memory by plug-in and exact address, each with the time of its storing. A
 * caller reads the generation, asks the plug-in, and hands the number back with the verdict, so
 * that an answer overtaken by a change is dropped. Age matters to `recall` alone; `preview_of`
 * reads the same entries however old they are.
 */
#include "qv_core/questions/verdicts.hpp"

#include "qv_sdk/probe.hpp"

namespace qv_core::questions {

using qv_sdk::Verdict;
using qv_sdk::text::Json;
using qv_sdk::text::JsonObject;

std::optional<JsonObject> Verdicts::recall(std::string_view plugin_id, std::string_view url) const {
  const auto found = verdicts_.find(Key(plugin_id, url));
  if (found == verdicts_.end()) {
    return std::nullopt;
  }
  const auto& [verdict, at] = found->second;
  const Json& verdict_text = verdict["verdict"];
  const bool is_temporary = verdict_text == Json(Verdict::UNREACHABLE) || verdict_text == Json(Verdict::AUTH_REQUIRED);
  // A temporary verdict stored at 100 s is returned at 159 s, but not at 160 s. Its entry stays in
  // the map for `preview_of`.
  if (is_temporary && clock_.monotonic() - at >= TEMPORARY_VERDICT_LIFETIME) {
    return std::nullopt;
  }
  JsonObject copy = verdict;
  copy.set("url", url);
  copy.set("cached", true);
  return copy;
}

std::string Verdicts::preview_of(std::string_view plugin_id, std::string_view url) const {
  const auto found = verdicts_.find(Key(plugin_id, url));
  return found == verdicts_.end() ? "" : text_or_empty(found->second.verdict["preview_url"]);
}

std::uint64_t Verdicts::generation_of(std::string_view plugin_id) const {
  // Both counts only grow, so their sum never returns to an earlier value: 2 and 3 give 5, and
  // either kind of forgetting makes it 6.
  const auto plugin_count = forget_counts_.find(plugin_id);
  return forget_all_count_ + (plugin_count == forget_counts_.end() ? 0 : plugin_count->second);
}

void Verdicts::remember(std::string_view plugin_id, std::uint64_t generation, std::string_view url,
                        JsonObject verdict) {
  if (generation != generation_of(plugin_id)) {
    return;
  }
  if (verdicts_.size() >= PROBE_CACHE_LIMIT) {
    verdicts_.clear();  // simpler than to drop the least recently used; what is asked now fills it again
  }
  verdicts_.insert_or_assign(Key(plugin_id, url), StoredVerdict{std::move(verdict), clock_.monotonic()});
}

void Verdicts::forget(std::string_view plugin_id) {
  // Counts even if nothing is stored, since a question may be under way whose verdict must not be
  // kept.
  ++forget_counts_[std::string(plugin_id)];
  std::erase_if(verdicts_, [&](const auto& entry) { return entry.first.first == plugin_id; });
}

void Verdicts::forget_all() {
  ++forget_all_count_;
  verdicts_.clear();
}

}  // namespace qv_core::questions
