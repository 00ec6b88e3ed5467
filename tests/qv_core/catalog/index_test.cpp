#include "qv_core/catalog/index.hpp"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/json_writer.hpp"
#include "tests/catalog_signing.hpp"
#include "tests/refusal.hpp"

namespace qv_core::catalog {
namespace {

using namespace std::string_literals;
using namespace qv_sdk::text;
using testing::ElementsAre;
using testing::Pair;

const catalog_signing::KeyPair& publisher() {
  static const auto pair = catalog_signing::new_key_pair();
  return pair;
}

const catalog_signing::KeyPair& stranger() {
  static const auto pair = catalog_signing::new_key_pair();
  return pair;
}

Index opened(const std::string& envelope) { return open_index(envelope, {load_public_key(publisher().public_key)}); }

Index opened_payload(const std::string& payload) {
  return opened(catalog_signing::signed_envelope(publisher().private_key, payload));
}

/// Returns `object` with the members of `changes` in place of its own. All are JSON texts.
std::string changed(std::string_view object, std::string_view changes) {
  auto members = read_json(object).as<JsonObject>();
  members.update(read_json(changes).as<JsonObject>());
  return write_json(members, SPACED_ASCII);
}

const std::string HASH(64, 'a');

std::string entry(std::string_view changes = "{}") {
  return changed(R"({"plugin": "some-site2", "entry": "7", "version": 3, "level": "ours", "requires": "6.1.0-rc.1+b",
                     "id": "site", "files": {"site.json": ")" +
                     HASH + R"("}})",
                 changes);
}

std::string index_of(const std::vector<std::string>& entries) {
  return fmt::format(R"({{"format": 1.0, "number": 4, "published": "", "entries": [{}]}})", fmt::join(entries, ", "));
}

TEST(CatalogIndex, ValidEntries) {
  const std::string other_hash(64, '0');
  const Index index = opened_payload(index_of({
      R"({"note": {"b": 1.0, "a": "\ud800"}, "files": {"site.json": ")" + HASH + R"(", ".hidden": ")" + other_hash +
          R"("}, "author": "", "id": "site", "requires": "6.1.0", "level": "community", "version": 3, "entry": "70",
           "plugin": "b", "size": 123456789012345678901234567890})",
      entry(R"({"plugin": "a"})"),
      entry(R"({"plugin": "b"})"),
  }));
  EXPECT_EQ(index.number, 4);
  EXPECT_EQ(index.find("b", "7"), &index.entries[2]);
  EXPECT_EQ(index.find("a", "70"), nullptr);

  const Entry& first = index.entries.front();
  EXPECT_EQ(std::tuple(first.plugin, first.entry, first.version, first.level, first.author, first.required, first.id),
            std::tuple("b", "70", 3, "community", "", "6.1.0", "site"));
  EXPECT_THAT(first.files, ElementsAre(Pair(".hidden", other_hash), Pair("site.json", HASH)));
  EXPECT_EQ(write_json(first.door, SPACED_ASCII),
            R"({"note": {"b": 1.0, "a": "\ud800"}, "author": "", "id": "site", "requires": "6.1.0", )"
            R"("level": "community", "version": 3, "entry": "70", "plugin": "b", )"
            R"("size": 123456789012345678901234567890})");
  EXPECT_EQ(index.entries[1].author, std::nullopt);
}

TEST(CatalogIndex, InvalidEntries) {
  const auto file = [](const std::string& name, const std::string& sha256 = HASH) {
    return R"({"files": {"site.json": ")" + HASH + R"(", ")" + name + R"(": ")" + sha256 + R"("}})";
  };
  const std::vector<std::pair<std::string, std::string>> refused = {
      {R"({"plugin": null})", ".plugin: text"},
      {R"({"plugin": ""})", ".plugin: text"},
      {R"({"plugin": "some--site"})", ".plugin: not a plugin id: 'some--site'"},
      {R"({"entry": 7})", ".entry: text"},
      {R"({"entry": "07"})", ".entry: a number as text, not '07'"},
      {R"({"version": true})", ".version: a whole number from 1, not True"},
      {R"({"version": 9223372036854775808})", ".version: a whole number from 1, not 9223372036854775808"},
      {R"({"level": "Ours"})", ".level: community or ours, not 'Ours'"},
      {R"({"author": 7})", ".author: a nickname or null"},
      {R"({"requires": "6.1"})", ".requires: a program version, not '6.1'"},
      {R"({"id": "\ud800"})", ".id: text"},
      {R"({"id": "other"})", ".files: no other.json, the recipe itself"},
      {R"({"files": []})", ".files: an object"},
      {R"({"files": {}})", ".files: an entry without files"},
      {file(""), ".files: '' is not a plain file name"},
      {file(".."), ".files: '..' is not a plain file name"},
      {file("a/b"), ".files: 'a/b' is not a plain file name"},
      {file(R"(a\\b)"), R"(.files: 'a\\b' is not a plain file name)"},
      {file("c:a"), ".files: 'c:a' is not a plain file name"},
      {file(R"(a\u0000)"), R"(.files: 'a\x00' is not a plain file name)"},
      {file(R"(\udcff)"), R"(.files: '\udcff' is not a plain file name)"},
      {file("b", std::string(64, 'A')), ".files[b]: a sha256 in hex"},
      {file("b", std::string(63, 'a')), ".files[b]: a sha256 in hex"},
      {file("entry.json"), ".files: entry.json is the core's own file beside the recipe"},
  };
  for (const auto& [changes, reason] : refused) {
    const std::string payload = index_of({entry(R"({"entry": "1"})"), entry(changes)});
    EXPECT_EQ(refusal<IndexRefused>([&] { opened_payload(payload); }), "entries[1]" + reason);
  }
}

