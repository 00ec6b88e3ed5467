/*
 * The tests write a wheel and a JSON request to a temporary folder, run the program's packing
 * command on them as a separate process, and judge it by exit code, standard output and standard
 * error. The fixture keeps one path for the wheel and one for the packed copy, so a test that
 * packs several wheels writes the next one over the last. Packing fails if the output folder is
 * there already, which is why the loops remove it after a round. One test goes on to run a worker
 * with the packed copy, and the last one hands over malformed requests.
 */
#include <gmock/gmock.h>

#include "qv_core/engines/pack.hpp"
#include "tests/end_to_end/wheels.hpp"

namespace {

namespace fs = std::filesystem;
using qv_core::engines::pack_engine_command;
using qv_core::engines::Request;
using testing::HasSubstr;
using testing::StartsWith;

// Without a line break in the text, rfind gives npos, and npos + 1 wraps round to 0, so the whole
// text comes back. A single line break at the end is dropped first: "a\nb\n" gives "b", not "".
std::string last_line(std::string_view text) {
  text.remove_suffix(text.ends_with('\n') ? 1 : 0);
  return std::string(text.substr(text.rfind('\n') + 1));
}

/// A plug-in that has the package `helper` 1.5, and is offered version 2.0 of its engine. The one that it has works
/// with `helper`, whatever that says of it.
class EnginePacking : public testing::Test {
 protected:
  EnginePacking() {
    // Neither the old engine 1.0 nor the new 2.0 meets engine<0.5. The accepted wheels below thus
    // prove that a conflict which was there before doesn't count against the new version.
    folder_.write("plugin/libs/helper-1.5.dist-info/METADATA",
                  "Name: helper\nVersion: 1.5\nRequires-Dist: engine<0.5\n");
    write_zip(folder_.path() / "plugin/libs/more.zip", {{"more.py", ""}});
  }

  /// Has the wheel packed and tried out.
  ProcessResult pack() const {
    const fs::path request = folder_.path() / "request.json";
    // The extras decide which conditional requirements count: a requirement for 'fast' is checked,
    // one for 'slow' is passed over. The empty name stands for what is required without an extra.
    Request{.wheel = wheel_,
            .out = copy_.parent_path(),
            .plugin_dir = folder_.path() / "plugin",
            .package = "engine",
            .version = "2.0",
            .replaced = "1.0",
            .extras = {"", "fast"}}
        .write(request);
    return run_program(pack_engine_command(request));
  }

