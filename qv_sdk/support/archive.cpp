#include "qv_sdk/support/archive.hpp"

#include <zlib.h>

#include <algorithm>
#include <stdexcept>

#include "qv_sdk/platform/file.hpp"

namespace qv_sdk {
namespace {

constexpr std::uint16_t STORED = 0;           // any other entry of ours is deflated
constexpr std::uint32_t MAX_INFLATED = 1032;  // most bytes that deflate can make of one

[[noreturn]] void throw_damaged(const std::filesystem::path& path) {
  throw std::runtime_error(path.string() + " is not a readable zip archive");
}

/// Bytes that were read from the archive's file. Every access is checked against their end. A damaged archive may claim
/// gigabytes: a size that the file can't hold is rejected before any memory is allocated for it.
class Bytes {
 public:
  Bytes(const platform::File& file, const std::filesystem::path& path, std::uint64_t offset, std::size_t size)
      : path_(path) {
    if (size > file.status().size) {
      throw_damaged(path_);
    }
    bytes_ = file.read(offset, size);
    if (bytes_.size() != size) {
      throw_damaged(path_);
    }
  }

  std::string_view text(std::size_t at, std::size_t size) const {
    if (at > bytes_.size() || size > bytes_.size() - at) {
      throw_damaged(path_);
    }
    return std::string_view(bytes_).substr(at, size);
  }
  std::uint16_t u16(std::size_t at) const { return static_cast<std::uint16_t>(little_endian(text(at, 2))); }
  std::uint32_t u32(std::size_t at) const { return little_endian(text(at, 4)); }

 private:
  static std::uint32_t little_endian(std::string_view bytes) {
    std::uint32_t value = 0;
    for (std::size_t i = bytes.size(); i-- > 0;) {
      value = value << 8 | static_cast<unsigned char>(bytes[i]);
    }
    return value;
  }

  const std::filesystem::path& path_;
  std::string bytes_;
};

std::string inflated(std::string_view packed, std::size_t size) {
  std::string data(size, '\0');
  z_stream stream{};
  stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(packed.data()));
  stream.avail_in = static_cast<uInt>(packed.size());
  stream.next_out = reinterpret_cast<Bytef*>(data.data());
  stream.avail_out = static_cast<uInt>(size);
  if (inflateInit2(&stream, -MAX_WBITS) != Z_OK) {
    throw std::bad_alloc();
  }
  inflate(&stream, Z_FINISH);  // the caller's checksum tells whether it went well
  inflateEnd(&stream);
  return data;
}

/// Returns the record that ends an archive and says where its directory is. A comment may follow it, but seldom does.
Bytes end_record(const platform::File& file, const std::filesystem::path& path) {
  constexpr std::size_t SIZE = 22;
  const std::uint64_t file_size = file.status().size;
  for (const std::size_t comment : {0U, 0xffffU}) {
    const std::size_t tail_size = std::min(file_size, SIZE + comment);
    const Bytes tail(file, path, file_size - tail_size, tail_size);
    if (const std::size_t at = tail.text(0, tail_size).rfind("PK\x05\x06"); at != std::string_view::npos) {
      return {file, path, file_size - tail_size + at, SIZE};
    }
  }
  throw_damaged(path);
}

}  // namespace

Archive::Archive(std::filesystem::path path) : path_(std::move(path)) {
  constexpr std::size_t HEADER_SIZE = 46;

  if (std::error_code unknown; !std::filesystem::is_regular_file(path_, unknown)) {
    return;
  }
  const platform::File file(path_, platform::File::Use::READ);
  const Bytes end = end_record(file, path_);
  const Bytes directory(file, path_, end.u32(16), end.u32(12));

  std::size_t at = 0;
  for (std::size_t left = end.u16(10); left > 0; --left) {
    if (directory.text(at, 4) != "PK\x01\x02") {
      throw_damaged(path_);
    }
    const std::size_t name_size = directory.u16(at + 28);
    entries_.emplace(directory.text(at + HEADER_SIZE, name_size), Entry{.method = directory.u16(at + 10),
                                                                        .checksum = directory.u32(at + 16),
                                                                        .packed_size = directory.u32(at + 20),
                                                                        .size = directory.u32(at + 24),
                                                                        .offset = directory.u32(at + 42)});
    at += HEADER_SIZE + name_size + directory.u16(at + 30) + directory.u16(at + 32);
  }
}

std::string Archive::read(std::string_view name) const {
  constexpr std::size_t HEADER_SIZE = 30;

  const auto found = entries_.find(name);
  if (found == entries_.end()) {
    throw std::out_of_range(path_.string() + " has no entry " + std::string(name));
  }
  const Entry& entry = found->second;
  const platform::File file(path_, platform::File::Use::READ);
  const Bytes header(file, path_, entry.offset, HEADER_SIZE);
  const Bytes packed(file, path_, entry.offset + HEADER_SIZE + header.u16(26) + header.u16(28), entry.packed_size);

  // The memory for a deflated entry is allocated before its bytes can prove the claimed size wrong.
  if (entry.method != STORED && entry.size / MAX_INFLATED > entry.packed_size) {
    throw_damaged(path_);
  }
  const std::string_view raw = packed.text(0, entry.packed_size);
  std::string data = entry.method == STORED ? std::string(raw) : inflated(raw, entry.size);
  if (crc32_z(0, reinterpret_cast<const Bytef*>(data.data()), data.size()) != entry.checksum) {
    throw_damaged(path_);  // running damaged code would crash the interpreter
  }
  return data;
}

}  // namespace qv_sdk
