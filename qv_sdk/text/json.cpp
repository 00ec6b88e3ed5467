/*
 * Holds what JSON objects and values do beyond storage: lookup, merging, comparison, and
 * conversion in the manner of Python. The vector constructors and `update` gather members first
 * and then call `merge_repeated`, while `set` searches before it appends, so names stay unique
 * either way. A lookup that misses yields one shared null, which lets lookups be chained. Both
 * kinds of equality go through `are_equal` and differ only in how they compare values. Conversions
 * pick a case by the type in the variant, and the text functions rest on `repr`, which calls
 * itself for nested values.
 */
#include "qv_sdk/text/json.hpp"

#include <algorithm>
#include <array>
#include <bitset>
#include <cmath>
#include <map>

#include "qv_sdk/text/digits.hpp"
#include "qv_sdk/text/quote.hpp"
#include "qv_sdk/text/real.hpp"
#include "qv_sdk/text/trim.hpp"

namespace qv_sdk::text {
namespace {

// Joins lambdas into one visitor for `std::visit`. Overload resolution prefers an exact match, so
// a bool goes to the bool case and not to a number, and a `const auto&` case takes only what no
// other case matches exactly.
template <class... Cases>
struct Overloaded : Cases... {
  using Cases::operator()...;
};
template <class... Cases>
Overloaded(Cases...) -> Overloaded<Cases...>;

// Static, so that a reference to it outlives the lookup that returned it. Every failed lookup
// shares it.
const Json& null() {
  static const Json value;
  return value;
}

/// Up to this many members, comparing each with each is cheaper than an index. For a large object, it could take hours.
constexpr std::size_t FEW_MEMBERS = 32;

/// Returns whether the names are few and all different, as in nearly every object. Compares only names that look alike.
bool are_few_and_unique(const std::vector<JsonMember>& members) {
  if (members.size() > FEW_MEMBERS) {
    return false;
  }
  // One bit for each hash of a name's length and middle byte: "id" gives (2 * 37 + 100) % 128 =
  // 46. Only a name whose bit is already set is compared with those before it, so a chance
  // collision costs time but doesn't change the result. An empty name reads the terminating NUL,
  // which is valid for a std::string.
  std::bitset<128> seen;
  for (auto member = members.begin(); member != members.end(); ++member) {
    const std::string& name = member->name;
    const std::size_t hash = (name.size() * 37 + static_cast<unsigned char>(name[name.size() / 2])) % seen.size();
    if (seen[hash] && std::ranges::find(members.begin(), member, name, &JsonMember::name) != member) {
      return false;
    }
    seen[hash] = true;
  }
  return true;
}

// The pointers lead into `object`, which must outlive the result and stay unchanged meanwhile.
std::vector<const JsonMember*> by_name(const JsonObject& object) {
  std::vector<const JsonMember*> members;
  members.reserve(object.size());
  for (const JsonMember& member : object) {
    members.push_back(&member);
  }
  std::ranges::sort(members, {}, &JsonMember::name);
  return members;
}

/// Compares the members by name, whatever their order. Sorts them first: searching for each name would take hours for
/// large objects.
bool are_equal(const JsonObject& one, const JsonObject& other, const auto& are_equal_values) {
  // Unequal sizes settle the matter before anything is sorted. As names are unique within an
  // object, equal objects line up pair by pair once sorted.
  return one.size() == other.size() &&
         std::ranges::equal(by_name(one), by_name(other), [&](const JsonMember* left, const JsonMember* right) {
           return left->name == right->name && are_equal_values(left->value, right->value);
         });
}

// The separator depends on the result so far being non-empty, so `show` must not return an empty
// text for the first item.
template <class Items, class Show>
std::string listed(const Items& items, Show show) {
  std::string result;
  for (const auto& item : items) {
    result += result.empty() ? "" : ", ";
    result += show(item);
  }
  return result;
}

}  // namespace

JsonObject::JsonObject() noexcept = default;
JsonObject::JsonObject(const JsonObject&) = default;
JsonObject::JsonObject(JsonObject&&) noexcept = default;
JsonObject& JsonObject::operator=(const JsonObject&) = default;
JsonObject& JsonObject::operator=(JsonObject&&) noexcept = default;
JsonObject::~JsonObject() = default;

JsonObject::JsonObject(std::initializer_list<NamedValue> members) {
  members_.reserve(members.size());
  for (const NamedValue& member : members) {
    members_.push_back({std::string(member.name), std::move(member.value)});
  }
  merge_repeated();
}
JsonObject::JsonObject(std::vector<JsonMember> members) : members_(std::move(members)) { merge_repeated(); }

// Returns early if nothing can be repeated; otherwise rebuilds the vector through an index of
// names, also for a large object without repetitions. From a: 1, b: 2, a: 3 it makes a: 3, b: 2
// and returns "a".
std::optional<std::string> JsonObject::merge_repeated() {
  if (are_few_and_unique(members_)) {
    return std::nullopt;
  }
  std::optional<std::string> first_repeated;
  std::vector<JsonMember> merged;
  merged.reserve(members_.size());           // so that the index's pointers stay valid
  std::map<std::string_view, Json*> values;  // not a hash table, for which a stranger could choose colliding names
  for (JsonMember& member : members_) {
    // The lower bound is either the name itself or the place where it belongs, so it also serves
    // as the hint for inserting without a second search.
    const auto position = values.lower_bound(member.name);
    if (position == values.end() || position->first != member.name) {
      // The index must view the name in `merged`, since the one in `member` has just been moved
      // from.
      JsonMember& first = merged.emplace_back(std::move(member));
      values.emplace_hint(position, first.name, &first.value);
      continue;
    }
    *position->second = std::move(member.value);
    if (!first_repeated) {
      first_repeated = member.name;
    }
  }
  members_ = std::move(merged);
  return first_repeated;
}

// The pointer is valid until members are added or removed, as either may move the others in the
// vector.
const Json* JsonObject::find(std::string_view name) const {
  const auto member = std::ranges::find(members_, name, &JsonMember::name);
  return member == members_.end() ? nullptr : &member->value;
}

// The cast only takes off the const that `std::as_const` put on to reach the other overload.
Json* JsonObject::find(std::string_view name) { return const_cast<Json*>(std::as_const(*this).find(name)); }

const Json& JsonObject::operator[](std::string_view name) const {
  const Json* const value = find(name);
  return value != nullptr ? *value : null();
}

// An existing member keeps its position; a new one goes to the end.
void JsonObject::set(std::string_view name, Json value) {
  if (Json* const existing = find(name)) {
    *existing = std::move(value);
  } else {
    members_.push_back({std::string(name), std::move(value)});
  }
}

void JsonObject::erase(std::string_view name) {
  if (const auto member = std::ranges::find(members_, name, &JsonMember::name); member != members_.end()) {
    members_.erase(member);
  }
}

// A null field is skipped, not erased: a member that already has that name keeps its old value.
void JsonObject::set_present(std::initializer_list<Field> fields) {
  members_.reserve(members_.size() + fields.size());
  for (const auto& [name, value] : fields) {
    if (!value.is_null()) {
      set(name, value);
    }
  }
}

// The member itself stays, so the size and the order don't change.
Json JsonObject::move_out(std::string_view name) {
  Json* const value = find(name);
  return value != nullptr ? std::exchange(*value, {}) : Json();
}

std::vector<JsonMember> JsonObject::release() && { return std::move(members_); }

// Appending first and merging once avoids a linear search for each member. Updating a: 1, b: 2
// with b: 3, c: 4 gives a: 1, b: 3, c: 4, as a repeated name keeps its first position and takes
// its last value.
void JsonObject::update(JsonObject other) {
  std::ranges::move(other.members_, std::back_inserter(members_));
  merge_repeated();
}

bool JsonObject::operator==(const JsonObject& other) const { return are_equal(*this, other, std::equal_to()); }

std::optional<double> Json::number() const {
  if (const auto* integer = get_if<std::int64_t>()) {
    // Rounds beyond 2^53: 9007199254740993 becomes 9007199254740992.
    return static_cast<double>(*integer);
  }
  if (const auto* big = get_if<BigInteger>()) {
    return read_real(big->digits);
  }
  return is<double>() ? std::optional(as<double>()) : std::nullopt;
}

const Json& Json::operator[](std::string_view name) const { return is<JsonObject>() ? as<JsonObject>()[name] : null(); }

// The last case serves texts, arrays and objects alike. NaN counts as true, because it differs
// from zero.
bool is_true(const Json& value) {
  return std::visit(Overloaded{
                        [](std::nullptr_t) { return false; },
                        [](bool flag) { return flag; },
                        [](std::int64_t number) { return number != 0; },
                        [](const BigInteger&) { return true; },
                        [](double number) { return number != 0; },
                        [](const auto& container) { return !container.empty(); },
                    },
                    value.variant());
}

std::optional<std::int64_t> to_integer(const Json& value) {
  using Integer = std::optional<std::int64_t>;
  return std::visit<Integer>(Overloaded{
                                 [](bool flag) { return flag ? 1 : 0; },
                                 [](std::int64_t number) { return number; },
                                 [](double number) {
                                   // The range is checked before the cast, which would be
                                   // undefined for a number that doesn't fit. NaN and the
                                   // infinities fail the comparison too, and -2.7 becomes -2.
                                   return std::abs(number) < 0x1p63 ? Integer(static_cast<std::int64_t>(number))
                                                                    : Integer();
                                 },
                                 [](const std::string& digits) { return whole_number(trim(digits)); },
                                 [](const auto&) { return std::nullopt; },
                             },
                             value.variant());
}

// Elements that aren't texts are converted, not skipped: "a", 1 and null give "a", "1" and "None".
std::vector<std::string> texts_in(const Json& list) {
  std::vector<std::string> texts;
  std::ranges::transform(or_empty<JsonArray>(list), std::back_inserter(texts), to_text);
  return texts;
}

// Takes the objects out of its own `list`, so a caller that moves its value in saves a deep copy.
std::vector<JsonObject> objects_in(Json list) {
  std::vector<JsonObject> objects;
  for (Json& element : or_empty<JsonArray>(std::move(list))) {
    if (auto* const object = element.get_if<JsonObject>()) {
      objects.push_back(std::move(*object));
    }
  }
  return objects;
}

bool equal_by_value(const Json& one, const Json& other) {
  if (one.is<JsonArray>() && other.is<JsonArray>()) {
    return std::ranges::equal(one.as<JsonArray>(), other.as<JsonArray>(), equal_by_value);
  }
  if (one.is<JsonObject>() && other.is<JsonObject>()) {
    return are_equal(one.as<JsonObject>(), other.as<JsonObject>(), equal_by_value);
  }
  // Doubles are used only if one side is a double, so two large integers are still compared
  // exactly. A side without a number gives `std::nullopt`, which never equals the other's double:
  // true doesn't equal 1.0.
  return one.is<double>() || other.is<double>() ? one.number() == other.number() : one == other;
}

std::string_view type_name(const Json& value) {
  // Must follow the order of `Json::Variant`, whose index selects the name; "int" is there twice,
  // for 64-bit and for big integers. An alternative added at the end would compile without a name
  // here and get an empty one.
  constexpr std::array<std::string_view, std::variant_size_v<Json::Variant>> NAMES = {
      "NoneType", "bool", "int", "int", "float", "str", "list", "dict"};
  return NAMES.at(value.variant().index());
}

std::string repr(const Json& value) {
  const auto show_member = [](const JsonMember& member) { return quote(member.name) + ": " + repr(member.value); };
  return std::visit<std::string>(Overloaded{
                                     [](std::nullptr_t) { return "None"; },
                                     [](bool flag) { return flag ? "True" : "False"; },
                                     [](std::int64_t number) { return std::to_string(number); },
                                     [](const BigInteger& number) { return number.digits; },
                                     [](double number) { return write_real(number); },
                                     [](const std::string& text) { return quote(text); },
                                     [](const JsonArray& array) { return '[' + listed(array, repr) + ']'; },
                                     [&](const JsonObject& object) { return '{' + listed(object, show_member) + '}'; },
                                 },
                                 value.variant());
}

// Only a text at the top loses its quotes; one inside an array or object keeps them.
std::string to_text(const Json& value) { return value.is<std::string>() ? value.as<std::string>() : repr(value); }

std::optional<std::string> optional_text(const Json& value) {
  return value.is_null() ? std::nullopt : std::optional(to_text(value));
}

// Zero and false give an empty text here, whereas `optional_text` gives "0" and "False".
std::string text_or_empty(const Json& value) { return is_true(value) ? to_text(value) : ""; }

}  // namespace qv_sdk::text
