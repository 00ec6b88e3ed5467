/*
 * Plays one person's use of the program at random, against a test site and with mishaps, and
 * reports which invariants don't hold. `run_scenario` builds a `Scenario`, which takes its steps
 * through the core's requests and then checks the result after last, undisturbed runs. Each step
 * also updates what is expected: `projects_` and the sets of own, edited and left files, which
 * `broken_invariants` compares with the disk. Incidents happen on threads of the site while
 * `run_projects` waits, so they share that state. One generator makes the choices, and an added
 * draw changes all that follow.
 */
#include "tests/simulation/scenario.hpp"

#include <fmt/format.h>
#include <sys/resource.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <csignal>
#include <fstream>
#include <thread>

#include "qv_sdk/support/files.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/json_writer.hpp"
#include "tests/build_paths.hpp"
#include "tests/end_to_end/guide_plugins.hpp"
#include "tests/end_to_end/running_core.hpp"
#include "tests/end_to_end/usb_stick.hpp"
#include "tests/simulation/invariants.hpp"

namespace simulation {
namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;

// These come on top of the first runs in `take_steps` and the last ones in `check_at_the_end`.
constexpr std::size_t STEPS = 15;

// `read_state` asks for items state by state, so an item in a state that isn't named here would be
// in no list and no count.
constexpr std::array STATES = {"done", "pending", "active", "failed", "filtered", "cancelled"};

/// Returns which file of the site a project's key stands for: the gallery's own one, or an address that ends in "=17".
std::size_t file_of(const Project& project, const std::string& key) {
  // A key like "…=17" gives 17. A key without "=" is looked up in the album, so such a project
  // needs one. `std::stoul` throws if no number stands there.
  const std::size_t place = key.rfind('=');
  return place == std::string::npos ? Site::file_of(*project.album, std::stoul(key))
                                    : std::stoul(key.substr(place + 1));
}

/// Returns the name that a file had before it got a number, as in "name (2).pdf".
std::string without_number(const std::string& path) {
  // "shared/name (2).pdf" becomes "shared/name.pdf": the part from the last " (" on is dropped,
  // and the ending from the last dot is put back. Without " (", the path stays as it is.
  const std::size_t number = path.rfind(" (");
  return number == std::string::npos ? path : path.substr(0, number) + path.substr(path.rfind('.'));
}

/// The core, as one person uses it. It is started again whenever it has ended.
class Program {
 public:
  Program(fs::path home, std::vector<std::string> environment)
      : home_(std::move(home)), environment_(std::move(environment)) {
    start();
  }

  struct Response {
    int status = 0;
    Json body{};
  };

  /// Throws if the core responds with status 500, or has ended.
  Response ask(const std::string& request, const JsonObject& body = {}) const {
    // An empty object is sent as no body at all. Statuses other than 500 go back to the caller,
    // which has to tell a refusal from success.
    const HttpResponse answer = core_->client().ask(request, "", body.empty() ? "" : write_json(body, COMPACT));
    if (answer.status == 500) {
      throw std::runtime_error(request + " was answered with " + answer.summary());
    }
    // An empty answer becomes a null value, as there is nothing to parse.
    return {answer.status, answer.body.empty() ? Json() : read_json(answer.body)};
  }

  pid_t id() const { return core_->process.id(); }
  std::vector<pid_t> workers() const { return core_->children()["--run-worker"]; }
  bool has_ended() const { return core_->process.has_ended(); }

  /// Throws if the last one has neither been killed nor ended as it should.
  void start() {
    // This waits for the old process, so it has to be dead or on its way out. Code 0 is an orderly
    // end, and a negative code is the signal that ended it. Only SIGKILL is expected, since an
    // incident sends it.
    if (core_) {
      const ProcessResult last = core_->process.wait();
      if (last.code != 0 && last.code != -SIGKILL) {
        throw std::runtime_error(fmt::format("the core has ended with {}\n{}", last.code, last.err));
      }
    }
    core_.reset();
    core_.emplace(home_, std::vector<std::string>(), environment_);
  }

 private:
  // Each start gets the same home and environment, so the next core goes on from what the last one
  // has left.
  const fs::path home_;
  const std::vector<std::string> environment_;
  std::optional<RunningCore> core_;
};

class Scenario {
 public:
  // The folder's name also decides what kind of disk it is. The stick is drawn only if the disk
  // minds the case, so a stick that ignores case doesn't occur.
  explicit Scenario(std::uint64_t seed, const TemporaryFolder& home)
      : random_(seed),
        site_(random_),
        ignores_case_(random_.one_in(4)),
        downloads_(home.path() / (ignores_case_       ? "ignores-case"
                                  : random_.one_in(3) ? "stick"
                                                      : "downloads")) {
    if (downloads_.filename() == "stick") {
      stick_.emplace(downloads_);
    }
    // Either 0, or 5 to 24 milliseconds. The core gets it as `REMOVAL_TAKES`.
    const std::size_t removal_takes = random_.one_in(3) ? 5 + random_.below(20) : 0;
    note("{}; the {} {} the case of names, and removes a file in {} ms", site_.description(), stick_ ? "stick" : "disk",
         ignores_case_ ? "ignores" : "minds", removal_takes);
    // The folder has to exist before the first project: `files_on_disk` goes through `downloads_`
    // when a project is added, and would throw without it. `move` expects "shared", too.
    fs::create_directories(downloads_ / "shared");
    install_guide_plugins(home);
    const fs::path plugins = home.path() / "install/plugins";
    const fs::path project = fs::path(TESTS_DIR).parent_path();
    fs::copy(project / "tests/plugins/gallery", plugins / "gallery", fs::copy_options::recursive);
    fs::copy(project / "examples/plugins/direct-links", plugins / "direct-links", fs::copy_options::recursive);
    // The core starts last, when the folders and plugins are in place.
    program_.emplace(home.path(), std::vector<std::string>{"QV_TEST_CLOCK_SCALE=0.01", WITH_ODD_DISKS,
                                                           fmt::format("REMOVAL_TAKES={}", removal_takes)});
  }

