#include "platform/value.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <unordered_set>

#include "platform/object.h"

namespace platform {

Dict::Dict(std::initializer_list<Entry> entries) : Dict(std::vector<Entry>(entries)) {}

Dict::Dict(std::vector<Entry> entries) : entries_(std::move(entries)) {
  // A text from outside may have very many keys, so they aren't compared one by one.
  std::unordered_set<std::string_view> seen;
  std::vector<bool> replaced(entries_.size());
  for (std::size_t i = entries_.size(); i-- > 0;) replaced[i] = !seen.insert(entries_[i].first).second;
  std::size_t i = 0;
  std::erase_if(entries_, [&](const Entry&) { return replaced[i++]; });
}

void Dict::Set(std::string_view key, Value value) {
  const auto at = std::ranges::find(entries_, key, &Entry::first);
  if (at == entries_.end()) {
    entries_.emplace_back(key, std::move(value));
  } else {
    at->second = std::move(value);
  }
}

void Dict::Remove(std::string_view key) {
  std::erase_if(entries_, [&](const Entry& entry) { return entry.first == key; });
}

// Not in the header: an entry isn't complete there before the value is.
std::size_t Dict::size() const { return entries_.size(); }
std::vector<Dict::Entry>::const_iterator Dict::begin() const { return entries_.begin(); }
std::vector<Dict::Entry>::const_iterator Dict::end() const { return entries_.end(); }

const Value* Dict::Find(std::string_view key) const {
  const auto at = std::ranges::find(entries_, key, &Entry::first);
  return at == entries_.end() ? nullptr : &at->second;
}

const Value& Dict::operator[](std::string_view key) const {
  static const auto& nothing = *new Value;
  const Value* value = Find(key);
  return value ? *value : nothing;
}

bool Dict::operator==(const Dict& other) const {
  return size() == other.size() && std::ranges::all_of(entries_, [&](const Entry& entry) {
           const Value* value = other.Find(entry.first);
           return value && *value == entry.second;
         });
}

namespace {

/// What a number of any kind is as a T.
template <class T>
T Number(const Value& value, T fallback) {
  if (const auto* held = value.If<bool>()) return *held;
  if (const auto* held = value.If<std::int64_t>()) return static_cast<T>(*held);
  const auto* held = value.If<double>();
  if (!held) return fallback;
  if constexpr (std::same_as<T, std::int64_t>) {
    constexpr double kLimit = 0x1p63;  // the first double that doesn't fit
    if (std::isnan(*held)) return fallback;
    if (*held >= kLimit) return std::numeric_limits<T>::max();
    if (*held < -kLimit) return std::numeric_limits<T>::min();
  }
  return static_cast<T>(*held);
}

template <class T>
const T& OrEmpty(const T* held) {
  static const auto& empty = *new T;
  return held ? *held : empty;
}

}  // namespace

bool Value::ToBool(bool fallback) const { return Number<double>(*this, fallback) != 0; }
std::int64_t Value::ToInt(std::int64_t fallback) const { return Number(*this, fallback); }
double Value::ToDouble(double fallback) const { return Number(*this, fallback); }
const std::string& Value::ToText() const { return OrEmpty(If<std::string>()); }
const Bytes& Value::ToBytes() const { return OrEmpty(If<Bytes>()); }
const List& Value::ToList() const { return OrEmpty(If<List>()); }
const Dict& Value::ToDict() const { return OrEmpty(If<Dict>()); }
std::shared_ptr<Object> Value::ToObject() const { return OrEmpty(If<std::shared_ptr<Object>>()); }

Value Value::operator()(const List& arguments) const {
  const auto* function = If<Function>();
  return function && *function ? (*function)(arguments) : Value();
}

bool Value::operator==(const Value& other) const {
  if (value_.index() != other.value_.index()) return false;
  return std::visit(
      [&](const auto& held) {
        using T = std::remove_cvref_t<decltype(held)>;
        if constexpr (std::same_as<T, Function>) {
          return false;
        } else {
          return held == std::get<T>(other.value_);
        }
      },
      value_);
}

}  // namespace platform
