#pragma once

#include <cstddef>
#include <filesystem>
#include <optional>
#include <string_view>

/// Compares the bytes of files. Blocks on the disk, and doesn't throw: a file that can't be read is like no other.
namespace qv_sdk::transfer {

/// How many bytes of a file count as its beginning.
inline constexpr std::size_t BEGINNING = 64 << 10;

/// Return the same number for files that begin with the same bytes.
std::size_t hash_of_beginning(std::string_view bytes);
std::optional<std::size_t> hash_of_beginning_of(const std::filesystem::path& file);

/// Returns whether two files hold the same bytes, as far as the shorter one goes.
bool agree(const std::filesystem::path& one, const std::filesystem::path& other);

}  // namespace qv_sdk::transfer
