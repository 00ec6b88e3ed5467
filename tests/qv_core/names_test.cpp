/*
 * Checks two ways of treating names: folder names are repaired until they are usable, with a
 * fallback if nothing remains, while typed file names are trimmed and otherwise refused with a
 * reason.
 */
#include <gtest/gtest.h>

#include "qv_core/filename.hpp"
#include "qv_core/foldername.hpp"

namespace {

std::string times(std::size_t count, std::string_view piece) {
  std::string text;
  for (; count > 0; --count) {
    text += piece;
  }
  return text;
}

TEST(FolderName, FromProjectName) {
  // Two limits apply, 80 characters and 255 bytes. At four bytes each, 63 emoji take 252 bytes and
  // a 64th would make 256. Cutting 78 letters plus ". more" at 80 leaves a dot and a space at the
  // end, which are then trimmed as well.
  const std::string cases[][2] = {
      {"C:/backup", "C backup"},
      {" \u00a0two \t\n words\x7f ", "two words\x7f"},
      {".hidden. . .", ".hidden"},
      {"???", "fallback"},
      {"...", "fallback"},
      {"con:", "con_"},
      {"AUX.txt", "AUX.txt_"},
      {"aux.tar.gz", "aux.tar.gz"},
      {"com0", "com0"},
      {times(100, "é"), times(80, "é")},
      {times(78, "é") + ". more", times(78, "é")},
      {times(80, "🎉"), times(63, "🎉")},
  };
  for (const auto& [name, folder] : cases) {
    EXPECT_EQ(qv_core::foldername::folder_name_for(name, "fallback"), folder);
  }
}

TEST(FileName, TrimmingAndErrors) {
  // The second column is either the accepted name or the error's text. The last case has just 86
  // characters, but at three bytes each they take 258 bytes.
  const std::string cases[][2] = {
      {" \u3000photo 1.jpg\n", "photo 1.jpg"},
      {"lpt1x.log", "lpt1x.log"},
      {times(120, "é"), times(120, "é")},
      {"   ", "a file name cannot be empty"},
      {" .. ", "a file name cannot be '.' or '..'"},
      {"a:\\b.", "a file name cannot contain a path separator — renaming does not move files"},
      {"a*b?.", "a file name cannot contain '*'"},
      {"a\x01", "a file name cannot contain '\\x01'"},
      {"nul.", "a file name cannot end with a dot"},
      {" LPT1.log", "'LPT1.log' is a name Windows reserves for a device"},
      {"con.old.jpg", "'con.old.jpg' is a name Windows reserves for a device"},
      {"clock$.jpg", "'clock$.jpg' is a name Windows reserves for a device"},
      {"com1 .jpg", "'com1 .jpg' is a name Windows reserves for a device"},
      {times(121, "a"), "a file name cannot be longer than 120 characters"},
      {times(86, "写"), "a file name cannot be longer than 255 bytes"},
  };
  for (const auto& [typed, expected] : cases) {
    try {
      EXPECT_EQ(qv_core::filename::check_file_name(typed), expected);
    } catch (const qv_core::filename::BadFileName& reason) {
      EXPECT_EQ(reason.what(), expected);
    }
  }
}

}  // namespace
