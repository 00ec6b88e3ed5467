/*
 * Plays one random life of a person with the core, on a simulated site and an odd disk, and
 * reports which promises were broken. `live` at the end turns a seed into a `Life`, which takes
 * random steps and then judges the result. The person acts through requests to the core and
 * directly on the disk, and `Life` keeps its own books beside this: who made, edited or left which
 * file. `run_all` blocks while a run goes on, and orders given to the site change the books
 * meanwhile, on a thread of the site. Projects' lists are only as fresh as the last `look_at`.
 */
#include "tests/simulation/life.hpp"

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
#include "tests/end_to_end/guide_plugins.hpp"
#include "tests/end_to_end/running_core.hpp"
#include "tests/end_to_end/usb_stick.hpp"
#include "tests/simulation/promises.hpp"

namespace simulation {
namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;

constexpr std::size_t STEPS = 15;

// `look_at` asks for each of these separately, so items in a state that is missing here would be
// absent from a project's list and counts.
constexpr std::array STATES = {"done", "pending", "active", "failed", "filtered", "cancelled"};

/// Which file of the site a key stands for: "17", or an address that ends in "=17".
std::size_t file_of(const std::string& key) { return std::stoul(key.substr(key.rfind('=') + 1)); }

/// The core, as one person uses it. It is started again whenever it has ended.
class Program {
 public:
  Program(fs::path home, std::vector<std::string> environment)
      : home_(std::move(home)), environment_(std::move(environment)) {
    start();
  }

  // Callers check `status` themselves. `body` is a default `Json` if the answer had none.
  struct Reply {
    int status = 0;
    Json body{};
  };

  /// Throws if the core answers with an error of its own, or is gone.
  Reply ask(const std::string& request, const JsonObject& body = {}) const {
    const Answer answer = core_->client().ask(request, "", body.empty() ? "" : write_json(body, COMPACT));
    // Other refusals are returned for the caller to interpret: `id_of_new` reads 507 as a full
    // disk, and `remove` takes anything but 200 as a project that still runs.
    if (answer.status == 500) {
      throw std::runtime_error(request + " was answered with " + answer.summary());
    }
    return {answer.status, answer.body.empty() ? Json() : read_json(answer.body)};
  }

  pid_t id() const { return core_->process.id(); }
  std::vector<pid_t> workers() const { return core_->children()["--run-worker"]; }
  bool has_ended() const { return core_->process.has_ended(); }

  /// Throws if the last one has neither been killed nor ended as it should.
  void start() {
    // On the first call, from the constructor, there is no earlier core. Later, `wait` blocks
    // until the old one is gone, so that two cores don't share one home.
    if (core_) {
      const Ended last = core_->process.wait();
      // A negative code stands for the signal that ended the process: the mishap with SIGKILL
      // leaves -9, and an orderly end leaves 0. Anything else ends the life, with the core's error
      // output in the message.
      if (last.code != 0 && last.code != -SIGKILL) {
        throw std::runtime_error(fmt::format("the core has ended with {}\n{}", last.code, last.err));
      }
    }
    core_.reset();
    core_.emplace(home_, std::vector<std::string>(), environment_);
  }

 private:
  const fs::path home_;
  const std::vector<std::string> environment_;
  std::optional<RunningCore> core_;
};

// The person, the site and the disk of one scenario. Each act of the person also updates `made_`,
// `edited_`, `left_` and `had_before_edit_`, which `verdict` hands over together with what is
// really on the disk.
class Life {
 public:
  // The initialisers draw from `random_` in the order in which the members are declared, so moving
  // a member changes what a seed means. The stick is drawn only if the disk minds the case: one
  // life in four ignores it, and a third of the other three quarters, so again one in four, has a
  // stick.
  explicit Life(std::uint64_t seed, const TemporaryFolder& home)
      : random_(seed),
        site_(random_),
        ignores_case_(random_.one_in(4)),
        downloads_(home.path() / (ignores_case_       ? "ignores-case"
                                  : random_.one_in(3) ? "stick"
                                                      : "downloads")) {
    if (downloads_.filename() == "stick") {
      stick_.emplace(downloads_);
    }
    // Either 0 or 5 to 24 ms. Slow removals give the unplugging in `remove`, after 0 to 59 ms, a
    // better chance to fall into the middle of a deletion.
    const std::size_t removal_takes = random_.one_in(3) ? 5 + random_.below(20) : 0;
    say("{}; the {} {} the case of names, and removes a file in {} ms", site_.manners(), stick_ ? "stick" : "disk",
        ignores_case_ ? "ignores" : "minds", removal_takes);
    fs::create_directories(downloads_ / "shared");
    install_guide_plugins(home);
    const fs::path plugins = home.path() / "install/plugins";
    const fs::path project = fs::path(TESTS_DIR).parent_path();
    fs::copy(project / "tests/plugins/gallery", plugins / "gallery", fs::copy_options::recursive);
    fs::copy(project / "examples/plugins/direct-links", plugins / "direct-links", fs::copy_options::recursive);
    program_.emplace(home.path(), std::vector<std::string>{"QV_TEST_CLOCK_SCALE=0.01", "LD_PRELOAD=" ODD_DISKS,
                                                           fmt::format("REMOVAL_TAKES={}", removal_takes)});
  }

