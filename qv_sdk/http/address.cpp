/*
 * Parses, checks and resolves web addresses with libcurl's URL functions. An `Address` owns one
 * parsed handle, which its methods read and change in place, and the functions at the end combine
 * these steps. What curl rejects is thrown as a RequestError of the kind ADDRESS.
 */
#include "qv_sdk/addresses.hpp"
#include "qv_sdk/http/exchange.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/unicode.hpp"

namespace qv_sdk::http {
namespace {

class Address {
 public:
  explicit Address(std::string_view text) { go_to(text); }

  // On a handle that already has an address, curl resolves a relative link against it: from the
  // path /x/y, "z" leads to /x/z. The first call has nothing to resolve against, so it needs a
  // whole address.
  void go_to(std::string_view link) {
    // `c_str()` below would end at the NUL, and curl would parse only the start of the text.
    if (text::has_nul(link)) {
      throw RequestError(ErrorKind::ADDRESS, "an address can't hold a NUL");
    }
    // Accepts what browsers accept, and curl when it follows a link by itself.
    constexpr unsigned FORGIVING = CURLU_URLENCODE | CURLU_ALLOW_SPACE;
    check(curl().url_set(parsed_.get(), CURLUPART_URL, std::string(link).c_str(), FORGIVING));
  }

  /// Removes what follows "#". It is never sent to a server, and curl refuses an address with a blank there.
  void drop_fragment() { check(curl().url_set(parsed_.get(), CURLUPART_FRAGMENT, nullptr, 0)); }

  /// Returns the name by which the host is asked.
  std::string host() const {
    // Lower case lets callers compare hosts with `==`.
    const auto name = ascii_form(part(CURLUPART_HOST));
    check(name ? CURLUE_OK : CURLUE_BAD_HOSTNAME);
    return text::lower(*name);
  }

  /// libcurl would convert the host's name by the locale, and fail without one.
  void use_ascii_host() {
    if (const std::string name = host(); name != text::lower(part(CURLUPART_HOST))) {
      check(curl().url_set(parsed_.get(), CURLUPART_HOST, name.c_str(), 0));
    }
  }

  // Throws if the address lacks the part. Where a part may be absent, `read` is used instead.
  std::string part(CURLUPart which, unsigned flags = 0) const {
    std::string text;
    check(read(which, flags, text));
    return text;
  }

  /// Takes the login of another address, unless this one has its own.
  void inherit_login(const Address& other) {
    std::string user;
    std::string password;
    // The order matters: `user` is filled from `other` only after this address has proved to have
    // none. A user without a password is passed on alone.
    if (read(CURLUPART_USER, 0, user) == CURLUE_OK || other.read(CURLUPART_USER, 0, user) != CURLUE_OK) {
      return;
    }
    check(curl().url_set(parsed_.get(), CURLUPART_USER, user.c_str(), 0));
    if (other.read(CURLUPART_PASSWORD, 0, password) == CURLUE_OK) {
      check(curl().url_set(parsed_.get(), CURLUPART_PASSWORD, password.c_str(), 0));
    }
  }

  // Hands over the handle, so the object can't be used afterwards.
  ParsedAddress release() && { return std::move(parsed_); }

 private:
  // curl allocates the text, and `owned` gives it back through curl's own `free`. On failure
  // `into` keeps its value.
  CURLUcode read(CURLUPart which, unsigned flags, std::string& into) const {
    char* text = nullptr;
    const CURLUcode result = curl().url_get(parsed_.get(), which, &text, flags);
    if (const std::unique_ptr<char, FreeWith<&Curl::free>> owned(text); owned) {
      into = text;
    }
    return result;
  }

  static void check(CURLUcode result) {
    if (result != CURLUE_OK) {
      throw RequestError(ErrorKind::ADDRESS, curl().url_strerror(result));
    }
  }

  ParsedAddress parsed_{curl().url()};
};

// The default port stands in for a missing one, so https with ":443" and without it are equal.
// From http on 80, https on 443 passes as an upgrade, but https on 8443 fails. From http on 8080,
// https on 8080 passes, since the ports are equal.
bool may_take_logins(const Address& from, const Address& to) {
  const std::string scheme = from.part(CURLUPART_SCHEME);
  const std::string next_scheme = to.part(CURLUPART_SCHEME);
  const auto port_of = [](const Address& address) { return address.part(CURLUPART_PORT, CURLU_DEFAULT_PORT); };
  const bool upgrades_to_https =
      port_of(from) == "80" && scheme == "http" && port_of(to) == "443" && next_scheme == "https";
  return from.host() == to.host() &&
         (upgrades_to_https || (port_of(from) == port_of(to) && (scheme == "http" || next_scheme == "https")));
}

}  // namespace

ParsedAddress checked_address(std::string_view text) {
  Address address(text);
  address.drop_fragment();
  // curl's parser knows other schemes too, such as ftp, so a successful parse isn't enough.
  if (const std::string scheme = address.part(CURLUPART_SCHEME); scheme != "http" && scheme != "https") {
    throw RequestError(ErrorKind::ADDRESS, "no web site is asked by " + scheme);
  }
  address.use_ascii_host();
  return std::move(address).release();
}

std::string resolve(std::string_view base, std::string_view link) {
  const Address from(base);
  // Starts as a second parse of `base`, so that `link` may be relative while `from` stays
  // unchanged for the comparison.
  Address to(base);
  to.go_to(link);
  if (may_take_logins(from, to)) {
    to.inherit_login(from);
  }
  return to.part(CURLUPART_URL);
}

// Parses each text on its own, so both must be whole addresses; otherwise this throws.
bool may_take_logins(std::string_view from, std::string_view to) { return may_take_logins(Address(from), Address(to)); }

}  // namespace qv_sdk::http
