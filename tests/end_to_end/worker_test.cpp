#include <gtest/gtest.h>

#include "tests/end_to_end/program.hpp"

namespace {

namespace fs = std::filesystem;

const std::string PROGRAM = DIST "/qv-core";

TEST(Worker, RunsAScriptInACopyOfTheShippedFolderWithoutAnyPython) {
  const TemporaryFolder folder;
  fs::copy(DIST, folder.path() / "copy", fs::copy_options::recursive);
  const fs::path script = folder.write("real/to/script.py", R"(
import sys
print(sys.argv)
import qv_sdk, ssl, sqlite3, email
import neighbour
sys.exit(7)
)");
  folder.write("real/to/neighbour.py", "print(__name__)");
  fs::create_directory_symlink("real", folder.path() / "link");

  const Ended ended = run({folder.path() / "copy/qv-core", "--run-worker", "link/to/script.py", "a", "--mcp"},
                          {"PATH="}, folder.path());
  EXPECT_EQ(ended.out, "['" + script.string() + "', 'a', '--mcp']\nneighbour\n");
  EXPECT_EQ(ended.err, "");
  EXPECT_EQ(ended.code, 7);
  EXPECT_FALSE(fs::exists(folder.path() / "real/to/__pycache__"));
}

TEST(Worker, TellsNoScriptFromAPlainInterpreter) {
  const TemporaryFolder folder;
  constexpr const char* SCRIPTS[] = {
      "import sys; print(__name__, __file__, sys.argv, sys.path[0], __builtins__, __doc__, __package__, __spec__)",
      "import atexit; atexit.register(print, 'bye'); print('end')",
      "import atexit; atexit.register(print, 'bye'); exit()",
      "raise SystemExit(300)",
      "raise SystemExit('a reason')",
      "import sys; sys.stdout.write('half a line'); quit(3)",
      "def f():\n  raise ValueError('no')\nf()",
      "x = (",
      "import json; json.loads",
      "import no_such_module",
      "import os, signal; os.kill(os.getpid(), signal.SIGINT); import time; time.sleep(9)",
      "import os, signal; print(signal.getsignal(signal.SIGPIPE), signal.getsignal(signal.SIGTERM))",
      "import sys; print('\u4f60\u597d', sys.stdout.encoding, sys.stderr.encoding, sys.getfilesystemencoding())",
      "import sys; print(sys.argv[1].encode('utf-8', 'surrogateescape')); print(open(__file__).encoding)",
      "import threading; threading.Thread(target=lambda: print('from a thread')).start()",
      "import os; pid = os.fork(); pid and print(os.waitpid(pid, 0)[1]); os._exit(3) if not pid else None",
  };
  const std::vector<std::string> environment = {"LC_ALL=C.UTF-8"};
  for (const char* text : SCRIPTS) {
    const std::string script = folder.write("script.py", text);
    const Ended plain = run({PLAIN_PYTHON, "-B", "-X", "utf8", script, "\xff", "-c"}, environment);
    const Ended worker = run({PROGRAM, "--run-worker", script, "\xff", "-c"}, environment);
    EXPECT_EQ(worker.code, plain.code) << text;
    EXPECT_EQ(worker.out, plain.out) << text;
    EXPECT_EQ(worker.err, plain.err) << text;
  }
}

}  // namespace
