/*
 * Runs the core as a process of its own and checks how it starts, stops and refuses to start. A
 * RunningCore is one that a test talks to over HTTP and then ends, while CoreProcess::start runs
 * one that has to end without help, and returns its exit code and output. Both work in the folder
 * "install" below the test's home. A test can therefore put an older or broken file there first,
 * and afterwards look at what the core left: its database, its log, and core-listen, which gives
 * port and process id while it runs.
 */
#include <fmt/core.h>
#include <gmock/gmock.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <map>

#include "qv_core/storage/core_db.hpp"
#include "qv_sdk/support/files.hpp"
#include "tests/end_to_end/running_core.hpp"

namespace {

namespace fs = std::filesystem;
using qv_core::storage::Database;
using qv_core::storage::open_core_db;
using qv_sdk::read_file;
using qv_sdk::platform::Descriptor;
using testing::ContainsRegex;
using testing::EndsWith;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::Not;
using testing::StartsWith;

class CoreProcess : public testing::Test {
 protected:
  /// Runs a core that is to end by itself.
  ProcessResult start(std::vector<std::string> flags, int input = Process::DEFAULT) const {
    // Put in front, so that a test's own flags come later and win: with {"--port", "8000"} the
    // core sees --port 0 and then --port 8000, and takes 8000. Port 0 lets the system choose a
    // free one.
    flags.insert(flags.begin(), {PROGRAM, "--install-dir", install_dir, "--port", "0"});
    return Process(flags, {"HOME=" + home.path().string()}, home.path(), input).wait();
  }

  /// Every file of the installation but the log, with its time and its bytes.
  std::map<fs::path, std::pair<fs::file_time_type, std::string>> files() const {
    std::map<fs::path, std::pair<fs::file_time_type, std::string>> found;
    // Doesn't enter subfolders, which is what leaves out the log. The time reveals a file that was
    // written again with the same bytes.
    for (const fs::directory_entry& entry : fs::directory_iterator(install_dir)) {
      if (entry.is_regular_file()) {
        found[entry.path().filename()] = {entry.last_write_time(), read_file(entry)};
      }
    }
    return found;
  }