  // The first project is made without a condition, so `projects_.front()` can be used from then
  // on.
  void take_steps() {
    create({.folder = "shared/"});
    if (random_.one_in(3)) {  // a project is made on the folder of an earlier one
      run();
      // Its files stay, so the next project meets files that no project has on record.
      remove(projects_.front(), false);
      change_site();
      recreate_project();
    }
    for (std::size_t others = random_.below(4); others > 0; --others) {
      // "shared/" is in there twice to make projects meet in one folder more often, and
      // "shared/below/" lies inside the folder of others.
      create({.folder = random_.of(std::array{"shared/", "shared/", "shared/below/", "alone/"})});
    }
    if (random_.one_in(2)) {
      run_all_at_once();
    }
    for (std::size_t step = 0; step < STEPS; ++step) {
      take_step();
    }
  }

  /// Returns the broken invariants after a last run of each project, and after their deletion.
  std::vector<std::string> check_at_the_end() {
    run_without_incidents();
    auto broken = check_now();
    // If something is broken already, it is returned before the deletion alters the folder in
    // which it can be seen.
    if (broken.empty()) {
      note("the person deletes all projects with their files");
      const Files now = files_on_disk();
      // The files are taken out, and only those whose bytes are still the person's go back in.
      // This uses the disk as it was before the deletion.
      for (const auto& [path, bytes] : std::exchange(own_files_, {})) {
        if (const auto file = now.find(path); file != now.end() && file->second == bytes) {
          own_files_.emplace(path, bytes);
        } else {
          left_files_.insert(path);  // a project has replaced it; it stays if another had recognised it before
        }
      }
      for (Project& project : projects_) {
        project.has_refreshed = false;  // what they have replaced is forgotten, and the rest stays
        if (project.exists()) {
          remove(project, true);
        }
      }
      // No project is left to have a list, so this judges what remains on the disk.
      broken = check_now();
    }
    return broken;
  }

  std::vector<std::string> steps() && { return std::move(steps_); }

 private:
  template <class... Facts>
  void note(fmt::format_string<Facts...> sentence, Facts&&... facts) {
    steps_.push_back(fmt::format(sentence, std::forward<Facts>(facts)...));
  }

  /// Runs each project without an incident, and once again to see what it fetches.
  void run_without_incidents() {
    // Without errors of the site, a file that is still lacking can't be blamed on it.
    site_.set_error_rate(0);
    // 0 means that the runs aren't stopped; otherwise it is request 1 to 7.
    const std::size_t stopped_at = random_.below(8);
    note("at last, each project runs once more{}",
         stopped_at > 0 ? fmt::format(", is stopped at request {}, and goes on", stopped_at) : "");
    for (const bool is_again : {false, true}) {
      const std::size_t requests_before = site_.requested_files().size();
      for (const Project& project : projects_) {
        // A project that refreshes is left out of the second round, so what it asks for doesn't
        // count as fetched again.
        if (project.exists() && !(is_again && project.on_existing == "refresh")) {
          const bool goes_on = stopped_at > 0 && !is_again;
          if (goes_on) {
            // The first run is cut short on purpose, and the one after it resumes. The id is
            // copied, as the action happens on another thread.
            run_projects({project.id}, false,
                         {{stopped_at, Site::Moment::BEFORE, [this, id = project.id] { stop(id); }}});
          }
          run_projects({project.id}, goes_on);
        }
      }
      // Both rounds set this, so only the second one's requests remain. If 40 files had been
      // requested before it and 43 after it, the last three are kept.
      requested_again_ = site_.requested_files();
      requested_again_.erase(requested_again_.begin(),
                             requested_again_.begin() + static_cast<std::ptrdiff_t>(requests_before));
    }
  }

  std::vector<std::string> check_now() {
    // The lists have to be read anew, as `any_entry_of` leaves only a selection in them.
    for (Project& project : projects_) {
      read_state(project);
    }
    return broken_invariants({.site = site_,
                              .projects = projects_,
                              .own_files = own_files_,
                              .edited_files = edited_files_,
                              .owners_before_edit = owners_before_edit_,
                              .left_files = left_files_,
                              .files = files_on_disk(),
                              .requested_again = requested_again_});
  }

  // What the person does. Each function does nothing if there is nothing to do it with.

  void take_step() {
    // With no project left, a step either brings one back or passes. The other steps rely on this:
    // `edit_during_refresh` computes with the pointer from `any_project` without looking whether
    // it is null.
    if (any_project() == nullptr) {
      if (random_.one_in(3)) {
        recreate_project();
      }
      return;
    }
    using Step = void (Scenario::*)();
    // A step that is listed more often is drawn more often: `run` has five of the 21 places. The
    // size must match the list, since missing entries would be null pointers. The type `Step` also
    // picks the overload without parameters of `edit`, `choose` and `remove`.
    constexpr std::array<Step, 21> STEPS_BY_CHANCE = {
        &Scenario::run,        &Scenario::run,         &Scenario::run,
        &Scenario::run,        &Scenario::run,         &Scenario::run_all_at_once,
        &Scenario::resume_run, &Scenario::resume_run,  &Scenario::resume_run,
        &Scenario::discard,    &Scenario::edit,        &Scenario::add,
        &Scenario::discard,    &Scenario::rename,      &Scenario::edit_during_refresh,
        &Scenario::choose,     &Scenario::remove,      &Scenario::recreate_project,
        &Scenario::move,       &Scenario::restore_all, &Scenario::restore_all};
    (this->*random_.of(STEPS_BY_CHANCE))();
  }

  void change_site() {
    note("{}", site_.next_day(random_));
    // The rate lasts until the next change of the site, unless somebody sets it to 0 before.
    site_.set_error_rate(random_.one_in(3) ? 30 : 0);
  }

  void create(Project project) {
    // Mostly a further project follows the first one's kind, so that they meet the same files: it
    // takes the same album or a random one, and news only if the first reads news. Otherwise the
    // kind is drawn afresh, and a project that gets no album here fetches a list of addresses.
    if (!projects_.empty() && projects_.front().album && !random_.one_in(4)) {
      project.album = random_.one_in(3) ? *projects_.front().album : random_.below(Site::ALBUMS);
      project.reads_news = projects_.front().reads_news;
    } else if (!random_.one_in(3)) {
      project.album = random_.below(Site::ALBUMS);
      project.reads_news = random_.one_in(3);
    }
    project.on_existing = any_choice();
    add_project(std::move(project));
  }