  // Declared before the two paths, as they are built from it during construction.
  TemporaryFolder folder_;
  const fs::path wheel_ = folder_.path() / "engine.whl";
  // The folder name has a byte that isn't valid UTF-8 and a character outside ASCII, so the path
  // has to survive the way through the JSON request and, later, through an environment variable.
  const fs::path copy_ = folder_.path() / "copies/\xff\u4f60" / qv_core::engines::ARCHIVE_NAME;
};

TEST_F(EnginePacking, AcceptedAndRejectedWheels) {
  const auto of = [](const Members& files) { return wheel("engine", "2.0", files); };
  const auto requiring = [](const std::string& requirement) {
    return wheel("engine", "2.0", {{"engine.py", ""}}, "Requires-Dist: " + requirement + "\n");
  };
  // Python waits at its exit for threads that aren't daemons, here for 999 seconds. The wheel with
  // this module must be accepted without that wait.
  const std::string endless = "import threading, time\nthreading.Thread(target=time.sleep, args=[999]).start()\n";
  // Output comes through print, as an unfinished line, and straight to descriptor 1. None of it
  // may get into the program's standard output, where the refusal has to be the first thing.
  const std::string wordy =
      "import os\nprint('a line')\nprint('half', end='')\nos.write(1, b'below')\nraise OSError('\u4f60')";
  const Members good = {{"engine.py", ""}};

  struct Case {
    Members members;
    std::string refusal;  ///< what follows "kind" in the output, or "" for a wheel that is accepted
  };
  // Some cases depend on how Python imports. json.MINE exists only if the wheel's json.py wins
  // over the standard one. importlib.util is missing unless something else has imported it, so the
  // packer's own imports mustn't hide that. A wheel's sys.py can't win, as sys is built in.
  // Version 2.0.0 equals the 2.0 asked for, 2.1 doesn't.
  const Case cases[] = {
      {of({{"engine/no/init.py", ""}, {"six.py", endless}}), ""},
      {requiring("helper[x] (>=1.5,<2)"), ""},
      {requiring("none; extra == 'slow'"), ""},
      {requiring("certifi>=2024.7.4"), ""},  // the program has it
      {wheel("engine", "2.0.0", good), ""},
      {of({{"json.py", "MINE = 1"}, {"engine.py", "import json, logging; json.MINE"}}), ""},

      {of({{"engine.py", ""}, {"../a.py", ""}}), R"("wheel", "reason": "a member outside the package: '../a.py'"})"},
      {of({{"/a.py", ""}}), R"("wheel", "reason": "a member outside the package: '/a.py'"})"},
      {of({{"a\\b.py", ""}}), R"("wheel", "reason": "a member outside the package: 'a\\\\b.py'"})"},
      {of({{"C:/a.py", ""}}), R"("wheel", "reason": "a member outside the package: 'C:/a.py'"})"},
      {good, R"("wheel", "reason": "engine.whl carries 0 METADATA files, not one"})"},
      {of({{"b.dist-info/METADATA", ""}}), R"("wheel", "reason": "engine.whl carries 2 METADATA files, not one"})"},
      {of({{"my-engine/a.py", ""}, {"engine.data/purelib/a.py", ""}, {"engine/a.so", ""}}),
       R"("wheel", "reason": "engine.whl carries no module"})"},

      {requiring("helper >="), R"("wheel", "reason": "an unreadable requirement 'helper >=': )"},
      {requiring("none>1; extra == 'fast'"), R"("deps", "reason": "none>1; extra == )"},
      {requiring("helper>=2"), R"("deps", "reason": "helper>=2 is required, the plugin has 1.5", "other": "helper"})"},
      {of({{"a.py", "import none"}, {"b.py", "import os; os._exit(9)"}}),
       R"("import", "reason": "a: ModuleNotFoundError: No module named 'none'"})"},
      {of({{"engine.py", "import importlib; importlib.util.find_spec('x')"}}),
       R"("import", "reason": "engine: AttributeError: module 'importlib' has no attribute 'util'"})"},
      {of({{"engine.py", wordy}}), R"("import", "reason": "engine: OSError: \u4f60"})"},
      {of({{"sys.py", ""}}), R"("import", "reason": "sys came from nowhere on disk, not from the new copy"})"},
      {wheel("engine", "2.1", good), R"("version", "reason": "the metadata names 2.1, 2.0 was asked for"})"},
  };
  for (const Case& expected : cases) {
    write_zip(wheel_, expected.members);
    const ProcessResult result = pack();
    SCOPED_TRACE(expected.refusal + "\n" + result.err);
    if (expected.refusal.empty()) {
      EXPECT_EQ(result.code, 0);
      EXPECT_EQ(result.out, "");
    } else {
      EXPECT_EQ(result.code, qv_core::engines::REFUSED);
      // Only the beginning is compared, since some expected texts stop before a detail, such as
      // the one for the requirement 'helper >='.
      EXPECT_THAT(result.out, StartsWith(R"({"kind": )" + expected.refusal));
    }
    fs::remove_all(copy_.parent_path());
  }
}

TEST_F(EnginePacking, EngineThatEndsTheProcess) {
  // These exceptions don't derive from Python's Exception. The exit code has to be 1 whatever the
  // engine wants: sys.exit() alone would give 0, and the registered os._exit would give 3 if exit
  // handlers ran. With sys.stderr set to None, the message must still arrive.
  const std::pair<std::string, std::string> cases[] = {
      {"import sys; sys.exit()", "SystemExit"},
      {"import sys; sys.exit(3)", "SystemExit: 3"},
      {"import sys; sys.stderr = None; raise KeyboardInterrupt", "KeyboardInterrupt"},
      {"import atexit, os; atexit.register(os._exit, 3); raise GeneratorExit", "GeneratorExit"},
  };
  for (const auto& [source, message] : cases) {
    write_zip(wheel_, wheel("engine", "2.0", {{"engine.py", source}}));
    const ProcessResult result = pack();
    EXPECT_EQ(result.code, 1) << source;
    EXPECT_EQ(result.out, "") << source;
    EXPECT_EQ(last_line(result.err), message);
    fs::remove_all(copy_.parent_path());
  }

  // An engine can end the process with 0 before anything is packed. The exit code alone therefore
  // doesn't prove success; the copy has to be there, too. Its folder is left behind on purpose for
  // the next step.
  write_zip(wheel_, wheel("engine", "2.0", {{"engine.py", "import os; os._exit(0)"}}));
  EXPECT_EQ(pack().code, 0);
  EXPECT_FALSE(fs::exists(copy_));

  const ProcessResult result = pack();  // into a folder that is there
  EXPECT_EQ(result.code, 1);
  EXPECT_THAT(last_line(result.err), HasSubstr("File exists"));
}

TEST_F(EnginePacking, PackedEngineInWorker) {
  // The engine prints sys.path when it is imported, once while it is tried out and once in the
  // worker. py2.py isn't valid Python 3 and has to be shipped as source, and table.txt checks that
  // line ends stay as they are.
  write_zip(wheel_,
            wheel("engine", "2.0",
                  {
                      {"engine/py2.py", "print 'old'"},
                      {"engine/__init__.py", "import sys; print(sys.path)\ndef fail():\n    raise ValueError('no')\n"},
                      {"engine/__pycache__/a.pyc", ""},
                      {"engine/data/text.txt", "found"},
                      {"engine/fast.h", ""},
                      {"engine/table.txt", "\r\n"},
                      {"engine/tool", "#!/bin/sh\necho done"},
                      {"engine-2.0.data/scripts/run.py", ""},
                      {"engine-2.0.dist-info/licenses/NOTES.md", ""},
                  }));
  const ProcessResult packing = pack();
  EXPECT_EQ(packing.code, 0);
  EXPECT_THAT(packing.err, StartsWith("not compiled here, shipped as source: engine/py2.py\n"));

  const std::string script = folder_.write("plugin/worker.py", R"(
import os, subprocess, sys, zipfile
from qv_sdk.engine import mount
mount(os.path.join(os.path.dirname(__file__), "libs"))
import engine
archive = zipfile.ZipFile(os.environ["QV_ENGINE_PATHS"])
print(*archive.namelist(), sep="\n")
print(archive.read("engine-2.0.dist-info/METADATA"), archive.read("engine/table.txt"))
beside = os.path.dirname(engine.__file__)
print(open(os.path.join(beside, "data", "text.txt")).read(), *sorted(os.listdir(beside)))
print(*os.listdir(os.path.dirname(engine.__cached__)))
print(subprocess.check_output([os.path.join(beside, "tool")], text=True))
engine.fail()
)");
  const ProcessResult worker = run_program({PROGRAM, "--run-worker", script}, {"QV_ENGINE_PATHS=" + copy_.string()});
  // The first line equals the last one of the packing's errors, so the try-out had the same search
  // path as a real worker. The tool can be run as a program, which needs its permission to
  // execute.
  EXPECT_EQ(worker.out, last_line(packing.err) + R"(
engine-2.0.dist-info/METADATA
engine-2.0.dist-info/licenses/NOTES.md
engine/__init__.pyc
engine/__init__.py
engine/data/text.txt
engine/py2.py
engine/table.txt
engine/tool
engine/data/
b'Metadata-Version: 2.1\nName: engine\nVersion: 2.0\n' b'\r\n'
found __init__.py __pycache__ data fast.h py2.py table.txt tool
__init__.cpython-313.pyc
done

)");
  // The traceback quotes the source line, although the archive holds the module in compiled form
  // as well.
  EXPECT_THAT(worker.err, HasSubstr("in fail\n    raise ValueError('no')\n"));
}

TEST_F(EnginePacking, InvalidRequests) {
  const std::string incomplete = ": a request needs wheel, out, plugin_dir, package, version and extras\n";
  // Four valid fields, so that a case is refused just for its version or extras: one of them is
  // missing, the extras are a string, or the list holds a number.
  const std::string texts = R"("wheel": "w", "out": "o", "plugin_dir": "p", "package": "e")";
  const std::pair<std::string, std::string> cases[] = {
      {"{", ": not a request (Expecting property name enclosed in double quotes: line 1 column 2 (char 1))\n"},
      {"[]", ": not a request\n"},
      {"{" + texts + "}", incomplete},
      {"{" + texts + R"(, "version": ""})", incomplete},
      {"{" + texts + R"(, "version": "1", "extras": "fast"})", incomplete},
      {"{" + texts + R"(, "version": "1", "extras": ["fast", 1]})", incomplete},
  };
  for (const auto& [text, message] : cases) {
    const fs::path request = folder_.write("request.json", text);
    const ProcessResult result = run_program(pack_engine_command(request));
    // Code 2 sets a bad request apart from the 1 of a packing that failed.
    EXPECT_EQ(result.code, 2) << text;
    EXPECT_EQ(result.out, "") << text;
    EXPECT_EQ(result.err, "--pack-engine: " + request.string() + message);
  }
}

}  // namespace
