#include "qv_sdk/transfer/copy_numbers.hpp"

#include <string_view>
#include <utility>

#include "qv_sdk/text/split.hpp"

namespace qv_sdk::transfer {
namespace {

constexpr RealSeconds A_MOMENT{1.0};

/// Returns whether the name is the submitted one, if need be with an extension. "backup.2026-05.tar" isn't "backup".
bool keeps(std::string_view name, std::string_view submitted) {
  return text::consume_prefix(name, submitted) && (name.empty() || name.rfind('.') == 0);
}

}  // namespace

awaitable<CopyNumber> CopyNumbers::of(const Wanted& file, std::string submitted, std::string name) {
  const bool by_site = !keeps(name, submitted);
  if (by_site && !(names_.is_repeated(submitted) && co_await is_shared(file, submitted, std::move(name)))) {
    co_return CopyNumber{.by_site = true};
  }
  co_return CopyNumber{file.number, names_.last_number(submitted), by_site};
}

awaitable<bool> CopyNumbers::is_shared(const Wanted& file, std::string submitted, std::string name) {
  ChosenName& chosen = chosen_names_.try_emplace(std::move(submitted), ChosenName{file.key(), name}).first->second;
  if (chosen.key != file.key() && !chosen.is_shared) {
    chosen.is_shared = chosen.name == name;
    compared_.notify();
  }
  const auto is_clear = [&] { return chosen.is_shared || waits_in_vain_; };
  if (file.number > 1 && !co_await compared_.wait(is_clear, loop::after(A_MOMENT))) {
    waits_in_vain_ = true;  // the other files may all be refused, so no further one waits
  }
  co_return chosen.is_shared.value_or(false) && chosen.name == name;
}

}  // namespace qv_sdk::transfer