  const TemporaryFolder home;
  const fs::path install_dir = home.path() / "install";
};

TEST_F(CoreProcess, NewInstallationAndRestart) {
  RunningCore core(home.path());
  // The output shows port 0 as it was asked for; the port that the system chose is in core-listen
  // and in the log.
  EXPECT_EQ(core.process.out(), "Quivane core on http://127.0.0.1:0\naccess token in install/access-token\n");
  EXPECT_EQ(read_file(install_dir / "core-listen"),
            fmt::format(R"({{"port": {}, "pid": {}}})", core.port, core.process.id()));
  EXPECT_THAT(core.token, MatchesRegex("[A-Za-z0-9_-]{43}"));
  EXPECT_EQ(fs::status(install_dir / "access-token").permissions(), fs::perms(0600));
  // Stays open beyond the stop, so that it is the core that closes the connection, which matters
  // for the restart below.
  Client idle = core.client();
  EXPECT_EQ(idle.ask("GET /api/about").status, 200);
  EXPECT_EQ(idle.ask("GET /").summary(), R"(404 {"detail":"Not Found"})");
  EXPECT_THAT(idle.ask("GET /", "Sec-Fetch-Dest: document\r\n").summary(),
              StartsWith(R"(404 {"detail":"The core is running. It has no interface of its own)"));

  const ProcessResult result = core.stop();
  EXPECT_EQ(result.code, 0);
  EXPECT_EQ(result.err, core.log());
  EXPECT_THAT(core.log(), MatchesRegex("[0-9-]{10} [0-9:]{8},[0-9]{3} INFO qv_core.main \\[-\\] "
                                       "core log in install/logs/core.log\n.*"));
  EXPECT_THAT(core.log(), HasSubstr(fmt::format("listening on http://127.0.0.1:{}; the access token is in {}\n",
                                                core.port, (install_dir / "access-token").string())));
  // The list is complete, so it also shows that core-listen is gone and that SQLite left no
  // core.db-wal. The keys are in byte order: '-' (2d) comes before '.' (2e), hence core-lock
  // before core.db.
  EXPECT_THAT(files(), testing::ElementsAre(testing::Key("access-token"), testing::Key("core-lock"),
                                            testing::Key("core.db"), testing::Key("queue.json")));
  {
    Database db(install_dir / "core.db");
    // Other tests depend on this number and have to change with it: they use 18 for a database
    // that a start would migrate, and 20 for one that is too new.
    EXPECT_EQ(db.value<std::int64_t>("PRAGMA user_version"), 19);
    EXPECT_EQ(db.value<std::int64_t>("SELECT COUNT(*) FROM bookmark WHERE url IS NOT NULL"), 14);
  }

  // On the same port at once, although the connection that the first one closed still lingers there.
  RunningCore again(home.path(), {"--port", std::to_string(core.port)});
  EXPECT_EQ(again.token, core.token);
  EXPECT_EQ(again.client().ask("GET /api/about").status, 200);
  EXPECT_EQ(again.stop().code, 0);
}

TEST_F(CoreProcess, StopWhenParentIsKilled) {
  RunningCore core(home.path());
  // Its output is the writing end of the pipe whose other end the core watches. sleep writes
  // nothing; it holds the pipe open until it is killed.
  Process parent({"/bin/sleep", "600"}, {}, ".", Process::DEFAULT, core.parent_pipe.writing.number());
  // Bytes on the pipe must not count as the end of the parent; only its closing does.
  ASSERT_EQ(write(core.parent_pipe.writing.number(), "noise", 5), 5);
  // The test's own copy has to go, or the pipe would stay open after the parent's death and the
  // core would run on.
  core.parent_pipe.writing = {};
  Client stream = core.client();
  stream.ask("GET /api/events");
  EXPECT_THAT(stream.chunk().value(), StartsWith(": open\n\n"));

  kill(parent.id(), SIGKILL);
  EXPECT_EQ(stream.chunk(), std::nullopt);
  // Checked before the process is waited for: the file has to be gone by the time the stream ends,
  // not just when the core has exited.
  EXPECT_FALSE(fs::exists(install_dir / "core-listen"));
  EXPECT_EQ(core.process.wait().code, 0);
  EXPECT_THAT(core.log(),
              HasSubstr("INFO qv_core.parent [-] the process that started the core is gone — shutting down\n"));
  EXPECT_THAT(core.log(), Not(ContainsRegex("WARNING|ERROR")));
}

TEST_F(CoreProcess, StopOnSignal) {
  for (const int signal : {SIGINT, SIGTERM}) {
    RunningCore core(home.path());
    kill(core.process.id(), signal);
    EXPECT_EQ(core.process.wait().code, 0);
    EXPECT_FALSE(fs::exists(install_dir / "core-listen"));
  }
}

TEST_F(CoreProcess, StopWhenNobodyReadsOutput) {
  std::array<int, 2> ends{};  // what a parent that is built on Node.js gives for a pipe
  ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends.data()), 0);
  const Descriptor orphaned(ends[0]);
  // With its peer closed, the remaining socket reads as ended at once. As stdin, it tells the core
  // that its parent is gone, so the core stops without a signal; as stdout, it makes writing fail.
  close(ends[1]);
  for (const int output : {orphaned.number(), Process::CLOSED}) {
    // Removes the log of the round before, whose last line would otherwise satisfy the check
    // below.
    fs::remove_all(install_dir);
    Process core({PROGRAM, "--install-dir=~/install", "--port=0", "--exit-with-parent"},
                 {"HOME=" + home.path().string()}, home.path(), orphaned.number(), output);
    EXPECT_EQ(core.wait().code, 0);
    EXPECT_THAT(read_file(install_dir / "logs/core.log"), EndsWith("the core has stopped\n"));
  }
}

TEST_F(CoreProcess, MoreConnectionsThanDescriptors) {
  // exec keeps the process id, so core.process is the core itself and not the shell.
  const fs::path limited =
      home.write("limited", "#!/bin/sh\nulimit -Sn 64; ulimit -Hn 256; exec " + PROGRAM + " \"$@\"");
  fs::permissions(limited, fs::perms::owner_all);
  RunningCore core(home.path(), {}, {}, limited);
  // The first number in that line is the soft limit, so 256 means that the core has raised it from
  // 64 to the hard limit.
  EXPECT_THAT(run_program({"/bin/cat", fmt::format("/proc/{}/limits", core.process.id())}).out,
              ContainsRegex("Max open files +256 "));
  Client stream = core.client();
  stream.ask("GET /api/events");
  stream.chunk();

  std::vector<Client> idle;
  // 400 connections are more than 256 descriptors allow. They take turns at sending nothing, half
  // a header, and a header whose nine bytes of body never come. The last one (399 % 3 = 0) has
  // sent nothing, so it can still make a whole request below.
  for (std::size_t i = 0; i < 400; ++i) {
    constexpr const char* BEGUN[] = {"", "GET / HTTP/1.1\r\n", "POST /api/x HTTP/1.1\r\nContent-Length: 9\r\n\r\n"};
    idle.emplace_back(core.port).send(BEGUN[i % 3]);
  }
  EXPECT_EQ(core.client().ask("GET /api/about").status, 200);
  // The oldest idle connection has been closed without an answer, while the newest is still
  // served.
  EXPECT_EQ(idle.front().read_to_end(), "");
  EXPECT_EQ(idle.back().ask("GET /api/health").status, 200);

  EXPECT_EQ(core.stop().code, 0);
  EXPECT_EQ(stream.chunk(), std::nullopt);  // its last chunk, so it wasn't cut off before
  EXPECT_FALSE(fs::exists(install_dir / "core-listen"));
  EXPECT_THAT(core.log(), Not(ContainsRegex("ERROR|could not be accepted")));
}

