#pragma once

#include <concepts>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "qv_sdk/text/enumeration.hpp"

/// The JSON value that the whole system uses. It holds everything that Python's `json` reads, without loss: the order
/// of members, the difference between 1, 1.0 and true, integers of any size, lone surrogates, NaN.
///
///   const Json frame = JsonObject{{"class", "state"}, {"records", JsonArray{1, 2.5, nullptr}}};
///   if (const auto* name = frame["class"].get_if<std::string>()) ...
///
/// `json_reader.hpp` parses it, and `json_writer.hpp` writes it.
namespace qv_sdk::text {

class Json;
struct JsonMember;

using JsonArray = std::vector<Json>;

/// An integer beyond the range of `std::int64_t`, in decimal with its sign. The system only passes such numbers on.
/// With `JsonRules::reals_as_written`, real numbers are kept in the same way.
struct BigInteger {
  std::string digits;
  bool operator==(const BigInteger&) const = default;
};

/// Members in the order in which they were first set, with unique names. The search for a name is linear, which is
/// faster than hashing for the system's small objects. So build a large object from all its members at once.
class JsonObject {
 public:
  // Defaulted in the source file: JsonMember isn't a complete type yet.
  JsonObject() noexcept;
  JsonObject(const JsonObject&);
  JsonObject(JsonObject&&) noexcept;
  JsonObject& operator=(const JsonObject&);
  JsonObject& operator=(JsonObject&&) noexcept;
  ~JsonObject();

  struct NamedValue;

  /// Moves the values out of `members`. For a repeated name, the first position and the last value count.
  JsonObject(std::initializer_list<NamedValue> members);
  explicit JsonObject(std::vector<JsonMember> members);

  const Json* find(std::string_view name) const;
  Json* find(std::string_view name);
  bool contains(std::string_view name) const { return find(name) != nullptr; }

  /// Returns the member's value, or null if there is no such member.
  const Json& operator[](std::string_view name) const;

  void set(std::string_view name, Json value);
  void erase(std::string_view name);

  struct Field {
    std::string_view name;
    const Json& value;
  };

  /// Sets the fields whose value isn't null, in their order. For objects that leave out what is absent.
  void set_present(std::initializer_list<Field> fields);

  /// Moves the member's value out of the object, and leaves null in its place. Returns null if there is no such member.
  Json move_out(std::string_view name);

  /// Moves all members out of the object.
  std::vector<JsonMember> release() &&;

  /// Sets each member of `other`, in its order.
  void update(JsonObject other);

  const JsonMember* begin() const;
  const JsonMember* end() const;
  std::size_t size() const;
  bool empty() const;

  /// Ignores the order of the members.
  bool operator==(const JsonObject& other) const;

 private:
  friend class JsonReader;

  /// Makes the names unique. Returns the first name that was repeated, if any was.
  std::optional<std::string> merge_repeated();

  std::vector<JsonMember> members_;
};

class Json {
 public:
  using Variant =
      std::variant<std::nullptr_t, bool, std::int64_t, BigInteger, double, std::string, JsonArray, JsonObject>;

  Json() = default;
  Json(std::nullptr_t) {}
  Json(std::same_as<bool> auto flag) : value_(flag) {}  // not for what only converts to bool, like a pointer
  template <std::integral Integer>
    requires(!std::same_as<Integer, bool> && !std::same_as<Integer, char>)
  Json(Integer number)
      : value_(std::in_range<std::int64_t>(number) ? Variant(static_cast<std::int64_t>(number))
                                                   : Variant(BigInteger{std::to_string(number)})) {}
  Json(BigInteger number) : value_(std::move(number)) {}
  Json(std::same_as<double> auto number) : value_(number) {}
  Json(std::string text) : value_(std::move(text)) {}
  Json(std::string_view text) : value_(std::string(text)) {}
  Json(const char* text) : value_(std::string(text)) {}
  Json(Enumeration auto member) : Json(text_of(member)) {}
  Json(JsonArray elements) : value_(std::move(elements)) {}
  Json(JsonObject members) : value_(std::move(members)) {}
  template <class T>
  Json(std::optional<T> value) : Json(value ? Json(*std::move(value)) : Json()) {}

  /// `T` is one of the types of `Variant`.
  template <class T>
  bool is() const {
    return std::holds_alternative<T>(value_);
  }
  bool is_null() const { return is<std::nullptr_t>(); }

