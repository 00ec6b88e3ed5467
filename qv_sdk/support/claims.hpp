#pragma once

#include <functional>
#include <memory>
#include <string>
#include <unordered_set>
#include <utility>

namespace qv_sdk {

/// Names that have one holder each. A name is taken until its claim is destroyed. Claims may outlive this object. Not
/// thread-safe.
template <class Name = std::string>
class Claims {
 public:
  using Claim = std::shared_ptr<const Name>;

  /// `on_release` is called whenever a name becomes free.
  explicit Claims(std::function<void()> on_release = {}) : state_(std::make_shared<State>()) {
    state_->on_release = std::move(on_release);
  }

  /// Returns null if the name is taken.
  Claim try_claim(const Name& name) {
    const auto [entry, is_free] = state_->names.insert(name);
    return is_free ? Claim(&*entry, [state = state_](const Name* of) { state->release(*of); }) : nullptr;
  }

  bool has(const Name& name) const { return state_->names.contains(name); }

 private:
  struct State {
    void release(const Name& name) {
      names.erase(names.find(name));
      if (on_release) {
        on_release();
      }
    }

    std::unordered_set<Name> names;
    std::function<void()> on_release;
  };

  std::shared_ptr<State> state_;
};

}  // namespace qv_sdk