  void add_project(Project project) {
    // Deleted projects stay in `projects_`, so its size only grows and no number is given twice.
    // Only `restore` reuses a name.
    project.name = fmt::format("P{}", projects_.size() + 1);
    // The list is fixed at this moment. With 20 files, those that the site adds later aren't among
    // its addresses.
    project.address_count = project.album ? 0 : site_.files().size();
    // This comes before the request, so that it sees only what was there before the project.
    note_earlier_files(project);
    std::string source = site_.list();
    std::string plugin = "direct-links";
    if (project.album) {
      source = project.reads_news ? site_.news(*project.album) : site_.album(*project.album);
      plugin = project.reads_news ? "album-news" : "gallery";
    }
    const JsonObject form{{"name", project.name},
                          {"plugin_id", plugin},
                          {"destination", (downloads_ / project.folder).parent_path().string()},
                          {"sources", JsonArray{source}},
                          {"settings", JsonObject{{"on_existing", project.on_existing}}}};
    project.id = created_id("POST /api/projects", form);
    note("the person creates {} in {} for {}, with “{}”", project.name, project.folder,
         project.album ? fmt::format("{}album {}", project.reads_news ? "news of " : "", *project.album)
                       : fmt::format("{} addresses", project.address_count),
         project.on_existing);
    // This may move all projects in memory, so references and pointers to them don't outlast it.
    projects_.push_back(std::move(project));
  }

  /// Returns the id of a project that a request has created, or "" if the disk is full.
  std::string created_id(const std::string& request, const JsonObject& form = {}) const {
    const auto [status, body] = program_->ask(request, form);
    // An empty id marks a project that doesn't exist, just as `remove` leaves it. Only status 507
    // is taken for a full disk.
    return status == 507 ? "" : body["id"].as<std::string>();
  }

  void run() {
    if (Project* const project = any_project()) {
      run_with_incidents(*project, false);
    }
  }

  void resume_run() {
    if (Project* const project = any_project()) {
      run_with_incidents(*project, true);
    }
  }

  /// Runs all projects on a new day of the site, as a script does each week.
  void run_all_at_once() {
    change_site();
    note("all projects run at once");
    std::this_thread::sleep_for(std::chrono::seconds(2));  // what is younger may come from a run of this moment
    // The list is made after the pause and before the runs, and so separates old files from those
    // that this run fetches.
    const Files files_before = files_on_disk();
    std::set<std::string> ids;
    bool keep_both = false;
    for (const Project& project : projects_) {
      if (project.exists()) {
        ids.insert(project.id);
        // A single project that keeps both versions makes further copies legitimate, so the check
        // for them is left out then.
        keep_both = keep_both || project.on_existing == "both";
      }
    }
    run_projects(ids, false);
    if (!keep_both) {
      check_new_files(files_before);
    }
  }

  /// Throws unless the projects have fetched each file once into one folder, and nothing that was there.
  void check_new_files(const Files& files_before) {
    std::map<std::tuple<std::string, std::string, std::size_t>, std::string> paths;  // by folders, keys and files
    std::map<std::string, std::size_t> files;                                        // by paths
    // It throws instead of collecting, so the first violation ends the scenario.
    const auto check = [](bool is_right, const std::string& what, const Entry& entry, const auto& other) {
      if (!is_right) {
        throw std::runtime_error(fmt::format("{} {}: {} and {}", entry.file, what, entry.path, other));
      }
    };
    // All lists are read before the first comparison, because `lists` below looks into each
    // project.
    for (Project& project : projects_) {
      read_state(project);
    }
    for (const Project& project : projects_) {
      for (const Entry& entry : project.list) {
        if (entry.state != "done" || files_before.contains(entry.path)) {
          continue;
        }
        // `try_emplace` keeps the value that came first. If P1 has a key at "shared/a.pdf" and P2
        // the same one at "shared/a (2).pdf", P2's entry gets P1's path back, and the check fails.
        const std::string& first = paths.try_emplace({project.folder, entry.key, entry.file}, entry.path).first->second;
        check(first == entry.path, "was fetched twice at once", entry, first);
        // The other way round: one path mustn't stand for two files of the site, even in different
        // projects.
        const std::size_t file = files.try_emplace(entry.path, entry.file).first->second;
        check(file == entry.file, "is listed as another file", entry, file);
        if (!files_before.contains(without_number(entry.path))) {
          continue;  // no run looks for "name (4).pdf" if all before it have gone
        }
        // An older file with the same name, numbers aside, and the same content should have been
        // taken over instead. If a project lists that older file, the new copy is accepted.
        for (const auto& [path, bytes] : files_before) {
          const bool is_same = without_number(path) == without_number(entry.path) && has_content(path, bytes) &&
                               has_content(entry.path, bytes);
          const bool is_listed = std::ranges::any_of(projects_, [&](const Project& each) { return lists(each, path); });
          check(!is_same || is_listed, "was there, and was fetched again", entry, path);
        }
      }
    }
  }

  /// As after a backup: no project has on record what lies there.
  void restore_all() {
    for (Project& project : projects_) {
      if (project.exists()) {
        remove(project, false);
      }
    }
    // “both” isn't among these, since it would switch off `check_new_files` in the runs below.
    const std::string on_existing = random_.of(std::array{"recognise", "refresh"});
    // `restore` appends to `projects_`, so the count is taken beforehand and the projects are
    // reached by index. The restored one is at the back.
    for (std::size_t i = 0, count = projects_.size(); i < count; ++i) {
      if (!projects_[i].trash_record.empty()) {
        restore(projects_[i]);
        choose(projects_.back(), on_existing);
      }
    }
    run_all_at_once();
    // The second run meets the files when the first has put them on record.
    run_all_at_once();
  }

  /// Changes what is done with files that exist.
  void choose() {
    if (Project* const project = any_project()) {
      choose(*project, any_choice());
    }
  }

  void choose(Project& project, const std::string& on_existing) {
    note("the person chooses “{}” for {}", on_existing, project.name);
    const JsonObject settings{{"settings", JsonObject{{"on_existing", on_existing}}}};
    // A refused change leaves the old choice, so that the expectation stays what the program has.
    if (program_->ask("PATCH /api/projects/" + project.id, settings).status == 200) {
      project.on_existing = on_existing;
    }
  }