  void live() {
    create({.folder = "shared/"});
    if (random_.one_in(3)) {  // a project is made on the folder of an earlier one
      run();
      // Without its files, so that they get into `left_`, and the next project on this folder
      // notes them as found.
      remove(projects_.front(), false);
      pass_days();
      make_again();
    }
    // Two lives in three get a further project here. As "shared/" is listed twice, it has the
    // first one's folder in half of the cases, and one below it in a quarter.
    if (!random_.one_in(3)) {
      create({.folder = random_.of(std::array{"shared/", "shared/", "shared/below/", "alone/"})});
    }
    for (std::size_t step = 0; step < STEPS; ++step) {
      take_step();
    }
  }

  /// Returns the broken promises after a last run of each project, and after their deletion.
  std::vector<std::string> judge() {
    // This verdict has to come before the deletion, which removes the files that it is about. If
    // something is broken already, nothing is deleted, and the disk stays as the verdict has seen
    // it.
    run_for_the_last_time();
    auto broken = verdict();
    if (broken.empty()) {
      say("the person deletes all projects with their files");
      const Files now = disk();
      // The exchange empties `made_`, and the loop puts back only the files whose bytes are still
      // the person's.
      for (const auto& [path, bytes] : std::exchange(made_, {})) {
        if (const auto file = now.find(path); file != now.end() && file->second == bytes) {
          made_.emplace(path, bytes);
        } else {
          left_.insert(path);  // a project has replaced it; it stays if another had recognised it before
        }
      }
      for (Project& project : projects_) {
        project.has_refreshed = false;  // what they have replaced is forgotten, and the rest stays
        if (project.exists()) {
          remove(project, true);
        }
      }
      broken = verdict();
    }
    return broken;
  }

  std::vector<std::string> steps() && { return std::move(steps_); }

 private:
  template <class... Facts>
  void say(fmt::format_string<Facts...> sentence, Facts&&... facts) {
    // The number of sentences also makes names and contents distinct: `rename`, `edit` and `add`
    // build them from `steps_.size()`, and each says a sentence, so that the next number is
    // higher.
    steps_.push_back(fmt::format(sentence, std::forward<Facts>(facts)...));
  }

  /// Lets each project run without a mishap, and once again to see what it fetches.
  void run_for_the_last_time() {
    site_.be_bad(0);
    // From 0 to 7, where 0 means that no run is stopped. With 3, each run of the first round is
    // stopped before request 3 and then resumed.
    const std::size_t stopped_at = random_.below(8);
    say("at last, each project runs once more{}",
        stopped_at > 0 ? fmt::format(", is stopped at request {}, and goes on", stopped_at) : "");
    for (const bool is_again : {false, true}) {
      const std::size_t asked = site_.asked().size();
      for (const Project& project : projects_) {
        if (project.exists() && !(is_again && project.choice == "refresh")) {
          if (project.choice == "refresh" && has_crashed(project.id)) {
            run_all({project.id}, false);  // takes what that run has brought as it is, and only the next refreshes it
          }
          const bool goes_on = stopped_at > 0 && !is_again;
          if (goes_on) {
            run_all({project.id}, false, {{stopped_at, Site::Moment::BEFORE, [this, id = project.id] { stop(id); }}});
          }
          run_all({project.id}, goes_on);
        }
      }
      // Overwritten in each round, so that only the requests of the second remain: if the site had
      // been asked 40 times before it and 43 times after it, these are the last 3.
      requested_again_ = site_.asked();
      requested_again_.erase(requested_again_.begin(), requested_again_.begin() + static_cast<std::ptrdiff_t>(asked));
    }
  }

  std::vector<std::string> verdict() {
    // The runs or deletions since the last look have changed the lists.
    for (Project& project : projects_) {
      look_at(project);
    }
    return broken_promises({.site = site_,
                            .projects = projects_,
                            .made = made_,
                            .edited = edited_,
                            .had_before_edit = had_before_edit_,
                            .left = left_,
                            .disk = disk(),
                            .requested_again = requested_again_});
  }

  // What the person does. Each function does nothing if there is nothing to do it with.

  void take_step() {
    // This check also protects `edit_what_is_being_refreshed`, which does arithmetic on the
    // pointer from `any_project` and needs one that isn't null.
    if (any_project() == nullptr) {
      if (random_.one_in(3)) {
        make_again();
      }
      return;
    }
    using Step = void (Life::*)();
    // An act is as likely as its share of the 19 entries: `run` has 6 of them and `go_on` 3. The
    // type `Step` selects the overloads of `edit`, `choose` and `remove` that take no parameters.
    constexpr std::array<Step, 19> STEPS_BY_CHANCE = {
        &Life::run,    &Life::run,    &Life::run,        &Life::run,    &Life::run,
        &Life::run,    &Life::go_on,  &Life::go_on,      &Life::go_on,  &Life::throw_away,
        &Life::edit,   &Life::add,    &Life::throw_away, &Life::rename, &Life::edit_what_is_being_refreshed,
        &Life::choose, &Life::remove, &Life::make_again, &Life::move};
    (this->*random_.of(STEPS_BY_CHANCE))();
  }

