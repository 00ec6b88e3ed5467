// These functions must return the same in the core and in plug-ins. Each module has one table in `shared_rules/`, which
// is run here and in a worker. A table lists rows by function; a row is the arguments and then the result itself,
// {"raises": "Type: message"} or {"gives": result, "logs": lines}. "$HERE" is the current folder of both runs.

#include <gtest/gtest.h>

#include <boost/algorithm/string/replace.hpp>
#include <map>

#include "qv_sdk/addresses.hpp"
#include "qv_sdk/ask_about.hpp"
#include "qv_sdk/categories.hpp"
#include "qv_sdk/clock.hpp"
#include "qv_sdk/domains.hpp"
#include "qv_sdk/engine.hpp"
#include "qv_sdk/headers.hpp"
#include "qv_sdk/manners.hpp"
#include "qv_sdk/messages.hpp"
#include "qv_sdk/metrics.hpp"
#include "qv_sdk/paths.hpp"
#include "qv_sdk/refusals.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/text/json_pointer.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/tools/declaration.hpp"
#include "qv_sdk/transfer/gates.hpp"
#include "qv_sdk/transfer/retry.hpp"
#include "tests/build_paths.hpp"
#include "tests/end_to_end/program.hpp"
#include "tests/qv_sdk/logged.hpp"

namespace {

namespace fs = std::filesystem;
using namespace qv_sdk;
using namespace qv_sdk::text;

// SetUp changes the current folder before a table is read, so TESTS_DIR has to be an absolute
// path.
const fs::path TABLES = fs::path(TESTS_DIR) / "end_to_end/shared_rules";

using Row = const JsonArray&;

std::optional<std::string> text_or_null(const Json& value) {
  return value.is_null() ? std::nullopt : std::optional(to_text(value));
}
std::string str(const Json& value) { return text_or_null(value).value_or(""); }
JsonObject object(const Json& value) { return value.is_null() ? JsonObject() : value.as<JsonObject>(); }
JsonArray array(const Json& value) { return value.as<JsonArray>(); }
std::int64_t integer(const Json& value) { return value.as<std::int64_t>(); }
Json raises(const std::string& error) { return JsonObject{{"raises", error}}; }

template <class T>
Json texts(const std::vector<T>& values) {
  const std::vector<std::string> strings(values.begin(), values.end());
  return JsonArray(strings.begin(), strings.end());
}

// Writes a verdict as the text that the tables hold. Whatever is neither HoldHost nor RetryLater
// ends as GiveUp(), also a kind of verdict that is added later and has no branch here.
Json shown(const RefusalVerdict& verdict) {
  if (const auto* hold = std::get_if<HoldHost>(&verdict)) {
    return "HoldHost(seconds=" + repr(hold->seconds) + ")";
  }
  if (const auto* retry = std::get_if<RetryLater>(&verdict)) {
    return "RetryLater(seconds=" + repr(retry->seconds) + ")";
  }
  return "GiveUp()";
}

// Starts from the defaults of RetryPolicy and replaces those fields for which the row gives a
// number. A row without numbers thus tests the defaults, except for max_retry_after.
transfer::RetryPolicy retry_policy(const Json& fields) {
  transfer::RetryPolicy policy;
  const auto read = [&]<class Field>(std::string_view name, Field& field) {
    if (const auto number = fields[name].number()) {
      field = static_cast<Field>(*number);
    }
  };
  read("attempts", policy.attempts);
  read("base_delay", policy.base_delay);
  read("factor", policy.factor);
  read("max_delay", policy.max_delay);
  read("jitter", policy.jitter);
  // Unlike the fields above, this one is overwritten even if there is no number: absent or null
  // means no value at all, not the default.
  policy.max_retry_after = fields["max_retry_after"].number();
  policy.check();
  return policy;
}

transfer::HostPolicy host_policy(const Json& fields) {
  transfer::HostPolicy policy;
  for (const Json& rule : or_empty<JsonArray>(fields["rules"])) {
    JsonArray given = array(rule);
    // Rules may be written short. Resizing pads them with null and drops what follows the fourth
    // element: ["a.example", 2] becomes ["a.example", 2, null, null], and the next line makes
    // {"a.example", 2, 0, ""} of it. Without this, given[2] would read past the end.
    given.resize(4);
    policy.rules.push_back({str(given[0]), to_integer(given[1]), given[2].number().value_or(0), str(given[3])});
  }
  policy.overall = to_integer(fields["overall"]).value_or(policy.overall);
  policy.default_connections = to_integer(fields["default_connections"]).value_or(policy.default_connections);
  policy.check();
  return policy;
}

/// The smallest declaration there is, with these changes.
Json declaration(const Json& changes) {
  JsonObject raw = read_json(R"({"name": "count", "description": "d", "hints": {}, "input_schema":
      {"type": "object", "additionalProperties": false, "properties": {}}})")
                       .as<JsonObject>();
  raw.update(object(changes));
  return raw;
}