  void discard() {
    const auto is_on_its_way = [](const Project&, const Entry& entry) {
      return entry.state == "active" || entry.state == "pending";
    };
    // Half of the time it is something that is still to come, otherwise a finished file.
    const auto [project, entry] = random_.one_in(2) ? any_entry(is_on_its_way) : any_file();
    if (!entry) {
      return;
    }
    std::vector<Entry> discarded_entries = {*entry};
    if (random_.one_in(3)) {
      // `any_entry_of` has left only the entries that met the condition, so this is all pending
      // ones or all finished ones, not the whole list.
      discarded_entries = project->list;
      note("the person throws {} files away in {}", discarded_entries.size(), project->name);
    } else {
      note("the person throws {} away in {}: {}", entry->file, project->name, entry->path);
    }
    const JsonObject keys{{"keys", array_of(discarded_entries, &Entry::key)}};
    const int status = program_->ask("POST /api/projects/" + project->id + "/items/discard", keys).status;
    for (const Entry& each : discarded_entries) {
      // Only an accepted request makes it a promise that these files stay away.
      if (status == 200) {
        project->discarded.insert(each.file);
        note_kept(each);
      }
      // This happens whatever the status was. If the disk no longer has the person's bytes, the
      // file isn't theirs any more: gone, it is just forgotten; with other bytes, it counts as
      // left.
      for (Files* const files : {&own_files_, &edited_files_}) {
        if (const auto file = files->find(each.path); file != files->end() && !has_content(each.path, file->second)) {
          if (fs::exists(downloads_ / each.path)) {
            left_files_.insert(each.path);  // a project has replaced it; it stays if another had recognised it before
          }
          files->erase(file);
        }
      }
    }
  }

  void rename() {
    if (const auto [project, entry] = any_file(); entry) {
      // Each step is noted, so the number of steps gives a name that hasn't been used. It has no
      // capitals, so it is the same on a disk that ignores case.
      const std::string name = fmt::format("renamed {}.pdf", steps_.size());
      note("the person renames {} in {} to {}", entry->path, project->name, name);
      const auto response =
          program_->ask("POST /api/projects/" + project->id + "/items/rename", {{"key", entry->key}, {"name", name}});
      const std::string path = entry->path.substr(0, entry->path.rfind('/') + 1) + name;
      if (response.status == 200) {
        project->renamed[entry->file] = name;
        // All records of the file have to move with it. One that stayed at the old path would look
        // like a lost file, and the new path like one without a reason.
        for (std::set<std::string>* const paths : {&project->earlier_files, &left_files_}) {
          if (paths->erase(entry->path) > 0) {
            paths->insert(path);
          }
        }
        for (Files* const files : {&own_files_, &edited_files_}) {
          // `extract` changes the key without copying the bytes, and yields nothing if the file
          // isn't in this map.
          if (auto file = files->extract(entry->path)) {
            file.key() = path;
            files->insert(std::move(file));
          }
        }
        owners_before_edit_[path] = owners_before_edit_[entry->path];
      }
    }
  }

  /// A new project refreshes what another one has fetched. It is stopped, and goes on after the person has changed the
  /// file that was on its way.
  void edit_during_refresh() {
    auto index = static_cast<std::size_t>(any_project() - projects_.data());
    for (std::size_t i = 0; i < projects_.size(); ++i) {
      if (projects_[i].exists() && !projects_[i].album) {
        index = i;  // its files get the names that the site offers
      }
    }
    run_projects({projects_[index].id}, false);
    // Several days make it likelier that the site has newer versions of what was just fetched.
    for (int day = 0; day < 4; ++day) {
      change_site();
    }
    site_.set_error_rate(0);
    // This reference may be used only until `add_project` has appended. Everything after it goes
    // by index or id.
    const Project& other = projects_[index];
    add_project(
        {.folder = other.folder, .on_existing = "refresh", .album = other.album, .reads_news = other.reads_news});
    const std::string id = projects_.back().id;
    note("{} refreshes its files, and is stopped", projects_.back().name);
    const auto on_its_way = [this, index] {
      const auto now = files_on_disk();
      return any_entry_of(projects_[index], [&](const Entry& entry) {
        // Paths are sorted, so a partial file follows the file it will replace: after
        // "shared/a.pdf" comes "shared/a.pdf.part". Both have to be there, or it wouldn't be a
        // refresh.
        const auto part = now.upper_bound(entry.path);
        return now.contains(entry.path) && part != now.end() && part->first.starts_with(entry.path + ".");
      });
    };
    // It may refer to local variables, since `run_projects` takes the action back before it
    // returns.
    const auto stop_if_due = [&] {
      if (on_its_way()) {
        stop(id);
      }
    };
    run_projects({id}, false, {{0, Site::Moment::IN_LARGE_FILE, stop_if_due}});
    // The state is looked up again after the run. If no partial file was left, nothing is edited.
    if (const auto entry = on_its_way()) {
      edit(*entry);
    }
    // Either the stopped run goes on, or a new one begins; the edit has to outlast both.
    run_projects({id}, random_.one_in(2));
  }

  void edit() {
    if (const auto [project, entry] = any_file(); entry) {
      edit(*entry);
    }
  }

  void edit(const Entry& entry) {
    note("the person edits {}", entry.path);
    const std::string before = qv_sdk::read_file(downloads_ / entry.path);
    // If the disk has other bytes than the person saved, the file has become a project's, and the
    // edit below belongs in `edited_files_`.
    if (const auto made = own_files_.find(entry.path); made != own_files_.end() && made->second != before) {
      own_files_.erase(made);  // a project has replaced it since
    }
    // The note goes in front, so the file no longer begins like one of the site's. The number
    // makes each edit different.
    const std::string bytes = fmt::format("notes {}\n", steps_.size()) + before;
    write(entry.path, bytes);
    (own_files_.contains(entry.path) ? own_files_ : edited_files_)[entry.path] = bytes;
    // The owners of an earlier edit are dropped. The lists are recent, because `any_entry_of` has
    // read them to find this entry.
    std::set<std::string>& owners = owners_before_edit_[entry.path] = {};
    for (const Project& each : projects_) {
      if (lists(each, entry.path)) {
        owners.insert(each.name);
      }
    }
  }

