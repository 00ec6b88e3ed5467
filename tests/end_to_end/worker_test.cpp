/*
 * Runs Python scripts through the program's --run-worker option and checks what a script's author
 * would notice: output, error text and exit code. Where the expected behaviour is that of Python
 * itself, the same script also runs in a plain interpreter, and the two results are compared.
 * Other tests copy the shipped folder to move or damage it. A test writes its scripts into a
 * temporary folder of its own, so none depends on another.
 */
#include <gtest/gtest.h>

#include <fstream>

#include "qv_sdk/version.hpp"
#include "tests/end_to_end/program.hpp"

namespace {

namespace fs = std::filesystem;

// The copy runs with an empty PATH, from a folder and through a link it wasn't built for, so it
// has to find its library by its own place. The script is named by way of the link, but
// sys.argv[0] must show the real path.
TEST(Worker, CopyOfShippedFolder) {
  const TemporaryFolder folder;
  fs::copy(SHIPPED_FOLDER, folder.path() / "copy", fs::copy_options::recursive);
  const fs::path script = folder.write("real/to/script.py", R"(
import sys
print(sys.argv)
import qv_sdk, ssl, sqlite3, email
import neighbour
sys.exit(7)
)");
  // Printing its module name on import shows that the script's own folder is searched.
  folder.write("real/to/neighbour.py", "print(__name__)");
  fs::create_directory_symlink("real", folder.path() / "link");

  const ProcessResult result = run_program(
      {folder.path() / "copy/qv-core", "--run-worker", "link/to/script.py", "a", "--mcp"}, {"PATH="}, folder.path());
  // "--mcp" is an option of the program too, but after the script's path it belongs to the script.
  EXPECT_EQ(result.out, "['" + script.string() + "', 'a', '--mcp']\nneighbour\n");
  EXPECT_EQ(result.err, "");
  EXPECT_EQ(result.code, 7);
  // Importing the neighbour must not leave bytecode in a plugin's folder.
  EXPECT_FALSE(fs::exists(folder.path() / "real/to/__pycache__"));
}

TEST(Worker, BehavesLikePlainInterpreter) {
  const TemporaryFolder folder;
  // Each script ends, fails or prints in a way that a host program easily gets wrong. For example,
  // SystemExit(300) leaves 300 % 256 = 44 as the exit code, and the forked child that exits with 3
  // is reported as 3 * 256 = 768.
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
    // Both runs use the same path, since it shows up in __file__ and in tracebacks.
    const std::string script = folder.write("script.py", text);
    // The byte 0xff isn't valid UTF-8 and must reach the script as a surrogate escape. "-c" comes
    // after the script, so neither program may take it for an option.
    const ProcessResult plain = run_program({PLAIN_PYTHON, "-B", "-X", "utf8", script, "\xff", "-c"}, environment);
    const ProcessResult worker = run_program({PROGRAM, "--run-worker", script, "\xff", "-c"}, environment);
    EXPECT_EQ(worker.code, plain.code) << text;
    EXPECT_EQ(worker.out, plain.out) << text;
    EXPECT_EQ(worker.err, plain.err) << text;
  }
}

TEST(Worker, ScriptPathAndCurrentFolder) {
  const TemporaryFolder folder;
  const std::string script = folder.write("script.py", "print('runs')");
  // The shell removes the folder it stands in and then becomes the worker, which starts without a
  // valid current folder. PROGRAM arrives as $0 and the script as $1.
  const std::string shell = "mkdir gone && cd gone && rmdir ../gone && exec \"$0\" --run-worker \"$1\"";
  EXPECT_EQ(run_program({"/bin/sh", "-c", shell, PROGRAM, script}, {"PATH=/usr/bin:/bin"}, folder.path()).out,
            "runs\n");

  // A link to itself, a name longer than file systems commonly allow and a path below a regular
  // file fail in different ways when looked up. All of them must end in the same message and code
  // 2.
  fs::create_symlink("loop", folder.path() / "loop");
  for (const std::string& name : {std::string("loop"), std::string(300, 'x'), std::string("script.py/below")}) {
    const ProcessResult result = run_program({PROGRAM, "--run-worker", name}, {}, folder.path());
    EXPECT_EQ(result.err, "--run-worker: no such worker script: " + (folder.path() / name).string() + "\n");
    EXPECT_EQ(result.code, 2);
  }
}

