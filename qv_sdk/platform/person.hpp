#pragma once

#include <filesystem>
#include <string>

/// Who the process works for, and on which machine.
namespace qv_sdk::platform {

/// Returns the person's home folder. Throws std::runtime_error if the system knows of none.
std::filesystem::path home_folder();

/// Returns the folder where programs keep this person's configuration, for all their installations. Throws as
/// `home_folder` does.
std::filesystem::path configuration_folder();

/// Returns the id that tells this machine from every other, or "" if the system has none.
std::string machine_id();

}  // namespace qv_sdk::platform
