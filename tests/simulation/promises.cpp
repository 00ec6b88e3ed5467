/*
 * Compares what a simulated life has left behind with what the program has on record, and turns
 * each mismatch into a sentence. `broken_promises` holds every existing project to its own list
 * first, and then looks at the whole disk and at the person's files, which works without a
 * project, too. `Judge` refers to the world and copies the site's files, whose index is the file's
 * number. Its checks only add to `broken_`, so their order decides nothing but the order of the
 * sentences. `verdict` finally moves them out.
 */
#include "tests/simulation/promises.hpp"

#include <fmt/format.h>

#include <algorithm>

namespace simulation {
namespace {

// Without a slash, `rfind` returns `npos`, and adding 1 wraps it to 0, so the whole path comes
// back. "shared/a.pdf" gives "a.pdf".
std::string name_in(const std::string& path) { return path.substr(path.rfind('/') + 1); }

/// Collects the broken promises of one world.
class Judge {
 public:
  // The world is only referred to, so it has to outlive the judge.
  explicit Judge(const World& world) : world_(world), files_(world.site.files()) {}

  void everything_has_come(const Project& project) {
    if (project.last_run != "completed") {
      broken("{}'s last run has ended otherwise: {}", project.name, project.last_run);
    }
    for (std::size_t number = 0; number < files_.size(); ++number) {
      const auto entry = std::ranges::find(project.list, number, &Entry::file);
      // The comparison with `end()` comes before `entry->state`, since a wanted file may not be in
      // the list at all. A file that the project doesn't want may be in any state.
      if (project.wants(files_[number], number) && (entry == project.list.end() || entry->state != "done")) {
        broken("{} hasn't fetched {}, “{}”: {}", project.name, number, files_[number].name,
               entry == project.list.end() ? "not in the list" : entry->state);
      }
    }
  }

  void each_entry_shows_its_own_file(const Project& project) {
    for (const Entry& entry : project.list) {
      if (entry.state != "done") {
        continue;
      }
      const auto shown = world_.disk.find(entry.path);
      // It takes both: the file has to be on the disk, and the program mustn't show it as missing.
      if (shown == world_.disk.end() || entry.is_missing) {
        broken("{} lists {}, which isn't there: {}", project.name, entry.file, entry.path);
      } else if (!is_the_persons(entry.path)) {
        // What the person has written there is exempt, as its bytes match no version of the site.
        check_version(project, entry, shown->second);
      }
    }
  }

  void what_the_person_has_changed_stays() {
    for (const auto& [path, bytes] : world_.edited) {
      // A file that a project had when it was edited has to stay even if some project has
      // refreshed its folder. Only an edited file that nobody had may be replaced there. `at`
      // throws for an edited path without a record of its owners.
      if (!world_.had_before_edit.at(path).empty() || !may_be_replaced(path)) {
        check_kept(path, bytes);
      }
    }
    for (const auto& [path, bytes] : world_.made) {
      if (!may_be_replaced(path)) {
        check_kept(path, bytes);
      }
    }
    for (const Project& project : world_.projects) {
      for (const auto& [file, name] : project.renamed) {
        const auto entry = std::ranges::find(project.list, file, &Entry::file);
        // A renamed file that is no longer listed as done breaks nothing here; only a finished one
        // under another name does.
        if (project.exists() && entry != project.list.end() && entry->state == "done" && name_in(entry->path) != name) {
          broken("{} was renamed to {} in {}, and is {}", file, name, project.name, entry->path);
        }
      }
    }
  }

  void what_was_thrown_away_stays_away(const Project& project) {
    for (const Entry& entry : project.list) {
      if (entry.state == "done" && project.thrown_away.contains(entry.file)) {
        broken("{} was thrown away in {}, and is back: {}", entry.file, project.name, entry.path);
      }
    }
  }

  void nothing_else_lies_there() {
    for (const auto& [path, bytes] : world_.disk) {
      // A file needs just one of these four excuses. `beginning_of` then serves only to tell in
      // the sentence whose bytes they are.
      if (!is_the_persons(path) && !world_.left.contains(path) && !is_listed(path) && !is_begun(path, bytes)) {
        const auto holds = beginning_of(bytes);
        broken("{} lies there for no reason, with {} bytes of {}", path, bytes.size(),
               holds ? fmt::format("{}, version {}", holds->file, holds->number) : "nobody");
      }
    }
  }

  void counts_agree(const Project& project) {
    for (const auto& [state, count] : project.counts) {
      // States that the program gives no count for aren't compared.
      const auto listed = static_cast<std::size_t>(std::ranges::count(project.list, state, &Entry::state));
      if (count != listed) {
        broken("{} counts {} as {}, and lists {}", project.name, count, state, listed);
      }
    }
  }

  void nothing_is_fetched_twice() {
    for (const std::size_t file : world_.requested_again) {
      // The numbers come from requests, so they are checked against the size before they index
      // `files_`. A file that the site no longer has may be asked for again.
      if (file < files_.size() && files_[file].is_there) {
        broken("{} was fetched again, though it was there", file);
      }
    }
  }

  // It empties `broken_`, and can therefore be called only on a judge that is given up.
  std::vector<std::string> verdict() && { return std::move(broken_); }

 private:
  template <class... Facts>
  void broken(fmt::format_string<Facts...> sentence, Facts&&... facts) {
    broken_.push_back(fmt::format(sentence, std::forward<Facts>(facts)...));
  }

