#include "tests/end_to_end/program.hpp"

#include <fcntl.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <system_error>

namespace {

std::vector<char*> pointers(const std::vector<std::string>& texts) {
  std::vector<char*> result;
  result.reserve(texts.size() + 1);
  for (const std::string& text : texts) {
    result.push_back(const_cast<char*>(text.c_str()));
  }
  result.push_back(nullptr);
  return result;
}

/// If the test gives the variable too, its value wins, since the first one counts.
std::vector<std::string> with_no_index(std::vector<std::string> environment) {
  environment.emplace_back("QV_PYPI_URL=http://127.0.0.1:9");
  return environment;
}

std::string text_of(const qv_sdk::platform::Descriptor& file) {
  struct stat status{};
  fstat(file.number(), &status);
  std::string text(static_cast<std::size_t>(status.st_size), '\0');
  text.resize(static_cast<std::size_t>(pread(file.number(), text.data(), text.size(), 0)));
  return text;
}

void connect(posix_spawn_file_actions_t& actions, int stream, int descriptor) {
  if (descriptor == Process::CLOSED) {
    posix_spawn_file_actions_addclose(&actions, stream);
  } else if (descriptor == Process::DEFAULT) {
    posix_spawn_file_actions_addopen(&actions, stream, "/dev/null", O_RDONLY, 0);
  } else {
    posix_spawn_file_actions_adddup2(&actions, descriptor, stream);
  }
}

}  // namespace

const std::filesystem::path SHIPPED_FOLDER = QV_DIST;
const std::string PROGRAM = SHIPPED_FOLDER / "qv-core";
const std::string PLAIN_PYTHON = QV_PYTHON;

// A file in memory takes output of any length, where a pipe would need a reader.
Process::Process(const std::vector<std::string>& command, const std::vector<std::string>& environment,
                 const std::filesystem::path& folder, int input, int output)
    : out_(memfd_create("out", MFD_CLOEXEC)), err_(memfd_create("err", MFD_CLOEXEC)) {
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  connect(actions, STDIN_FILENO, input);
  connect(actions, STDOUT_FILENO, output == DEFAULT ? out_.number() : output);
  connect(actions, STDERR_FILENO, output == DEFAULT ? err_.number() : output);
  posix_spawn_file_actions_addchdir_np(&actions, folder.c_str());
  const int error = posix_spawn(&id_, command.front().c_str(), &actions, nullptr, pointers(command).data(),
                                pointers(with_no_index(environment)).data());
  posix_spawn_file_actions_destroy(&actions);
  if (error != 0) {
    throw std::system_error(error, std::generic_category(), command.front());
  }
}

Process::~Process() {
  if (id_ != 0) {
    kill(id_, SIGKILL);
    waitpid(id_, nullptr, 0);
  }
}

bool Process::has_ended() const {
  siginfo_t ending{};
  return waitid(P_PID, static_cast<id_t>(id_), &ending, WEXITED | WNOHANG | WNOWAIT) != 0 || ending.si_pid != 0;
}

std::string Process::out() const { return text_of(out_); }
std::string Process::err() const { return text_of(err_); }

ProcessResult Process::wait() {
  int status = 0;
  waitpid(std::exchange(id_, 0), &status, 0);
  return {WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status), out(), err()};
}

ProcessResult run_program(const std::vector<std::string>& command, const std::vector<std::string>& environment,
                          const std::filesystem::path& folder) {
  return Process(command, environment, folder).wait();
}