// Maps each function name in the tables to a call that takes its arguments from the row by
// position. The row still ends with the expected result, so an optional argument must be written
// as null: if it were left out, the result would move into its place and be read as the argument.
// Names with "hosts." are functions of the transfer namespace, which has a host_of of its own. The
// lambdas can't capture anything, as they are stored as plain function pointers.
const std::map<std::string, Json (*)(Row)> CALLS = {
    {"addresses_of", [](Row r) -> Json { return texts(addresses_of(str(r[0]))); }},
    {"AskAbout",
     [](Row r) -> Json {
       return AskAbout{"u", parse_sections(r[0]), read_menu(r[1]), i18n::read_tables(r[2])}.to_dict();
     }},
    {"brand_of", [](Row r) -> Json { return brand_of(str(r[0])); }},
    {"brands_of",
     [](Row r) -> Json {
       std::vector<std::string> sources;
       std::ranges::transform(r[0].as<JsonArray>(), std::back_inserter(sources), str);
       return texts(brands_of(sources));
     }},
    {"category_of_address", [](Row r) -> Json { return category_of_address(str(r[0])); }},
    {"category_of_name", [](Row r) -> Json { return category_of_name(str(r[0])); }},
    {"category_of_type", [](Row r) -> Json { return category_of_type(str(r[0])); }},
    {"class_of", [](Row r) -> Json { return messages::class_of(object(r[0])); }},
    {"control", [](Row r) -> Json { return messages::control(str(r[0]), str(r[1]), object(r[2])); }},
    {"delay_before",
     [](Row r) -> Json {
       // One end of the range replaces the random choice, so that a delay with jitter has an exact
       // result: "min" takes the low end, any other text the high one.
       const bool lowest = str(r[3]) == "min";
       return retry_policy(r[0]).delay_before(r[1].as<std::int64_t>(), r[2].number(),
                                              [=](double low, double high) { return lowest ? low : high; });
     }},
    {"domain_of", [](Row r) -> Json { return domain_of(str(r[0])); }},
    {"engine_paths",
     [](Row r) -> Json {
       // The variable stays set for the rest of the process, so this call and "mount" set it anew
       // for each row. Null makes it empty; it doesn't unset it.
       setenv(ENGINE_PATHS_ENV, str(r[0]).c_str(), 1);
       return texts(engine_paths());
     }},
    {"ensure_relative", [](Row r) -> Json { return ensure_relative(str(r[0]), str(r[1])); }},
    {"exhausted", [](Row r) -> Json { return retry_policy(r[0]).exhausted(r[1].as<std::int64_t>()); }},
    {"expects_reply", [](Row r) -> Json { return messages::expects_reply(object(r[0])); }},
    {"fill", [](Row r) -> Json { return i18n::fill(str(r[0]), object(r[1])); }},
    {"group_holds", [](Row r) -> Json { return group_holds(str(r[0]), member_of<FileCategory>(str(r[1])).value()); }},
    {"handler_address", [](Row r) -> Json { return messages::handler_address(str(r[0])); }},
    {"handshake", [](Row r) -> Json { return messages::handshake(str(r[0]), r[1].as<std::int64_t>()); }},
    {"host_of", [](Row r) -> Json { return host_of(str(r[0])); }},
    {"hosts.host_of", [](Row r) -> Json { return transfer::host_of(str(r[0])); }},
    {"hosts.normalise_host", [](Row r) -> Json { return transfer::normalise_host(str(r[0])); }},
    {"in_own_network", [](Row r) -> Json { return in_own_network(str(r[0])); }},
    {"is_address", [](Row r) -> Json { return is_address(str(r[0])); }},
    {"is_durable", [](Row r) -> Json { return messages::is_durable(object(r[0])); }},
    {"is_transient_status",
     [](Row r) -> Json { return transfer::is_transient_status(static_cast<int>(r[0].as<std::int64_t>())); }},
    {"limits_for",
     [](Row r) -> Json {
       const transfer::HostLimits limits = host_policy(r[0]).limits_for(str(r[1]));
       return JsonArray{limits.bucket, limits.connections, limits.min_interval};
     }},
    {"log",
     [](Row r) -> Json { return messages::log(str(r[0]), object(r[1]), text_or_null(r[2]), text_or_null(r[3])); }},
    {"mount",
     [](Row r) -> Json {
       setenv(ENGINE_PATHS_ENV, str(r[0]).c_str(), 1);
       return texts(mounted_entries(str(r[1])));
     }},
    {"named_by_type",
     [](Row r) -> Json {
       const auto as_it_is = [](std::string_view bytes, const std::string&) {
         return std::optional(std::string(bytes));
       };
       return named_by_type(str(r[0]), text_or_null(r[1]), str(r[2]), as_it_is);
     }},
    {"parse_handshake",
     [](Row r) -> Json {
       const auto handshake = messages::parse_handshake(object(r[0]));
       return JsonArray{handshake.protocol_version, handshake.sdk_version, handshake.pid};
     }},
    {"parse_retry_after", [](Row r) -> Json { return parse_retry_after(text_or_null(r[0])); }},
    {"parse_tool", [](Row r) -> Json { return tools::parse_tool(declaration(r[0]), "here").to_dict(); }},
    {"parse_tools", [](Row r) -> Json { return tools::parse_tools(r[0]).to_dict(); }},
    {"parse_scale", [](Row r) -> Json { return parse_scale(text_or_null(r[0])); }},
    {"plugin_address", [](Row r) -> Json { return messages::plugin_address(str(r[0])); }},
    {"probe_address", [](Row r) -> Json { return messages::probe_address(str(r[0])); }},
    {"progress",
     [](Row r) -> Json { return messages::progress(array(r[0]), array(r[1]), array(r[2]), is_true(r[3])); }},
    {"read_menu",
     [](Row r) -> Json {
       const auto menu = read_menu(r[0]);
       return menu ? menu->to_dict() : Json();
     }},
    {"read_tables", [](Row r) -> Json { return i18n::read_tables(r[0]).to_dict(); }},
    {"relay", [](Row r) -> Json { return messages::relay(object(r[0])); }},
    {"resolve", [](Row r) -> Json { return resolve(i18n::read_tables(r[0]), str(r[1]), str(r[2])); }},
    {"resolve_pointer", [](Row r) -> Json { return resolve_pointer(r[0], r[1]); }},
    {"resolve_for_write", [](Row r) -> Json { return resolve_for_write(str(r[0]), str(r[1])).string(); }},
    {"resolve_within", [](Row r) -> Json { return resolve_within(str(r[0]), str(r[1])).string(); }},
    {"role_of", [](Row r) -> Json { return messages::role_of(str(r[0])); }},
    {"rpc", [](Row r) -> Json { return messages::rpc(str(r[0]), str(r[1]), object(r[2])); }},
    {"run_address", [](Row r) -> Json { return messages::run_address(str(r[0])); }},
    {"ScaledClock", [](Row r) -> Json { return ScaledClock(r[0].as<double>()).scale(); }},
    {"server_pause",
     [](Row r) -> Json {
       return server_pause([&](std::string_view name) { return text_or_null(r[0][name]); },
                           [&] { return r[1].as<double>(); });
     }},
    {"site_of", [](Row r) -> Json { return site_of(str(r[0])); }},
    {"stamp_sender", [](Row r) -> Json { return messages::stamp_sender(object(r[0]), str(r[1])); }},
    {"standard",
     [](Row r) -> Json {
       return shown(standard({static_cast<int>(r[0].as<std::int64_t>()), r[1].number(), is_true(r[2])}));
     }},
    {"state", [](Row r) -> Json { return messages::state(array(r[0])); }},
    {"text", [](Row r) -> Json { return i18n::text(i18n::read_tables(r[0]), str(r[1]), object(r[2]), str(r[3])); }},
    {"unit_of",
     [](Row r) -> Json {
       const auto unit = unit_of(str(r[0]));
       // unit_of reports an unknown name by an empty optional, where the table expects a KeyError.
       // Python puts the repr of the key in that error's message, hence repr here.
       return unit ? Json(*unit) : raises("KeyError: " + repr(r[0]));
     }},
    {"waits_from",
     [](Row r) -> Json {
       transfer::GateSnapshot snapshot{integer(r[0]), integer(r[1]), integer(r[2])};
       for (const Json& bucket : array(r[3])) {
         const JsonArray state = array(bucket);
         // The fifth element must be a number: on null, value() throws std::bad_optional_access,
         // which result_of doesn't catch.
         snapshot.buckets.push_back(
             {str(state[0]), integer(state[1]), integer(state[2]), integer(state[3]), state[4].number().value()});
       }
       return transfer::waits_from(snapshot);
     }},
    {"worth_waiting", [](Row r) -> Json { return retry_policy(r[0]).worth_waiting(r[1].number()); }},
};

