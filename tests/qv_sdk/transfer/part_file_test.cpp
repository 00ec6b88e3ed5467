/*
 * Takes a `PartFile` through writing, finishing and being put in place on real folders, while the
 * test changes what lies at its paths between the steps. A `Place` is fixed beforehand, so its
 * paths may no longer fit the disk when they are used. The file must then fail or refuse without
 * touching what isn't its own, and its trace in the ledger must still lead to the bytes.
 */
#include "qv_sdk/transfer/part_file.hpp"

#include <gtest/gtest.h>

#include <array>

#include "qv_sdk/transfer/leftovers.hpp"
#include "tests/temporary_folder.hpp"

namespace qv_sdk::transfer {
namespace {

/// The person may have put a link to another disk in place of the destination since the file got its place.
TEST(PartFile, CreateNoFolderInPlaceOfDestination) {
  const TemporaryFolder folder;
  const auto ledger = std::make_shared<Ledger>(folder.path(), false, folder.path() / "key");
  std::filesystem::create_directory(folder.path() / "new");
  std::filesystem::create_directory_symlink("new", folder.path() / "root");
  // The place still names `old`, as if the root had led there when it was chosen, while the link
  // now leads to `new`. Writing must not make `old` again.
  const Place place{.trace = {.planned = "album/x", .part = "album/x.part", .name = "album/x"},
                    .part = folder.path() / "old/album/x.part",
                    .target = folder.path() / "old/album/x"};
  EXPECT_THROW(PartFile(ledger, "x", {folder.path() / "root"}, place, 0).write("x"), std::filesystem::filesystem_error);
  EXPECT_FALSE(std::filesystem::exists(folder.path() / "old"));
}

/// A disk that is full must not pass for one without the folder.
TEST(PartFile, ReportWhyFolderCannotBeMade) {
  const TemporaryFolder folder;
  const auto ledger = std::make_shared<Ledger>(folder.path(), false, folder.path() / "key");
  const Place place{.trace = {.planned = "album/x", .part = "album/x.part", .name = "album/x"},
                    .part = "/sys/album/x.part",  // where nobody can make one
                    .target = "/sys/album/x"};
  try {
    PartFile(ledger, "x", {"/sys"}, place, 0).write("x");
    ADD_FAILURE();
  } catch (const std::filesystem::filesystem_error& error) {
    // `EXPECT_THROW` wouldn't show the code. It must be the one from making the folder, not the
    // one from opening a file in a folder that isn't there.
    EXPECT_NE(error.code(), std::errc::no_such_file_or_directory);
  }
}

/// Its disk may be unplugged at any moment.
TEST(PartFile, FinishWhileFolderIsAway) {
  const TemporaryFolder folder;
  const auto ledger = std::make_shared<Ledger>(folder.path(), false, folder.path() / "key");
  const std::filesystem::path files = folder.path() / "files";
  std::filesystem::create_directory(files);
  const Place place{.trace = {.planned = "x", .part = "x.part", .name = "x", .size = 3},
                    .part = files / "x.part",
                    .target = files / "x"};
  PartFile file(ledger, "x", {files}, place, 0);
  file.write("abc");
  // The open file follows its folder to the new name, so finishing and recording still work. Only
  // `put_in_place` needs the old path, and throws.
  std::filesystem::rename(files, folder.path() / "away");
  file.finish();
  PartFile::record_together(std::array{&file});
  EXPECT_THROW(file.put_in_place("x", files / "x"), std::filesystem::filesystem_error);
  std::filesystem::rename(folder.path() / "away", files);
  // Once the folder is back, the recorded trace must lead to the partial file, which the failure
  // has left there.
  EXPECT_EQ(leftover_of(files, *ledger->trace_of("x")), "x.part");
}

// `existing` describes the file that may be replaced, not just its name. Another file under that
// name makes `put_in_place` return false and stays as it is. The refusal also keeps the new bytes,
// so a second call succeeds once the old file has its name back.
TEST(PartFile, ReplaceOnlyIntendedFile) {
  const TemporaryFolder folder;
  const auto ledger = std::make_shared<Ledger>(folder.path(), false, folder.path() / "key");
  const auto target = folder.write("x", "old");
  const Place place{.trace = {.planned = "x", .part = "x.part", .name = "x", .replaces = true},
                    .part = folder.path() / "x.part",
                    .target = target,
                    .existing = ExistingFile{.file = platform::status_of(target).value()}};
  PartFile file(ledger, "x", {folder.path()}, place, 0);
  file.finish("new");
  std::filesystem::rename(target, folder.path() / "renamed");
  std::filesystem::rename(folder.write("y", "another"), target);
  EXPECT_FALSE(file.put_in_place("x", target, true));
  EXPECT_EQ(platform::read_file(target), "another");

  std::filesystem::rename(folder.path() / "renamed", target);
  EXPECT_TRUE(file.put_in_place("x", target, true));
  EXPECT_EQ(platform::read_file(target), "new");
}

}  // namespace
}  // namespace qv_sdk::transfer
