#include "qv_sdk/http/exchange.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/unicode.hpp"

namespace qv_sdk::http {
namespace {

class Address {
 public:
  explicit Address(std::string_view text) { go_to(text); }

  void go_to(std::string_view link) {
    if (text::has_nul(link)) {
      throw Failure(Trouble::ADDRESS, "an address can't hold a NUL");
    }
    // Accepts what browsers accept, and curl when it follows a link by itself.
    constexpr unsigned FORGIVING = CURLU_URLENCODE | CURLU_ALLOW_SPACE;
    check(curl().url_set(parsed_.get(), CURLUPART_URL, std::string(link).c_str(), FORGIVING));
  }

  /// Removes what follows "#". It is never sent to a server, and curl refuses an address with a blank there.
  void drop_fragment() { check(curl().url_set(parsed_.get(), CURLUPART_FRAGMENT, nullptr, 0)); }

  std::string part(CURLUPart which, unsigned flags = 0) const {
    char* text = nullptr;
    check(curl().url_get(parsed_.get(), which, &text, flags));
    const std::unique_ptr<char, FreeWith<&Curl::free>> owned(text);
    return text;
  }

  ParsedAddress release() && { return std::move(parsed_); }

 private:
  static void check(CURLUcode result) {
    if (result != CURLUE_OK) {
      throw Failure(Trouble::ADDRESS, curl().url_strerror(result));
    }
  }

  ParsedAddress parsed_{curl().url()};
};

}  // namespace

ParsedAddress checked_address(std::string_view text) {
  Address address(text);
  address.drop_fragment();
  if (const std::string scheme = address.part(CURLUPART_SCHEME); scheme != "http" && scheme != "https") {
    throw Failure(Trouble::ADDRESS, "no web site is asked by " + scheme);
  }
  return std::move(address).release();
}

std::string resolve(std::string_view base, std::string_view link) {
  Address address(base);
  address.go_to(link);
  return address.part(CURLUPART_URL);
}

bool may_take_logins(std::string_view from, std::string_view to) {
  const Address one(from);
  const Address other(to);
  const std::string scheme = one.part(CURLUPART_SCHEME);
  const std::string next_scheme = other.part(CURLUPART_SCHEME);
  const auto port_of = [](const Address& address) { return address.part(CURLUPART_PORT, CURLU_DEFAULT_PORT); };
  const bool turns_safe = port_of(one) == "80" && scheme == "http" && port_of(other) == "443" && next_scheme == "https";
  return text::lower(one.part(CURLUPART_HOST)) == text::lower(other.part(CURLUPART_HOST)) &&
         (turns_safe || (port_of(one) == port_of(other) && (scheme == "http" || next_scheme == "https")));
}

}  // namespace qv_sdk::http