  void pass_days() {
    say("{}", site_.next_day(random_));
    // Decided anew on each call, so that a further day can also end a bad spell.
    site_.be_bad(random_.one_in(3) ? 30 : 0);
  }

  void create(Project project) {
    // From the second project on, two in three share the source of the first, even if that one is
    // deleted, so that several projects meet over the same files. The others draw an album two
    // times in three, and otherwise take the list of addresses.
    if (!projects_.empty() && !random_.one_in(3)) {
      project.album = projects_.front().album;
      project.reads_news = projects_.front().reads_news;
    } else if (!random_.one_in(3)) {
      project.album = random_.below(Site::ALBUMS);
      project.reads_news = random_.one_in(3);
    }
    project.choice = any_choice();
    add_project(std::move(project));
  }

  void add_project(Project project) {
    // `projects_` only grows, which keeps new names distinct: if P1 is deleted and restored as the
    // second element, it is P1 again, and the next new project is P3.
    project.name = fmt::format("P{}", projects_.size() + 1);
    project.listed = project.album ? 0 : site_.files().size();
    // Has to happen before the request, so that nothing that the project itself fetches counts as
    // found.
    look_around(project);
    std::string source = site_.list();
    std::string plugin = "direct-links";
    if (project.album) {
      source = project.reads_news ? site_.news(*project.album) : site_.album(*project.album);
      plugin = project.reads_news ? "album-news" : "gallery";
    }
    // `parent_path` only drops the slash at the end of the folder here: "shared/below/" becomes
    // "shared/below".
    const JsonObject form{{"name", project.name},
                          {"plugin_id", plugin},
                          {"destination", (downloads_ / project.folder).parent_path().string()},
                          {"sources", JsonArray{source}},
                          {"settings", JsonObject{{"on_existing", project.choice}}}};
    // Empty if the disk is full. The project then stays in `projects_` as one that doesn't exist,
    // and `make_again` passes over it, since it has no record in the trash.
    project.id = id_of_new("POST /api/projects", form);
    say("the person creates {} in {} for {}, with “{}”", project.name, project.folder,
        project.album ? fmt::format("{}album {}", project.reads_news ? "news of " : "", *project.album)
                      : fmt::format("{} addresses", project.listed),
        project.choice);
    projects_.push_back(std::move(project));
  }

  /// Returns the id of a project that a request has created, or "" if the disk is full.
  std::string id_of_new(const std::string& request, const JsonObject& form = {}) const {
    const auto [status, body] = program_->ask(request, form);
    return status == 507 ? "" : body["id"].as<std::string>();
  }

  void run() {
    if (Project* const project = any_project()) {
      start_with_mishap(*project, false);
    }
  }

  void go_on() {
    if (Project* const project = any_project()) {
      start_with_mishap(*project, true);
    }
  }

  /// Changes what is done with files that exist.
  void choose() {
    if (Project* const project = any_project()) {
      choose(*project, any_choice());
    }
  }

  void choose(Project& project, const std::string& choice) {
    say("the person chooses “{}” for {}", choice, project.name);
    const JsonObject settings{{"settings", JsonObject{{"on_existing", choice}}}};
    if (program_->ask("PATCH /api/projects/" + project.id, settings).status == 200) {
      project.choice = choice;
    }
  }

  void throw_away() {
    const auto is_on_its_way = [](const Project&, const Entry& entry) {
      return entry.state == "active" || entry.state == "pending";
    };
    // Both ways narrow `project->list` to the entries that suited, see `any_entry_of`. Throwing
    // the whole list away below thus means all files that are on their way, or all that are done
    // and on the disk, but not both.
    const auto [project, entry] = random_.one_in(2) ? any_entry(is_on_its_way) : any_file();
    if (!entry) {
      return;
    }
    std::vector<Entry> thrown = {*entry};
    if (random_.one_in(3)) {
      thrown = project->list;
      say("the person throws {} files away in {}", thrown.size(), project->name);
    } else {
      say("the person throws {} away in {}: {}", entry->file, project->name, entry->path);
    }
    const JsonObject keys{{"keys", array_of(thrown, &Entry::key)}};
    const int status = program_->ask("POST /api/projects/" + project->id + "/items/discard", keys).status;
    // Only `thrown_away` and `kept_` depend on the success of the request. The person's own files
    // are compared with the disk in any case, as a run may have replaced them.
    for (const Entry& each : thrown) {
      if (status == 200) {
        project->thrown_away.insert(each.file);
        note_kept(each);
      }
      for (Files* const files : {&made_, &edited_}) {
        // Once the bytes differ from what the person wrote, the file is no longer in the person's
        // books. If it is gone altogether, it is just forgotten.
        if (const auto file = files->find(each.path); file != files->end() && !holds(each.path, file->second)) {
          if (fs::exists(downloads_ / each.path)) {
            left_.insert(each.path);  // a project has replaced it; it stays if another had recognised it before
          }
          files->erase(file);
        }
      }
    }
  }

