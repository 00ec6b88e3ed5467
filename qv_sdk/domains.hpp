#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// Splits addresses, and finds the site that a host belongs to. Only the Public Suffix List knows where a site's name
/// begins: "co.uk" and "github.io" are suffixes, and no counting of dots tells them from "example.org". No text makes
/// these functions throw.
namespace qv_sdk {

/// Returns the host of an address, in lower case and without a dot at its end. Returns `std::nullopt` if there is none,
/// as in a magnet link, a local path or a bare name without "//".
std::optional<std::string> host_of(std::string_view source);

/// Returns an address as a browser parses it: without blanks and control characters before it, and without tabs and
/// line breaks in it.
std::string without_control_characters(std::string_view written);

/// Like `without_control_characters`, for one that was typed or pasted: also removes white space of any kind around it.
std::string tidy_address(std::string_view typed);

/// The parts of an address, unchecked. A part that the address lacks is empty.
struct AddressParts {
  std::string_view scheme;
  std::string_view authority;  ///< the host, with the login before it and the port after it
  std::string_view path;
};

AddressParts split_address(std::string_view address [[clang::lifetimebound]]);

/// Like `host_of`, but takes the address exactly as it is, and keeps a dot at the host's end. Returns an empty text if
/// there is no host, or if it is malformed.
std::string host_as_written(std::string_view address);

/// The parts of an address that a browser can open: one of http or https, with a host, and without an invalid port.
struct WebAddress {
  std::string scheme;  ///< in lower case
  std::string host;    ///< as `host_as_written`
  std::optional<int> port;
  std::string_view host_and_port;  ///< host and port as they are written, without a login
  std::string_view path;
};

/// Returns `std::nullopt` for any other address.
std::optional<WebAddress> read_web_address(std::string_view address [[clang::lifetimebound]]);

/// Whether the host is an IP address, which has no labels, rather than a name.
bool is_address(std::string_view host);

/// Returns the registrable domain of a host, or the host itself if it has none.
std::string site_of(std::string_view host);

/// Returns the first label of a host's registrable domain, so that one site under several countries' suffixes is one
/// brand. Returns `std::nullopt` if the host has no such domain.
std::optional<std::string> brand_of(std::string_view host);

/// Returns the domain to file an address under: `site_of` its host.
std::optional<std::string> domain_of(std::string_view source);

/// Returns what the interface calls the sites of a project: the brands of its sources, sorted and without duplicates. A
/// host without a brand stands for itself.
std::vector<std::string> brands_of(const std::vector<std::string>& sources);

}  // namespace qv_sdk
