/*
 * Reads IP addresses, judges whether they are on the public internet, and resolves host names.
 * Both families are brought into one form of 16 bytes, so that a single comparison of leading bits
 * serves for both. `addresses_of` converts a name with `ascii_form`, checks its labels and asks
 * the resolver; its results are texts that `in_own_network` can judge. `in_own_network` itself
 * resolves nothing, so a host name must go through `addresses_of` first.
 */
#include "qv_sdk/addresses.hpp"

#include <arpa/inet.h>
#include <idn2.h>
#include <netdb.h>

#include <algorithm>
#include <array>
#include <memory>
#include <optional>
#include <set>

#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/utf8.hpp"

namespace qv_sdk {
namespace {

/// An IPv4 address is held as the IPv6 address that maps it, so that both spellings are judged alike.
using Address = std::array<unsigned char, 16>;
// The prefix of a mapped address is ten zero bytes and two of 0xff, so the IPv4 part begins at
// byte 12.
constexpr int MAPPING_BITS = 96;

std::optional<Address> read_ipv4(std::string_view text) {
  Address address = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xff, 0xff};
  const bool is_read =
      !text::has_nul(text) && inet_pton(AF_INET, std::string(text).c_str(), &address[MAPPING_BITS / 8]) == 1;
  return is_read ? std::optional(address) : std::nullopt;
}

std::optional<Address> read_ipv6(std::string_view text) {
  Address address{};
  const bool is_read = !text::has_nul(text) && inet_pton(AF_INET6, std::string(text).c_str(), address.data()) == 1;
  return is_read ? std::optional(address) : std::nullopt;
}

class AddressBlock {
 public:
  AddressBlock(std::string_view first, int bits)
      : first_(is_ipv4_literal(first) ? read_ipv4(first).value() : read_ipv6(first).value()),
        bits_(is_ipv4_literal(first) ? MAPPING_BITS + bits : bits) {}

  bool holds(const Address& address) const {
    int left = bits_;
    for (std::size_t i = 0; left > 0; ++i, left -= 8) {
      if ((address[i] ^ first_[i]) >> std::max(8 - left, 0) != 0) {
        return false;
      }
    }
    return true;
  }

 private:
  Address first_;
  int bits_;
};

/// Callers test for "not global" rather than for a list of private ranges: such a list would miss the shared address
/// space, where carriers' NAT and overlay networks live.
bool is_global(const Address& address) {
  static const AddressBlock not_global[] = {
      {"0.0.0.0", 8},       {"10.0.0.0", 8},     {"100.64.0.0", 10}, {"127.0.0.0", 8},    {"169.254.0.0", 16},
      {"172.16.0.0", 12},   {"192.0.0.0", 24},   {"192.0.2.0", 24},  {"192.168.0.0", 16}, {"198.18.0.0", 15},
      {"198.51.100.0", 24}, {"203.0.113.0", 24}, {"240.0.0.0", 4},   {"::1", 128},        {"::", 128},
      {"64:ff9b:1::", 48},  {"100::", 64},       {"2001::", 23},     {"2001:db8::", 32},  {"2002::", 16},
      {"3fff::", 20},       {"fc00::", 7},       {"fe80::", 10},
  };
  static const AddressBlock exceptions[] = {
      {"192.0.0.9", 32}, {"192.0.0.10", 32},   {"2001:1::1", 128}, {"2001:1::2", 128},
      {"2001:3::", 32},  {"2001:4:112::", 48}, {"2001:20::", 28},  {"2001:30::", 28},
  };
  const auto holds = [&](const AddressBlock& block) { return block.holds(address); };
  return std::ranges::none_of(not_global, holds) || std::ranges::any_of(exceptions, holds);
}

// Neither multicast block is in the list of `is_global`, so callers have to ask for both.
bool is_multicast(const Address& address) {
  static const AddressBlock ipv4("224.0.0.0", 4);
  static const AddressBlock ipv6("ff00::", 8);
  return ipv4.holds(address) || ipv6.holds(address);
}

// One dot at the end is allowed, as in "example.com."; an empty label, as in "a..b", is not.
bool has_valid_labels(std::string_view name) {
  constexpr std::size_t MAX_LABEL_LENGTH = 63;
  name.remove_suffix(name.ends_with('.') ? 1 : 0);
  return std::ranges::all_of(text::split(name, "."),
                             [](std::string_view label) { return !label.empty() && label.size() <= MAX_LABEL_LENGTH; });
}

}  // namespace

bool is_ipv4_literal(std::string_view text) { return read_ipv4(text).has_value(); }

// "fe80::1%eth0" passes, but not an empty zone or a second "%". The zone's own text isn't checked.
bool is_ipv6_literal(std::string_view text) {
  const auto pieces = text::split(text, "%");
  return pieces.size() <= 2 && !pieces.back().empty() && read_ipv6(pieces.front());
}

bool in_own_network(std::string_view address) {
  // The zone is cut off because `inet_pton` doesn't take one.
  const std::string_view literal = text::before_first(address, "%");
  const auto read = is_ipv4_literal(literal) ? read_ipv4(literal) : read_ipv6(literal);
  return read && (!is_global(*read) || is_multicast(*read));
}

std::optional<std::string> ascii_form(const std::string& host) {
  if (std::ranges::all_of(host, text::is_ascii)) {
    return host;
  }
  // Names that the newer rules refuse go by the older ones, as HTTP clients do before they connect.
  for (const int rules : {IDN2_NONTRANSITIONAL, IDN2_TRANSITIONAL}) {
    char* converted = nullptr;
    if (idn2_to_ascii_8z(host.c_str(), &converted, IDN2_NFC_INPUT | rules) == IDN2_OK) {
      // The text is copied into the result before the pointer frees libidn2's buffer.
      return std::unique_ptr<char, decltype(&idn2_free)>(converted, idn2_free).get();
    }
  }
  return std::nullopt;
}

std::vector<std::string> addresses_of(std::string_view host) {
  const auto name = text::has_nul(host) ? std::nullopt : ascii_form(std::string(host));
  // Empty hints restrict neither family nor socket type, so the resolver may list an address once
  // per type. The set below removes such repeats.
  const addrinfo any{};
  addrinfo* first = nullptr;
  if (!name || !has_valid_labels(*name) || getaddrinfo(name->c_str(), nullptr, &any, &first) != 0) {
    return {};
  }
  const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> results(first, freeaddrinfo);
  std::set<std::string> addresses;
  for (const addrinfo* result = first; result != nullptr; result = result->ai_next) {
    // Asks for the numeric form, so no reverse lookup is made. A link-local IPv6 address may come
    // with its zone.
    std::array<char, NI_MAXHOST> numeric{};
    if (getnameinfo(result->ai_addr, result->ai_addrlen, numeric.data(), numeric.size(), nullptr, 0, NI_NUMERICHOST) !=
        0) {
      return {};  // a part of the addresses could pass for all of them
    }
    addresses.emplace(numeric.data());
  }
  return {addresses.begin(), addresses.end()};
}

}  // namespace qv_sdk