TEST(Worker, VersionOfSdk) {
  const TemporaryFolder folder;
  const std::string script = folder.write("script.py", R"(
import qv_sdk, qv_sdk.semver
print(qv_sdk.__version__, qv_sdk.semver.is_newer("6.0.0", "6.0.0-rc.1"))
)");
  EXPECT_EQ(run_program({PROGRAM, "--run-worker", script}).out, std::string(qv_sdk::VERSION) + " True\n");
}

TEST(Worker, StandardLibrary) {
  // Modules for other systems fail to import, as they do for the plain interpreter. Those left out load the machine's
  // own Objective-C, open a browser and print a poem.
  const TemporaryFolder folder;
  // An entry becomes a module name: "email/mime/text.pyc" gives "email.mime.text", and
  // "json/__init__.pyc" gives "json". Modules called __main__ are skipped because importing them
  // would run a program.
  const std::string script = folder.write("script.py", R"(
import importlib, sys, zipfile
for entry in zipfile.ZipFile(sys.argv[1]).namelist():
    name = entry.removesuffix(".pyc").removesuffix("/__init__").replace("/", ".")
    if name.endswith("__main__") or name in ("_ios_support", "antigravity", "this"):
        continue
    try:
        importlib.import_module(name)
    except Exception as error:
        print(name, type(error).__name__)
)");
  const ProcessResult plain = run_program({PLAIN_PYTHON, "-X", "utf8", script, SHIPPED_FOLDER / "stdlib.zip"});
  const ProcessResult worker = run_program({PROGRAM, "--run-worker", script, SHIPPED_FOLDER / "stdlib.zip"});
  EXPECT_EQ(worker.out, plain.out);
  EXPECT_EQ(worker.err, plain.err);
  // Equal output would also come from two scripts that broke in the same way, so success is
  // checked by itself.
  EXPECT_EQ(worker.code, 0);
}

// The archive gets worse step by step, and each step starts from what the one before left.
TEST(Worker, DamagedInstallation) {
  const TemporaryFolder folder;
  fs::copy(SHIPPED_FOLDER, folder.path(), fs::copy_options::recursive);
  const std::string script = folder.write("script.py", "print('starts')\nimport json");
  const auto expect = [&](const char* out, const char* message) {
    const ProcessResult result = run_program({folder.path() / "qv-core", "--run-worker", script});
    EXPECT_EQ(result.out, out);
    EXPECT_NE(result.err.find(message), std::string::npos) << result.err;
    EXPECT_EQ(result.code, 1);
  };
  const fs::path archive = folder.path() / "stdlib.zip";

  std::fstream file(archive, std::ios::in | std::ios::out | std::ios::binary);
  // Opened for reading and writing, the file isn't truncated. One byte in a thousand is
  // overwritten up to the middle: in an archive of 10,000 bytes, those at 1000, 2000, 3000 and
  // 4000. The script still prints, and its import fails.
  for (std::uintmax_t at = 1000; at < fs::file_size(archive) / 2; at += 1000) {
    file.seekp(static_cast<std::streamoff>(at)).put('?');
  }
  // Closing flushes the changes before the worker reads the archive.
  file.close();
  expect("starts\n", "stdlib.zip is not a readable zip archive");

  // A zip's directory is at its end, so now it is lost, and the worker fails before the script's
  // first line.
  fs::resize_file(archive, 1000);
  expect("", "stdlib.zip is not a readable zip archive");

  // With no archive at all the script starts again, and only the import fails.
  fs::remove(archive);
  expect("starts\n", "No module named 'json'");
}

// A bundle that the caller has chosen stays as it is, while the variable left unset points to
// certifi's. The count shows that certificates were really loaded.
TEST(Worker, TrustedCertificates) {
  const TemporaryFolder folder;
  const std::string script = folder.write("script.py", R"(
import certifi, os, ssl
print(os.environ["SSL_CERT_FILE"] == certifi.where(), os.environ["REQUESTS_CA_BUNDLE"])
print(len(ssl.create_default_context().get_ca_certs()) > 100)
)");
  EXPECT_EQ(run_program({PROGRAM, "--run-worker", script}, {"REQUESTS_CA_BUNDLE=mine"}).out, "True mine\nTrue\n");
}

}  // namespace
