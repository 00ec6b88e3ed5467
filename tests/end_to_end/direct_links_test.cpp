// The plug-in that `./qv run` gives to a new installation, as somebody uses it who types addresses and looks for their
// files.

#include <gmock/gmock.h>

#include <map>

#include "qv_sdk/support/files.hpp"
#include "qv_sdk/text/json_writer.hpp"
#include "tests/build_paths.hpp"
#include "tests/end_to_end/core_fixture.hpp"
#include "tests/loopback_site.hpp"

namespace {

namespace fs = std::filesystem;
using namespace qv_sdk::text;

// Runs the copied example plug-in against a loopback site that answers a request with the
// request's own target as the body. The content of a downloaded file thus tells which address it
// came from. `responses` is declared before `site`, whose handler reads it, so that it outlives
// the site.
class DirectLinks : public CoreFixture {
 protected:
  struct SiteResponse {
    std::string headers{};
    std::chrono::milliseconds delay{};
    std::string status = "200 OK";
  };

  DirectLinks() {
    const fs::path plugin = home.path() / "install/plugins/direct-links";
    // `fs::copy` makes the last folder of the path but not its parents.
    fs::create_directories(plugin.parent_path());
    fs::copy(fs::path(TESTS_DIR).parent_path() / "examples/plugins/direct-links", plugin, fs::copy_options::recursive);
    core.emplace(home.path(), std::vector<std::string>(), std::vector<std::string>{"QV_TEST_CLOCK_SCALE=0.01"});
  }

  /// Returns the id of a new project that has these addresses on the site as its sources. They have a login, which
  /// mustn't get into a name.
  std::string project_of(const std::vector<std::string>& targets, const std::string& on_existing = "recognise") {
    const auto address = [this](const std::string& target) {
      return "http://anna:secret@" + site.address(target).substr(7);
    };
    const JsonObject form{{"name", "P"},
                          {"plugin_id", "direct-links"},
                          {"sources", array_of(targets, address)},
                          {"settings", JsonObject{{"on_existing", on_existing}}}};
    return to_text(ask("POST /api/projects", write_json(form, COMPACT))["id"]);
  }

  /// The names in the folder, each with the address that its file has come from.
  using Files = std::map<std::string, std::string>;

  // Runs the project to its end and reads its folder, including files that were there before. A
  // run in which one file fails still has to end as "completed None": the result, and no error
  // key.
  Files files_after_a_run(const std::string& id) {
    start(id);
    EXPECT_EQ(wait_for_end(id), "completed None");
    Files found;
    for (const fs::directory_entry& each : fs::directory_iterator(file("P", ""))) {
      found.emplace(each.path().filename(), qv_sdk::read_file(each));
    }
    return found;
  }

