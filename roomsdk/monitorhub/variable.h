// A value that is a number, a text or nothing, and lists of such values.
#pragma once
#include <cmath>
#include <concepts>
#include <cstdint>
#include <cstdlib>
#include <limits>
#include <string>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

#include "nolm/base/text.h"

namespace monitorhub {

template <class T>
concept Number = std::is_arithmetic_v<std::remove_cvref_t<T>>;
template <class T>
concept Scalar = Number<T> || std::convertible_to<T, std::string>;

class Element {
 public:
  enum Type : std::int32_t { kInt32, kUint32, kInt64, kUint64, kFloat, kDouble, kString, kNone };

  Element() = default;
  template <Scalar T>
  Element(T&& value) {
    *this = std::forward<T>(value);
  }
  Element(const Element&) = default;
  Element(Element&& other) noexcept : value_(std::exchange(other.value_, std::monostate())) {}
  Element& operator=(const Element&) = default;
  Element& operator=(Element&& other) noexcept {
    value_ = std::exchange(other.value_, std::monostate());
    return *this;
  }
  Element& operator=(Number auto number) {
    value_ = number;
    return *this;
  }
  Element& operator=(std::string text) {
    value_ = std::move(text);
    return *this;
  }
  Element& operator=(const char* text) { return *this = std::string(text ? text : ""); }

  Type GetDataType() const { return static_cast<Type>(value_.index()); }

  /// A text gives the number it begins with; nothing gives 0. Whole numbers cut the fraction off, and take
  /// the nearest value they can hold.
  template <Number T>
  T To() const {
    return std::visit(
        [](const auto& value) -> T {
          using From = std::remove_cvref_t<decltype(value)>;
          if constexpr (std::same_as<From, std::monostate>) {
            return 0;
          } else if constexpr (std::same_as<From, std::string>) {
            if constexpr (std::signed_integral<T>) return nolm::base::ToInt<T>(value);
            if constexpr (std::unsigned_integral<T>) return std::strtoull(value.c_str(), nullptr, 10);
            return nolm::base::ToDouble(value);
          } else if constexpr (std::floating_point<From> && std::integral<T>) {
            using Limits = std::numeric_limits<T>;
            if (std::isnan(value)) return 0;
            if (value <= static_cast<From>(Limits::min())) return Limits::min();
            return value >= static_cast<From>(Limits::max()) ? Limits::max() : static_cast<T>(value);
          } else {
            return static_cast<T>(value);
          }
        },
        value_);
  }

  std::string ToString() const {
    if (const auto* text = std::get_if<std::string>(&value_)) return *text;
    return std::visit(
        [](const auto& value) {
          using From = std::remove_cvref_t<decltype(value)>;
          if constexpr (std::floating_point<From>) return nolm::base::TextF("%f", value);
          if constexpr (std::integral<From>) return std::to_string(value);
          return std::string();
        },
        value_);
  }

 private:
  // In the order of `Type`.
  std::variant<std::int32_t, std::uint32_t, std::int64_t, std::uint64_t, float, double, std::string,
               std::monostate>
      value_ = std::monostate();
};

/// One element, or a list of variables. As one value, a list is its first.
class Variable {
 public:
  Variable() = default;
  template <Scalar T>
  Variable(T&& value) : scalar_(std::forward<T>(value)) {}

  template <Scalar T>
  Variable& operator=(T&& value) {
    First().scalar_ = std::forward<T>(value);
    return *this;
  }

  /// Makes a single value a list when there is more than one to be; 0 changes nothing.
  void Resize(std::uint32_t size) {
    if (size == 0 || (list_.empty() && size < 2)) return;
    list_.resize(size);
    scalar_ = Element();
  }
  std::size_t GetSize() const { return list_.empty() ? 1 : list_.size(); }
  /// `index` is below the size. A single value returns itself.
  Variable& operator[](std::size_t index) { return list_.empty() ? *this : list_[index]; }
  const Variable& operator[](std::size_t index) const { return list_.empty() ? *this : list_[index]; }

  template <Number T>
  T To() const {
    return First().scalar_.To<T>();
  }
  std::string ToString() const { return First().scalar_.ToString(); }

 private:
  const Variable& First() const { return list_.empty() ? *this : list_.front().First(); }
  Variable& First() { return list_.empty() ? *this : list_.front().First(); }

  Element scalar_;
  std::vector<Variable> list_;
};

namespace utils {

/// The entries in their order, with commas between them.
template <class Container>
std::string Container2String(const Container& container) {
  std::string out;
  for (const auto& entry : container) {
    if (&entry != &*container.begin()) out += ',';
    nolm::base::Append(out, entry);
  }
  return out;
}

}  // namespace utils

}  // namespace monitorhub
