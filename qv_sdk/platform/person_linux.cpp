/*
 * Looks up the person and the machine, first in the environment where a variable exists for it,
 * then in the system's own records.
 */
#include <pwd.h>
#include <unistd.h>

#include <stdexcept>
#include <vector>

#include "qv_sdk/platform/environment.hpp"
#include "qv_sdk/platform/file.hpp"
#include "qv_sdk/platform/person.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_sdk::platform {

namespace fs = std::filesystem;

fs::path home_folder() {
  if (std::string named = environment_value("HOME"); !named.empty()) {
    return named;
  }
  passwd account{};
  passwd* found = nullptr;
  // Holds the strings that `account` points to, so the folder must be copied out before this goes.
  std::vector<char> texts(65536);
  // A person without an entry gives 0 and a null `found`, hence both checks.
  if (getpwuid_r(getuid(), &account, texts.data(), texts.size(), &found) != 0 || found == nullptr) {
    throw std::runtime_error("the system knows no home folder: set HOME");
  }
  return account.pw_dir;
}

fs::path configuration_folder() {
  const fs::path named = environment_value("XDG_CONFIG_HOME");
  return named.is_absolute() ? named : home_folder() / ".config";  // a relative one counts as none, by its own rules
}

std::string machine_id() {
  try {
    return std::string(text::trim(read_file("/etc/machine-id")));
  } catch (const fs::filesystem_error&) {
    return "";  // containers seldom have one
  }
}

}  // namespace qv_sdk::platform
