/*
 * Reads a worker's frames until it ends and sorts what they hold into one `RunResult`. Frames of
 * state are taken apart into records, which the callback sees before they are filed by kind.
 * Requests are noted and answered in the same loop, so the next frame is read only after the
 * answer. The result is returned only when the worker has ended; an exception on the way discards
 * it.
 */
#include "qv_core/plugins/collect.hpp"

#include "qv_sdk/records.hpp"

namespace qv_core::plugins {
namespace {

namespace messages = qv_sdk::messages;
namespace text = qv_sdk::text;
using qv_sdk::Message;
using qv_sdk::RecordKind;
using text::Json;
using text::JsonArray;
using text::JsonObject;
using text::or_empty;

void add_record(Json record, RunResult& result) {
  // A kind that is missing or not known doesn't stop the run; the record is dropped and only
  // counted.
  const auto kind = text::member_of<RecordKind>(to_text(record["kind"]));
  if (!kind) {
    ++result.unknown;
    return;
  }
  switch (*kind) {
    case RecordKind::ITEM:
      result.items.push_back(std::move(record));
      break;
    case RecordKind::GROUP:
      result.groups.push_back(std::move(record));
      break;
    case RecordKind::CHECKPOINT:
      result.checkpoints.push_back(std::move(record));
      break;
    case RecordKind::OUTCOME:
      // Replaces an earlier outcome, so the last one counts.
      result.outcome.emplace(std::move(record));
      break;
    case RecordKind::RESOLUTION:
      result.resolutions.push_back(std::move(record));
      break;
  }
}

}  // namespace

// Checks for an empty list first, since `back` needs an element.
bool RunResult::resumable() const { return !checkpoints.empty() && is_true(checkpoints.back()["resumable"]); }

std::optional<std::string> RunResult::result() const {
  return outcome ? std::optional(to_text((*outcome)["result"])) : std::nullopt;
}

awaitable<RunResult> collect(ipc::WorkerSession& session, RealSeconds silence_timeout, const ipc::RpcHandler& handler,
                             OnRecord on_record) {
  RunResult result;
  while (std::optional<Message> frame = co_await session.receive(silence_timeout)) {
    // Empty for a class that isn't known. That equals none of the classes below, so the frame ends
    // up in `unknown`.
    const std::optional<messages::MessageClass> message_class = messages::known_class(*frame);
    if (message_class == messages::STATE) {
      for (Json& record : or_empty<JsonArray>(frame->move_out("records"))) {
        if (on_record) {
          // Must come before the record is moved away. If the callback throws, this record isn't
          // filed and the run is left.
          on_record(record);
        }
        add_record(std::move(record), result);
      }
    } else if (message_class == messages::PROGRESS) {
      result.boards.push_back(or_empty<JsonArray>(frame->move_out("rows")));
    } else if (message_class == messages::LOG) {
      result.journal.emplace_back(JsonObject{{"key", frame->move_out("key")},
                                             {"params", or_empty<JsonObject>(frame->move_out("params"))},
                                             {"category", frame->move_out("category")}});
    } else if (message_class == messages::RPC) {
      ipc::Rpc request = ipc::Rpc::read(*std::move(frame));
      // Copies the method and the parameters, because the next line gives the request away.
      result.rpc_calls.emplace_back(request.method, request.params);
      co_await ipc::answer_request(session, std::move(request), handler);
    } else {
      ++result.unknown;
    }
  }
  co_return result;
}

}  // namespace qv_core::plugins
