#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "qv_sdk/loop/pool.hpp"
#include "qv_sdk/transfer/destination.hpp"
#include "qv_sdk/transfer/gates.hpp"
#include "qv_sdk/transfer/part_file.hpp"

namespace qv_sdk::transfer {

/// Brings whole files to the disk, and small ones that come within a moment together. What a small file costs is hardly
/// its bytes: it is a thread that has to be woken, and a disk that has to say that it is done. Both serve many files as
/// well as one.
class Landings {
 public:
  explicit Landings(loop::Pool& pool) : pool_(pool) {}

  /// Finishes a file with its last bytes and puts it in its place, as `PartFile` does. When this returns, both outlast
  /// a power cut. Not to be cancelled.
  awaitable<bool> land(std::shared_ptr<PartFile> file, std::string bytes, std::string name, PathText target);

 private:
  struct Landing;

  awaitable<void> land_together(std::shared_ptr<Landing> landing);
  static void carry_out(const std::vector<std::shared_ptr<Landing>>& landings);
  static void flush_names(const std::vector<std::shared_ptr<Landing>>& landings);

  loop::Pool& pool_;
  CountingGate alone_{32};  ///< large files, which hold a thread of the pool each
  std::vector<std::shared_ptr<Landing>> gathered_;
  bool is_gathering_ = false;
  CountingGate under_way_{2};  ///< while these wait for a slow disk, the next ones gather
};

}  // namespace qv_sdk::transfer