  void add() {
    // This may be a deleted project, too; only its folder matters here.
    const Project& project = random_.of(projects_);
    const auto files = site_.files();
    const std::size_t file = random_.below(files.size());
    // Often it is the name of a file of the site, so that a run finds its place taken.
    const std::string name = random_.one_in(3) ? fmt::format("own {}.pdf", steps_.size()) : files[file].name;
    const std::string path = stored_path(project.folder + name);
    // An existing file is left alone, or this would be an unrecorded edit.
    if (!fs::exists(downloads_ / path)) {
      std::string bytes = fmt::format("own {}\n", steps_.size());
      if (random_.one_in(2)) {  // only its content tells it from the site's then
        // `resize` cuts the text or fills it up with zero bytes until it is as long as the site's
        // present version.
        bytes.resize(bytes_of({file, files[file].version}).size());
      }
      note("the person saves {}, with {} bytes", path, bytes.size());
      write(path, bytes);
      own_files_[path] = std::move(bytes);
    }
  }

  /// Moves a folder to a larger disk, and leaves a link.
  void move() {
    const fs::path folder = downloads_ / "shared";
    // Once the folder is a link, it isn't moved again. The stick keeps its folder, as a moved one
    // would stay when it is unplugged.
    if (!fs::is_symlink(folder) && !stick_) {
      note("the person moves {} to another disk, and leaves a link", folder.filename().string());
      const fs::path place = downloads_.parent_path() / "large" / downloads_.filename();
      fs::create_directories(place);
      fs::rename(folder, place / "shared");
      fs::create_directory_symlink(place / "shared", folder);
    }
  }

  void remove() {
    if (Project* const project = any_project()) {
      remove(*project, random_.one_in(2));
      if (random_.one_in(2)) {
        recreate_project();
      }
    }
  }

  void remove(Project& project, bool with_files) {
    note("the person deletes {} {}", project.name, with_files ? "with its files" : "without its files");
    // The list is needed below, and can't be had any more once the project is deleted.
    read_state(project);
    const auto ask = [&] {
      return program_->ask("DELETE /api/projects/" + project.id + (with_files ? "?files=true" : "")).status == 200;
    };
    bool is_done = false;
    if (stick_ && with_files && random_.one_in(2)) {
      note("and unplugs the stick meanwhile, and plugs it in again");
      // The stick goes at some moment within the first 59 milliseconds, while the request below
      // may be at work.
      std::thread hand([this, wait = std::chrono::milliseconds(random_.below(60))] {
        std::this_thread::sleep_for(wait);
        stick_->unplug();
      });
      is_done = ask();
      // The thread has to end first, or it might unplug the stick after it was plugged in again.
      hand.join();
      stick_->plug_in();
    }
    // A deletion that failed because of the stick is tried once more, now with the disk back. If
    // that is refused as well, nothing has been recorded yet, and the project stays.
    if (!is_done && !ask()) {
      return;  // it runs
    }
    // The first entry in the trash is taken for the project that was just deleted.
    project.trash_record = to_text(objects_in(program_->ask("GET /api/trash").body["trash"]).at(0)["id"]);
    // From here on it counts as deleted, but it stays in `projects_` so that it can be recreated.
    // Its list is saved, as the next `read_state` empties it.
    project.id.clear();
    project.last_list = project.list;
    read_state_of_others(project);
    for (const Entry& entry : project.list) {
      if (entry.state != "done") {
        continue;
      }
      // It no longer protects the edited file as an owner. If P1 and P2 had it and P1 goes, P2
      // remains.
      owners_before_edit_[entry.path].erase(project.name);
      // A file that another project lists stays that project's, whatever happens to this one.
      if (is_shared(project, entry)) {
        continue;
      }
      note_kept(entry);
      // Even a deletion with files spares what lay there before the project.
      if (!with_files || project.earlier_files.contains(entry.path)) {
        left_files_.insert(entry.path);
      }
      // The record leaves `edited_files_` in either case. If the file is gone, it is dropped.
      if (auto file = edited_files_.extract(entry.path); file && fs::exists(downloads_ / entry.path)) {
        own_files_.insert(std::move(file));  // nobody knows any more whether it was fetched
      }
    }
    for (const auto& [path, bytes] : files_on_disk()) {
      // A leftover ".part" gets no excuse here, even if the other files stay.
      if (!with_files && path.starts_with(project.folder) && !path.ends_with(".part") &&
          !is_shared(project, {.path = path})) {
        left_files_.insert(path);  // also what wasn't on record yet
      }
    }
  }

  /// As a person does who wants a deleted project back.
  void recreate_project() {
    const auto deleted =
        std::ranges::find_if(projects_, [](const Project& each) { return !each.trash_record.empty(); });
    if (deleted == projects_.end()) {
      return;
    }
    if (random_.one_in(2)) {
      restore(*deleted);
      return;
    }
    // Its place in the trash isn't used any more, so that it won't be brought back a second time.
    deleted->trash_record.clear();
    add_project({.folder = deleted->folder,
                 .on_existing = deleted->on_existing,
                 .album = deleted->album,
                 .reads_news = deleted->reads_news});
    // An incident can get here during a run. Another `run_projects` would then replace the actions
    // that are scheduled, and wait on a thread of the site for the run that it holds up.
    if (!are_running_ && random_.one_in(2)) {
      note("its first run can read only one page of the album");
      run_projects({projects_.back().id}, false, {{1, Site::Moment::BEFORE, [this] { site_.refuse_pages(true); }}});
    }
  }

  /// Adds a deleted project again, as it comes out of the trash.
  void restore(Project& deleted) {
    // What was thrown away or renamed in the deleted project isn't carried over, so only the
    // restored project's own steps are held against it.
    Project again{.name = deleted.name,
                  .folder = deleted.folder,
                  .on_existing = deleted.on_existing,
                  .album = deleted.album,
                  .address_count = deleted.address_count,
                  .reads_news = deleted.reads_news};
    // As in `add_project`, this has to see the folder before the project exists.
    note_earlier_files(again);
    // The record is taken out as it is used, so the project can't be restored twice, even if the
    // disk is full.
    again.id = created_id("POST /api/trash/" + std::exchange(deleted.trash_record, "") + "/restore");
    note("the person restores {}", again.name);
    projects_.push_back(std::move(again));
  }

