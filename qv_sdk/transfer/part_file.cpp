#include "qv_sdk/transfer/part_file.hpp"

#include "qv_sdk/platform/disks.hpp"
#include "qv_sdk/platform/folder.hpp"
#include "qv_sdk/platform/real_path.hpp"

namespace qv_sdk::transfer {
namespace {

namespace fs = std::filesystem;
using platform::File;
using platform::Folder;

/// Every disk takes files of this size. Some end at 2 or 4 GB.
constexpr std::int64_t LEAST_LIMIT = 1 << 20;

/// Opens the folder of a file, and creates what is missing of it below `root`: an album's folders come with its first
/// file.
Folder folder_for(const fs::path& file, const fs::path& root) {
  try {
    return Folder::of(file);
  } catch (const fs::filesystem_error& error) {
    if (error.code() != std::errc::no_such_file_or_directory) {
      throw;
    }
  }
  return Folder::make(platform::real_path(root), file.parent_path());
}

/// Tries again if the folder goes in between: whoever deletes the last file in it may remove it, too.
File create_file(const fs::path& file, const fs::path& root) {
  for (int more = 3;; --more) {
    try {
      return folder_for(file, root).open(file.filename(), File::Use::CREATE);
    } catch (const fs::filesystem_error& error) {
      if (more == 0 || error.code() != std::errc::no_such_file_or_directory) {
        throw;
      }
    }
  }
}

}  // namespace

PartFile::PartFile(std::shared_ptr<Ledger> ledger, std::string key, DestinationRoot root, const Place& place,
                   std::int64_t kept)
    : ledger_(std::move(ledger)),
      key_(std::move(key)),
      root_(std::move(root)),
      trace_(place.trace),
      part_(place.part),
      existing_(place.existing ? std::optional(place.existing->file) : std::nullopt),
      is_begun_(kept > 0),
      size_(kept) {
  trace_.written.reset();
}

void PartFile::record_begin() {
  if (!is_begun_ && !recorded_) {
    recorded_ = ledger_->set_trace(key_, trace_);
  }
}

/// Keeps the ledger true at every moment, since a kill may come at any: a new name is recorded before its file is
/// created.
void PartFile::open() {
  platform::ensure_mounted(root_.mount);
  const fs::path part(part_);
  if (is_begun_) {
    file_.emplace(Folder::of(part).open(part.filename(), File::Use::CONTINUE));
    record();
  } else {
    record_begin();
    ledger_->flush(*recorded_);
    create();
  }
}

void PartFile::create() {
  try {
    file_.emplace(create_file(part_, root_.path));
  } catch (const fs::filesystem_error& error) {
    ledger_->remove_traces({{key_}});  // whatever has the name now isn't ours
    if (error.code() == std::errc::file_exists) {
      throw NameTaken(trace_.part);
    }
    throw;
  }
  is_begun_ = true;
  if (trace_.size > LEAST_LIMIT && !file_->can_grow_to(static_cast<std::uint64_t>(*trace_.size))) {
    remove();
    throw fs::filesystem_error("cannot hold all of the file", part_, make_error_code(std::errc::file_too_large));
  }
}

void PartFile::record() { ledger_->flush(ledger_->set_trace(key_, trace_)); }

void PartFile::write(std::string_view bytes) {
  if (!file_) {
    open();
  }
  file_->write(bytes);
  size_ += static_cast<std::int64_t>(bytes.size());
}

void PartFile::truncate(std::int64_t size) {
  if (file_) {
    file_->truncate(static_cast<std::uint64_t>(size));
  }
  size_ = size;
}

void PartFile::finish(std::string_view last_bytes) {
  if (!std::exchange(is_finished_, true)) {
    write(last_bytes);  // which also creates an empty file
    flush();
    close();
  }
}

/// Looks at the file's time only now, since some disks change it when a file is closed. If that fails, the file isn't
/// recorded as finished, and can't get its name either.
void PartFile::close() {
  file_.reset();
  try {
    if (const auto finished = platform::status_of(part_)) {
      written_ = finished->modified;
    }
  } catch (const fs::filesystem_error&) {  // as the next step will  NOLINT(bugprone-empty-catch)
  }
}

void PartFile::finish_together(std::span<PartFile* const> files) {
  std::vector<const File*> opened;
  for (const PartFile* const file : files) {
    opened.push_back(&file->file_.value());
  }
  const std::vector<bool> is_flushed = platform::flush_together(opened);
  for (std::size_t i = 0; i < files.size(); ++i) {
    if (is_flushed[i]) {
      files[i]->is_finished_ = true;
      files[i]->close();
    }
  }
}

void PartFile::record_together(std::span<PartFile* const> files) {
  std::map<std::string, FileTime> written;
  for (const PartFile* const file : files) {
    if (!file->trace_.written && file->written_ && file->trace_.size == file->size_) {
      written.emplace(file->key_, *file->written_);
    }
  }
  if (written.empty()) {
    return;
  }
  Ledger& ledger = *files.front()->ledger_;
  ledger.flush(ledger.set_whole(written));
  for (PartFile* const file : files) {
    if (written.contains(file->key_)) {
      file->trace_.written = file->written_;
    }
  }
}

/// Removes the partial file if the flush fails: it may have holes, so no attempt may continue it.
void PartFile::flush() {
  try {
    file_->flush();
  } catch (const fs::filesystem_error&) {
    remove();
    throw;
  }
}

/// The file stays on record, as one that can't be continued: a disk that fails now may still have it when it is back.
void PartFile::remove() {
  file_.reset();
  try {
    platform::remove_at(part_);
  } catch (const fs::filesystem_error&) {  // what the caller throws tells more  NOLINT(bugprone-empty-catch)
  }
  is_begun_ = false;
  trace_.validator.reset();
  ledger_->set_trace(key_, trace_);
}

bool PartFile::put_in_place(const std::string& name, const fs::path& target, bool replaces) {
  if (trace_.size != size_ || trace_.name != name || trace_.replaces != replaces || !trace_.written) {
    trace_.size = size_;
    trace_.name = name;
    trace_.replaces = replaces;
    trace_.written = written_;
    record();  // so that the next run knows it as ours, under either name
  }
  const fs::path part(part_);
  const Folder from = Folder::of(part);
  std::optional<Folder> elsewhere;  // where the name leads, if it is a link
  const Folder& to = from.path() == target.parent_path() ? from : elsewhere.emplace(Folder::of(target));
  if (trace_.replaces) {
    if (platform::status_of(target) != existing_) {
      return false;
    }
    from.replace(part.filename(), to, target.filename());
    return true;
  }
  const bool is_in_place = from.move(part.filename(), to, target.filename(), [this] {
    trace_.holds_name = true;
    record();
  });
  if (!is_in_place && std::exchange(trace_.holds_name, false)) {
    record();  // somebody has taken the name just now, so an empty file there isn't ours
  }
  return is_in_place;
}

}  // namespace qv_sdk::transfer
