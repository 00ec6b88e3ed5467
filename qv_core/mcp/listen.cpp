/*
 * Writes, reads and removes the small JSON file that names a core's port and process. `announce`
 * replaces the file whole, and `withdraw` first reads it back to see whose it is.
 */
#include "qv_core/mcp/listen.hpp"

#include <fmt/core.h>

#include <cmath>

#include "qv_sdk/platform/process.hpp"
#include "qv_sdk/support/files.hpp"
#include "qv_sdk/support/logger.hpp"
#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/json_reader.hpp"
#include "qv_sdk/text/json_writer.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_core::mcp::listen {
namespace {

namespace fs = std::filesystem;
namespace text = qv_sdk::text;

constexpr qv_sdk::Logger LOG("qv_core.mcp.listen");

// Accepts a real number, cut toward zero (8765.9 gives 8765), or a value whose trimmed text is a
// whole number. Casting a real outside the range of int64 would be undefined, hence the bound of
// 2^63, which also turns away infinity and NaN.
std::int64_t read_integer(const text::Json& document, std::string_view name) {
  const text::Json& value = document[name];
  if (const auto* const real = value.get_if<double>(); real != nullptr && std::abs(*real) < 0x1p63) {
    return static_cast<std::int64_t>(*real);
  }
  if (const auto number = text::whole_number(text::trim(text::to_text(value)))) {
    return *number;
  }
  throw NotListening(fmt::format("{} is no whole number: {}", name, repr(value)));
}

}  // namespace

fs::path listen_path(const fs::path& install_dir) { return install_dir / LISTEN_FILE; }

void announce(const fs::path& install_dir, std::uint16_t port) {
  const text::Json content = text::JsonObject{{"port", port}, {"pid", qv_sdk::platform::process_id()}};
  qv_sdk::replace_file(listen_path(install_dir), write_json(content, text::SPACED));
}

void withdraw(const fs::path& install_dir) {
  try {
    // If the file names process 4711 and this one is 4712, it belongs to another core and stays.
    if (read(install_dir).pid == qv_sdk::platform::process_id()) {
      fs::remove(listen_path(install_dir));
    }
  } catch (const std::runtime_error& error) {  // harmless: the file then names a process that is gone
    LOG.debug("{} not withdrawn: {}", LISTEN_FILE, error.what());
  }
}

Listening read(const fs::path& install_dir) {
  // NotListening from `read_integer` is itself a runtime_error, so it is caught and thrown again
  // with the same message. Callers thus have one type to catch.
  try {
    const text::Json content = text::read_json(qv_sdk::read_file(listen_path(install_dir)));
    return {read_integer(content, "port"), read_integer(content, "pid")};
  } catch (const std::runtime_error& error) {  // from the disk, the JSON, or its members
    throw NotListening(error.what());
  }
}

}  // namespace qv_core::mcp::listen
