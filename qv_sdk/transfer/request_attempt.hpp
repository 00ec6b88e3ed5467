#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "qv_sdk/transfer/file_response.hpp"
#include "qv_sdk/transfer/new_version.hpp"
#include "qv_sdk/transfer/responses.hpp"
#include "qv_sdk/transfer/transfer_loop.hpp"

namespace qv_sdk::transfer {

/// What the next request for a file asks for.
struct TransferLoop::Request {
  std::string url;
  bool takes_logins = true;   ///< false once a redirect has led to another site
  bool compares_end = false;  ///< only for the part where the file ends that stands in the place
  std::int64_t redirects = 0;

  // Once it is sent.
  std::string host{};
  ClockSeconds start{};
};

/// A file that is being fetched, and what is known of it so far.
struct TransferLoop::TransferState {
  const Wanted& file;
  std::optional<Place>& place;  ///< empty until its name is known
  const Observer& observer;
  const std::string key = file.key();
  std::string address{};  ///< the one of the file's own addresses that is being tried
  Request request{};      ///< the latest one
};

/// Makes the request of an errand, and asks two questions of the answer: Is it the file? And is that there already?
/// Only if it is the file and isn't there, its body is received.
class TransferLoop::RequestAttempt {
 public:
  /// All of the file is on this machine: in its place, or in a new version that isn't there yet.
  using Here = std::unique_ptr<NewVersion>;

  /// What has come of it: the plug-in doesn't want the file, or it is here, or another request is to be made.
  using Outcome = std::variant<Abort, Here, Request>;

  RequestAttempt(TransferLoop& loop, TransferState& errand) : transfers_(loop), state_(errand) {}

  /// Throws work::TransferError if the server doesn't send the file. What is there of it stays then.
  awaitable<Outcome> run();

 private:
  awaitable<http::Response> send_request(TransferGates::Slot& slot) const;
  std::vector<http::Header> request_headers() const;
  std::int64_t bytes_to_keep() const;
  std::optional<std::string> known_tag() const;

  awaitable<Outcome> examine_response(FileResponse& answer);
  Request redirected_to(const FileResponse& answer) const;
  Request repeat(bool for_our_end = false) const { return {.url = state_.address, .compares_end = for_our_end}; }
  Request restart() const;
  Outcome end_as(Presence arrival) const;
  std::optional<ByteRange> range_of(const FileResponse& answer) const;

  awaitable<std::optional<Abort>> ask_for_name(FileResponse& answer, const ByteRange& portion) const;
  awaitable<void> refuse_web_page(FileResponse& answer, std::string name) const;
  awaitable<bool> has_begun_as_other() const;

  std::optional<Outcome> compare_headers(const FileResponse& answer, std::optional<std::int64_t> total) const;
  awaitable<bool> is_cut_short(FileResponse& answer) const;
  awaitable<bool> repeats_end_of(PathText ours, FileResponse& answer) const;

  awaitable<std::unique_ptr<NewVersion>> begin(const FileResponse& answer, std::int64_t kept,
                                               std::optional<std::int64_t> total) const;
  awaitable<Outcome> receive(FileResponse& answer, const ByteRange& portion) const;
  awaitable<void> promise_rest(DiskSpace::Reservation& room, std::int64_t received, std::int64_t total) const;

  TransferLoop& transfers_;
  const Services& services_ = transfers_.services_;
  TransferState& state_;
  std::optional<Place>& place_ = state_.place;
};

}  // namespace qv_sdk::transfer
