/*
 * Judges the state at the end of a simulation, and returns one sentence for each rule it finds
 * broken; an empty list means that none was. Lists, counts and discarded files are checked for
 * each project that exists, then the files in the folders across all projects. Files are known by
 * their number on the site, and their bytes tell which file and version they hold, so a path can
 * be compared with what a project lists there.
 */
#include "tests/simulation/invariants.hpp"

#include <fmt/format.h>

#include <algorithm>

namespace simulation {
namespace {

// Without a slash, `rfind` gives `npos`, and adding 1 wraps it to 0, so the whole path is
// returned.
std::string name_in(const std::string& path) { return path.substr(path.rfind('/') + 1); }

/// Collects a sentence for each broken invariant.
class InvariantChecker {
 public:
  // Only a reference to the state is kept, so it must outlive the checker. The site's files are
  // copied, and their positions are the numbers that entries use.
  explicit InvariantChecker(const FinalState& state) : state_(state), files_(state.site.files()) {}

  // A file may be missing from the list or be there in another state than `done`; both break the
  // rule. Files the project doesn't want are passed over, whatever their state.
  void check_all_files_are_fetched(const Project& project) {
    if (project.last_run != "completed") {
      report("{}'s last run has ended otherwise: {}", project.name, project.last_run);
    }
    for (std::size_t number = 0; number < files_.size(); ++number) {
      const auto entry = std::ranges::find(project.list, number, &Entry::file);
      if (project.wants(files_[number], number) && (entry == project.list.end() || entry->state != "done")) {
        report("{} hasn't fetched {}, “{}”: {}", project.name, number, files_[number].name,
               entry == project.list.end() ? "not in the list" : entry->state);
      }
    }
  }

  void check_entries(const Project& project) {
    for (const Entry& entry : project.list) {
      if (entry.state != "done") {
        continue;
      }
      const auto shown = state_.files.find(entry.path);
      if (shown == state_.files.end() || entry.is_missing) {
        report("{} lists {}, which isn't there: {}", project.name, entry.file, entry.path);
      } else if (!belongs_to_person(entry.path)) {
        // The bytes of a file that belongs to the person aren't compared with the site.
        // `check_edited_files_are_kept` looks after those.
        check_version(project, entry, shown->second);
      }
    }
  }

  void check_edited_files_are_kept() {
    for (const auto& [path, bytes] : state_.edited_files) {
      // An edited file may be lost only if no project owned it before the edit and it lies in the
      // folder of a project that has refreshed. Each edited path needs an entry in
      // `owners_before_edit`, or `at` throws.
      if (!state_.owners_before_edit.at(path).empty() || !may_be_replaced(path)) {
        check_kept(path, bytes);
      }
    }
    for (const auto& [path, bytes] : state_.own_files) {
      if (!may_be_replaced(path)) {
        check_kept(path, bytes);
      }
    }
    for (const Project& project : state_.projects) {
      for (const auto& [file, name] : project.renamed) {
        const auto entry = std::ranges::find(project.list, file, &Entry::file);
        // Only the last part of the path is compared, so a renamed file may lie in another folder.
        if (project.exists() && entry != project.list.end() && entry->state == "done" && name_in(entry->path) != name) {
          report("{} was renamed to {} in {}, and is {}", file, name, project.name, entry->path);
        }
      }
    }
  }

  void check_discarded_files_stay_away(const Project& project) {
    for (const Entry& entry : project.list) {
      if (entry.state == "done" && project.discarded.contains(entry.file)) {
        report("{} was thrown away in {}, and is back: {}", entry.file, project.name, entry.path);
      }
    }
  }

  // A file needs one of four reasons to be there: it is the person's, it was left there, a project
  // lists it as `done`, or it is the rest of a fetch that can't go on.
  void check_no_other_files() {
    for (const auto& [path, bytes] : state_.files) {
      if (!belongs_to_person(path) && !state_.left_files.contains(path) && !is_listed(path) &&
          !is_partial(path, bytes)) {
        const auto holds = version_in(bytes);
        report("{} lies there for no reason, with {} bytes of {}", path, bytes.size(),
               holds ? fmt::format("{}, version {}", holds->file, holds->number) : "nobody");
      }
    }
  }

  void check_counts(const Project& project) {
    for (const auto& [state, count] : project.counts) {
      const auto listed = static_cast<std::size_t>(std::ranges::count(project.list, state, &Entry::state));
      if (count != listed) {
        report("{} counts {} as {}, and lists {}", project.name, count, state, listed);
      }
    }
  }

  void check_nothing_is_fetched_twice() {
    for (const std::size_t file : state_.requested_again) {
      // Numbers the site doesn't have are passed over, and so are files it no longer has.
      if (file < files_.size() && files_[file].is_there) {
        report("{} was fetched again, though it was there", file);
      }
    }
  }

  // Empties the checker, and so can only be called on one that is given up with `std::move`.
  std::vector<std::string> take_sentences() && { return std::move(sentences_); }

 private:
  template <class... Facts>
  void report(fmt::format_string<Facts...> sentence, Facts&&... facts) {
    sentences_.push_back(fmt::format(sentence, std::forward<Facts>(facts)...));
  }

