#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Where a host stops being a subdomain and starts being a site. Only the Public Suffix List knows: "co.uk" and
/// "github.io" are suffixes, and no counting of dots tells them from "example.org". Nothing here fails for any text.
namespace qv_sdk {

/// The host in an address, in small letters and without a dot at its end. A magnet link, a local path and a bare name
/// without "//" have none.
std::optional<std::string> host_of(std::string_view source);

/// What a browser makes of an address before it reads it: no blanks or control characters before it, and no line breaks
/// in it.
std::string unbroken_address(std::string_view written);

/// The same of one that is typed or pasted, which may have blanks of any kind around it.
std::string tidy_address(std::string_view typed);

/// The pieces of an address. They may be malformed, and any of them is empty when the address has none.
struct AddressParts {
  std::string_view scheme;
  std::string_view authority;  ///< the host, with the login before it and the port after it
  std::string_view path;
};

AddressParts split_address(std::string_view address [[clang::lifetimebound]]);

/// The host of an address that is taken exactly as it is, white space and a last dot included. Empty when it has none,
/// or is malformed.
std::string host_as_written(std::string_view address);

/// An address that a browser opens, in its pieces: one of http or https that has a host, and no port that is none.
struct WebAddress {
  std::string scheme;  ///< in small letters
  std::string host;    ///< as `host_as_written`
  std::optional<int> port;
  std::string_view place;  ///< host and port as they stand there, without a login
  std::string_view path;
};

std::optional<WebAddress> read_web_address(std::string_view address [[clang::lifetimebound]]);

/// Whether the host is an address rather than a name. Who walks a host down label by label stops at one.
bool is_address(std::string_view host);

/// The registrable domain of a host, or the host itself when it has none.
std::string site_of(std::string_view host);

/// The first label of that domain, so that one site under several countries' suffixes is one brand.
std::optional<std::string> brand_of(std::string_view host);

/// The domain to file an address under: `site_of` its host.
std::optional<std::string> domain_of(std::string_view source);

/// What the interface calls the sites of a project: the brands of its sources, sorted, each once. A host without a
/// brand stands for itself.
std::vector<std::string> brands_of(const std::vector<std::string>& sources);

}  // namespace qv_sdk
