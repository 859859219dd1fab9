// The dynamic value that hosts, components and adaptors pass to each other, and the objects that answer
// operations by their text name.
#pragma once
#include <concepts>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <iosfwd>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

#pragma GCC visibility push(default)
namespace platform {

class Object;
class Value;

using Bytes = std::vector<std::uint8_t>;
using List = std::vector<Value>;
using Function = std::function<Value(const List& arguments)>;

/// Values by text, in the order in which their keys were first set. Made for the few entries of an info
/// dictionary.
class Dict {
 public:
  using Entry = std::pair<std::string, Value>;

  Dict() = default;
  Dict(std::initializer_list<Entry> entries);
  explicit Dict(std::vector<Entry> entries);  // of equal keys the last one counts

  void Set(std::string_view key, Value value);
  void Remove(std::string_view key);
  const Value* Find(std::string_view key) const;        // null when there is none
  const Value& operator[](std::string_view key) const;  // nothing when there is none

  std::size_t size() const;
  bool empty() const { return size() == 0; }
  std::vector<Entry>::const_iterator begin() const;
  std::vector<Entry>::const_iterator end() const;

  /// Whether both have the same keys with the same values, in any order.
  bool operator==(const Dict& other) const;

 private:
  std::vector<Entry> entries_;
};

/// Nothing, or a value of one of nine kinds. Every To… operation answers the fallback (or an empty one) when
/// the value is of another kind; only bool, integer and double stand for each other.
class Value {
 public:
  Value() = default;
  Value(std::nullptr_t) {}
  template <class T>
  requires(std::is_arithmetic_v<T> || std::is_enum_v<T>) Value(T value) {
    if constexpr (std::same_as<T, bool>) {
      value_ = value;
    } else if constexpr (std::floating_point<T>) {
      value_ = static_cast<double>(value);
    } else {
      value_ = static_cast<std::int64_t>(value);
    }
  }
  Value(const char* text) : value_(std::string(text)) {}
  Value(std::string_view text) : value_(std::string(text)) {}
  Value(std::string text) : value_(std::move(text)) {}
  Value(Bytes bytes) : value_(std::move(bytes)) {}
  Value(List list) : value_(std::move(list)) {}
  Value(Dict dict) : value_(std::move(dict)) {}
  Value(Function function) : value_(std::move(function)) {}
  template <std::derived_from<Object> T>
  Value(std::shared_ptr<T> object) {
    if (object) value_ = std::shared_ptr<Object>(std::move(object));
  }

  /// T is one of bool, std::int64_t, double, std::string, Bytes, List, Dict, Function,
  /// std::shared_ptr<Object>.
  template <class T>
  const T* If() const {
    return std::get_if<T>(&value_);
  }
  template <class T>
  bool Is() const {
    return If<T>() != nullptr;
  }
  bool IsNothing() const { return value_.index() == 0; }

  bool ToBool(bool fallback = false) const;
  std::int64_t ToInt(std::int64_t fallback = 0) const;  // a double is cut, and bounded to what fits
  double ToDouble(double fallback = 0) const;
  const std::string& ToText() const;
  const Bytes& ToBytes() const;
  const List& ToList() const;
  const Dict& ToDict() const;
  std::shared_ptr<Object> ToObject() const;  // null when it is none

  /// Calls the function that it holds; any other value answers nothing.
  Value operator()(const List& arguments = {}) const;

  /// Objects are equal when they are the same one; functions never are.
  bool operator==(const Value& other) const;

 private:
  std::variant<std::monostate, bool, std::int64_t, double, std::string, Bytes, List, Dict, Function,
               std::shared_ptr<Object>>
      value_;
};

// GoogleTest looks for functions of this name to show what a test has compared. They write JSON.
void PrintTo(const Value& value, std::ostream* out);
void PrintTo(const Dict& dict, std::ostream* out);

}  // namespace platform
#pragma GCC visibility pop