  // The cases go from worst to mildest, and the first that fits is reported: bytes that are no
  // exact version, another file's bytes, then an old version. The last counts only for a project
  // that refreshes, doesn't read news and still wants the file, and only if the site shows the
  // change. With version 1 on disk and 3 on the site, an unnoticeable change is no fault.
  void check_version(const Project& project, const Entry& entry, const std::string& bytes) {
    const auto version = version_in(bytes);
    if (!version || bytes != bytes_of(*version)) {
      report("{} shows a damaged file as {}: {}", project.name, entry.file, entry.path);
    } else if (version->file != entry.file) {
      if (!is_taken_by_its_name(entry)) {
        report("{} shows {} as {}: {}", project.name, version->file, entry.file, entry.path);
      }
    } else if (const int newest = files_.at(entry.file).version;
               project.on_existing == "refresh" && !project.reads_news &&
               project.wants(files_[entry.file], entry.file) && version->number != newest &&
               state_.site.shows_change({entry.file, newest}, version->number, was_there_before(project, entry.path))) {
      report("{} has version {} of {}, and the site version {}: {}", project.name, version->number, entry.file, newest,
             entry.path);
    }
  }

  void check_kept(const std::string& path, const std::string& bytes) {
    const auto now = state_.files.find(path);
    if (now == state_.files.end()) {
      report("{}, which the person has changed, is gone", path);
    } else if (now->second != bytes) {
      report("{}, which the person has changed, was overwritten", path);
    }
  }

  /// What lay in the folder before a project counts as its file of that name, if it has only one. That is what the
  /// person has chosen by "recognise" and "refresh". Other projects take it over from there.
  bool is_taken_by_its_name(const Entry& entry) const {
    // A project that no longer exists is judged by its last list, since others may have taken the
    // file over from it.
    return std::ranges::any_of(state_.projects, [&](const Project& project) {
      const std::vector<Entry>& list = project.exists() ? project.list : project.last_list;
      const auto same = std::ranges::find(list, entry.file, &Entry::file);
      return same != list.end() && same->path == entry.path && was_there_before(project, entry.path) &&
             project.uniquely_named.contains(entry.file);
    });
  }

  bool was_there_before(const Project& project, const std::string& path) const {
    return project.earlier_files.contains(path) || state_.left_files.contains(path);
  }

  bool may_be_replaced(const std::string& path) const {
    return std::ranges::any_of(state_.projects, [&](const Project& project) {
      return project.has_refreshed && path.starts_with(project.folder);
    });
  }

  bool belongs_to_person(const std::string& path) const {
    const auto made = state_.own_files.find(path);
    const auto now = state_.files.find(path);
    // A file the person made counts as theirs while its bytes are unchanged. Once a refresh has
    // replaced them, it is checked like any fetched file, unless it is among the edited ones.
    const bool is_as_made = made != state_.own_files.end() && now != state_.files.end() && made->second == now->second;
    return state_.edited_files.contains(path) || is_as_made;
  }

  bool is_listed(const std::string& path) const {
    return std::ranges::any_of(state_.projects, [&](const Project& project) {
      return std::ranges::any_of(project.list,
                                 [&](const Entry& entry) { return entry.state == "done" && entry.path == path; });
    });
  }

  /// What the site has removed while it was on its way, or before it was on record, waits until it comes back as
  /// something new. On a full disk, there may be nothing of it yet.
  bool is_partial(const std::string& path, const std::string& bytes) const {
    // Whether a file that was away can still be waiting depends on some project reading news; one
    // that is gone from the site always waits.
    const bool has_news = std::ranges::any_of(state_.projects, &Project::reads_news);
    const auto waits = [&](const Site::File& file) { return !file.is_there || (has_news && file.was_away); };
    // Bytes that name a version are excused only if that very file waits. Without one, only an
    // empty `.part` passes, and since nothing tells whose it is, any waiting file will do.
    const auto version = version_in(bytes);
    return version ? waits(files_.at(version->file))
                   : bytes.empty() && path.ends_with(".part") && std::ranges::any_of(files_, waits);
  }

  const FinalState& state_;
  const std::vector<Site::File> files_;
  std::vector<std::string> sentences_;
};

}  // namespace

// A project that reads news doesn't get a file that was away, even if the site has it again, so
// its absence is no fault.
bool Project::wants(const Site::File& file, std::size_t number) const {
  return may_find(file, number) && !discarded.contains(number) && !(reads_news && file.was_away);
}

// An album decides by its content. Otherwise the first `address_count` files count: with 3, the
// numbers 0, 1 and 2.
bool Project::may_find(const Site::File& file, std::size_t number) const {
  return file.is_there && (album ? Site::has(*album, number) : number < address_count);
}

std::vector<std::string> broken_invariants(const FinalState& state) {
  InvariantChecker checker(state);
  for (const Project& project : state.projects) {
    // Projects that no longer exist have no list to check, but the checks after the loop still
    // look at what they did.
    if (project.exists()) {
      checker.check_all_files_are_fetched(project);
      checker.check_entries(project);
      checker.check_discarded_files_stay_away(project);
      checker.check_counts(project);
    }
  }
  checker.check_edited_files_are_kept();
  checker.check_no_other_files();
  checker.check_nothing_is_fetched_twice();
  return std::move(checker).take_sentences();
}

}  // namespace simulation
