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
  bool compares_end = false;  ///< only for the part where the existing file ends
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

/// Makes one request for a file, and asks two questions of the response: Is it the file? And is that there already?
/// Only if it is the file and isn't there, its body is received.
class TransferLoop::RequestAttempt {
 public:
  /// Nothing more is to be fetched. All of the file is in the new version or, without one, in its place.
  struct Complete {
    std::unique_ptr<NewVersion> version{};
  };

  /// `Abort` if the plug-in doesn't want the file, and `Request` if another one is to be made.
  using Outcome = std::variant<Abort, Complete, Request>;

  RequestAttempt(TransferLoop& transfers, TransferState& state) : transfers_(transfers), state_(state) {}

  /// Throws work::TransferError if the server doesn't send the file. What has come of it mostly stays, and another
  /// attempt goes on there.
  awaitable<Outcome> run();

 private:
  awaitable<http::Response> send_request(TransferGates::Slot& slot) const;
  std::vector<http::Header> request_headers() const;
  std::int64_t bytes_to_keep() const;
  std::optional<std::string> known_tag() const;

  awaitable<Outcome> examine_response(FileResponse& response);
  Request redirected_to(const FileResponse& response) const;
  Request repeat(bool compares_end = false) const { return {.url = state_.address, .compares_end = compares_end}; }
  Request restart();
  Outcome end_as(Presence presence);
  std::optional<ByteRange> range_of(const FileResponse& response) const;

  awaitable<std::optional<Abort>> ask_for_name(FileResponse& response, const ByteRange& range);
  awaitable<void> refuse_web_page(FileResponse& response, std::string name) const;
  awaitable<bool> has_begun_as_other() const;

  std::optional<Outcome> compare_headers(const FileResponse& response, std::optional<std::int64_t> total);
  awaitable<bool> is_cut_short(FileResponse& response);
  awaitable<bool> repeats_end_of(PathText ours, FileResponse& response) const;

  awaitable<std::unique_ptr<NewVersion>> begin_version(FileResponse& response, std::optional<std::int64_t> total);
  awaitable<Outcome> receive_small(FileResponse& response, const ByteRange& range);
  awaitable<Outcome> receive_large(FileResponse& response, const ByteRange& range);
  awaitable<std::size_t> receive_piece(FileResponse& response, const ByteRange& range, NewVersion& version);
  awaitable<void> reserve_rest(DiskSpace::Share& space, std::int64_t received, std::int64_t total) const;

  TransferLoop& transfers_;
  const Services& services_ = transfers_.services_;
  TransferState& state_;
  std::optional<Place>& place_ = state_.place;
};

}  // namespace qv_sdk::transfer
