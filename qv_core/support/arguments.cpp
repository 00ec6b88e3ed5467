/*
 * Reads a program's arguments against its table of flags, and writes the usage, help and error
 * texts from that same table. `CommandLine::read` hands the words to `read_flags`, which finds the
 * flag for each, takes its value and passes it to the flag's `apply`. Wrong input travels as
 * `std::invalid_argument` and becomes an `EarlyExit` at the top.
 */
#include "qv_core/support/arguments.hpp"

#include <fmt/format.h>

#include <set>
#include <stdexcept>
#include <utility>

#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/split.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_core {
namespace {

namespace text = qv_sdk::text;

// Stands outside the caller's table. `find_flag` returns its address, by which `read_flags`
// recognizes a call for help.
const Flag HELP{"--help", "", "show this help message and exit", {}};

std::string form_of(const Flag& flag) {
  return flag.placeholder.empty() ? std::string(flag.name) : fmt::format("{} {}", flag.name, flag.placeholder);
}

std::string usage_of(const CommandLine& line) {
  std::string usage = fmt::format("usage: {} [-h]", line.program);
  for (const Flag& flag : line.flags) {
    usage += flag.required ? ' ' + form_of(flag) : " [" + form_of(flag) + ']';
  }
  return usage + '\n';
}

std::string help_of(const CommandLine& line) {
  std::string help = fmt::format("{}\n{}\n\noptions:\n", usage_of(line), line.description);
  // Pads the form to 24 characters, so that the meanings line up. With an empty meaning, the
  // padding is trimmed off again.
  const auto add = [&](const std::string& form, std::string_view meaning) {
    (help += text::trim_end(fmt::format("  {:24}{}", form, meaning), " ")) += '\n';
  };
  add("-h, --help", HELP.help);
  for (const Flag& flag : line.flags) {
    add(form_of(flag), flag.help);
  }
  return help;
}

/// Returns whether a word is taken for a flag, and not for the value of the flag before it.
bool looks_like_flag(std::string_view word) {
  // "-5" is a value, since only digits follow the dash, and so is a lone "-". "-a b" is a value
  // because of its space, but "--title=a b" is a flag: only the part before "=" counts.
  return word.size() > 1 && word.front() == '-' && !text::is_digits(word.substr(1)) &&
         !text::contains(text::before_first(word, "="), " ");
}

/// Returns the flag that an argument names, or null. Throws std::invalid_argument if it could be one of several.
const Flag* find_flag(const CommandLine& line, std::string_view argument) {
  const std::string_view name = argument == "-h" ? HELP.name : text::before_first(argument, "=");
  // Leaves out plain words, short flags other than "-h", and a bare "--", which would otherwise be
  // the beginning of every name.
  if (name.size() <= 2 || !name.starts_with("--")) {
    return nullptr;
  }
  const Flag* found = HELP.name.starts_with(name) ? &HELP : nullptr;
  std::vector<std::string_view> matching(found == nullptr ? 0 : 1, HELP.name);
  for (const Flag& flag : line.flags) {
    // A full name wins over longer ones: with "--log" and "--log-file" in the table, "--log" is no
    // conflict. "--lo" matches both and is ambiguous, while "--log-" finds "--log-file".
    if (flag.name == name) {
      return &flag;
    }
    if (flag.name.starts_with(name)) {
      found = &flag;
      matching.push_back(flag.name);
    }
  }
  if (matching.size() > 1) {
    throw std::invalid_argument(
        fmt::format("ambiguous option: {} could match {}", argument, fmt::join(matching, ", ")));
  }
  return found;
}

/// Returns the value of the flag in `argument`: what follows its "=", or the first of the `rest`, which it removes.
std::string_view take_value(const Flag& flag, std::string_view argument, std::span<const std::string>& rest) {
  const bool is_switch = flag.placeholder.empty();
  if (text::contains(argument, "=")) {
    text::consume_until(argument, "=");
    if (is_switch) {
      throw std::invalid_argument("ignored explicit argument " + text::quote(argument));
    }
    return argument;
  }
  if (is_switch) {
    return "";
  }
  if (rest.empty() || looks_like_flag(rest.front())) {
    throw std::invalid_argument("expected one argument");
  }
  // Moves the caller's `rest` past the value, so that the loop in `read_flags` doesn't take it for
  // an argument of its own. The view points into the caller's strings.
  return std::exchange(rest, rest.subspan(1)).front();
}

/// Returns whether help was asked for. Throws std::invalid_argument for wrong arguments.
bool read_flags(const CommandLine& line, std::span<const std::string> rest) {
  std::set<const Flag*> seen;
  std::vector<std::string_view> unknown;
  while (!rest.empty()) {
    const std::string_view argument = std::exchange(rest, rest.subspan(1)).front();
    const Flag* const flag = find_flag(line, argument);
    if (flag == &HELP) {
      // Help ends the reading at once, so missing or unknown arguments are no longer reported. A
      // wrong value before it has already thrown.
      return true;
    }
    if (flag == nullptr) {
      // Collected instead of thrown, so that one message names them all, and a missing required
      // flag is reported first.
      unknown.push_back(argument);
      continue;
    }
    try {
      // Values are applied as they are read, so the flags before a wrong one have already taken
      // effect when this throws. A flag given twice is applied twice, in order.
      flag->apply(take_value(*flag, argument, rest));
    } catch (const std::invalid_argument& error) {
      // Puts the flag's full name in front, even if the argument shortened it, since neither
      // `take_value` nor `apply` has to name it.
      throw std::invalid_argument(fmt::format("argument {}: {}", flag->name, error.what()));
    }
    seen.insert(flag);
  }

  std::vector<std::string_view> missing;
  for (const Flag& flag : line.flags) {
    if (flag.required && !seen.contains(&flag)) {
      missing.push_back(flag.name);
    }
  }
  if (!missing.empty()) {
    throw std::invalid_argument(fmt::format("the following arguments are required: {}", fmt::join(missing, ", ")));
  }
  if (!unknown.empty()) {
    throw std::invalid_argument(fmt::format("unrecognized arguments: {}", fmt::join(unknown, " ")));
  }
  return false;
}

}  // namespace

std::optional<EarlyExit> CommandLine::read(std::span<const std::string> arguments) const {
  try {
    // `std::nullopt` tells the caller to go on. Help ends the program with code 0, and wrong
    // arguments with `USAGE_ERROR`.
    return read_flags(*this, arguments) ? std::optional(EarlyExit{0, help_of(*this)}) : std::nullopt;
  } catch (const std::invalid_argument& error) {
    return EarlyExit{USAGE_ERROR, fmt::format("{}{}: error: {}\n", usage_of(*this), program, error.what())};
  }
}

std::int64_t int_value(std::string_view value, std::int64_t min, std::int64_t max) {
  // Spaces around the number are allowed, so " 42 " gives 42. The message below quotes the value
  // untrimmed.
  const auto number = text::whole_number(text::trim(value));
  if (!number) {
    throw std::invalid_argument("invalid int value: " + text::quote(value));
  }
  // Both bounds are allowed values: from 1 to 10, 10 passes and 11 throws. If this runs in a
  // flag's `apply`, `read_flags` adds the flag's name to the message.
  if (*number < min || *number > max) {
    throw std::invalid_argument(fmt::format("{} is not between {} and {}", *number, min, max));
  }
  return *number;
}

}  // namespace qv_core