  void check_version(const Project& project, const Entry& entry, const std::string& bytes) {
    const auto version = beginning_of(bytes);
    // The beginning alone would accept a truncated file: if it says version 2 of file 5, all bytes
    // must equal those of that version.
    if (!version || bytes != bytes_of(*version)) {
      broken("{} shows a damaged file as {}: {}", project.name, entry.file, entry.path);
    } else if (version->file != entry.file) {
      if (!is_taken_by_its_name(entry)) {
        // From here on, the file is the right one and whole, and only its age is in question. An
        // old version counts only against a project that refreshes, doesn't read news and still
        // wants the file, and only if the site lets it tell the versions apart. `at` has checked
        // the number before `files_[entry.file]` uses it.
        broken("{} shows {} as {}: {}", project.name, version->file, entry.file, entry.path);
      }
    } else if (const int newest = files_.at(entry.file).version;
               project.choice == "refresh" && !project.reads_news && project.wants(files_[entry.file], entry.file) &&
               version->number != newest &&
               world_.site.tells({entry.file, newest}, version->number, was_there_before(project, entry.path))) {
      broken("{} has version {} of {}, and the site version {}: {}", project.name, version->number, entry.file, newest,
             entry.path);
    }
  }

  void check_kept(const std::string& path, const std::string& bytes) {
    const auto now = world_.disk.find(path);
    if (now == world_.disk.end()) {
      broken("{}, which the person has changed, is gone", path);
    } else if (now->second != bytes) {
      broken("{}, which the person has changed, was overwritten", path);
    }
  }

  /// What lay in the folder before a project counts as its file of that name, if it has only one. That is what the
  /// person has chosen by "recognise" and "refresh". Other projects take it over from there.
  bool is_taken_by_its_name(const Entry& entry) const {
    // It is enough if one project, not necessarily the one being judged, lists the same file at
    // the same path, found it lying there, and couldn't confuse its name.
    return std::ranges::any_of(world_.projects, [&](const Project& project) {
      const auto same = std::ranges::find(project.list, entry.file, &Entry::file);
      return same != project.list.end() && same->path == entry.path && was_there_before(project, entry.path) &&
             project.unmistakable.contains(entry.file);
    });
  }

  bool was_there_before(const Project& project, const std::string& path) const {
    return project.found.contains(path) || world_.left.contains(path);
  }

  bool may_be_replaced(const std::string& path) const {
    // The folder covers what lies below it: "shared/" includes "shared/below/a.pdf". A project
    // that has been deleted since still counts.
    return std::ranges::any_of(world_.projects, [&](const Project& project) {
      return project.has_refreshed && path.starts_with(project.folder);
    });
  }

  bool is_the_persons(const std::string& path) const {
    const auto made = world_.made.find(path);
    const auto now = world_.disk.find(path);
    // A file that the person made is theirs only while its bytes are unchanged. Once a project has
    // replaced it, it is judged like a fetched one. An edited file stays theirs in any case.
    const bool is_as_made = made != world_.made.end() && now != world_.disk.end() && made->second == now->second;
    return world_.edited.contains(path) || is_as_made;
  }

  bool is_listed(const std::string& path) const {
    return std::ranges::any_of(world_.projects, [&](const Project& project) {
      return std::ranges::any_of(project.list,
                                 [&](const Entry& entry) { return entry.state == "done" && entry.path == path; });
    });
  }

  /// What the site has removed while it was on its way, or before it was on record, waits until it comes back as
  /// something new. On a full disk, there may be nothing of it yet.
  bool is_begun(const std::string& path, const std::string& bytes) const {
    const bool has_news = std::ranges::any_of(world_.projects, &Project::reads_news);
    const auto waits = [&](const Site::File& file) { return !file.is_there || (has_news && file.was_away); };
    const auto version = beginning_of(bytes);
    // Recognisable bytes are excused only if their own file waits. Without any, only an empty
    // ".part" passes, and only while at least one file waits.
    return version ? waits(files_.at(version->file))
                   : bytes.empty() && path.ends_with(".part") && std::ranges::any_of(files_, waits);
  }

  const World& world_;
  const std::vector<Site::File> files_;
  std::vector<std::string> broken_;
};

}  // namespace

bool Project::wants(const Site::File& file, std::size_t number) const {
  // This is narrower than `finds`: a reader of news may find a file that was away before its first
  // completed run, but it isn't held to have it.
  return finds(file, number) && !thrown_away.contains(number) && !(reads_news && file.was_away);
}

bool Project::finds(const Site::File& file, std::size_t number) const {
  // Without an album, the project knows the first `listed` numbers only. With 20 listed, file 20
  // isn't found.
  return file.is_there && !(reads_news && file.was_away && has_completed) &&
         (album ? Site::has(*album, number) : number < listed);
}

std::vector<std::string> broken_promises(const World& world) {
  Judge judge(world);
  for (const Project& project : world.projects) {
    if (project.exists()) {
      judge.everything_has_come(project);
      judge.each_entry_shows_its_own_file(project);
      judge.what_was_thrown_away_stays_away(project);
      judge.counts_agree(project);
    }
  }
  judge.what_the_person_has_changed_stays();
  judge.nothing_else_lies_there();
  judge.nothing_is_fetched_twice();
  // `verdict` demands an rvalue, hence the move.
  return std::move(judge).verdict();
}

}  // namespace simulation