  void rename() {
    if (const auto [project, entry] = any_file(); entry) {
      // All in lower case, so that the path below is right without `stored`, even on a disk that
      // ignores case.
      const std::string name = fmt::format("renamed {}.pdf", steps_.size());
      say("the person renames {} in {} to {}", entry->path, project->name, name);
      const auto reply =
          program_->ask("POST /api/projects/" + project->id + "/items/rename", {{"key", entry->key}, {"name", name}});
      // Keeps the folder and replaces the last part: "shared/below/a.pdf" becomes
      // "shared/below/renamed 12.pdf".
      const std::string path = entry->path.substr(0, entry->path.rfind('/') + 1) + name;
      if (reply.status == 200) {
        project->renamed[entry->file] = name;
        // The books go by path, so each of them has to follow the rename, or it would speak of a
        // file that is gone.
        for (std::set<std::string>* const paths : {&project->found, &left_}) {
          if (paths->erase(entry->path) > 0) {
            paths->insert(path);
          }
        }
        for (Files* const files : {&made_, &edited_}) {
          if (auto file = files->extract(entry->path)) {
            file.key() = path;
            files->insert(std::move(file));
          }
        }
        // The old path keeps its entry. If the file was never edited, both sets are empty.
        had_before_edit_[path] = had_before_edit_[entry->path];
      }
    }
  }

  /// A new project refreshes what another one has fetched. It is stopped, and goes on after the person has changed the
  /// file that was on its way.
  void edit_what_is_being_refreshed() {
    // An index and not a pointer, because `add_project` below appends to `projects_` and may move
    // its elements.
    auto known = static_cast<std::size_t>(any_project() - projects_.data());
    for (std::size_t i = 0; i < projects_.size(); ++i) {
      if (projects_[i].exists() && !projects_[i].album) {
        known = i;  // its files get the names that the site offers
      }
    }
    run_all({projects_[known].id}, false);
    // The project has its files now. These days give the site time to change them, so that there
    // is something to refresh.
    for (int day = 0; day < 4; ++day) {
      pass_days();
    }
    site_.be_bad(0);
    // Holds only until `add_project` appends. The argument is a new `Project`, built from it
    // before that.
    const Project& other = projects_[known];
    add_project({.folder = other.folder, .choice = "refresh", .album = other.album, .reads_news = other.reads_news});
    const std::string id = projects_.back().id;
    say("{} refreshes its files, and is stopped", projects_.back().name);
    const auto on_its_way = [this, known] {
      const auto now = disk();
      return any_entry_of(projects_[known], [&](const Entry& entry) {
        // The paths are sorted, so an unfinished copy comes right after its file, as
        // "shared/a.pdf.part" does after "shared/a.pdf". If both are there, the file is about to
        // be replaced.
        const auto part = now.upper_bound(entry.path);
        return now.contains(entry.path) && part != now.end() && part->first.starts_with(entry.path + ".");
      });
    };
    const auto stop_if_due = [&] {
      if (on_its_way()) {
        stop(id);
      }
    };
    run_all({id}, false, {{0, Site::Moment::IN_LARGE_FILE, stop_if_due}});
    // Looks again, as the refresh may have finished the file before the stop took effect. Then
    // there is nothing to edit.
    if (const auto entry = on_its_way()) {
      edit(*entry);
    }
    run_all({id}, random_.one_in(2));
  }

  void edit() {
    if (const auto [project, entry] = any_file(); entry) {
      edit(*entry);
    }
  }

  void edit(const Entry& entry) {
    say("the person edits {}", entry.path);
    // Read before the write: it shows whether the file is still the one in `made_`, and the edit
    // keeps it below a new first line.
    const std::string before = qv_sdk::read_file(downloads_ / entry.path);
    if (const auto made = made_.find(entry.path); made != made_.end() && made->second != before) {
      made_.erase(made);  // a project has replaced it since
    }
    const std::string bytes = fmt::format("notes {}\n", steps_.size()) + before;
    write(entry.path, bytes);
    (made_.contains(entry.path) ? made_ : edited_)[entry.path] = bytes;
    // Begins with an empty set, so that only the projects that list the file at this edit count.
    // `any_entry_of` has just fetched the lists.
    std::set<std::string>& witnesses = had_before_edit_[entry.path] = {};
    for (const Project& each : projects_) {
      if (lists(each, entry.path)) {
        witnesses.insert(each.name);
      }
    }
  }

  void add() {
    // This may be a deleted project, too; its folder is still a place to save something in.
    const Project& project = random_.of(projects_);
    const auto files = site_.files();
    const std::size_t file = random_.below(files.size());
    // Two times in three, the name is one that the site uses, so that runs come upon a file that
    // isn't theirs.
    const std::string name = random_.one_in(3) ? fmt::format("own {}.pdf", steps_.size()) : files[file].name;
    const std::string path = stored(project.folder + name);
    if (!fs::exists(downloads_ / path)) {
      std::string bytes = fmt::format("own {}\n", steps_.size());
      if (random_.one_in(2)) {  // only its content tells it from the site's then
        // `resize` cuts the text off, or fills it up with zero bytes.
        bytes.resize(bytes_of({file, files[file].version}).size());
      }
      say("the person saves {}, with {} bytes", path, bytes.size());
      write(path, bytes);
      made_[path] = std::move(bytes);
    }
  }

