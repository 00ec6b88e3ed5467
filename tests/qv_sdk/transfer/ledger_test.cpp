/*
 * Builds a long ledger on disk, then damages, cuts or blocks its files as a kill, a power cut or a
 * full disk would. What is left is read in two ways: by `traces_in`, which looks at the folder
 * without a ledger, and by a new `Ledger` opened over the same files. Both must find the same
 * partial files. Opening a new ledger replaces the fixture's own, so the tests ask the other
 * reader first.
 */
#include "qv_sdk/transfer/ledger.hpp"

#include <fmt/core.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "qv_sdk/platform/process.hpp"
#include "qv_sdk/support/files.hpp"
#include "tests/temporary_folder.hpp"

namespace qv_sdk::transfer {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;

/// A run fetches many files, and leaves partial files of two.
class LedgerOfManyFiles : public testing::Test {
 protected:
  // `begun` comes first and `begun too` last, with 4000 files between them whose traces are gone
  // but which are still owed. The trace of `begun` thus lies far from the end of the changes.
  // `begun too` is never owed.
  LedgerOfManyFiles() {
    ledger.emplace(folder.path(), true, key_file);
    owe("begun");
    begin("begun");
    for (int i = 0; i < 4000; ++i) {
      const std::string key = "done" + std::to_string(i);
      owe(key);
      begin(key);
      ledger->remove_traces({{key}});
      done.push_back(key);
    }
    begin("begun too");
  }

  // The long title makes the ledger big: 4001 debts carry over 1.2 million characters of it.
  void owe(const std::string& key) {
    const Wanted file{.item = {{"key", key}, {"title", std::string(300, 'x')}}, .fallbacks = {}, .known = {}};
    ledger->add_owed(file, file.to_text());
  }
  void begin(const std::string& key) {
    ledger->set_trace(key, {.planned = key, .part = key + ".part", .name = key, .url = "u"});
  }

  /// What the core and the next run find.
  std::vector<std::string> begun_by_the_core() const { return keys_of(traces_in(folder.path()).value()); }
  // `emplace` destroys the old ledger before it opens the new one, as when one run follows
  // another.
  std::vector<std::string> begun_by_a_run() { return keys_of(ledger.emplace(folder.path(), true, key_file).traces()); }
  std::vector<std::string> owed() {
    std::vector<std::string> keys;
    for (const Ledger::OwedFile& debt : ledger.emplace(folder.path(), true, key_file).take_inherited()) {
      keys.push_back(debt.key);
    }
    return keys;
  }

  static std::vector<std::string> keys_of(const Traces& traces) {
    std::vector<std::string> keys;
    for (const auto& [key, trace] : traces) {
      keys.push_back(key);
    }
    return keys;
  }

  // The paths below are made from the folder, so it must come first. It also outlives the ledger,
  // which is destroyed before it.
  const TemporaryFolder folder;
  const fs::path key_file = folder.path() / "key";
  const fs::path whole = folder.path() / "transfers.json";
  const fs::path changes = folder.path() / "transfers.changes";
  std::optional<Ledger> ledger;
  std::vector<std::string> done;
};

TEST_F(LedgerOfManyFiles, ShortenOnceNothingIsOwed) {
  // `done` lacks `begun`, the one other debt. With it, nothing is owed any more, though both
  // traces remain.
  done.emplace_back("begun");
  ledger->remove_owed(done);
  EXPECT_FALSE(fs::exists(changes));  // even if the run goes on for weeks
  begin("and another");
  const std::string latest = read_file(changes);
  ledger->close();
  EXPECT_FALSE(fs::exists(changes));
  EXPECT_LT(fs::file_size(whole), 1000);
  // A power cut may bring back the deleted changes, empty or with their last content. As the whole
  // file already has that, reading it again must add and lose nothing.
  for (const std::string& after_a_power_cut : {std::string(), latest}) {
    folder.write("transfers.changes", after_a_power_cut);
    EXPECT_THAT(begun_by_the_core(), ElementsAre("and another", "begun", "begun too"));
  }
  remove_traces_in(folder.path(), {{"begun"}});
  EXPECT_THAT(begun_by_the_core(), ElementsAre("and another", "begun too"));
  EXPECT_THAT(begun_by_a_run(), ElementsAre("and another", "begun too"));
}

TEST_F(LedgerOfManyFiles, ShortenOnceNothingIsOwedUnlessDiskIsFull) {
  // A folder that isn't empty takes the name of the temporary file, so the ledger can't be written
  // anew. The changes must then still tell everything.
  folder.write(fmt::format("transfers.json.{}.part/in the way", platform::process_id()), "");
  ledger->remove_owed(done);
  ledger->close();
  fs::remove_all(folder.path() / fmt::format("transfers.json.{}.part", platform::process_id()));
  EXPECT_THAT(begun_by_the_core(), ElementsAre("begun", "begun too"));
  EXPECT_THAT(owed(), ElementsAre("begun"));
}

/// The core reads only the end of a ledger that is still long.
TEST_F(LedgerOfManyFiles, FindPartialFilesWithoutReadingAll) {
  // Overwrites a stretch with zero bytes and keeps the size, so that what follows stays at its
  // place. `begun` was first recorded in the lost half, and can only be found if the ledger has
  // repeated it later.
  const auto lose = [this](std::size_t start, std::size_t size) {
    std::string lines = read_file(changes);
    folder.write("transfers.changes", lines.replace(start, size, size, '\0'));
  };
  lose(0, fs::file_size(changes) / 2);
  EXPECT_THAT(begun_by_the_core(), ElementsAre("begun", "begun too")) << "after a kill";
  ledger->close();
  lose(0, fs::file_size(changes) - 1000);
  EXPECT_THAT(begun_by_the_core(), ElementsAre("begun", "begun too")) << "after a stop";
}

/// The end of the changes may be missing, and with it the latest list, or half of it.
TEST_F(LedgerOfManyFiles, SameForCoreAndNextRunAfterPowerCut) {
  ledger->close();
  const std::string lines = read_file(changes);
  // Cuts off 10, 30, 90 bytes and so on. Each round writes both files afresh, since the run opened
  // in the last one may have changed them. `begun too` was recorded last and may be lost, so only
  // `begun` is certain.
  for (std::size_t lost = 10; lost < lines.size(); lost *= 3) {
    folder.write("transfers.json", "");
    folder.write("transfers.changes", lines.substr(0, lines.size() - lost));
    const std::vector<std::string> begun = begun_by_the_core();
    EXPECT_THAT(begun, testing::Contains("begun")) << lost;
    EXPECT_EQ(begun, begun_by_a_run()) << lost;
  }
}

}  // namespace
}  // namespace qv_sdk::transfer
