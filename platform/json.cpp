/*
 * Turns JSON text into dynamic values and back with rapidjson. For reading, the parser reports
 * each piece to `Builder`, which keeps the open containers on a stack of its own and hands each to
 * the one around it when it closes; a report that returns false ends the parsing. Writing walks
 * through the value recursively, repairs text that isn't valid UTF-8 and puts null for what it
 * can't write. One depth limit binds both directions.
 */
#include "platform/json.h"

#include <rapidjson/memorystream.h>
#include <rapidjson/reader.h>
#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>

#include <charconv>
#include <cmath>
#include <ostream>
#include <utility>
#include <vector>

#include "nolm/base/text.h"

namespace platform {
namespace {

constexpr std::size_t kMaxDepth = 100;  // values are written and destroyed recursively

/// Puts the value together from what the parser reports, without recursion.
class Builder : public rapidjson::BaseReaderHandler<rapidjson::UTF8<>, Builder> {
 public:
  Value Take() { return std::move(root_); }

  bool Null() { return Add({}); }
  bool Bool(bool value) { return Add(value); }
  bool RawNumber(const char* text, unsigned length, bool) {  // the parser itself makes 1e290 of 0e93
    const char* const end = text + length;
    std::int64_t whole;
    // An integer has to use up the whole text. "12" does and is stored as 12; "1.5" stops at the
    // point and 9223372036854775808 is out of range, so both go on to become doubles.
    if (const auto read = std::from_chars(text, end, whole); read.ec == std::errc() && read.ptr == end)
      return Add(whole);
    const double real = nolm::base::ToDouble(std::string(text, end));
    // Where no finite number comes out, false ends the parsing and the whole text is refused.
    return std::isfinite(real) && Add(real);
  }
  bool String(const char* text, unsigned length, bool) { return Add(std::string_view(text, length)); }

  bool StartArray() { return Open(false); }
  bool EndArray(unsigned) {
    List list;
    list.reserve(open_.back().entries.size());
    for (auto& [key, value] : open_.back().entries) list.push_back(std::move(value));
    // Popped before `Add`, which puts the finished list into whatever is on top: that must be the
    // container around it, not the list's own entry.
    open_.pop_back();
    return Add(std::move(list));
  }

  bool StartObject() { return Open(true); }
  bool Key(const char* text, unsigned length, bool) {
    // The empty value holds the place until the next `Add` at this level. In {"a":[1]} the 1 goes
    // into the array first, and the closed array then fills "a".
    open_.back().entries.emplace_back(std::string(text, length), Value());
    return true;
  }
  bool EndObject(unsigned) {
    Dict dict(std::move(open_.back().entries));
    open_.pop_back();
    return Add(std::move(dict));
  }

 private:
  struct Container {
    bool has_keys;
    std::vector<Dict::Entry> entries;
  };

  // A hundred arrays inside one another are read; the next one finds 100 open and is refused.
  bool Open(bool has_keys) {
    if (open_.size() == kMaxDepth) return false;  // ends the parsing
    open_.push_back({has_keys, {}});
    return true;
  }

  bool Add(Value value) {
    if (open_.empty()) {
      root_ = std::move(value);
    } else if (open_.back().has_keys) {
      open_.back().entries.back().second = std::move(value);
    } else {
      open_.back().entries.emplace_back(std::string(), std::move(value));
    }
    return true;
  }

  Value root_;
  std::vector<Container> open_;
};

using Writer = rapidjson::Writer<rapidjson::StringBuffer>;

std::string ValidUtf8(std::string_view text) {
  rapidjson::StringBuffer out;
  while (!text.empty()) {
    rapidjson::MemoryStream in(text.data(), text.size());
    const std::size_t length = out.GetSize();
    const bool valid = rapidjson::UTF8<>::Validate(in, out);
    // Validating also copies, so what a bad sequence has already put out is taken back before the
    // replacement goes in. Only one byte of it is then skipped: the bytes C3 41 give U+FFFD and
    // "A", and the letter isn't lost.
    if (!valid) {
      out.Pop(out.GetSize() - length);
      for (char c : std::string_view("\uFFFD")) out.Put(c);
    }
    text.remove_prefix(valid ? in.Tell() : 1);
  }
  return {out.GetString(), out.GetSize()};
}

// A condition that fails leads on to the last branch: a double that isn't finite, or a list or
// dict with 100 containers around it, is written as null there.
void Write(Writer& writer, const Value& value, std::size_t depth) {
  const auto text = [&](std::string_view text) {
    const std::string valid = ValidUtf8(text);
    writer.String(valid.data(), static_cast<unsigned>(valid.size()));
  };
  if (const auto* held = value.If<bool>()) {
    writer.Bool(*held);
  } else if (const auto* held = value.If<std::int64_t>()) {
    writer.Int64(*held);
  } else if (const auto* held = value.If<double>(); held && std::isfinite(*held)) {
    writer.Double(*held);
  } else if (const auto* held = value.If<std::string>()) {
    text(*held);
  } else if (const auto* held = value.If<List>(); held && depth < kMaxDepth) {
    writer.StartArray();
    for (const Value& each : *held) Write(writer, each, depth + 1);
    writer.EndArray();
  } else if (const auto* held = value.If<Dict>(); held && depth < kMaxDepth) {
    writer.StartObject();
    for (const auto& [key, each] : *held) {
      text(key);
      Write(writer, each, depth + 1);
    }
    writer.EndObject();
  } else {
    writer.Null();
  }
}

}  // namespace

std::optional<Value> ParseJson(std::string_view text) {
  using namespace rapidjson;
  // Iterative parsing keeps nested text off the call stack, numbers arrive as text in `RawNumber`,
  // and the parser stops after the first value so that the rest can be checked here.
  constexpr unsigned kFlags =
      kParseIterativeFlag | kParseValidateEncodingFlag | kParseNumbersAsStringsFlag | kParseStopWhenDoneFlag;
  MemoryStream in(text.data(), text.size());
  Reader reader;
  Builder builder;
  if (!reader.Parse<kFlags>(in, builder)) return std::nullopt;
  const std::string_view rest = text.substr(in.Tell());  // the parser would take a zero byte for the end
  // Only white space may follow: "{} " is accepted, "{} x" and a trailing zero byte are not.
  if (rest.find_first_not_of(" \t\r\n") != rest.npos) return std::nullopt;
  return builder.Take();
}

std::string ToJson(const Value& value) {
  rapidjson::StringBuffer out;
  Writer writer(out);
  Write(writer, value, 0);
  return {out.GetString(), out.GetSize()};
}

void PrintTo(const Value& value, std::ostream* out) { *out << ToJson(value); }
void PrintTo(const Dict& dict, std::ostream* out) { *out << ToJson(dict); }

}  // namespace platform