  // Runs and incidents.

  /// Runs the projects with these ids until they have ended. What happens at a request may change `projects_`.
  void run_projects(const std::set<std::string>& ids, bool resume, std::vector<Site::ScheduledAction> actions = {}) {
    for (Project& project : projects_) {
      // It is set before the run, because a refresh that is cut off may have replaced files
      // already. It stays set after the choice changes.
      project.has_refreshed |= ids.contains(project.id) && project.on_existing == "refresh";
    }
    // What a name can be mistaken for depends on the site at the time of the run, so this is noted
    // before it changes.
    note_unique_names();
    for (Site::ScheduledAction& scheduled : actions) {
      // An exception must not escape into the site's thread. It is kept, and thrown again on the
      // scenario's thread below. Once the core is ending, later actions are skipped, as nobody
      // would answer them.
      scheduled.action = [this, action = std::move(scheduled.action)] {
        try {
          if (!is_core_ending_) {
            action();
          }
        } catch (...) {
          failure_ = std::current_exception();
        }
      };
    }
    // The actions are set before the runs start, or the first requests could pass without them.
    site_.schedule(std::move(actions));
    are_running_ = true;
    for (const std::string& id : ids) {
      program_->ask("POST /api/projects/" + id + "/run", {{"resume", resume}});
    }
    wait_for_runs();
    // No action may happen after this: the caller's variables that it refers to are about to go,
    // and the state below is reset.
    site_.schedule({});
    are_running_ = false;
    // A file that a run held on to is excused only if one of these runs didn't get to its end.
    // After complete runs, it should be gone.
    if (!kept_files_.empty() &&
        !std::ranges::all_of(ids, [this](const std::string& id) { return has_fetched_all(id); })) {
      left_files_.merge(kept_files_);
    }
    kept_files_.clear();
    site_.refuse_pages(false);
    if (!has_disk()) {
      // `has_disk` is false only if there is a stick, so it can be used here.
      stick_->plug_in();
    }
    // This comes last, so that the site and the stick are in order again before it throws.
    if (failure_) {
      std::rethrow_exception(failure_);
    }
  }

  void run_with_incidents(Project& project, bool resume) {
    if (random_.one_in(2)) {
      change_site();  // or there would be little to fetch
    }
    std::string what;
    std::vector<Site::ScheduledAction> actions;
    // The first round is certain, and each further one is a matter of chance. The first request is
    // 1 to 7, and the next may be the same or up to 4 later, such as 3, 3 and 6.
    for (std::size_t request = 1 + random_.below(7); actions.empty() || random_.one_in(3);
         request += random_.below(5)) {
      constexpr std::array MOMENTS = {"before", "halfway through", "after"};
      const std::size_t moment = random_.below(MOMENTS.size());
      // An incident may be nothing. It is scheduled all the same, but `what` stays empty, by which
      // the check below knows an undisturbed run.
      const Incident next = incident(project);
      if (!next.what.empty()) {
        what += fmt::format("; {} request {}, {}", MOMENTS[moment], request, next.what);
      }
      // The words in `MOMENTS` have to be in the order of the enumerators.
      actions.push_back({request, static_cast<Site::Moment>(moment), next.action});
    }
    note("{} {}{}", project.name, resume ? "goes on" : "runs", what);
    std::set<std::string> ids = {project.id};
    // The project itself exists, so `other` isn't null here; it may be the same project.
    if (const Project* const other = any_project(); other != &project && random_.one_in(2)) {
      note("and {} beside it", other->name);
      ids.insert(other->id);
    }
    // Incidents may append to `projects_`, so `project` isn't used after this, only the ids.
    run_projects(ids, resume, std::move(actions));
    if (what.empty()) {
      for (Project& each : projects_) {
        read_state(each);
        // Without a mishap there is no excuse for another end.
        if (ids.contains(each.id) && each.last_run != "completed") {
          throw std::runtime_error(fmt::format("{} has ended without a mishap: {}", each.name, each.last_run));
        }
      }
    }
    // The flag is needed as well: a core that was told to end may still be running, and `start`
    // waits for it.
    if (is_core_ending_ || program_->has_ended()) {
      program_->start();
      is_core_ending_ = false;
      if (random_.one_in(2)) {
        note("the person takes the offer to go on");
        program_->ask("POST /api/queue/restore");
        wait_for_runs();
      }
    }
    // The full disk lasts until here, and not longer.
    limit_file_size(RLIM_INFINITY);
  }

  /// Notes a file of a project that should have gone, if a run may be looking at it. Then it stays for that run. If the
  /// run is cut off before it can say so, the file is nobody's.
  void note_kept(const Entry& entry) {
    // Outside a run nothing can hold on to the file, so it isn't noted, and has to be gone.
    if (are_running_ && !entry.path.empty() && fs::exists(downloads_ / entry.path)) {
      kept_files_.insert(entry.path);
    }
  }

  /// Returns whether the project's last run has fetched all that it has found.
  bool has_fetched_all(const std::string& id) const {
    // The core that is ending can't be asked, and its run can't be relied on.
    if (is_core_ending_) {
      return false;
    }
    const Json run = program_->ask("GET /api/projects/" + id).body["run"];
    // A run can complete although single files have failed, so both are looked at.
    return run["result"] == Json("completed") && run["counts"]["failed"] == Json(0);
  }

  void stop(const std::string& id) const {
    const Json run = program_->ask("GET /api/projects/" + id).body["run"];
    program_->ask("POST /api/runs/" + to_text(run["id"]) + "/stop");
  }

  /// Happens on a thread of the site, while the scenario's own thread waits for the end of the run.
  struct Incident {
    std::string what{};
    // By default it does nothing, so an action can be called without a check.
    std::function<void()> action = [] {};
  };