  /// Moves a folder to a larger disk, and leaves a link.
  void move() {
    const fs::path folder = downloads_ / "shared";
    if (!fs::is_symlink(folder) && !stick_) {
      say("the person moves {} to another disk, and leaves a link", folder.filename().string());
      // The other disk is a folder below the same home, as `fs::rename` can't move anything
      // between file systems. The paths in the books stay valid, because `disk` follows the link.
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
        make_again();
      }
    }
  }

  void remove(Project& project, bool with_files) {
    say("the person deletes {} {}", project.name, with_files ? "with its files" : "without its files");
    // Fetches the list that is needed below, while the project can still be asked for it.
    look_at(project);
    const auto ask = [&] {
      return program_->ask("DELETE /api/projects/" + project.id + (with_files ? "?files=true" : "")).status == 200;
    };
    bool is_done = false;
    if (stick_ && with_files && random_.one_in(2)) {
      say("and unplugs the stick meanwhile, and plugs it in again");
      // The delay is drawn by the calling thread, before the new one starts, so that the two don't
      // share `random_`.
      std::thread hand([this, wait = std::chrono::milliseconds(random_.below(60))] {
        std::this_thread::sleep_for(wait);
        stick_->unplug();
      });
      is_done = ask();
      hand.join();
      stick_->plug_in();
    }
    // Asks if that hasn't happened yet, or once more if it failed while the stick was out. After a
    // refusal, the books stay as they are, since the project still exists.
    if (!is_done && !ask()) {
      return;  // it runs
    }
    // Read right after the deletion: the first record in the trash is taken for this project's.
    project.record = to_text(objects_in(program_->ask("GET /api/trash").body["trash"]).at(0)["id"]);
    // From here on, `exists` is false and `lists` ignores the project. Its own list survives for
    // the loop below, since `look_at_others` passes over the project.
    project.id.clear();
    look_at_others(project);
    for (const Entry& entry : project.list) {
      if (entry.state != "done") {
        continue;
      }
      had_before_edit_[entry.path].erase(project.name);
      // Another project has the file and answers for it from now on.
      if (is_shared(project, entry)) {
        continue;
      }
      note_kept(entry);
      // What had lain there before the project was made counts as left even if the project goes
      // with its files.
      if (!with_files || project.found.contains(entry.path)) {
        left_.insert(entry.path);
      }
      if (auto file = edited_.extract(entry.path); file && fs::exists(downloads_ / entry.path)) {
        made_.insert(std::move(file));  // nobody knows any more whether it was fetched
      }
    }
    for (const auto& [path, bytes] : disk()) {
      if (!with_files && path.starts_with(project.folder) && !path.ends_with(".part") &&
          !is_shared(project, {.path = path})) {
        left_.insert(path);  // also what wasn't on record yet
      }
    }
  }

  /// As a person does who wants a deleted project back.
  void make_again() {
    for (Project& project : projects_) {
      // The record is empty if the project was already made again, or was never created.
      if (!project.exists() && !project.record.empty()) {
        Project again{.folder = project.folder,
                      .choice = project.choice,
                      .album = project.album,
                      .reads_news = project.reads_news};
        // Taken out so that a project is made again only once, and copied before `projects_`
        // grows, which may leave `project` dangling. That is also why both ways return instead of
        // going on with the loop.
        const std::string record = std::exchange(project.record, "");
        if (random_.one_in(2)) {
          add_project(std::move(again));
          // During a run, this happens on the site's thread. A nested `run_all` would replace the
          // orders of the run that is being waited for.
          if (!are_running_ && random_.one_in(2)) {
            say("its first run can read only one page of the album");
            run_all({projects_.back().id}, false, {{1, Site::Moment::BEFORE, [this] { site_.refuse_pages(true); }}});
          }
          return;
        }
        again.name = project.name;
        again.listed = project.listed;
        // A restored project starts with fresh books apart from the fields copied here, so it has
        // to look around like a new one, and before it is back.
        look_around(again);
        again.id = id_of_new("POST /api/trash/" + record + "/restore");
        say("the person restores {}", again.name);
        projects_.push_back(std::move(again));
        return;
      }
    }
  }

  // Runs and mishaps.

