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

/// The one JSON value of the system. It holds all that Python's `json` reads, and loses none of it: the order of
/// members, the difference between 1, 1.0 and true, integers of any size, lone surrogates, NaN.
///
///   const Json frame = JsonObject{{"class", "state"}, {"records", JsonArray{1, 2.5, nullptr}}};
///   if (const auto* name = frame["class"].get_if<std::string>()) ...
///
/// `json_reader.hpp` and `json_writer.hpp` take it from and to its text.
namespace qv_sdk::text {

class Json;
struct JsonMember;

using JsonArray = std::vector<Json>;

/// An integer that `std::int64_t` doesn't hold, in decimal with its sign. The system only carries such numbers. A
/// reader that is asked to carries real numbers in the same way.
struct BigInteger {
  std::string digits;
  bool operator==(const BigInteger&) const = default;
};

/// Members in the order in which they were first set, each name once. A name is looked for from the front, which for
/// the system's objects is faster than hashing it; build a large object from all its members at once.
class JsonObject {
 public:
  // The usual ones, which can't be made here: a member isn't a complete type yet.
  JsonObject() noexcept;
  JsonObject(const JsonObject&);
  JsonObject(JsonObject&&) noexcept;
  JsonObject& operator=(const JsonObject&);
  JsonObject& operator=(JsonObject&&) noexcept;
  ~JsonObject();

  /// Takes what it is given. Of a repeated name, the first place and the last value stay.
  struct Given;
  JsonObject(std::initializer_list<Given> members);
  explicit JsonObject(std::vector<JsonMember> members);

  const Json* find(std::string_view name) const;
  Json* find(std::string_view name);
  bool contains(std::string_view name) const { return find(name) != nullptr; }

  /// The member's value, or null when there is no such member.
  const Json& operator[](std::string_view name) const;

  void set(std::string_view name, Json value);
  void erase(std::string_view name);

  /// For a form that leaves out what is absent: sets those of the values that aren't null, in their order.
  struct Field {
    std::string_view name;
    const Json& value;
  };
  void set_present(std::initializer_list<Field> fields);

  /// The member's value, for whoever has no more use for the object; null when there is no such member.
  Json extract(std::string_view name);

  /// The members themselves, for whoever has no more use for the object.
  std::vector<JsonMember> release() &&;

  /// Sets each member of `other`, in its order.
  void update(JsonObject other);

  const JsonMember* begin() const;
  const JsonMember* end() const;
  std::size_t size() const;
  bool empty() const;

  /// The order of the members doesn't count.
  bool operator==(const JsonObject& other) const;

 private:
  friend class JsonReader;

  /// Makes the names unique, and answers with the first that stood a second time.
  std::optional<std::string> merge_repeated();

  std::vector<JsonMember> members_;
};

class Json {
 public:
  using Variant =
      std::variant<std::nullptr_t, bool, std::int64_t, BigInteger, double, std::string, JsonArray, JsonObject>;

  Json() = default;
  Json(std::nullptr_t) {}
  Json(std::same_as<bool> auto flag) : value_(flag) {}  // and nothing that merely converts to one, like a pointer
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

  /// For a value whose kind is known: any other throws std::bad_variant_access.
  template <class T>
  const T& as() const {
    return std::get<T>(value_);
  }

  /// An integer or a real number as the nearest double. True and false are no numbers.
  std::optional<double> number() const;

  /// The value of a member, or null when this is no object or has no such member.
  const Json& operator[](std::string_view name) const;

  const Variant& variant() const { return value_; }

  /// Values of different kinds are never equal.
  bool operator==(const Json&) const = default;

 private:
  friend class JsonReader;

  Variant value_;
};

struct JsonMember {
  std::string name;
  Json value;
};

struct JsonObject::Given {
  std::string_view name;
  mutable Json value;  ///< the elements of an initializer list are constant, and it may have megabytes
};

inline const JsonMember* JsonObject::begin() const { return members_.data(); }
inline const JsonMember* JsonObject::end() const { return members_.data() + members_.size(); }
inline std::size_t JsonObject::size() const { return members_.size(); }
inline bool JsonObject::empty() const { return members_.empty(); }

/// The array of a range's values, or of what `form` makes of each.
template <class Form = std::identity>
JsonArray array_of(const auto& values, Form form = {}) {
  JsonArray array;
  array.reserve(std::size(values));
  for (const auto& value : values) {
    array.emplace_back(std::invoke(form, value));
  }
  return array;
}

/// The object with the names of a mapping's members, and for each what `form` makes of its name and value. Built in one
/// step, since a client may decide how many there are.
JsonObject object_of(const auto& members, auto form) {
  std::vector<JsonMember> made;
  made.reserve(std::size(members));
  for (const auto& [name, value] : members) {
    made.push_back({name, std::invoke(form, name, value)});
  }
  return JsonObject(std::move(made));
}

/// Python's truth of a value: all but null, false, zero and what is empty.
bool is_true(const Json& value);

/// Python's `int` of a value: a real number is cut towards zero, and a text read as digits. Nothing for what has none,
/// or none that 64 bits hold.
std::optional<std::int64_t> to_integer(const Json& value);

/// The members of an object, or the elements of an array: none where the value is of another kind.
template <class Container>
Container or_empty(Json value) {
  auto* const held = value.get_if<Container>();
  return held != nullptr ? std::move(*held) : Container();
}

/// The elements of an array as texts; none where the value is of another kind.
std::vector<std::string> texts_in(const Json& list);

/// Those elements of an array that are objects; none where the value is of another kind.
std::vector<JsonObject> objects_in(Json list);

/// As `==`, but a number equals one of the same value however it is written, at any depth: 2 is 2.0.
bool equal_by_value(const Json& one, const Json& other);

/// What messages call the kind of a value: "NoneType", "bool", "int", "float", "str", "list" or "dict".
std::string_view type_name(const Json& value);

/// A value as a message shows it, which is Python's `repr`: None, True, 1.0, 'text', ['a', 1], {'a': None}.
std::string repr(const Json& value);

/// Python's `str` of a value: a text itself, and the `repr` of anything else.
std::string to_text(const Json& value);

/// As `to_text`, but nothing for null.
std::optional<std::string> optional_text(const Json& value);

/// As `to_text`, but empty for all that isn't true.
std::string text_or_empty(const Json& value);

/// A text that isn't read, or a value that can't be written. `what()` says why, and where.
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
