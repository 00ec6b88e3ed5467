#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "qv_sdk/loop/thread_pool.hpp"
#include "qv_sdk/transfer/gates.hpp"
#include "qv_sdk/transfer/part_file.hpp"

namespace qv_sdk::transfer {

/// Flushes whole files to the disk and gives them their names. Small files that come within a moment go together: what
/// they cost is hardly their bytes, but a thread that is woken and a wait for the disk, and both serve many files as
/// well as one. Belongs to the loop's thread.
class FileFinisher {
 public:
  explicit FileFinisher(loop::ThreadPool& pool) : pool_(pool) {}

  /// Writes the last bytes of a file and puts it in its place. Returns what `PartFile::put_in_place` does, and throws
  /// what any call of `PartFile` throws. When this returns true, the file and its name survive a power cut. Must not be
  /// cancelled, since it may do the work for others.
  awaitable<bool> finish(std::shared_ptr<PartFile> file, std::string bytes, const Place& place);

 private:
  struct UnfinishedFile;

  awaitable<void> finish_in_group(std::shared_ptr<UnfinishedFile> file);
  static void finish_all(const std::vector<std::shared_ptr<UnfinishedFile>>& files);
  static void record_finished(const std::vector<std::shared_ptr<UnfinishedFile>>& files);
  static void flush_names(const std::vector<std::shared_ptr<UnfinishedFile>>& files);

  loop::ThreadPool& pool_;
  CountingGate large_files_limit_{32};  ///< large files, which hold a thread of the pool each
  std::vector<std::shared_ptr<UnfinishedFile>> next_group_;
  bool is_gathering_ = false;
  CountingGate groups_limit_{3};  ///< groups of small files; while these wait for a slow disk, the next one gathers
};

}  // namespace qv_sdk::transfer