  /// Runs the projects with these ids until they have ended. What happens at a request may change `projects_`.
  void run_all(const std::set<std::string>& ids, bool resume, std::vector<Site::Order> orders = {}) {
    // Noted at the start, because a refresh that is cut off may have replaced files as well.
    for (Project& project : projects_) {
      project.has_refreshed |= ids.contains(project.id) && project.choice == "refresh";
    }
    compare_names();
    for (Site::Order& order : orders) {
      // An order is carried out on a thread of the site, so its exception is kept and thrown at
      // the end of this method. Once the core is about to end, further orders are dropped, since
      // their requests would fail.
      order.then = [this, then = std::move(order.then)] {
        try {
          if (!is_core_ending_) {
            then();
          }
        } catch (...) {
          failure_ = std::current_exception();
        }
      };
    }
    site_.at(std::move(orders));
    // Set before the first request, so that `note_kept` and `make_again` already see it if a
    // mishap comes early.
    are_running_ = true;
    for (const std::string& id : ids) {
      program_->ask("POST /api/projects/" + id + "/run", {{"resume", resume}});
    }
    wait_for_runs();
    // Orders that were not reached must not hit a later run.
    site_.at({});
    are_running_ = false;
    // One run that fell short is enough for the kept files to count as left. `merge` takes over
    // only the paths that `left_` doesn't have yet, so the rest is cleared below.
    if (!kept_.empty() && !std::ranges::all_of(ids, [this](const std::string& id) { return has_all(id); })) {
      left_.merge(kept_);
    }
    kept_.clear();
    site_.refuse_pages(false);
    if (!has_disk()) {
      stick_->plug_in();
    }
    // Comes last, when the orders, the pages and the stick are as they were before the run.
    if (failure_) {
      std::rethrow_exception(failure_);
    }
  }

  void start_with_mishap(Project& project, bool resume) {
    if (random_.one_in(2)) {
      pass_days();  // or there would be little to fetch
    }
    std::string what;
    std::vector<Site::Order> orders;
    // The first order is for one of the requests 1 to 7. Each further one has a chance of one in
    // three and comes 0 to 4 requests later, so 3, 3 and 6 are possible, with two mishaps at the
    // same request.
    for (std::size_t request = 1 + random_.below(7); orders.empty() || random_.one_in(3); request += random_.below(5)) {
      constexpr std::array MOMENTS = {"before", "halfway through", "after"};
      const std::size_t moment = random_.below(MOMENTS.size());
      // May be no mishap at all. The order then does nothing, and `what` doesn't mention it.
      const Mishap next = mishap(project);
      if (!next.what.empty()) {
        what += fmt::format("; {} request {}, {}", MOMENTS[moment], request, next.what);
      }
      orders.push_back({request, static_cast<Site::Moment>(moment), next.then});
    }
    say("{} {}{}", project.name, resume ? "goes on" : "runs", what);
    // Ids and not references, because a mishap may append to `projects_` during the run.
    std::set<std::string> ids = {project.id};
    if (const Project* const other = any_project(); other != &project && random_.one_in(2)) {
      say("and {} beside it", other->name);
      ids.insert(other->id);
    }
    run_all(ids, resume, std::move(orders));
    // Nothing was to disturb these runs, so each has to end as exactly "completed". An error text
    // that `look_at` has appended also fails this comparison.
    if (what.empty()) {
      for (Project& each : projects_) {
        look_at(each);
        if (ids.contains(each.id) && each.last_run != "completed") {
          throw std::runtime_error(fmt::format("{} has ended without a mishap: {}", each.name, each.last_run));
        }
      }
    }
    // The flag covers a core that has its signal but is still closing; `start` waits for it.
    if (is_core_ending_ || program_->has_ended()) {
      program_->start();
      is_core_ending_ = false;
      if (random_.one_in(2)) {
        say("the person takes the offer to go on");
        program_->ask("POST /api/queue/restore");
        wait_for_runs();
      }
    }
    // The limit for a full disk outlasts `run_all`, so it is lifted here.
    set_room(RLIM_INFINITY);
  }

  /// Notes a file of a project that should have gone, if a run may be looking at it. Then it stays for that run. If the
  /// run is cut off before it can say so, the file is nobody's.
  void note_kept(const Entry& entry) {
    // The path is empty unless the file is done, and an empty one would name the folder with all
    // downloads, which does exist.
    if (are_running_ && !entry.path.empty() && fs::exists(downloads_ / entry.path)) {
      kept_.insert(entry.path);
    }
  }

  /// Returns whether the project's last run has fetched all that it has found.
  bool has_all(const std::string& id) const {
    if (is_core_ending_) {
      return false;
    }
    const Json run = program_->ask("GET /api/projects/" + id).body["run"];
    // A run can complete although single files have failed, so both are checked.
    return run["result"] == Json("completed") && run["counts"]["failed"] == Json(0);
  }

  bool has_crashed(const std::string& id) const {
    return program_->ask("GET /api/projects/" + id).body["run"]["result"] == Json("crashed");
  }

  void stop(const std::string& id) const {
    const Json run = program_->ask("GET /api/projects/" + id).body["run"];
    program_->ask("POST /api/runs/" + to_text(run["id"]) + "/stop");
  }

  /// Happens on a thread of the site, while the life's own waits for the end of the run.
  struct Mishap {
    std::string what{};
    std::function<void()> then = [] {};
  };

