#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "qv_core/projects.hpp"
#include "qv_core/remembered.hpp"

namespace qv_core {

/// Keeps everything that the core's database holds of filled-in forms in line with what those forms say of secrets.
/// They may say it long after the answers were stored: a value that lies open and is a secret is then sealed, and one
/// that was sealed because nobody could tell is stored plainly, and shown again.
class FormSecrets {
 public:
  FormSecrets(storage::Database& core_db, qv_sdk::Sealer& sealer, RememberedAnswers& answers, Schemas schemas,
              ProjectRepository& projects)
      : db_(core_db), sealer_(sealer), answers_(answers), schemas_(std::move(schemas)), projects_(projects) {}

  /// Takes in a plug-in's form about an address.
  void learn(const std::string& plugin_id, const std::vector<qv_sdk::SettingSection>& form);

  /// For the start of the core. The plug-ins may have changed since the last one, or an older version may have stored
  /// secrets as they were.
  awaitable<void> apply_all();

 private:
  /// `seen` are sections of a form whose open answers may still be sealed.
  void apply(const std::string& plugin_id, const std::vector<qv_sdk::SettingSection>& seen = {});

  /// Writes back those of a column's objects that `anew` changes. Returns what the changed rows have as their `key`.
  template <class Anew>
  std::vector<std::string> rewrite(std::string_view table, std::string_view key, std::string_view column,
                                   const std::string& plugin_id, const Anew& anew);

  storage::Database& db_;
  qv_sdk::Sealer& sealer_;
  RememberedAnswers& answers_;
  Schemas schemas_;
  ProjectRepository& projects_;
};

}  // namespace qv_core