  Incident incident(const Project& project) {
    // The process is looked up now, so the signal goes to the core that serves this run. Actions
    // copy the ids they need, since `projects_` may have moved by then.
    const pid_t core = program_->id();
    switch (random_.below(18)) {
      case 0:
      case 1:
        return {"the person stops it", [this, id = project.id] { stop(id); }};
      case 2:
        return {"the core is killed", [this, core] {
                  // The flag is set before the signal, so that no other action asks a dying core.
                  is_core_ending_ = true;
                  kill(core, SIGKILL);
                }};
      case 3:
        return {"the core is closed", [this, core] {
                  is_core_ending_ = true;
                  // Unlike after SIGKILL, the core has to end with code 0, or `start` throws.
                  kill(core, SIGTERM);
                }};
      case 4:
        return {"the worker is killed", [this] {
                  for (const pid_t worker : program_->workers()) {
                    kill(worker, SIGKILL);
                  }
                }};
      case 5:
        return {"the login ends", [this] { site_.end_logins(); }};
      case 6:
        return {"the addresses expire", [this] { site_.let_addresses_expire(); }};
      case 7:
        return {"the disk is full until the end of the run", [this] { limit_file_size(0); }};
      case 8:
        return {"the site changes", [this] { change_site(); }};
      case 9:
      case 10:
      case 11:
      case 12:
        return {"the person can't wait", [this] {
                  using Step = void (Scenario::*)();
                  // Steps that start runs themselves aren't among these, as a run is going on
                  // already.
                  constexpr std::array<Step, 7> BUSY = {
                      &Scenario::discard, &Scenario::rename,           &Scenario::edit,  &Scenario::add,
                      &Scenario::remove,  &Scenario::recreate_project, &Scenario::choose};
                  // Several of these steps read or write in `downloads_`, which isn't there while
                  // the stick is unplugged.
                  if (has_disk()) {
                    (this->*random_.of(BUSY))();
                  }
                }};
      case 13:
        return {"the person deletes another project with its files", [this, id = project.id] {
                  const auto other = std::ranges::find_if(
                      projects_, [&](const Project& each) { return each.exists() && each.id != id; });
                  if (has_disk() && other != projects_.end()) {
                    remove(*other, true);
                  }
                }};
      case 14:
        return {"the pages of albums can't be had", [this] { site_.refuse_pages(true); }};
      case 15:
        // Without a stick, this is no incident.
        if (stick_) {
          return {"the person unplugs the stick until the end of the run", [this] {
                    if (has_disk()) {
                      stick_->unplug();
                    }
                  }};
        }
        return {};
      default:
        return {};
    }
  }

