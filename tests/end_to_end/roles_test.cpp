/*
 * Starts the program with one command line after another and compares its exit code, output and
 * error text with a table. The cases show that a worker or packing option takes effect only as the
 * first argument, while --mcp is also found further on. Whatever selects no other role is read as
 * the core's own arguments.
 */
#include <gtest/gtest.h>

#include "tests/end_to_end/program.hpp"

namespace {

TEST(Roles, ChosenByCommandLine) {
  const std::string worker = "--run-worker";
  const std::string packing = "--pack-engine";
  const std::string bridge =
      "usage: qv-core --mcp [-h] --install-dir FOLDER\n"
      "qv-core --mcp: error: the following arguments are required: --install-dir\n";
  // The core's usage text is taken from a run with no arguments; only its last line is spelled out
  // here.
  const std::string core = run_program({PROGRAM}).err;
  EXPECT_TRUE(core.ends_with("qv-core: error: the following arguments are required: --install-dir\n")) << core;
  const TemporaryFolder folder;
  const std::string script = folder.write("script.py", "import sys; print(sys.argv[1:])");

  struct Case {
    std::vector<std::string> arguments;
    int code;
    std::string out;
    std::string err;
  };
  const Case cases[] = {
      {{worker, script, "--mcp", "--pack-engine"}, 0, "['--mcp', '--pack-engine']\n", ""},
      {{worker}, 2, "", "--run-worker needs the path of a worker script\n"},
      {{worker, "missing.py"},
       2,
       "",
       "--run-worker: no such worker script: " + folder.path().string() + "/missing.py\n"},
      {{worker, ""}, 2, "", "--run-worker: no such worker script: " + folder.path().string() + "\n"},
      {{packing, "missing"}, 2, "", "--pack-engine: missing: not a request (No such file or directory)\n"},
      {{packing, "request", "--mcp"}, 2, "", "--pack-engine needs the path of one request file\n"},
      {{"--install-dir", "x", "--mcp"}, 0, "", ""},
      {{"--mcp", worker, script}, 2, "", bridge},
      {{"--port", "1", worker, script}, 2, "", core},
      {{"--RUN-WORKER", script}, 2, "", core},
      {{"--run-worker=" + script}, 2, "", core},
  };
  for (const Case& expected : cases) {
    std::vector<std::string> command = {PROGRAM};
    command.insert(command.end(), expected.arguments.begin(), expected.arguments.end());
    const ProcessResult result = run_program(command, {}, folder.path());
    // These checks don't stop the loop, so each prints its arguments to tell which case failed.
    EXPECT_EQ(result.code, expected.code) << testing::PrintToString(expected.arguments);
    EXPECT_EQ(result.out, expected.out) << testing::PrintToString(expected.arguments);
    EXPECT_EQ(result.err, expected.err) << testing::PrintToString(expected.arguments);
  }
}

}  // namespace
