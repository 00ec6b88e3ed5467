/*
 * Checks that a start command is written with its fields in a fixed order and that reading it back
 * loses nothing.
 */
#include "qv_sdk/commands.hpp"

#include <gtest/gtest.h>

namespace qv_sdk::commands {
namespace {

using text::JsonArray;
using text::JsonObject;

TEST(Commands, StartIsWrittenAndReadBack) {
  // The sources are deliberately unsorted here, so a changed order would show, and the null inside
  // hosts has to survive as a value.
  const Start whole{.run_id = "7",
                    .project_dir = "/p",
                    .state_dir = state_dir_of("/p", "me"),
                    .destination_root = "/d",
                    .sources = {"b", "a"},
                    .settings = {{"k", 1}},
                    .section_settings = JsonObject{{"s", JsonObject{{"k", 2}}}},
                    .transfer = JsonObject{{"overall", 4}},
                    .hosts = JsonArray{JsonObject{{"connections", nullptr}}},
                    .resume = true,
                    .locale = "de",
                    .home_dir = "/h",
                    .catalog_dir = "/c"};
  constexpr const char* WRITTEN =
      "{'run_id': '7', 'project_dir': '/p', 'state_dir': '/p/plugins/me', 'destination_root': '/d', 'sources': ['b', "
      "'a'], 'settings': {'k': 1}, 'section_settings': {'s': {'k': 2}}, 'transfer': {'overall': 4}, 'hosts': "
      "[{'connections': None}], 'resume': True, 'locale': 'de', 'home_dir': '/h', 'catalog_dir': '/c'}";
  EXPECT_EQ(repr(whole.fields()), WRITTEN);
  // The line above would catch a field that fields() leaves out or misplaces; this one catches a
  // value that read() drops or changes.
  EXPECT_EQ(repr(Start::read(whole.fields()).fields()), WRITTEN);
}

}  // namespace
}  // namespace qv_sdk::commands
