#pragma once

#include <filesystem>
#include <string>

/// Who the process works for, and on which machine.
namespace qv_sdk::platform {

/// The person's own folder. Throws std::runtime_error when the system knows of none.
std::filesystem::path home_folder();

/// Where programs keep what this person has set up, for all their installations. Throws as `home_folder` does.
std::filesystem::path configuration_folder();

/// What tells this machine from every other, or nothing where the system has no such name.
std::string machine_id();

}  // namespace qv_sdk::platform
