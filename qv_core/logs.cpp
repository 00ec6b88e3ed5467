#include "qv_core/logs.hpp"

#include <fmt/chrono.h>

#include <array>
#include <cstdio>
#include <memory>
#include <stdexcept>
#include <string>

#include "qv_core/platform/process.hpp"
#include "qv_core/sources.hpp"
#include "qv_sdk/platform/file.hpp"
#include "qv_sdk/platform/private_files.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/unicode.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::logs {
namespace {

namespace fs = std::filesystem;
namespace text = qv_sdk::text;
using qv_sdk::LogLevel;
using qv_sdk::platform::File;

/// The names of the levels. The log uses the first name of each.
constexpr auto LEVELS = std::to_array<std::pair<std::string_view, LogLevel>>({
    {"DEBUG", LogLevel::DEBUG},
    {"NOTSET", LogLevel::DEBUG},
    {"INFO", LogLevel::INFO},
    {"WARNING", LogLevel::WARNING},
    {"WARN", LogLevel::WARNING},
    {"ERROR", LogLevel::ERROR},
    {"CRITICAL", LogLevel::CRITICAL},
    {"FATAL", LogLevel::CRITICAL},
});
using Level = decltype(LEVELS)::value_type;

LogLevel level_named(std::string_view name) {
  const std::string capitals = text::upper(name);
  const auto* const found = std::ranges::find(LEVELS, capitals, &Level::first);
  if (found == LEVELS.end()) {
    throw std::invalid_argument("Unknown level: " + text::quote(capitals));
  }
  return found->second;
}

/// Returns whether a terminal might take the character for a command, such as one that hides or rewrites text.
bool is_command(char32_t point) {
  return (point < 0x20 && point != '\n' && point != '\t') || (point >= 0x7f && point < 0xa0);
}

/// Escapes characters that aren't safe to show. What a plug-in prints may contain commands for a terminal, and a file's
/// name may be no valid text. Line breaks stay, since a trace follows on lines of its own.
std::string with_escapes(std::string_view message) {
  std::string safe;
  while (!message.empty()) {
    const std::string_view rest = message;
    const char32_t point = text::take_first(message);
    if (text::is_surrogate(point) || is_command(point)) {
      safe += text::escape(point);
    } else {
      safe += rest.substr(0, rest.size() - message.size());
    }
  }
  return safe;
}

std::string text_of(const qv_sdk::LogLine& line) {
  using namespace std::chrono;
  const auto now = floor<milliseconds>(system_clock::now());
  const auto second = floor<seconds>(now);
  return fmt::format("{:%Y-%m-%d %H:%M:%S},{:03} {} {} [{}] {}\n", fmt::localtime(system_clock::to_time_t(second)),
                     (now - second).count(), std::ranges::find(LEVELS, line.level, &Level::second)->first, line.logger,
                     line.run_id.empty() ? NO_RUN : line.run_id, with_escapes(hide_logins(line.message)));
}

class RotatingFile {
 public:
  explicit RotatingFile(fs::path path) : path_(std::move(path)), file_(path_, File::Use::APPEND) {}

  /// Writes a line, to a new file if the person has removed the last one. If that fails, reports it on the console, and
  /// the next line tries again.
  void write(std::string_view line) {
    try {
      if (!fs::exists(path_)) {
        file_ = File(path_, File::Use::APPEND);
      }
      if (const File::Status now = file_.status();
          now.is_regular && now.size > 0 && now.size + line.size() >= MAX_BYTES) {
        rotate();
      }
      file_.write(line);
    } catch (const fs::filesystem_error& error) {
      platform::write_to_console(fmt::format("--- Logging error ---\n{}\nNot written: {}", error.what(), line));
    }
  }

 private:
  fs::path copy_path(int number) const { return number == 0 ? path_ : fs::path(path_) += fmt::format(".{}", number); }

  /// Renames only the copies before the first gap, so that a rotation after one that failed halfway drops no second
  /// copy.
  void rotate() {
    int gap = 0;
    while (gap < BACKUP_COUNT && fs::exists(copy_path(gap))) {
      ++gap;
    }
    for (; gap > 0; --gap) {
      fs::rename(copy_path(gap - 1), copy_path(gap));
    }
    file_ = File(path_, File::Use::APPEND);
  }

  fs::path path_;
  File file_;
};

}  // namespace

fs::path log_path(const fs::path& install_dir) { return install_dir / LOG_DIR_NAME / LOG_FILE_NAME; }

fs::path configure(const fs::path& install_dir, std::string_view level, bool console) {
  const fs::path path = log_path(install_dir);
  qv_sdk::platform::create_private_folder(install_dir);
  qv_sdk::platform::create_private_folder(path.parent_path());
  const auto file = std::make_shared<RotatingFile>(path);
  qv_sdk::exchange_log_sink({level_named(level), [file, console](const qv_sdk::LogLine& line) {
                               const std::string text = text_of(line);
                               file->write(text);
                               if (console) {
                                 platform::write_to_console(text);
                               }
                             }});
  return path;
}

}  // namespace qv_core::logs
