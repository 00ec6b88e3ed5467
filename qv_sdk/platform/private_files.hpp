#pragma once

#include <filesystem>

/// Files and folders that only their owner may read, from their first moment on. What exists already is left as it is.
/// Any other failure throws std::filesystem::filesystem_error.
namespace qv_sdk::platform {

/// Creates an empty file. Returns false if it exists already. Such a file isn't even opened: closing it again would
/// release every lock that this process holds on it.
bool create_private_file(const std::filesystem::path& file);

/// Gives `file` the owner, the group and the permissions of `model`. If the group or the access list can't be set, the
/// group gets no access, so that no other group gets what that one had. Throws if the owner can't be set.
void copy_owner_and_permissions(const std::filesystem::path& file, const std::filesystem::path& model);

/// Creates a folder, and the missing ones above it.
void create_private_folder(const std::filesystem::path& folder);

}  // namespace qv_sdk::platform
