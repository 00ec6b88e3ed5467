#pragma once

#include <optional>
#include <variant>

/// What to do when a server refuses a request. One status means different things on different sites, so a plug-in's
/// rule is asked first (`decided`, in `python/package/refusals.py`); `standard` is for what that leaves open.
namespace qv_sdk {

/// Hold every request to this host, then ask for this address again.
struct HoldHost {
  double seconds = 0;

  /// Throws std::invalid_argument for a hold that is negative or would never end.
  void check() const;
  bool operator==(const HoldHost&) const = default;
};

/// Ask for this address again, and leave the host open to everything else.
struct RetryLater {
  std::optional<double> seconds;  ///< if absent, the caller's own back-off decides

  /// Throws std::invalid_argument for a wait that is negative or would never end.
  void check() const;
  bool operator==(const RetryLater&) const = default;
};

/// This address will not be served: go on to the file's next address, or end the file.
struct GiveUp {
  bool operator==(const GiveUp&) const = default;
};

using RefusalVerdict = std::variant<HoldHost, RetryLater, GiveUp>;

/// The facts that `standard` goes by. A plug-in's rule is given more.
struct RefusalFacts {
  int status = 0;
  std::optional<double> retry_after;  ///< the pause that the server asked for
  bool last = true;                   ///< whether the file has no address after this one
};

/// Returns what plain HTTP suggests.
RefusalVerdict standard(const RefusalFacts& refusal);

}  // namespace qv_sdk
