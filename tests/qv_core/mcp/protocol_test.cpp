/*
 * Feeds JSON-RPC messages to McpProtocol and compares the full answers, then checks how the
 * instructions text is composed within its length limit. The protocol gets its tools, instructions
 * and greeting hook as callbacks; here they are small fakes that log their calls in one string, so
 * a case can verify both the answer and whether a tool was run. The composing test is independent
 * of the protocol object.
 */
#include "qv_core/mcp/protocol.hpp"

#include <fmt/core.h>
#include <gtest/gtest.h>

#include "qv_core/mcp/instructions.hpp"
#include "qv_sdk/loop/event_loop.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/utf8.hpp"
#include "qv_sdk/version.hpp"

namespace qv_core::mcp {
namespace {

using namespace qv_sdk::text;

TEST(McpProtocol, RequestsAndNotifications) {
  // Collects what the callbacks were given; it is emptied before each case, so a call that should
  // not happen shows up as a mismatch.
  std::string called;
  // The exception from list_tools carries a text the client must not see: the tools/list case
  // expects a general -32603 message in its place.
  const McpProtocol protocol(
      {.list_tools = []() -> awaitable<JsonArray> { throw std::runtime_error("not for the client"); },
       .call_tool = [&](const std::string& name, const JsonObject& arguments,
                        const std::string& client) -> awaitable<CallOutcome> {
         called += name + repr(arguments) + client;
         co_return CallOutcome{.structured = {{"a", 1}},
                               .text = "t",
                               .images = {JsonObject{{"mime", "image/png"}, {"data", "eA=="}}},
                               .is_error = true};
       },
       .instructions = []() -> awaitable<std::string> { co_return "i"; },
       .is_complete = [] { return true; },
       .on_hello = [&] { called += "hello"; }});

  struct Case {
    const char* sent;  ///< without its first member
    std::string answer;
    std::string called{};
  };
  // Doubled braces are fmt's escape for single ones, so the two bare pairs are the places that get
  // filled in.
  const auto initialize_result = [](std::string_view version) {
    return fmt::format(
        "'result': {{'protocolVersion': '{}', 'capabilities': {{'tools': {{'listChanged': False}}}}, 'serverInfo': "
        "{{'name': 'quivane', 'title': 'Quivane', 'version': '{}'}}, 'instructions': 'i'}}",
        version, qv_sdk::VERSION);
  };
  // A message without an id is a notification: it gets no answer, and its tool is not run. An id
  // of null still counts as a request. Empty array params pass as no params, while [1] is refused.
  // A known protocol version is echoed, and 2026-07-28 is answered with 2025-11-25. In the last
  // case the number is 2^64, one more than an unsigned 64-bit integer holds, and must reach the
  // tool unrounded, just as the lone surrogate in the id must come back.
  const Case cases[] = {
      {R"("method": "tools/call", "params": {"name": "x"})", "(none)"},
      {R"("id": 7)", "'id': 7, 'error': {'code': -32600, 'message': 'a request needs a method'}"},
      {R"("id": null, "method": "ping")", "'id': None, 'result': {}"},
      {R"("id": 1e2, "method": "ping", "params": [])", "'id': 100.0, 'result': {}"},
      {R"("id": 1, "method": "ping", "params": [1])",
       "'id': 1, 'error': {'code': -32602, 'message': 'params must be an object'}"},
      {R"("id": 1, "method": "Ping")", "'id': 1, 'error': {'code': -32601, 'message': 'method not found: Ping'}"},
      {R"("id": 1, "method": "initialize", "params": {"protocolVersion": "2024-11-05"})",
       "'id': 1, " + initialize_result("2024-11-05"), "hello"},
      {R"("id": 1, "method": "initialize", "params": {"protocolVersion": "2026-07-28"})",
       "'id': 1, " + initialize_result("2025-11-25"), "hello"},
      {R"("id": 1, "method": "tools/list")",
       "'id': 1, 'error': {'code': -32603, 'message': \"Internal error; the details are in Quivane's log.\"}"},
      {R"("id": 1, "method": "tools/call", "params": {"name": ""})",
       "'id': 1, 'error': {'code': -32602, 'message': \"tools/call needs the tool's name\"}"},
      {R"("id": 1, "method": "tools/call", "params": {"name": "x", "arguments": "y"})",
       "'id': 1, 'error': {'code': -32602, 'message': 'arguments must be an object'}"},
      {R"("id": "\ud800", "method": "tools/call", "params": {"name": "x", "arguments": {"n": 18446744073709551616}})",
       "'id': '\\ud800', 'result': {'content': [{'type': 'text', 'text': 't'}, {'type': 'image', 'data': 'eA==', "
       "'mimeType': 'image/png'}], 'structuredContent': {'a': 1}, 'isError': True}",
       "x{'n': 18446744073709551616}app"},
  };
  loop::EventLoop loop;
  loop.run([&]() -> awaitable<void> {
    for (const auto& [sent, expected, expected_call] : cases) {
      called.clear();
      const auto answer = co_await protocol.handle(read_json(fmt::format(R"({{"jsonrpc": "2.0", {}}})", sent)), "app");
      EXPECT_EQ(answer ? repr(*answer) : "(none)",
                expected == "(none)" ? expected : "{'jsonrpc': '2.0', " + expected + "}");
      EXPECT_EQ(called, expected_call) << sent;
    }
    // The third message has a version that is a number, not the string "2.0", so it is refused and
    // even its valid id is answered as null.
    for (const char* invalid : {"[]", "1", R"({"jsonrpc": 2.0, "id": 1, "method": "ping"})"}) {
      EXPECT_EQ(repr(*co_await protocol.handle(read_json(invalid), "app")),
                "{'jsonrpc': '2.0', 'id': None, 'error': {'code': -32600, 'message': 'not a JSON-RPC 2.0 message'}}");
    }
  }());
}

TEST(McpInstructions, LengthLimit) {
  // The 2 is the blank line, "\n\n", between the core paragraph and the next one.
  const std::size_t max_paragraph = LIMIT - length(CORE_PARAGRAPH) - 2;
  const auto repeated = [](std::size_t count) {
    std::string text;
    for (; count > 0; --count) {
      // One character but two bytes, so the checks below fail if the limit is counted in bytes.
      text += "é";
    }
    return text;
  };
  const std::string core(CORE_PARAGRAPH);
  EXPECT_EQ(compose({}), core);
  // Paragraphs are trimmed, and one that is blank after trimming adds no separator.
  EXPECT_EQ(compose({" \n", " one\n\n", "two"}), core + "\n\none\n\ntwo");
  EXPECT_EQ(compose({repeated(max_paragraph)}), core + "\n\n" + repeated(max_paragraph));
  // One character too many is cut off, which leaves no room for the second paragraph.
  EXPECT_EQ(compose({repeated(max_paragraph + 1), "x"}), core + "\n\n" + repeated(max_paragraph));
  // The two characters left would hold just the separator, so "x" is dropped and no blank line
  // trails.
  EXPECT_EQ(compose({repeated(max_paragraph - 2), "x"}), core + "\n\n" + repeated(max_paragraph - 2));
}

}  // namespace
}  // namespace qv_core::mcp
