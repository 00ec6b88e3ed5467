#pragma once

#include <cstddef>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "tests/simulation/site.hpp"

/// What people can rely on, whatever has happened.
namespace simulation {

/// The paths of files and their bytes. All paths here begin at the folder with all downloads, as its disk keeps them.
using Files = std::map<std::string, std::string>;

/// A file in a project's list.
struct Entry {
  std::size_t file = 0;  ///< of the site
  std::string key{};
  std::string state{};
  std::string path{};  ///< empty unless the file is done
  bool is_missing = false;
};

/// A project, and what the person remembers of it.
struct Project {
  std::string name{};
  std::string folder{};                ///< "shared/", with all others below it
  std::string on_existing{};           ///< for files that exist: "recognise", "refresh" or "both". May change
  std::optional<std::size_t> album{};  ///< of the site; otherwise, its list of addresses up to `address_count`
  std::size_t address_count = 0;
  bool reads_news = false;  ///< of the album: only what is newer than the last visit
  bool has_refreshed = false;
  std::string id{};                              ///< empty if it is deleted
  std::string trash_record{};                    ///< its id in the trash, once it is deleted
  std::set<std::size_t> discarded{};             ///< files of the site
  std::map<std::size_t, std::string> renamed{};  ///< the names that they got
  std::set<std::string> earlier_files{};         ///< what lay there when the project was made, and was no other's
  std::vector<Entry> list{};                     ///< as the program shows it
  std::vector<Entry> last_list{};                ///< before it was deleted
  std::map<std::string, std::size_t> counts{};   ///< of its states, as the program shows them

  std::set<std::size_t> uniquely_named{};  ///< files that were the only ones of their name in some run

  std::string last_run{};  ///< how it has ended; empty while it goes on

  bool has_completed = false;  ///< a run; the first one also reads old news

  bool exists() const { return !id.empty(); }
  bool wants(const Site::File& file, std::size_t number) const;

  /// Returns whether its next run may find the file on the site. It may miss news that had vanished for a while.
  bool may_find(const Site::File& file, std::size_t number) const;
  bool finds(const Site::File& file, std::size_t number) const {
    return may_find(file, number) && !(reads_news && file.was_away && has_completed);
  }
};

/// What there is at the end of a scenario.
struct FinalState {
  const Site& site;
  std::vector<Project> projects;
  Files own_files;     ///< made by the person
  Files edited_files;  ///< edited by the person, after a project has fetched them
  std::map<std::string, std::set<std::string>> owners_before_edit;  ///< the projects that knew these
  std::set<std::string> left_files;          ///< left by projects that were deleted without their files
  Files files;                               ///< all that is there
  std::vector<std::size_t> requested_again;  ///< files of the site, by a further run that doesn't look for changes
};

/// Returns a sentence for each broken invariant. To be called after each project has run once without an incident.
std::vector<std::string> broken_invariants(const FinalState& state);

}  // namespace simulation
