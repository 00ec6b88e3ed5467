#pragma once

#include <list>
#include <map>
#include <string>
#include <string_view>
#include <utility>

namespace qv_sdk {

/// A map from names to values, in the order in which the names were added. A value that is replaced keeps its place.
template <class Value>
class OrderedMap {
 public:
  OrderedMap() = default;
  OrderedMap(OrderedMap&&) noexcept = default;
  OrderedMap& operator=(OrderedMap&&) noexcept = default;
  OrderedMap(const OrderedMap&) = delete;  // it points into itself
  OrderedMap& operator=(const OrderedMap&) = delete;
  ~OrderedMap() = default;

  const Value* find(std::string_view name) const {
    const auto entry = index_.find(name);
    return entry == index_.end() ? nullptr : &entry->second->second;
  }
  Value* find(std::string_view name) { return const_cast<Value*>(std::as_const(*this).find(name)); }

  void set(std::string_view name, Value value) {
    if (Value* const existing = find(name)) {
      *existing = std::move(value);
      return;
    }
    const auto entry = entries_.emplace(entries_.end(), name, std::move(value));
    index_.emplace(entry->first, entry);
  }

  void erase(std::string_view name) {
    if (const auto position = index_.extract(name)) {
      entries_.erase(position.mapped());
    }
  }

  void clear() {
    index_.clear();
    entries_.clear();
  }

  /// Moves the entries out of a map that isn't needed any more.
  auto release() && {
    index_.clear();
    return std::move(entries_);
  }

  std::size_t size() const { return entries_.size(); }
  auto begin() const { return entries_.begin(); }
  auto end() const { return entries_.end(); }

 private:
  using Entries = std::list<std::pair<std::string, Value>>;

  Entries entries_;
  std::map<std::string_view, typename Entries::iterator> index_;
};

}  // namespace qv_sdk