// Runs one row in this process and puts the outcome in the form that the tables use. The errors
// caught here become {"raises": ...}. Others, such as the std::out_of_range of CALLS.at() for a
// function without an entry, leave this function and fail the test.
Json result_of(const std::string& function, Row row) {
  LogCapture logged;
  Json result;
  try {
    result = CALLS.at(function)(row);
  } catch (const RelativePathError& error) {
    result = raises("RelativePathError: " + std::string(error.what()));
  } catch (const ManifestError& error) {
    result = raises("ManifestError: " + std::string(error.what()));
  } catch (const messages::HandshakeError& error) {
    result = raises("HandshakeError: " + std::string(error.what()));
  } catch (const messages::UnknownMessageClass& error) {
    result = raises("UnknownMessageClass: " + std::string(error.what()));
  } catch (const transfer::InvalidHostPolicy& error) {
    result = raises("InvalidHostPolicy: " + std::string(error.what()));
  } catch (const tools::ToolDeclarationError& error) {
    result = raises("ToolDeclarationError: " + std::string(error.what()));
  } catch (const PointerError& error) {
    result = raises("PointerError: " + std::string(error.what()));
  } catch (const std::invalid_argument& error) {
    // Handlers are tried in order, so the one for the standard type stands last: further up, it
    // would take any of the other errors that derive from it, and they would lose their names.
    result = raises("ValueError: " + std::string(error.what()));
  }
  const std::string lines = logged.take();
  if (lines.empty()) {
    return result;
  }
  // Logged lines change the form of the outcome, also that of an error: a call that logs and then
  // throws gives {"gives": {"raises": ...}, "logs": ...}. A row whose function logs has to expect
  // that.
  return JsonObject{{"gives", result}, {"logs", lines}};
}