TEST(CatalogIndex, InvalidMembers) {
  const std::vector<std::pair<std::string, std::string>> refused = {
      {"\xff", "the index: not JSON: byte 0xff in position 0 is not UTF-8"},
      {"[]", "the index: an object"},
      {"{}", "the index: format None, this build reads 1"},
      {changed(index_of({}), R"({"number": 1.0})"), "number: a whole number from 1, not 1.0"},
      {changed(index_of({}), R"({"number": 0})"), "number: a whole number from 1, not 0"},
      {changed(index_of({}), R"({"published": 5})"), "published: the time of publication, as text"},
      {changed(index_of({}), R"({"entries": {}})"), "entries: a list"},
      {index_of({R"({"a": {"b": 1, "b": 1}})"}), "the index: the key 'b' twice"},
      {index_of({entry(), "5"}), "entries[1]: an object"},
      {index_of({entry(), entry(), "{}"}), "entries[2].plugin: text"},
      {index_of({entry(), entry()}), "entry 7 of some-site2 is listed twice"},
  };
  for (const auto& [payload, reason] : refused) {
    EXPECT_EQ(refusal<IndexRefused>([&] { opened_payload(payload); }), reason) << payload;
  }
}

TEST(CatalogEnvelope, InvalidEnvelopes) {
  const std::string good = catalog_signing::signed_envelope(publisher().private_key, index_of({}));
  const std::string foreign = catalog_signing::signed_envelope(stranger().private_key, "no index");
  const std::vector<std::pair<std::string, std::string>> refused = {
      {std::string(MAX_ENVELOPE + 1, '['), "1048577 bytes, over the 1048576 the catalogue may be"},
      {std::string(MAX_ENVELOPE, '['), "the envelope: not JSON: Nested too deeply: line 1 column 257 (char 256)"},
      {"\ufeff" + good, "the envelope: not JSON: Unexpected byte-order mark: line 1 column 1 (char 0)"},
      {"[]", "the envelope: an object"},
      {R"({"payload": 1, "payload": 1})", "the envelope: the key 'payload' twice"},
      {R"({"format": NaN})", "the envelope: NaN is not JSON"},
      {R"({"format": true})", "the envelope: format True, this build reads 1"},
      {R"({"format": "1", "payload": "?"})", "the envelope: format '1', this build reads 1"},
      {R"({"format": ")" + std::string(5000, 'a') + "\"}", "the envelope: format '" + std::string(1978, 'a')},
      {R"({"format": 1})", "payload: base64 text"},
      {changed(good, R"({"signature": 5})"), "signature: base64 text"},
      {foreign, "no key this build trusts signed it"},
      {changed(good, R"({"signature": ""})"), "no key this build trusts signed it"},
  };
  for (const auto& [envelope, reason] : refused) {
    EXPECT_EQ(refusal<IndexRefused>([&] { opened(envelope); }), reason);
  }
  for (const std::string_view payload :
       {"AAAA\\n", "AAA", "AA=", "A==A", "=AAA", "AAAA====", "AA==AA==", "AA-_", "A A=", "\u00e9A=="}) {
    EXPECT_EQ(refusal<IndexRefused>([&] { opened(changed(good, fmt::format(R"({{"payload": "{}"}})", payload))); }),
              "payload: not base64")
        << payload;
  }
}

TEST(CatalogEnvelope, TrustedKeys) {
  const RsaPublicKey trusted = load_public_key(publisher().public_key);
  const RsaPublicKey other = load_public_key(stranger().public_key);
  std::string envelope = catalog_signing::signed_envelope(publisher().private_key, index_of({}));
  envelope.append(MAX_ENVELOPE - envelope.size(), ' ');
  EXPECT_EQ(open_index(envelope, {other, trusted}).number, 4);
  EXPECT_THROW(open_index(envelope, {other}), IndexRefused);
  EXPECT_THROW(open_index(envelope, {}), IndexRefused);
}

}  // namespace
}  // namespace qv_core::catalog