  void wait_for_runs() {
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::minutes(5);
    std::string failure;
    // An ended core ends the wait as well; the caller starts it again.
    while (!program_->has_ended()) {
      try {
        if (program_->ask("GET /api/runs").body["runs"].as<JsonArray>().empty()) {
          return;
        }
      } catch (const std::exception& error) {  // the core may be ending
        // A failed request is no error yet, as the core may be about to end. The last one is kept
        // for the message if time runs out.
        failure = error.what();
      }
      if (std::chrono::steady_clock::now() > deadline) {
        throw std::runtime_error("a run doesn't end. " + failure);
      }
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
  }

  bool has_disk() const { return !stick_ || stick_->is_plugged_in(); }

  /// Limits the size of files, which stands for a full disk.
  void limit_file_size(rlim_t bytes) const {
    std::vector<pid_t> all = program_->workers();
    // Processes inherit the limit, so with the core included, a worker that starts later has it,
    // too.
    all.push_back(program_->id());
    for (const pid_t process : all) {
      // Only the soft limit is lowered. The hard one stays unlimited, so it can be raised again.
      const rlimit limit{bytes, RLIM_INFINITY};
      prlimit(process, RLIMIT_FSIZE, &limit, nullptr);
    }
  }

  // What there is.

  std::string any_choice() { return random_.of(std::array{"recognise", "recognise", "refresh", "both"}); }

  Project* any_project() {
    std::vector<Project*> all;
    for (Project& project : projects_) {
      if (project.exists()) {
        // The pointers hold only until a project is added.
        all.push_back(&project);
      }
    }
    return all.empty() ? nullptr : random_.of(all);
  }

  /// Returns a project and a file in its list that meets `condition`, or no file.
  std::pair<Project*, std::optional<Entry>> any_entry(const auto& condition) {
    Project* const project = any_project();
    if (project == nullptr) {
      return {};
    }
    return {project, any_entry_of(*project, [&](const Entry& entry) { return condition(*project, entry); })};
  }

  std::optional<Entry> any_entry_of(Project& project, const auto& condition) {
    read_state(project);
    read_state_of_others(project);
    // This changes the project's own list: only matching entries remain until the next
    // `read_state`. `discard` makes use of it. The other projects keep their full lists.
    std::erase_if(project.list, [&](const Entry& entry) { return !condition(entry); });
    return project.list.empty() ? std::nullopt : std::optional(random_.of(project.list));
  }

  /// Returns a project and a file that it has, or no file.
  std::pair<Project*, std::optional<Entry>> any_file() {
    return any_entry([&](const Project&, const Entry& entry) {
      // An entry may be done although somebody has removed its file, so the disk is asked as well.
      return entry.state == "done" && fs::exists(downloads_ / entry.path);
    });
  }

  /// Notes what the program shows of a project.
  void read_state(Project& project) const {
    // A deleted project ends up with empty lists, as nothing fills them again.
    project.list.clear();
    project.counts.clear();
    if (!project.exists()) {
      return;
    }
    const Json run = program_->ask("GET /api/projects/" + project.id).body["run"];
    // While a run is under way, this is empty, and so doesn't count as completed.
    project.last_run = run["state"] == Json("finished") || run.is_null() ? to_text(run["result"]) : "";
    // Once true, it stays true. It is set before an error text is appended, which makes `last_run`
    // differ from "completed".
    project.has_completed |= project.last_run == "completed";
    if (!run["error_text"].is_null()) {
      project.last_run += ", " + to_text(run["error_text"]);
    }
    for (const char* const state : STATES) {
      const Json page =
          program_->ask(fmt::format("GET /api/projects/{}/items?state={}&limit=1000", project.id, state)).body;
      for (const JsonObject& item : objects_in(page["items"])) {
        const std::string key = to_text(item["key"]);
        project.list.push_back(
            {.file = file_of(project, key),
             .key = key,
             .state = to_text(item["state"]),
             .path = item["path"].is_null() ? "" : stored_path(project.folder + to_text(item["path"])),
             .is_missing = is_true(item["missing"])});
      }
      if (const auto count = to_integer(run["counts"][state])) {
        project.counts[state] = static_cast<std::size_t>(*count);
      }
    }
  }

  /// To be called before `is_shared`.
  void read_state_of_others(const Project& project) {
    for (Project& other : projects_) {
      if (&other != &project && other.exists()) {
        read_state(other);
      }
    }
  }

  /// Notes what lies in the project's folder and isn't another project's.
  void note_earlier_files(Project& project) const {
    for (const auto& [path, bytes] : files_on_disk()) {
      if (path.starts_with(project.folder) &&
          (own_files_.contains(path) || edited_files_.contains(path) || left_files_.contains(path))) {
        project.earlier_files.insert(path);
      }
    }
  }

  /// Notes which files a run can't mistake for others by their names.
  void note_unique_names() {
    const auto files = site_.files();
    for (Project& project : projects_) {
      read_state(project);
      std::map<std::string, std::vector<std::size_t>> by_name;
      for (std::size_t number = 0; number < files.size(); ++number) {
        // Names are grouped by what the project might find, but only what it finds now makes a
        // name ambiguous. If 3 and 8 share a name and only 3 is found, 3 is unique and 8 isn't.
        if (project.may_find(files[number], number) && !project.discarded.contains(number)) {
          // On a disk that ignores case, "A.pdf" and "a.pdf" are the same name.
          by_name[stored_path(files[number].name)].push_back(number);
        }
      }
      for (const auto& [name, numbers] : by_name) {
        for (const std::size_t number : numbers) {
          const auto is_other = [&](std::size_t each) { return each != number && project.finds(files[each], each); };
          if (std::ranges::none_of(numbers, is_other)) {
            // Nothing is taken out again: it is enough that the name was unique before one run.
            project.uniquely_named.insert(number);
          }
        }
      }
    }
  }

  static bool lists(const Project& project, const std::string& path) {
    // A deleted project may still hold its last list, so its existence is checked first.
    return project.exists() && std::ranges::find(project.list, path, &Entry::path) != project.list.end();
  }

  /// Returns whether another project has the file, too.
  bool is_shared(const Project& project, const Entry& entry) const {
    // Projects are told apart by address, so `project` has to be the one in `projects_`, not a
    // copy.
    return std::ranges::any_of(projects_,
                               [&](const Project& other) { return &other != &project && lists(other, entry.path); });
  }

  Files files_on_disk() const {
    Files found;
    for (const auto& entry :
         fs::recursive_directory_iterator(downloads_, fs::directory_options::follow_directory_symlink)) {
      std::error_code gone;  // a run may have renamed it
      std::ifstream file(entry.path(), std::ios::binary);
      // The variant with an error code doesn't throw if the file has gone. It also sorts out
      // folders.
      if (file && entry.is_regular_file(gone)) {
        // The path is shortened as text, without resolving links, so a moved folder keeps its old
        // paths.
        found[entry.path().lexically_relative(downloads_)] = std::string(std::istreambuf_iterator<char>(file), {});
      }
    }
    return found;
  }

  std::string stored_path(std::string path) const {
    if (ignores_case_) {
      for (char& letter : path) {
        // The classic locale changes only the letters A to Z and leaves the bytes of other
        // characters alone.
        letter = std::tolower(letter, std::locale::classic());
      }
    }
    return path;
  }

  bool has_content(const std::string& path, const std::string& bytes) const {
    std::ifstream file(downloads_ / path, std::ios::binary);
    // A file that can't be opened has no content, so even empty `bytes` don't match it.
    return file && std::string(std::istreambuf_iterator<char>(file), {}) == bytes;
  }

  void write(const std::string& path, const std::string& bytes) const {
    fs::create_directories((downloads_ / path).parent_path());
    std::ofstream(downloads_ / path, std::ios::binary) << bytes;
  }

  // Members are initialised in this order: the site, the kind of disk and the folder all draw from
  // the generator, and the folder depends on `ignores_case_`.
  Random random_;
  Site site_;
  const bool ignores_case_;
  const fs::path downloads_;
  std::optional<UsbStick> stick_;  ///< which `downloads_` is, if it can be unplugged
  // With the deleted ones, which only lose their id.
  std::vector<Project> projects_;
  // What the person has saved, by path, with the bytes it should still have.
  Files own_files_;
  // Fetched files that the person has changed, with their new bytes. `edit` puts a path in one of
  // the two maps only.
  Files edited_files_;
  std::map<std::string, std::set<std::string>>
      owners_before_edit_;  ///< names of projects, by the paths of edited files
  // Paths that may lie there although no project lists them.
  std::set<std::string> left_files_;
  std::set<std::string> kept_files_;  ///< see `note_kept`
  std::vector<std::size_t> requested_again_;
  std::vector<std::string> steps_;
  std::exception_ptr failure_;  ///< of what has happened at a request
  // Set on the site's threads and read on the scenario's, hence atomic.
  std::atomic<bool> is_core_ending_ = false;
  std::atomic<bool> are_running_ = false;
  // It is declared last and so destroyed first: the core ends while the site and the stick are
  // still there.
  std::optional<Program> program_;
};

}  // namespace

Report run_scenario(std::uint64_t seed) {
  // The core inherits this: a write to a full disk is to fail, and not to end it.
  std::signal(SIGXFSZ, SIG_IGN);
  // It is declared outside the inner block, so the core has ended before the folder is removed.
  TemporaryFolder folder;
  Report report{.seed = seed, .folder = folder.path()};
  {
    Scenario scenario(seed, folder);
    try {
      scenario.take_steps();
      report.broken = scenario.check_at_the_end();
    } catch (const std::exception& failure) {
      // A failure of a step is reported like a broken invariant, so the folder is kept for it,
      // too.
      report.broken.emplace_back(failure.what());
    }
    // The steps are taken after a failure as well, and tell what led to it.
    report.steps = std::move(scenario).steps();
  }
  if (!report.broken.empty()) {
    folder.keep();
  }
  return report;
}

}  // namespace simulation