// Gives each table a fresh folder with files and links and makes it the current one, so that rows
// can use relative paths. The links lead inside dest, out of it, back into it, to nothing and to
// themselves, which are cases that a check of paths has to tell apart.
class SharedRules : public testing::TestWithParam<std::string> {
 protected:
  void SetUp() override {
    for (const char* file : {"dest/real/file", "dest2/file", "fresh.zip", "libs/b.zip", "libs/a.zip", "libs/C.zip",
                             "libs/d.ZIP", "libs/below/e.zip"}) {
      here_.write(file, "");
    }
    fs::current_path(here_.path());
    // The target of a link is read from the link's own folder, not from the current one, so this
    // one stays inside dest and the next one leaves it.
    fs::create_symlink("real", "dest/alias");
    fs::create_symlink("../dest2", "dest/out");
    // The byte e9 alone isn't valid UTF-8, so this name can't be decoded as such. The link reaches
    // dest2 in two steps, by way of out.
    fs::create_symlink("out", "dest/caf\xe9");
    // Nothing exists at this absolute path. It is made from the current folder, so it needs the
    // change of folder above to lie within the test's own.
    fs::create_symlink(fs::absolute("nowhere"), "dest/dangling");
    fs::create_symlink("loop", "dest/loop");
    // Shortening the text alone would turn this into "out". Followed step by step, it fails at
    // loop, which links to itself.
    fs::create_symlink("loop/../out", "dest/through_loop");
    // Allows a path that leaves dest and comes back: dest/out is dest2 and dest2/back is dest, so
    // dest/out/back/real/file is dest/real/file.
    fs::create_symlink("../dest", "dest2/back");
  }
  // Runs before here_ is destroyed, so the process isn't left in the test's folder when that
  // happens.
  void TearDown() override { fs::current_path(before_); }