/// The second core ends without changing a file.
TEST_F(CoreProcess, SecondCoreOfInstallation) {
  RunningCore first(home.path());
  open_core_db(install_dir).execute("PRAGMA user_version = 18");  // a start would migrate it

  // Whatever changes while the first core is halted, the second one has changed.
  kill(first.process.id(), SIGSTOP);
  siginfo_t halted{};
  // kill() can return before the process has halted. Without this wait, the first core might still
  // write while files() reads.
  ASSERT_EQ(waitid(P_PID, static_cast<id_t>(first.process.id()), &halted, WSTOPPED), 0);
  const auto before = files();

  // The first core can't answer while it is halted, so the second one has to recognise it and name
  // its port without asking it.
  const ProcessResult second = start({});
  EXPECT_EQ(second.code, 1);
  EXPECT_EQ(second.out, "");
  EXPECT_THAT(second.err, EndsWith(fmt::format("ERROR qv_core.main [-] the core of {} already runs, on "
                                               "http://localhost:{}\n",
                                               install_dir.string(), first.port)));
  EXPECT_TRUE(files() == before);
  kill(first.process.id(), SIGCONT);
  EXPECT_EQ(first.client().ask("GET /api/about").status, 200);
}

/// The core ends without changing its database.
TEST_F(CoreProcess, PortInUse) {
  // An installation of its own, so that the two cores compete for the port and not for the lock.
  const TemporaryFolder elsewhere;
  const RunningCore other_core(elsewhere.path());
  // Creates the installation and stops at once. The version is then set back, so that a start that
  // got as far as migrating would change the file.
  RunningCore(home.path()).stop();
  Database(install_dir / "core.db").execute("PRAGMA user_version = 18");
  const std::string before = read_file(install_dir / "core.db");

  const ProcessResult result = start({"--port", std::to_string(other_core.port)});
  EXPECT_EQ(result.code, 1);
  EXPECT_THAT(result.err, EndsWith(fmt::format(
                              "ERROR qv_core.main [-] cannot bind to port {} of 127.0.0.1: Address already in use; "
                              "--port chooses another\n",
                              other_core.port)));
  EXPECT_TRUE(read_file(install_dir / "core.db") == before);
}

/// Without locks, a second core can start. The first one must leave the second one's listen file when it ends.
TEST_F(CoreProcess, InstallationWithoutLocks) {
  // A folder in the place of the lock file can't be opened for writing, so the core gets no lock
  // here.
  fs::create_directories(install_dir / "core-lock");
  RunningCore first(home.path());
  EXPECT_THAT(first.log(), HasSubstr("WARNING qv_core.api.installation [-] nothing keeps a second core out of this"));
  const RunningCore second(home.path());
  EXPECT_EQ(first.stop().code, 0);
  EXPECT_THAT(read_file(install_dir / "core-listen"), HasSubstr(std::to_string(second.port)));
}

TEST_F(CoreProcess, UnwritableListenFile) {
  // The folder takes the place of the file, so the port has to be read from the log instead.
  fs::create_directories(install_dir / "core-listen");
  Process core({PROGRAM, "--install-dir", install_dir, "--port", "0"}, {"HOME=" + home.path().string()});
  const std::string listening = "listening on http://127.0.0.1:";
  wait_until([&] { return core.err().find(listening) != std::string::npos; });
  const std::string log = core.err();
  EXPECT_THAT(log, HasSubstr("core-listen not written; AI apps will see the program as not running\n"));
  // stoi stops at the first character that isn't a digit: from "41000; the access token" it takes
  // 41000.
  const auto port = static_cast<std::uint16_t>(std::stoi(log.substr(log.find(listening) + listening.size())));
  EXPECT_EQ(Client(port).ask("GET /api/health").summary(), R"(200 {"status":"ok"})");
  kill(core.id(), SIGTERM);
  EXPECT_EQ(core.wait().code, 0);
}

