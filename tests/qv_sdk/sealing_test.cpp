/*
 * Checks that values sealed with a key file open only with the same key. A Sealer turns any JSON
 * value into an object that holds the sealed text, and `open` gives back the value, or nothing if
 * the key or text is wrong. The key file is made by the first sealing, not by opening.
 */
#include "qv_sdk/sealing.hpp"

#include <gmock/gmock.h>

#include "qv_sdk/support/files.hpp"
#include "tests/qv_sdk/logged.hpp"
#include "tests/temporary_folder.hpp"

namespace qv_sdk {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;
using text::Json;
using text::JsonArray;
using text::JsonObject;

// The members are built in this order, each from the one before, and go in reverse. Each test gets
// a new folder and so a new key.
struct Sealing : testing::Test {
  const TemporaryFolder home;
  const fs::path key_file = home.path() / "config/quivane/secrets.key";
  Sealer sealer{key_file};
  LogCapture logged;
};

TEST_F(Sealing, OpenNeedsSameKey) {
  const JsonArray values = {"pässword", "", 5, nullptr, JsonObject{{"a", "b"}}, std::string(100'000, 'x')};
  for (const Json& value : values) {
    const Json sealed = sealer.seal(value);
    // The plain ASCII part of "pässword" is searched for, so the check doesn't depend on how
    // `repr` writes the ä.
    EXPECT_THAT(repr(sealed), testing::Not(HasSubstr("ssword")));
    // Two sealings of one value must differ, or equal secrets could be recognised by their sealed
    // text.
    EXPECT_NE(sealed, sealer.seal(value));
    EXPECT_EQ(sealer.open(sealer.seal(sealed)), sealed) << "somebody's value that only looks sealed";
    EXPECT_EQ(Sealer(key_file).open(sealed), value);
    EXPECT_EQ(sealer.open(value), value) << "stored by a version that sealed nothing";
  }
  EXPECT_EQ(fs::status(key_file).permissions(), fs::perms::owner_read | fs::perms::owner_write);
  EXPECT_EQ(fs::status(key_file.parent_path()).permissions(), fs::perms::owner_all);

  const Json sealed = sealer.seal("secret");
  std::string corrupted = sealed["qv:sealed"].as<std::string>();
  // The last character is swapped for a different digit, so the length stays the same and only the
  // content is wrong.
  corrupted.back() = corrupted.back() == '0' ? '1' : '0';
  for (const std::string& text : {corrupted, corrupted.substr(2), std::string("0g"), std::string()}) {
    EXPECT_EQ(sealer.open(JsonObject{{"qv:sealed", text}}), std::nullopt) << text;
  }
  fs::remove(key_file);
  // `sealer` still has its key and puts the file back when it seals. The new Sealer can open the
  // value only because of that.
  EXPECT_EQ(Sealer(key_file).open(sealer.seal("secret")), "secret") << "the next start has no other key";
  fs::remove(key_file);
  Sealer other(key_file);
  EXPECT_EQ(other.open(sealed), std::nullopt);
  EXPECT_FALSE(fs::exists(key_file)) << "made only to seal something";
  // This makes a new key, which must not open what the old one sealed.
  other.seal("secret");
  EXPECT_EQ(other.open(sealed), std::nullopt);
}

TEST_F(Sealing, MissingOrDamagedKey) {
  // If sealing works after all, the sealed value is returned in place of a reason, and the
  // comparison below fails and shows it.
  const auto reason = [](const fs::path& file) {
    try {
      return repr(Sealer(file).seal("secret"));
    } catch (const SealingFailed& failure) {
      return std::string(failure.what());
    }
  };
  EXPECT_THAT(reason(""), HasSubstr("the key for secrets can't be had: "));
  EXPECT_THAT(reason(home.write("a file", "") / "secrets.key"), HasSubstr("the key for secrets can't be had: "));
  const fs::path damaged = home.write("damaged.key", "short");
  EXPECT_EQ(reason(damaged), damaged.string() + " holds no key for secrets");
  // A damaged file is left as it was: writing a new key over it would end any chance of repairing
  // the old one.
  EXPECT_EQ(read_file(damaged), "short");
}

}  // namespace
}  // namespace qv_sdk