  template <class T>
  const T* get_if() const {
    return std::get_if<T>(&value_);
  }
  template <class T>
  T* get_if() {
    return std::get_if<T>(&value_);
  }

  /// Throws std::bad_variant_access if the value is of another type.
  template <class T>
  const T& as() const {
    return std::get<T>(value_);
  }

  /// Returns an integer or a real number as the nearest double. Returns `std::nullopt` for any other value, true and
  /// false included.
  std::optional<double> number() const;

  /// Returns the member's value, or null if this isn't an object or has no such member.
  const Json& operator[](std::string_view name) const;

  const Variant& variant() const { return value_; }

  /// Values of different types are never equal, not even 1 and 1.0.
  bool operator==(const Json&) const = default;

 private:
  friend class JsonReader;

  Variant value_;
};

struct JsonMember {
  std::string name;
  Json value;
};

struct JsonObject::NamedValue {
  std::string_view name;
  mutable Json value;  ///< mutable, so that it can be moved out of an initializer list: it may have megabytes
};

inline const JsonMember* JsonObject::begin() const { return members_.data(); }
inline const JsonMember* JsonObject::end() const { return members_.data() + members_.size(); }
inline std::size_t JsonObject::size() const { return members_.size(); }
inline bool JsonObject::empty() const { return members_.empty(); }

/// Returns an array of the range's values, or of what `convert` returns for each.
template <class Convert = std::identity>
JsonArray array_of(const auto& values, Convert convert = {}) {
  JsonArray array;
  array.reserve(std::size(values));
  for (const auto& value : values) {
    array.emplace_back(std::invoke(convert, value));
  }
  return array;
}

/// Returns an object with the names of a mapping's members, each with what `convert` returns for its name and value.
/// Built in one step, since a client may decide how many there are.
JsonObject object_of(const auto& members, auto convert) {
  std::vector<JsonMember> converted;
  converted.reserve(std::size(members));
  for (const auto& [name, value] : members) {
    converted.push_back({name, std::invoke(convert, name, value)});
  }
  return JsonObject(std::move(converted));
}

/// Returns the truth of a value in Python: false for null, false, zero, and an empty text, array or object.
bool is_true(const Json& value);

/// Converts a value as Python's `int` does: cuts a real number towards zero, and parses a text as digits. Returns
/// `std::nullopt` if that isn't possible, or if the result doesn't fit into 64 bits.
std::optional<std::int64_t> to_integer(const Json& value);

/// Returns the object or array that `value` holds, or an empty one if `value` is of another type.
template <class Container>
Container or_empty(Json value) {
  auto* const container = value.get_if<Container>();
  return container != nullptr ? std::move(*container) : Container();
}

/// Returns the elements of an array, converted by `to_text`, or none if the value isn't an array.
std::vector<std::string> texts_in(const Json& list);

/// Returns those elements of an array that are objects, or none if the value isn't an array.
std::vector<JsonObject> objects_in(Json list);

/// Like `==`, but numbers are equal if their values are, at any depth: 2 equals 2.0.
bool equal_by_value(const Json& one, const Json& other);

/// Returns the name of a value's type for messages: "NoneType", "bool", "int", "float", "str", "list" or "dict".
std::string_view type_name(const Json& value);

/// Returns a value as messages show it, which is Python's `repr`: None, True, 1.0, 'text', ['a', 1], {'a': None}.
std::string repr(const Json& value);

/// Returns Python's `str` of a value: a text itself, and the `repr` of anything else.
std::string to_text(const Json& value);

/// Like `to_text`, but returns `std::nullopt` for null.
std::optional<std::string> optional_text(const Json& value);

/// Like `to_text`, but returns an empty text for a value that isn't `is_true`.
std::string text_or_empty(const Json& value);

/// A text that can't be parsed, or a value that can't be written. `what()` says why, and where.
class JsonError : public std::runtime_error {
 public:
  enum class Fault {
    ENCODING,       ///< not UTF-8
    GRAMMAR,        ///< not JSON
    DEPTH,          ///< nested too deeply
    REPEATED_NAME,  ///< "the key 'a' twice"
    NOT_FINITE,     ///< "NaN is not JSON"
  };

  JsonError(Fault fault, const std::string& description) : std::runtime_error(description), fault_(fault) {}

  Fault fault() const { return fault_; }

 private:
  Fault fault_;
};

}  // namespace qv_sdk::text
