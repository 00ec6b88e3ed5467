#include "qv_sdk/transfer/settings.hpp"

#include <fmt/core.h>

#include <stdexcept>

namespace qv_sdk::transfer {
namespace {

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

void DownloadSettings::check() const {
  retry.check();
  if (chunk_size < 1) {
    throw std::invalid_argument(fmt::format("chunk size must be positive, got {}", chunk_size));
  }
  if (max_redirects < 0) {
    throw std::invalid_argument(fmt::format("redirect budget must not be negative, got {}", max_redirects));
  }
}

const std::vector<SettingSection>& http_settings() {
  static const std::vector<SettingSection> sections{{
      .id = "timeouts",
      .fields = {time_out("connect_timeout", DEFAULT_CONNECT_TIMEOUT), time_out("read_timeout", DEFAULT_READ_TIMEOUT)},
  }};
  return sections;
}

}  // namespace qv_sdk::transfer
