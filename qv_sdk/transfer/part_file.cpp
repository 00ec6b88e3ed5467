#include "qv_sdk/transfer/part_file.hpp"

#include "qv_sdk/work.hpp"

namespace qv_sdk::transfer {
namespace {

namespace fs = std::filesystem;
using platform::File;

/// The folders of an album are made as its first file comes.
File create(const fs::path& path, const fs::path& root) {
  try {
    return {path, File::Use::CREATE};
  } catch (const fs::filesystem_error& error) {
    if (error.code() != std::errc::no_such_file_or_directory || !fs::is_directory(root)) {
      throw;
    }
  }
  fs::create_directories(path.parent_path());
  return {path, File::Use::CREATE};
}

}  // namespace

PartFile::PartFile(std::shared_ptr<Ledger> ledger, std::string key, const fs::path& root, const Place& place,
                   std::int64_t kept)
    : ledger_(std::move(ledger)),
      key_(std::move(key)),
      root_(root.native()),
      trace_(place.trace),
      part_(place.part.native()),
      standing_(place.standing),
      is_begun_(place.begun.has_value()),
      size_(kept) {}

/// What is on record of a file is true at every moment. So a new name is there before the file, but bytes that don't go
/// on are gone before it says which ones come in their place.
void PartFile::open() {
  if (is_begun_) {
    fs::resize_file(part_, static_cast<std::uintmax_t>(size_));
    ledger_->set_trace(key_, trace_);
    file_.emplace(part_, File::Use::APPEND);
    return;
  }
  ledger_->set_trace(key_, trace_);
  try {
    file_.emplace(create(part_, root_));
    is_begun_ = true;
  } catch (const fs::filesystem_error& error) {
    ledger_->forget({{key_}});  // whatever has the name now isn't ours
    if (error.code() == std::errc::file_exists) {
      throw work::TransientError("download.collision_unresolved", {{"path", trace_.part}});
    }
    throw;
  }
}

void PartFile::write(std::string_view bytes) {
  if (!file_) {
    open();
  }
  file_->write(bytes);
  size_ += static_cast<std::int64_t>(bytes.size());
}

void PartFile::finish(std::string_view last_bytes) {
  if (!std::exchange(is_finished_, true)) {
    write(last_bytes);  // which makes an empty file, too
    flush();
    file_.reset();
  }
}

/// What a disk has failed to keep may have holes, so nothing goes on from there.
void PartFile::flush() {
  try {
    file_->flush();
  } catch (const fs::filesystem_error&) {
    file_.reset();
    std::error_code lesser;
    fs::remove(part_, lesser);
    is_begun_ = false;
    ledger_->forget({{key_}});
    throw;
  }
}

std::optional<File::Status> PartFile::begun() const {
  return is_begun_ ? std::optional(File::Status{.is_regular = true, .size = static_cast<std::uint64_t>(size_)})
                   : std::nullopt;
}

bool PartFile::put_in_place(const std::string& name, const fs::path& target) {
  if (trace_.size != size_ || trace_.name != name) {
    trace_.size = size_;
    trace_.name = name;
    ledger_->set_trace(key_, trace_);  // so that the next run knows it for ours, under either name
  }
  if (trace_.replaces) {
    if (platform::status_of(target) != standing_) {
      throw work::PermanentError("download.collision_unresolved", {{"path", name}});
    }
    fs::rename(part_, target);
    return true;
  }
  try {
    platform::rename_unless_taken(part_, target);
    return true;
  } catch (const fs::filesystem_error& error) {
    if (error.code() != std::errc::file_exists) {
      throw;
    }
    return false;
  }
}

}  // namespace qv_sdk::transfer