TEST_F(CoreProcess, PortableInstallationAndLogRotation) {
  // This is 5 × 1024 × 1024 bytes, at which the log is rotated before a new line is added:
  // core.log.1 then has exactly this size.
  fs::resize_file(home.write("install/logs/core.log", ""), 5'242'880);
  const RunningCore core(home.path(), {"--portable-root", "."});
  EXPECT_THAT(core.client().ask("GET /api/defaults").body, HasSubstr(home.path().string() + "/downloads\""));
  EXPECT_EQ(fs::file_size(install_dir / "logs/core.log.1"), 5'242'880);
  EXPECT_THAT(core.log(), HasSubstr("core log in"));
}

TEST_F(CoreProcess, DatabaseOfNewerVersion) {
  qv_core::storage::open_core_db(install_dir).execute("PRAGMA user_version = 20");
  const std::string before = read_file(install_dir / "core.db");

  const ProcessResult result = start({});
  EXPECT_EQ(result.code, 1);
  EXPECT_THAT(
      read_file(install_dir / "logs/core.log"),
      HasSubstr("ERROR qv_core.main [-] the core stopped on an unhandled error\nqv_core::storage::MigrationError: "));
  EXPECT_TRUE(read_file(install_dir / "core.db") == before);
  EXPECT_FALSE(fs::exists(install_dir / "core-listen"));
}

TEST_F(CoreProcess, DamagedDatabase) {
  // These bytes have no SQLite header, so the file isn't recognised as a database at all.
  home.write("install/core.db", std::string(5000, 'x'));
  const ProcessResult result = start({});
  EXPECT_EQ(result.code, 1);
  const std::string named = (install_dir / "core.db").string() + " is damaged: file is not a database\n";
  EXPECT_THAT(result.err, EndsWith("qv-core: " + named));
  EXPECT_THAT(read_file(install_dir / "logs/core.log"), EndsWith(named));
}

TEST_F(CoreProcess, CommandLineErrors) {
  struct Case {
    std::vector<std::string> flags;
    int code;
    std::string last_line;
    int input = Process::DEFAULT;
  };
  const std::string only_loopback = ": only loopback is allowed until authentication exists";
  // Exit code 2 is for flags that can't be parsed, 1 for values that are refused afterwards. A
  // case has to pass the checks that come before its own: the one with the missing folder names an
  // allowed host, and 0:0:0:0:0:0:0:1, the long form of ::1, gets as far as the check of stdin.
  const Case cases[] = {
      {{"--port", "eighty"}, 2, "error: argument --port: invalid int value: 'eighty'"},
      {{"--port=65536"}, 2, "error: argument --port: 65536 is not between 0 and 65535"},
      {{"--host", "--port", "1"}, 2, "error: argument --host: expected one argument"},
      {{"--h"}, 2, "error: ambiguous option: --h could match --help, --host, --health-tag"},
      {{"--exit=no"}, 2, "error: argument --exit-with-parent: ignored explicit argument 'no'"},
      {{"one", "--two"}, 2, "error: unrecognized arguments: one --two"},
      {{"--log", "verbose"}, 1, "Unknown level: 'VERBOSE'"},
      {{"--host", "LOCALHOST"}, 1, "refusing to bind to 'LOCALHOST'" + only_loopback},
      {{"--host", "[::1]"}, 1, "refusing to bind to '[::1]'" + only_loopback},
      {{"--host", "0.0.0.0"},
       1,
       "refusing to bind to 0.0.0.0" + only_loopback + ". A network bind needs the deferred authentication first."},
      {{"--host", "localhost", "--spa-dir", "missing"}, 1, "SPA directory not found: missing"},
      {{"--host", "0:0:0:0:0:0:0:1", "--exit-with-parent"},
       1,
       "--exit-with-parent needs a pipe or a socket on stdin; this process has crw-rw-rw- there, which would read as a "
       "parent already gone"},
      {{"--host", "127.0.0.2", "--exit-with-parent"},
       1,
       "--exit-with-parent needs a pipe on stdin, and there is none: Bad file descriptor",
       Process::CLOSED},
  };
  for (const Case& expected : cases) {
    const ProcessResult result = start(expected.flags, expected.input);
    EXPECT_EQ(result.code, expected.code) << expected.last_line;
    EXPECT_EQ(result.out, "");
    EXPECT_THAT(result.err, EndsWith("qv-core: " + expected.last_line + '\n'));
    // Each of these errors has to end the core before it creates a database.
    EXPECT_FALSE(fs::exists(install_dir / "core.db"));
  }
  const ProcessResult helped = start({"-h"});
  EXPECT_EQ(helped.code, 0);
  EXPECT_THAT(helped.out, ContainsRegex("--host HOST +loopback only until authentication exists\n"));
}

}  // namespace
