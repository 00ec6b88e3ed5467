/*
 * Connects a plug-in's worker in Python with the C++ runtime. `Runtime.next_command` hands out a
 * Command; Python asks for its `action`, calls the reader that belongs to it, and passes the same
 * Command to `Runtime.answer` if it has something to reply. The readers return plain arguments
 * from which Python builds its own contexts. A BoardTicker takes frames from a RunContext and
 * works with the same kind of buffer that the Runtime offers. The methods of both that may wait
 * run without the interpreter's lock.
 */
#include <cstdlib>

#include "qv_sdk/commands.hpp"
#include "qv_sdk/platform/process.hpp"
#include "qv_sdk/plugin/runtime.hpp"
#include "qv_sdk/plugin/ticker.hpp"
#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/json.hpp"
#include "qv_sdk/python/log_lines.hpp"
#include "qv_sdk/records.hpp"

namespace qv_sdk::python {
namespace {

using namespace py::literals;

/// A command's frame, which is never converted as a whole: Python only gets what the functions below read from it.
struct Command {
  // Kept after it was read, because `answer` needs the question's frame for its reply.
  Message frame;
};

/// Returns a text rather than a Path, since importing `pathlib` would delay the plug-in's start.
py::object path_text(const commands::Folder& folder) {
  // Decodes as Python does for file names, so that on POSIX bytes that aren't valid text survive
  // the way to `os` and back. An empty folder becomes None.
  return folder ? steal_or_throw<py::object>(PyUnicode_DecodeFSDefault(folder->c_str())) : py::none();
}

/// Returns the arguments of a RunContext, except for its buffer. Creates the plug-in's folder in the project.
py::dict read_start(const Command& command) {
  const auto start = commands::Start::read(command.frame);
  // Does nothing for a folder that exists, as in a resumed run. A failure is thrown here, before
  // Python gets any of the arguments.
  std::filesystem::create_directories(*start.state_dir);
  // The keys are the parameter names on the Python side, so rename them only together with it.
  // Some differ from the C++ members: `transfer` becomes "transfer_settings" and `hosts` becomes
  // "host_rules".
  return py::dict("run_id"_a = to_str(start.run_id), "project_dir"_a = path_text(start.project_dir),
                  "state_dir"_a = path_text(start.state_dir), "destination_root"_a = path_text(start.destination_root),
                  "sources"_a = tuple_of(start.sources), "settings"_a = start.settings,
                  "section_settings"_a = start.section_settings, "transfer_settings"_a = start.transfer,
                  "host_rules"_a = start.hosts, "resume"_a = start.resume, "locale"_a = to_str(start.locale),
                  "home_dir"_a = path_text(start.home_dir), "catalog_dir"_a = path_text(start.catalog_dir));
}

/// Returns the arguments of a ProbeContext, except for its buffer.
py::dict read_question(const Command& command) {
  const auto question = commands::Question::read(command.frame);
  return py::dict("home_dir"_a = path_text(question.home_dir), "catalog_dir"_a = path_text(question.catalog_dir));
}

py::list read_probe(const Command& command) { return list_of(commands::Probe::read(command.frame).urls); }

py::tuple read_ask_about(const Command& command) {
  // Takes the members by position, so their order in AskAbout matters here, as does the order of
  // the tuple for Python.
  const auto [url, answers, wizard] = commands::AskAbout::read(command.frame);
  return py::make_tuple(to_str(url), answers, wizard);
}

// Runs without the interpreter's lock and must therefore not touch a Python object. It moves the
// frame into a Command, which pybind11 wraps once the lock is held again. No frame becomes None.
std::optional<Command> next_command(plugin::Runtime& runtime) {
  std::optional<Message> frame = runtime.next_command();
  return frame ? std::optional(Command{*std::move(frame)}) : std::nullopt;
}

// Also runs without the lock. `params` was converted to C++ before the call, so it can be moved
// on.
void answer(plugin::Runtime& runtime, const Command& question, text::JsonObject params) {
  runtime.answer(question.frame, std::move(params));
}

void add_commands(py::module_& module) {
  // These are the texts with which Python compares the result of `Command.action` to choose a
  // reader.
  module.attr("START") = commands::Start::ACTION;
  module.attr("STOP") = commands::Stop::ACTION;
  module.attr("PROBE") = commands::Probe::ACTION;
  module.attr("ASK_ABOUT") = commands::AskAbout::ACTION;
  module.attr("SEARCHES") = commands::Searches::ACTION;
  module.attr("TOOLS") = commands::Tools::ACTION;
  module.attr("TOOL_CALL") = commands::ToolCall::ACTION;
  module.attr("VERDICTS") = commands::Probe::VERDICTS;
  module.attr("CRASH_KEY") = CRASH_KEY;

  py::class_<Command>(module, "Command")
      .def("action", [](const Command& command) { return commands::action_of(command.frame); })
      .def("read_start", read_start)
      .def("read_question", read_question)
      .def("read_probe", read_probe)
      .def("read_ask_about", read_ask_about)
      .def("read_tool_call", [](const Command& command) { return commands::ToolCall::read(command.frame); });
  // Stays a C++ object instead of becoming a dict, so `arguments` is converted when Python asks
  // for it and not while the command is read. A plug-in can thus know the tool's name before a
  // conversion fails.
  py::class_<commands::ToolCall>(module, "ToolCall")
      .def_readonly("name", &commands::ToolCall::name)
      .def_readonly("locale", &commands::ToolCall::locale)
      .def_readonly("client", &commands::ToolCall::client)
      // Raises Python's own error for a value that it can't hold, such as a number of 5,000 digits.
      .def_readonly("arguments", &commands::ToolCall::arguments);
  module.def("size_of", size_of_member);
}

void add_threads(py::module_& module) {
  using plugin::BoardTicker;
  using plugin::Runtime;

  const py::call_guard<WithoutGil> without_gil;
  py::class_<Runtime>(module, "Runtime")
      .def(py::init([](const std::shared_ptr<WorkerConnection>& connection) {
             // Released by hand and not by a call guard, which would also cover the step after
             // this function: pybind11 then puts the new object into its Python instance, and
             // needs the lock for that. `none(false)` turns None into a TypeError, so no null
             // pointer gets here.
             const WithoutGil released;
             return std::make_unique<Runtime>(connection);
           }),
           "connection"_a.none(false))
      .def_property_readonly("buffer", &Runtime::buffer)
      .def("next_command", next_command, without_gil)
      .def("set_context", &Runtime::set_context, without_gil)
      .def("answer", answer, without_gil)
      .def("close", &Runtime::close, without_gil);

  // The ticker shares ownership of the context, through the bound function, and of the buffer, so
  // both outlive it even if Python drops them first. `stop` gives up the lock, so that other
  // Python threads can go on in the meantime.
  py::class_<BoardTicker>(module, "BoardTicker")
      .def(py::init([](std::shared_ptr<RunContext> context, std::shared_ptr<OutboundBuffer> buffer) {
             return std::make_unique<BoardTicker>(std::bind_front(&RunContext::frame, std::move(context)),
                                                  std::move(buffer));
           }),
           "context"_a.none(false), "buffer"_a.none(false))
      .def("stop", &BoardTicker::stop, without_gil);
}

}  // namespace

void fill_plugin(py::module_& module) {
  add_commands(module);
  add_threads(module);

  // `os` has similar functions, but importing it takes longer than a probe takes to answer.
  module.def("fork_count", platform::fork_count);
  // `quick_exit` skips static destructors, `atexit` handlers and Python's own shutdown. Whatever
  // has to end in order must do so before it, which is why the routing of log lines is stopped
  // first.
  module.def("exit_at_once", [](int code) {
    stop_routing_log_lines();
    std::quick_exit(code);
  });
}

}  // namespace qv_sdk::python
