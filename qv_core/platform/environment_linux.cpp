#include <boost/algorithm/string/replace.hpp>
#include <string>

#include "qv_core/platform/environment.hpp"
#include "qv_sdk/platform/file.hpp"
#include "qv_sdk/platform/person.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_core::platform {
namespace {

namespace fs = std::filesystem;
namespace text = qv_sdk::text;

std::string_view unquoted(std::string_view value, std::string_view mark) {
  while (text::consume_prefix(value, mark)) {
  }
  return text::trim_end(value, mark);
}

/// The file is written as a shell script, and is read here as data: nothing in it is run.
std::string read_user_dirs() {
  try {
    std::string all = qv_sdk::platform::read_file(qv_sdk::platform::configuration_folder() / "user-dirs.dirs");
    return text::is_utf8(all) ? all : "";
  } catch (const fs::filesystem_error&) {
    return "";  // most machines without a desktop have none
  }
}

}  // namespace

std::optional<fs::path> known_downloads() {
  const std::string all = read_user_dirs();
  for (std::string_view line : text::split(all, "\r\n")) {
    if (const std::string_view key = text::consume_until(line, "="); text::trim(key) == "XDG_DOWNLOAD_DIR") {
      const std::string value(unquoted(unquoted(text::trim(line), "\""), "'"));
      const fs::path folder = boost::replace_all_copy(value, "$HOME", qv_sdk::platform::home_folder().string());
      // A relative path would depend on the folder in which the core is started.
      return folder.is_absolute() ? std::optional(folder) : std::nullopt;
    }
  }
  return std::nullopt;
}

}  // namespace qv_core::platform