 private:
  fs::path before_ = fs::current_path();
  TemporaryFolder here_;
};

TEST_P(SharedRules, SameResultInCoreAndPlugin) {
  std::string written = qv_sdk::read_file(TABLES / (GetParam() + ".json"));
  // Replaced in the text before it is parsed, so that it works in arguments and results alike. The
  // path must therefore have no character that JSON would escape. current_path() gives the folder
  // with its links resolved, which here_.path() need not be.
  boost::replace_all(written, "$HERE", fs::current_path().string());
  const Json table = read_json(written, {.unique_names = true});

  // The worker gets the text with $HERE already replaced, as a single argument, for which Linux
  // has a limit of 128 KiB.
  const ProcessResult worker = run_program({PROGRAM, "--run-worker", TABLES / "run_table.py", GetParam(), written});
  ASSERT_EQ(worker.err, "");
  ASSERT_EQ(worker.code, 0);
  const Json in_plug_in = read_json(worker.out);

  for (const auto& [function, rows] : table.as<JsonObject>()) {
    // The worker returns a list of results for each function, in the order of its rows, and i
    // counts along. It is advanced within the second check, so that check has to stay or the
    // counting has to move. at() throws if the worker gave fewer results than there are rows.
    for (std::size_t i = 0; const Json& row : rows.as<JsonArray>()) {
      const std::string expected = repr(row.as<JsonArray>().back());  // so that the order of keys counts
      EXPECT_EQ(repr(result_of(function, row.as<JsonArray>())), expected) << function << repr(row);
      EXPECT_EQ(repr(in_plug_in[function].as<JsonArray>().at(i++)), expected) << function << repr(row);
    }
  }
}

// Each name is that of a file in shared_rules, an argument of the worker, and the last part of the
// test's name, so it may have only letters, digits and underscores. A table that isn't listed here
// isn't run.
INSTANTIATE_TEST_SUITE_P(Module, SharedRules,
                         testing::Values("addresses", "ask_about", "categories", "clock", "domains", "engine",
                                         "headers", "i18n", "manners", "messages", "metrics", "paths", "refusals",
                                         "tools", "transfer"),
                         [](const auto& test) { return test.param; });

TEST(SdkPackage, PythonTypesAndErrors) {
  const ProcessResult process_result =
      run_program({PROGRAM, "--run-worker", TABLES / "python_types.py"}, {"QV_TEST_CLOCK_SCALE= 0.01 "});
  EXPECT_EQ(process_result.code, 0) << process_result.err;
  EXPECT_TRUE(
      process_result.err.starts_with("clock scaled by 0.01 via QV_TEST_CLOCK_SCALE; waits are not real seconds\n."))
      << process_result.err;
}

TEST(SdkPackage, ClockAndImportedModules) {
  const TemporaryFolder folder;
  // sys.modules has all that the process has imported so far. The empty set in the output thus
  // means that neither the package nor the worker that runs the script has loaded one of these
  // modules, even after the calls in between.
  const std::string script = folder.write("script.py", R"(
import sys
from qv_sdk import addresses, body, categories, clock, domains, engine, headers, manners, metrics, paths, refusals
from qv_sdk import ask_about, i18n, manifest, messages, sections, patterns, protocol, tools, transfer, work, worker
patterns.size("no pattern")
engine.mount("libs")
print(type(clock.system_clock()).__name__)
print({"asyncio", "dataclasses", "enum", "json", "logging", "pathlib", "re", "typing"} & set(sys.modules))
)");
  const ProcessResult process_result = run_program({PROGRAM, "--run-worker", script});
  EXPECT_EQ(process_result.out, "SystemClock\nset()\n");
  EXPECT_EQ(process_result.err, "");
}

}  // namespace
