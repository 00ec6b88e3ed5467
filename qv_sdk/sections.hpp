#pragma once

#include <stdexcept>
#include <string_view>

#include "qv_sdk/text/json.hpp"

/// The settings sections that the SDK ships, so that no manifest has to carry a copy of one and of its translations.
/// A schema asks for one with an entry like {"use": "sdk:transfer"}.
namespace qv_sdk::sections {

inline constexpr std::string_view USE = "use";
inline constexpr std::string_view PREFIX = "sdk:";

/// The choices of "on_existing", for a file whose name is taken in the project's folder.
inline constexpr std::string_view RECOGNISE = "recognise";  ///< it isn't downloaded, and counts as the project's
inline constexpr std::string_view REFRESH = "refresh";      ///< it is downloaded if it has changed
inline constexpr std::string_view KEEP_BOTH = "both";       ///< the new one is saved beside it

/// Returns the sections by their names without the prefix, each in the form of a manifest.
const text::JsonObject& shipped();

class UnknownSection : public std::invalid_argument {
 public:
  using std::invalid_argument::invalid_argument;
};

/// Returns `entries` with a section in the place of each entry that asks for one. Anything else stays as it is, even a
/// value that isn't a list: `parse_sections` checks it afterwards. Throws UnknownSection.
text::Json expanded(text::Json entries);

}  // namespace qv_sdk::sections