  std::map<std::string, SiteResponse> responses;  ///< by the targets; not to be changed during a run
  const LoopbackSite site{[this](LoopbackSite::Visit& visit) {
    const std::string& target = visit.request().target;
    // `find` leaves the map as it is, where `[]` would insert unknown targets during a run.
    const auto known = responses.find(target);
    const SiteResponse response = known == responses.end() ? SiteResponse() : known->second;
    visit.wait(response.delay);
    visit.respond(response.status, response.headers, target);
  }};
};

// All addresses go into one folder, so the expected names must differ, or `files` would lose an
// entry.
TEST_F(DirectLinks, FileNamesFromAddressesAndHeaders) {
  const std::string picture = "Content-Type: image/png\r\n";
  const auto offered = [](const std::string& name) {
    return "Content-Disposition: attachment; filename=\"" + name + "\"\r\n";
  };
  const struct {
    std::string target;
    std::string headers;
    std::string name;
  } cases[] = {
      {"/", picture, "127.0.0.1.png"},
      {"/album/?page=2", picture, "album.png"},
      {"/a%2Fb%3a.jpg", "", "a_b_.jpg"},
      {"/%2e%2e%2e", picture, "file.png"},
      {"/com1", picture, "_com1.png"},
      {"/Aux%20.tar.jpg", "", "_Aux .tar.jpg"},
      {"/get.php?film", offered("C:\\films\\Am #1? 100%25.mkv"), "Am #1_ 100%25.mkv"},
      {"/get.php?typed", offered("Sunset") + "Content-Type: Image/PNG; charset=UTF-8\r\n", "Sunset.png"},
      {"/bills/pdf", offered("Bill.pdf"), "Bill.pdf"},
      {"/bill.html?id=7", offered("Bill 7.pdf"), "Bill 7.pdf"},
      {"/old.php", offered("M\xE4rz.pdf"), "M\xC3\xA4rz.pdf"},
      {"/text.php", offered("notes.txt"), "notes.txt"},
      {"/escaped.php", offered("%D0%AF.pdf"), "Я.pdf"},
      {"/russian.php", "Content-Disposition: inline; filename*=windows-1251''%CE%F2%F7%B8%F2.pdf\r\n", "Отчёт.pdf"},
      {"/japanese.php", "Content-Disposition: inline; filename*=Shift_JIS'ja'%8B%9E%93s.pdf\r\n", "京都.pdf"},
      {"/foreign.php", "Content-Disposition: inline; filename=plain.pdf; filename*=x-own''%CE.pdf\r\n", "plain.pdf"},
      {"/%CE%F2%F7%B8%F2.pdf", "", "%CE%F2%F7%B8%F2.pdf"},
      {"/mail.php", offered("=?UTF-8?Q?M=C3=A4rz.png?=") + picture, "mail.php.png"},
      {"/turned.php", offered("bill\u202efdp.exe"), "billfdp.exe"},
      {"/hidden.php", offered(" .profile") + picture, "hidden.php.png"},
      {"/run.php", offered("a.Desktop."), "run.php"},
      {"/dot.php", offered("../..") + picture, "dot.php.png"},
      {"/holiday-01.jpg", offered("image.jpg"), "holiday-01.jpg"},
      {"/table-01.csv", offered("table.csv"), "table-01.csv"},
  };
  std::vector<std::string> targets;
  Files files;
  for (const auto& [target, headers, name] : cases) {
    responses[target].headers = headers;
    targets.push_back(target);
    files.emplace(name, target);
  }
  EXPECT_EQ(files_after_a_run(project_of(targets)), files);
}

/// The responses to the first addresses come last, one fails at first, and a name is taken.
TEST_F(DirectLinks, NumbersOfRepeatedNames) {
  // Month 1 waits 200 ms and month 5 not at all, so that numbers given in the order of arrival
  // would differ from the expected ones.
  for (int month = 1; month <= 5; ++month) {
    const std::chrono::milliseconds delay(250 - 50 * month);
    responses["/statement.php?month=" + std::to_string(month)] = {"Content-Type: application/pdf\r\n", delay};
    for (const char* target : {"/bill.php?month=", "/bills/"}) {
      responses[target + std::to_string(month)] = {"Content-Disposition: filename=Bill.pdf\r\n", delay};
    }
  }
  // Month 3 fails in the first run and has to find its number 3 still free in the second.
  responses["/statement.php?month=3"].status = "404 Not Found";
  home.write(file("P", "statement.php (2).pdf"), "mine");
  const std::string id = project_of({"/statement.php?month=[1-5]", "/bill.php?month=[1-3]", "/bills/[1-2]"});
  files_after_a_run(id);
  responses["/statement.php?month=3"].status = "200 OK";
  // A number follows the place of the address: months 3 to 5 get (3) to (5), though month 1 is
  // slower. Month 2 finds (2) taken by "mine" and moves behind the others to (6). The targets
  // below /bills/ keep "1" and "2" from their addresses, although the header offers "Bill.pdf".
  const Files files = {{"1.pdf", "/bills/1"},
                       {"2.pdf", "/bills/2"},
                       {"Bill.pdf", "/bill.php?month=1"},
                       {"Bill (2).pdf", "/bill.php?month=2"},
                       {"Bill (3).pdf", "/bill.php?month=3"},
                       {"statement.php.pdf", "/statement.php?month=1"},
                       {"statement.php (2).pdf", "mine"},
                       {"statement.php (3).pdf", "/statement.php?month=3"},
                       {"statement.php (4).pdf", "/statement.php?month=4"},
                       {"statement.php (5).pdf", "/statement.php?month=5"},
                       {"statement.php (6).pdf", "/statement.php?month=2"}};
  EXPECT_EQ(files_after_a_run(id), files);
}

/// The site has one name for all its bills, and a file of the person has it, too.
TEST_F(DirectLinks, RecogniseExistingFiles) {
  for (int month = 1; month <= 5; ++month) {
    responses["/bill.php?month=" + std::to_string(month)] = {"Content-Disposition: filename=Bill.pdf\r\n",
                                                             std::chrono::milliseconds(250 - 50 * month)};
  }
  // With the plain name taken, month 1 moves behind months 2 and 3 and becomes "Bill (4).pdf".
  home.write(file("P", "Bill.pdf"), "mine");
  const std::string id = project_of({"/bill.php?month=[1-3]"});
  files_after_a_run(id);
  const std::string later = site.address("/bill.php?month=[4-5]");
  // The new sources replace months 1 to 3, whose files stay in the folder; months 4 and 5 go on
  // with (5) and (6).
  ask("PATCH /api/projects/" + id, write_json(JsonObject{{"sources", JsonArray{later}}}, COMPACT));
  const Files files = {{"Bill.pdf", "mine"},
                       {"Bill (2).pdf", "/bill.php?month=2"},
                       {"Bill (3).pdf", "/bill.php?month=3"},
                       {"Bill (4).pdf", "/bill.php?month=1"},
                       {"Bill (5).pdf", "/bill.php?month=4"},
                       {"Bill (6).pdf", "/bill.php?month=5"}};
  EXPECT_EQ(files_after_a_run(id), files);

  // Deleting a project leaves its files. With either choice, a new project for months 3 to 5 must
  // find them under their numbered names and add no "Bill (7).pdf". It counts 3 files, so those of
  // months 1 and 2 aren't taken for its own.
  ask("DELETE /api/projects/" + id);
  for (const char* choice : {"recognise", "refresh"}) {
    const std::string anew = project_of({"/bill.php?month=[3-5]"}, choice);
    EXPECT_EQ(files_after_a_run(anew), files) << choice;
    EXPECT_EQ(ask("GET /api/projects/" + anew)["files_count"], Json(3));
    ask("DELETE /api/projects/" + anew);
  }
}

// Six addresses give four files. A raw blank equals %20, the part after # doesn't count, and raw
// letters equal their UTF-8 escapes. But %2F isn't a slash, so "/a/b" and "/a%2Fb" stay apart.
TEST_F(DirectLinks, DuplicateAddresses) {
  const Files files = {
      {"a b.jpg", "/a%20b.jpg"}, {"Gr\u00fc\u00dfe.jpg", "/Gr%c3%bc%c3%9fe.jpg"}, {"b", "/a/b"}, {"a_b", "/a%2Fb"}};
  EXPECT_EQ(files_after_a_run(project_of(
                {"/a b.jpg", "/a%20b.jpg#t=3", "/Gr\u00fc\u00dfe.jpg", "/Gr%C3%BC%C3%9Fe.jpg", "/a/b", "/a%2Fb"})),
            files);
}

TEST_F(DirectLinks, ProbeAddressesAndPatterns) {
  // Joins the verdict of the first candidate with its text. A missing text reads "None", and an
  // empty list throws at `at(0)`.
  const auto verdict = [&](const std::string& source) {
    const Json response = ask("POST /api/detect", write_json(JsonObject{{"source", source}}, COMPACT));
    const Json& candidate = response["candidates"].as<JsonArray>().at(0);
    return to_text(candidate["verdict"]) + " " + to_text(candidate["text"]);
  };
  const std::string unusable = "not_mine The pattern in this address is unusable: ";
  // The scheme may have a capital or, as in a later case, be left out. Bounds are compared as
  // numbers: 250 to 001 runs backwards, and 1 to 200000 exceeds the limit of 100000. Another
  // scheme is declined without a text.
  EXPECT_EQ(verdict("Https://site.example/photo-[001-250].jpg"), "mine None");
  EXPECT_EQ(verdict("https://site.example/photo-[250-001].jpg"), unusable + "[250-001] counts backwards");
  EXPECT_EQ(verdict("site.example/photo-[1-200000].jpg"),
            unusable + "this pattern stands for 200000 addresses, and the limit is 100000");
  EXPECT_EQ(verdict("ftp://site.example/x"), "not_mine None");
}

}  // namespace