  Mishap mishap(const Project& project) {
    // Read in advance, which is enough: the core isn't started again before `run_all` has
    // returned.
    const pid_t core = program_->id();
    // Of 18 equal chances, 2 stop the run and 4 let the person act. Nothing happens for 16 and 17,
    // nor for 15 if there is no stick.
    switch (random_.below(18)) {
      case 0:
      case 1:
        return {"the person stops it", [this, id = project.id] { stop(id); }};
      case 2:
        return {"the core is killed", [this, core] {
                  // Set before the signal, so that no later order talks to a core that is going
                  // away.
                  is_core_ending_ = true;
                  kill(core, SIGKILL);
                }};
      case 3:
        return {"the core is closed", [this, core] {
                  is_core_ending_ = true;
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
        return {"the disk is full until the end of the run", [this] { set_room(0); }};
      case 8:
        return {"the site changes", [this] { pass_days(); }};
      case 9:
      case 10:
      case 11:
      case 12:
        return {"the person can't wait", [this] {
                  using Step = void (Life::*)();
                  // None of these waits for a run of its own here, as `make_again` checks
                  // `are_running_`. They may draw from `random_` on this thread, since the life's
                  // own draws nothing until the runs are over.
                  constexpr std::array<Step, 7> BUSY = {&Life::throw_away, &Life::rename,     &Life::edit,  &Life::add,
                                                        &Life::remove,     &Life::make_again, &Life::choose};
                  if (has_disk()) {
                    (this->*random_.of(BUSY))();
                  }
                }};
      case 13:
        return {"the person deletes another project with its files", [this, id = project.id] {
                  // The other project may be running as well. If its deletion is refused for that,
                  // `remove` notes nothing.
                  const auto other = std::ranges::find_if(
                      projects_, [&](const Project& each) { return each.exists() && each.id != id; });
                  if (has_disk() && other != projects_.end()) {
                    remove(*other, true);
                  }
                }};
      case 14:
        return {"the pages of albums can't be had", [this] { site_.refuse_pages(true); }};
      case 15:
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
    // Also returns if the core is gone, which is no failure here: `start_with_mishap` starts it
    // again.
    while (!program_->has_ended()) {
      try {
        if (program_->ask("GET /api/runs").body["runs"].as<JsonArray>().empty()) {
          return;
        }
      } catch (const std::exception& error) {  // the core may be ending
        // Kept for the message, in case the deadline passes.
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
  void set_room(rlim_t bytes) const {
    // These are the processes that exist now. A worker that the core starts later inherits the
    // core's limit.
    std::vector<pid_t> all = program_->workers();
    all.push_back(program_->id());
    for (const pid_t process : all) {
      // Only the soft limit changes. As the hard one stays infinite, the limit can be raised again
      // without special rights. With 0, no file can grow.
      const rlimit limit{bytes, RLIM_INFINITY};
      prlimit(process, RLIMIT_FSIZE, &limit, nullptr);
    }
  }

  // What there is.

  std::string any_choice() { return random_.of(std::array{"recognise", "recognise", "refresh", "both"}); }

  // The pointer holds only until `projects_` grows, and is null if no project exists.
  Project* any_project() {
    std::vector<Project*> all;
    for (Project& project : projects_) {
      if (project.exists()) {
        all.push_back(&project);
      }
    }
    return all.empty() ? nullptr : random_.of(all);
  }

  /// Returns a project and a file in its list that `suits`, or no file.
  std::pair<Project*, std::optional<Entry>> any_entry(const auto& suits) {
    Project* const project = any_project();
    if (project == nullptr) {
      return {};
    }
    return {project, any_entry_of(*project, [&](const Entry& entry) { return suits(*project, entry); })};
  }

  // Leaves only what suits in `project.list`, until the next `look_at`. The others' lists are
  // fetched in full, so that callers can ask who else has the file.
  std::optional<Entry> any_entry_of(Project& project, const auto& suits) {
    look_at(project);
    look_at_others(project);
    std::erase_if(project.list, [&](const Entry& entry) { return !suits(entry); });
    return project.list.empty() ? std::nullopt : std::optional(random_.of(project.list));
  }

  /// Returns a project and a file that it has, or no file.
  std::pair<Project*, std::optional<Entry>> any_file() {
    return any_entry([&](const Project&, const Entry& entry) {
      // A file that is done may have gone from the disk since.
      return entry.state == "done" && fs::exists(downloads_ / entry.path);
    });
  }

  /// Notes what the program shows of a project.
  void look_at(Project& project) const {
    // Cleared even for a deleted project, which therefore ends up with an empty list. `remove` has
    // to use the list before that.
    project.list.clear();
    project.counts.clear();
    if (!project.exists()) {
      return;
    }
    const Json run = program_->ask("GET /api/projects/" + project.id).body["run"];
    project.last_run = run["state"] == Json("finished") || run.is_null() ? to_text(run["result"]) : "";
    // Has to come before the error text is appended, or the comparison would fail.
    project.has_completed |= project.last_run == "completed";
    if (!run["error_text"].is_null()) {
      project.last_run += ", " + to_text(run["error_text"]);
    }
    for (const char* const state : STATES) {
      // One page for each state, so no more than 1000 items of a state are seen.
      const Json page =
          program_->ask(fmt::format("GET /api/projects/{}/items?state={}&limit=1000", project.id, state)).body;
      for (const JsonObject& item : objects_in(page["items"])) {
        const std::string key = to_text(item["key"]);
        project.list.push_back({.file = file_of(key),
                                .key = key,
                                .state = to_text(item["state"]),
                                .path = item["path"].is_null() ? "" : stored(project.folder + to_text(item["path"])),
                                .is_missing = is_true(item["missing"])});
      }
      // A state without a count gets no entry, rather than a zero.
      if (const auto count = to_integer(run["counts"][state])) {
        project.counts[state] = static_cast<std::size_t>(*count);
      }
    }
  }

  /// To be called before `is_shared`.
  void look_at_others(const Project& project) {
    for (Project& other : projects_) {
      if (&other != &project && other.exists()) {
        look_at(other);
      }
    }
  }

  /// Notes what lies in the project's folder and isn't another project's.
  void look_around(Project& project) const {
    for (const auto& [path, bytes] : disk()) {
      if (path.starts_with(project.folder) &&
          (made_.contains(path) || edited_.contains(path) || left_.contains(path))) {
        project.found.insert(path);
      }
    }
  }

  /// Notes which files a run can't mistake for others by their names.
  void compare_names() {
    const auto files = site_.files();
    for (Project& project : projects_) {
      // Grouped by the name that the disk keeps: if it ignores case, "A.pdf" and "a.pdf" form one
      // group of two, and neither is unmistakable.
      std::map<std::string, std::vector<std::size_t>> by_name;
      for (std::size_t number = 0; number < files.size(); ++number) {
        if (project.finds(files[number], number) && !project.thrown_away.contains(number)) {
          by_name[stored(files[number].name)].push_back(number);
        }
      }
      for (const auto& [name, numbers] : by_name) {
        if (numbers.size() == 1) {
          project.unmistakable.insert(numbers.front());
        }
      }
    }
  }

  // Goes by the list as last fetched, which `any_entry_of` may have narrowed.
  static bool lists(const Project& project, const std::string& path) {
    return project.exists() && std::ranges::find(project.list, path, &Entry::path) != project.list.end();
  }

  /// Returns whether another project has the file, too.
  bool is_shared(const Project& project, const Entry& entry) const {
    return std::ranges::any_of(projects_,
                               [&](const Project& other) { return &other != &project && lists(other, entry.path); });
  }

  Files disk() const {
    Files found;
    for (const auto& entry :
         fs::recursive_directory_iterator(downloads_, fs::directory_options::follow_directory_symlink)) {
      std::error_code gone;  // a run may have renamed it
      std::ifstream file(entry.path(), std::ios::binary);
      // A file that can't be opened any more is skipped, and with the error code the check doesn't
      // throw.
      if (file && entry.is_regular_file(gone)) {
        found[entry.path().lexically_relative(downloads_)] = std::string(std::istreambuf_iterator<char>(file), {});
      }
    }
    return found;
  }

  std::string stored(std::string path) const {
    if (ignores_case_) {
      for (char& letter : path) {
        // The classic locale changes only the letters A to Z and leaves the bytes of all others
        // alone.
        letter = std::tolower(letter, std::locale::classic());
      }
    }
    return path;
  }

  bool holds(const std::string& path, const std::string& bytes) const {
    std::ifstream file(downloads_ / path, std::ios::binary);
    // False also if there is no such file, even for empty bytes.
    return file && std::string(std::istreambuf_iterator<char>(file), {}) == bytes;
  }

  void write(const std::string& path, const std::string& bytes) const {
    fs::create_directories((downloads_ / path).parent_path());
    std::ofstream(downloads_ / path, std::ios::binary) << bytes;
  }

  // Has to stay the first member, as the three below draw from it while they are initialised.
  Random random_;
  Site site_;
  const bool ignores_case_;
  const fs::path downloads_;
  std::optional<UsbStick> stick_;  ///< which `downloads_` is, if it can be unplugged
  std::vector<Project> projects_;
  // The person's files with the bytes that the person last gave them. An edited download moves
  // here once no project lists it any more.
  Files made_;
  Files edited_;
  std::map<std::string, std::set<std::string>> had_before_edit_;  ///< names of projects, by the paths of edited files
  // Paths that no project and not the person answers for, such as those of a project deleted
  // without its files.
  std::set<std::string> left_;
  std::set<std::string> kept_;  ///< see `note_kept`
  std::vector<std::size_t> requested_again_;
  std::vector<std::string> steps_;
  std::exception_ptr failure_;  ///< of what has happened at a request
  // Atomic, like the next one, because the site's thread and the life's own both use them during a
  // run.
  std::atomic<bool> is_core_ending_ = false;
  std::atomic<bool> are_running_ = false;
  // The last member, so that it is destroyed first, while the site and the stick still exist.
  std::optional<Program> program_;
};

}  // namespace

Story live(std::uint64_t seed) {
  // The core inherits this: a write to a full disk is to fail, and not to end it.
  std::signal(SIGXFSZ, SIG_IGN);
  TemporaryFolder folder;
  Story story{.seed = seed, .folder = folder.path()};
  {
    // In a block of its own, so that the core is gone before the folder is dealt with.
    Life life(seed, folder);
    try {
      life.live();
      story.broken = life.judge();
    } catch (const std::exception& failure) {
      // An exception counts as a broken promise, so the caller learns of it in the same way.
      story.broken.emplace_back(failure.what());
    }
    // After the `catch`, so that the steps that led to a failure are told, too.
    story.steps = std::move(life).steps();
  }
  if (!story.broken.empty()) {
    folder.keep();
  }
  return story;
}

}  // namespace simulation
