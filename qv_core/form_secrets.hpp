#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "qv_core/projects.hpp"
#include "qv_core/remembered.hpp"
#include "qv_core/settings/store.hpp"

namespace qv_core {

/// Applies what forms say of secrets to all settings and answers in the core's database. The forms may only be known
/// long after the answers were stored, and an update of a plug-in may change them. A secret that is stored as plain
/// text is sealed then. A value that was sealed only because nobody knew its form is stored as plain text, and shown
/// again.
class FormSecrets {
 public:
  FormSecrets(storage::Database& core_db, qv_sdk::Sealer& sealer, settings::SettingsStore& settings,
              RememberedAnswers& answers, Schemas schemas, ProjectRepository& projects)
      : db_(core_db),
        sealer_(sealer),
        settings_(settings),
        answers_(answers),
        schemas_(std::move(schemas)),
        projects_(projects) {}

  /// Learns which answers are secret from a plug-in's form about an address, and applies that.
  void learn(const std::string& plugin_id, const qv_sdk::AskAbout& form);

  /// Applies all known forms, at the start of the core. The plug-ins may have changed since the last start, or an older
  /// version may have stored secrets as plain text.
  awaitable<void> apply_all();

 private:
  void apply(const std::string& plugin_id);

  /// Writes back those objects of a column that `convert` changes. Returns the `key` column of the changed rows.
  template <class Convert>
  std::vector<std::string> rewrite(std::string_view table, std::string_view key, std::string_view column,
                                   const std::string& plugin_id, const Convert& convert);

  storage::Database& db_;
  qv_sdk::Sealer& sealer_;
  settings::SettingsStore& settings_;
  RememberedAnswers& answers_;
  Schemas schemas_;
  ProjectRepository& projects_;
};

}  // namespace qv_core
