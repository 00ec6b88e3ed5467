#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

/// Reads and compares the bytes of files. Blocks on the disk, and doesn't throw: a file that can't be read is like no
/// other.
namespace qv_sdk::transfer {

/// Returns fewer than `most` bytes only at the end of the file, and `std::nullopt` if it can't be read.
std::optional<std::string> bytes_of(const std::filesystem::path& file, std::uint64_t begin, std::size_t most);

/// How many bytes of a file count as its beginning.
inline constexpr std::size_t BEGINNING = 64 << 10;

/// Return the same number for files that begin with the same bytes.
std::size_t hash_of_beginning(std::string_view bytes);
std::optional<std::size_t> hash_of_beginning_of(const std::filesystem::path& file);

/// Returns whether two files hold the same bytes, as far as the shorter one goes.
bool agree(const std::filesystem::path& one, const std::filesystem::path& other);

}  // namespace qv_sdk::transfer
