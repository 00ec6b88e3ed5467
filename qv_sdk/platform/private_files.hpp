#pragma once

#include <filesystem>

/// Files and folders that only their owner may read, from their first moment on. What exists already is left as it is;
/// any other failure throws std::filesystem::filesystem_error.
namespace qv_sdk::platform {

/// Makes an empty file, and answers whether this call made it. A file that exists isn't even opened: closing it again
/// would give up every lock that this process holds on it.
bool create_private_file(const std::filesystem::path& file);

/// Lets those use `file` who may use `model`, and nobody else. What can't be carried over is taken from the group
/// rather than given to another one. Fails when the owner would be another.
void share_like(const std::filesystem::path& file, const std::filesystem::path& model);

/// Makes a folder, and the missing ones above it.
void create_private_folder(const std::filesystem::path& folder);

}  // namespace qv_sdk::platform
