#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "qv_sdk/loop/condition.hpp"
#include "qv_sdk/transfer/planned_names.hpp"
#include "qv_sdk/transfer/wanted.hpp"

namespace qv_sdk::transfer {

/// Which number a file gets in "name (2).jpg". If several files were submitted under the name, that follows their
/// order, and not that in which they come. So it is the same in every run.
///
/// This takes several steps, since each shows a part of it:
/// 1. When the plug-in submits the file, `PlannedNames::take_number` counts it among those of its name. That number
///    stays in `Wanted::number`, also for a later run.
/// 2. `PlannedNames::add` notes the highest number of those that are to be fetched.
/// 3. When the file's turn comes, `CopyNumbers::of` finds out whether these numbers count: the site may have chosen
///    another name for it.
/// 4. `Destination::first_numbers` passes over the numbers that files from before the run have. Without a `CopyNumber`,
///    it takes the next one.
/// 5. `Destination::next_place` takes the first of these whose name is free at that moment.
struct CopyNumber {
  std::int64_t number = 1;
  std::int64_t last = 1;  ///< of these files; one whose own number is taken gets a higher one
  bool by_site = false;   ///< the site has chosen the name, so that doesn't tell whether a file was there before
};

/// Finds out which files have one name. Belongs to the loop's thread.
///
/// The names that sites choose usually differ, and need no numbers. But some sites call each statement "Statement.pdf".
/// The first response doesn't tell, so its file may wait a moment for the next one.
class CopyNumbers {
 public:
  explicit CopyNumbers(const PlannedNames& names) : names_(names) {}

  /// Returns the rank of a file that was `submitted` under one name and is to get another, or the same, perhaps with an
  /// extension added. Both names are folded.
  awaitable<CopyNumber> of(const Wanted& file, std::string submitted, std::string name);

 private:
  /// The name that a site has given to the first of the files that were submitted under one name.
  struct ChosenName {
    std::string key;
    std::string name;
    std::optional<bool> is_shared{};  ///< whether the next file has got the same
  };

  awaitable<bool> is_shared(const Wanted& file, std::string submitted, std::string name);

  const PlannedNames& names_;
  std::map<std::string, ChosenName> chosen_names_;  ///< by the submitted names
  loop::Condition compared_;                        ///< a given name with the next one
  bool waits_in_vain_ = false;                      ///< no next one has come in time
};

}  // namespace qv_sdk::transfer
