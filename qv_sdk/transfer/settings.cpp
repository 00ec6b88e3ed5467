/*
 * Turns loosely typed JSON numbers into the settings that transfers run on, and describes the form
 * for the two time-outs. Reading starts from the defaults, overwrites what is given and checks the
 * result as a whole. The form's ids are the same names that the reading looks up, so they must
 * change together.
 */
#include "qv_sdk/transfer/settings.hpp"

#include <fmt/core.h>

#include <stdexcept>
#include <type_traits>

#include "qv_sdk/support/logger.hpp"

namespace qv_sdk::transfer {
namespace {

constexpr Logger LOG("qv_sdk.transfer.settings");

SettingField time_out(const std::string& id, double preset) {
  return {
      .id = id,
      .type = SettingType::NUMBER,
      .default_value = preset,
      .label = "settings." + id + ".label",
      .help = "settings." + id + ".help",
      .min = 1.0,
      .level = SettingLevel::ADVANCED,
      .apply = SettingApply::LIVE,
  };
}

}  // namespace

// Zero redirects pass, but a chunk size of zero doesn't.
void DownloadSettings::check() const {
  retry.check();
  if (chunk_size < 1) {
    throw std::invalid_argument(fmt::format("chunk size must be positive, got {}", chunk_size));
  }
  if (max_redirects < 0) {
    throw std::invalid_argument(fmt::format("redirect budget must not be negative, got {}", max_redirects));
  }
}

DownloadSettings DownloadSettings::from_json(const text::JsonObject& numbers) {
  DownloadSettings settings;
  // The cast drops fractions before the check: a `chunk_size` of 0.5 becomes 0 and is refused.
  const auto read = [&](const char* name, auto& number) {
    const text::Json& written = numbers[name];
    if (written.number()) {
      number = static_cast<std::remove_reference_t<decltype(number)>>(*written.number());
    }
  };
  read("connect_timeout", settings.connect_timeout);
  read("read_timeout", settings.read_timeout);
  read("chunk_size", settings.chunk_size);
  read("max_redirects", settings.max_redirects);
  read("attempts", settings.retry.attempts);
  read("base_delay", settings.retry.base_delay);
  read("factor", settings.retry.factor);
  read("max_delay", settings.retry.max_delay);
  read("jitter", settings.retry.jitter);
  try {
    settings.check();
  } catch (const std::invalid_argument& error) {
    LOG.warning("the numbers for downloads are not used: {}", error.what());
    // One bad number discards the good ones too: with `chunk_size` 0, a `read_timeout` of 90 goes
    // back to 60.
    return {};
  }
  return settings;
}

const std::vector<SettingSection>& http_settings() {
  // Built on the first call and kept, so the returned reference stays valid.
  static const std::vector<SettingSection> sections{{
      .id = "timeouts",
      .fields = {time_out("connect_timeout", DEFAULT_CONNECT_TIMEOUT), time_out("read_timeout", DEFAULT_READ_TIMEOUT)},
  }};
  return sections;
}

}  // namespace qv_sdk::transfer
