#include "nolm/idl/json.h"

#include <rapidjson/document.h>
#include <rapidjson/writer.h>

#include <charconv>
#include <cmath>

#include "nolm/base/text.h"

namespace nolm::idl {
namespace {

using rapidjson::Value;

std::string_view View(const Value& text) { return {text.GetString(), text.GetStringLength()}; }

// ---- Writing ----

struct Sink {
  using Ch = char;
  void Put(char c) { out += c; }
  void Flush() {}
  std::string& out;
};

class JsonEncoder : public Encoder {
 public:
  explicit JsonEncoder(std::string* out) : sink_{*out}, writer_(sink_) {}

  void Bool(bool value) override { writer_.Bool(value); }
  void Int(std::int64_t value) override { writer_.Int64(value); }
  void Float(float value) override {  // six digits, whatever the locale; JSON has no infinity
    char text[16];
    const float finite = std::isfinite(value) ? value : 0;
    const char* end = std::to_chars(text, std::end(text), finite, std::chars_format::general, 6).ptr;
    writer_.RawValue(text, end - text, rapidjson::kNumberType);
  }
  void String(const std::string& value) override { writer_.String(value.data(), value.size()); }
  void BeginList(std::size_t) override { writer_.StartArray(); }
  void EndList() override { writer_.EndArray(); }
  void BeginMap(std::size_t) override { writer_.StartObject(); }
  void EndMap() override { writer_.EndObject(); }
  void Field(std::size_t, std::string_view name) override { writer_.Key(name.data(), name.size()); }
  bool writes_unset() const override { return true; }

 private:
  Sink sink_;
  rapidjson::Writer<Sink> writer_;
};

class IndexJsonEncoder final : public JsonEncoder {
 public:
  using JsonEncoder::JsonEncoder;
  void Field(std::size_t index, std::string_view) override { String(std::to_string(index)); }
  bool writes_unset() const override { return false; }
};

// ---- Reading ----

// Does not recurse, so that no text can use up the stack.
template <unsigned kFlags, class Reader>
bool ReadDocument(const Input& input, ReadFunction read) {
  using namespace rapidjson;
  const std::string_view text = input.bytes;
  Document document;
  document.Parse<kFlags | kParseIterativeFlag | kParseValidateEncodingFlag>(text.data(), text.size());
  const bool ends_early = text.find('\0') != text.npos;  // the parser takes a zero byte for the end
  if (document.HasParseError() || ends_early) return false;
  Budget budget(input);
  Reader reader(document, budget);
  return budget.Spend(document.GetAllocator().Size()) && read(reader);
}

// Expects numbers to be parsed as strings: every scalar then has the text that it was written as.
class JsonDecoder final : public Decoder {
 public:
  JsonDecoder(const Value& value, Budget& budget) : Decoder(budget), value_(value) {}

  bool Bool(bool* value) override {
    const std::string_view text = Trimmed();
    *value = text == "true" || text == "1";
    return *value || text == "false" || text == "0" || Empty();
  }
  bool Int(std::int64_t* value) override { return Number(value); }
  bool Float(float* value) override {  // a number too small for it is 0, one too large is refused
    double wide;
    if (!Number(&wide)) return false;
    *value = static_cast<float>(wide);
    return std::isfinite(*value);
  }
  bool String(std::string* value) override {
    *value = Text();
    return true;
  }
  bool Skip() override { return true; }

  bool List(FunctionRef<bool(Decoder&)> read) override {
    return Map([&read](const std::string&, Decoder& item) { return read(item); });
  }
  bool Map(FunctionRef<bool(const std::string&, Decoder&)> read) override {
    if (value_.IsArray())
      for (const Value& value : value_.GetArray())
        if (JsonDecoder item(value, budget_); !read("", item)) return false;
    if (value_.IsObject())
      for (const auto& member : value_.GetObject())
        if (JsonDecoder value(member.value, budget_); !read(std::string(View(member.name)), value))
          return false;
    return true;
  }
  bool Model(std::span<const std::string_view> names,
             FunctionRef<bool(std::size_t, Decoder&)> read) override {
    if (!value_.IsObject()) return true;
    for (std::size_t i = 0; i < names.size(); ++i) {
      const auto member = value_.FindMember(Value(rapidjson::StringRef(names[i].data(), names[i].size())));
      if (member == value_.MemberEnd()) continue;
      if (JsonDecoder field(member->value, budget_); !read(i, field)) return false;
    }
    return true;
  }

 private:
  std::string_view Text() const {
    if (value_.IsString()) return View(value_);
    if (value_.IsBool()) return value_.GetBool() ? "true" : "false";
    return value_.IsNull() ? "null" : "";
  }
  std::string_view Trimmed() const { return base::Trim(Text()); }
  bool Empty() const {
    if (value_.IsObject()) return value_.ObjectEmpty();
    if (value_.IsArray()) return value_.Empty();
    return Text().empty();
  }
  template <class T>
  bool Number(T* value) const {
    *value = 0;
    if (Empty()) return true;
    const std::string_view text = Trimmed();
    const bool plus = text.starts_with('+') && !text.starts_with("+-");
    const auto [end, error] = std::from_chars(text.begin() + plus, text.end(), *value);
    return error == std::errc() && end == text.end();
  }

  const Value& value_;
};

class IndexJsonDecoder final : public Decoder {
 public:
  IndexJsonDecoder(const Value& value, Budget& budget) : Decoder(budget), value_(value) {}

  bool Bool(bool* value) override {
    if (value_.IsBool()) *value = value_.GetBool();
    return value_.IsBool();
  }
  bool Int(std::int64_t* value) override {
    if (value_.IsInt64()) *value = value_.GetInt64();
    return value_.IsInt64();
  }
  bool Float(float* value) override {
    if (value_.IsNumber()) *value = value_.GetFloat();
    return value_.IsNumber();
  }
  bool String(std::string* value) override {
    if (value_.IsString()) *value = View(value_);
    return value_.IsString();
  }
  bool Skip() override { return true; }

  bool List(FunctionRef<bool(Decoder&)> read) override {
    if (!value_.IsArray()) return false;
    for (const Value& value : value_.GetArray())
      if (IndexJsonDecoder item(value, budget_); !read(item)) return false;
    return true;
  }
  bool Map(FunctionRef<bool(const std::string&, Decoder&)> read) override {
    if (!value_.IsObject()) return false;
    for (const auto& member : value_.GetObject())
      if (IndexJsonDecoder value(member.value, budget_); !read(std::string(View(member.name)), value))
        return false;
    return true;
  }
  bool Model(std::span<const std::string_view> names,
             FunctionRef<bool(std::size_t, Decoder&)> read) override {
    if (!value_.IsObject()) return false;
    for (std::size_t i = 0; i < names.size(); ++i) {
      const auto member = value_.FindMember(std::to_string(i).c_str());
      if (member == value_.MemberEnd()) continue;
      if (IndexJsonDecoder field(member->value, budget_); !read(i, field)) return false;
    }
    return true;
  }

 private:
  const Value& value_;
};

}  // namespace

void WriteJson(std::string* out, WriteFunction write) {
  JsonEncoder encoder(out);
  write(encoder);
}

bool ReadJson(const Input& text, ReadFunction read) {
  return ReadDocument<rapidjson::kParseNumbersAsStringsFlag, JsonDecoder>(text, read);
}

void WriteIndexJson(std::string* out, WriteFunction write) {
  IndexJsonEncoder encoder(out);
  write(encoder);
}

bool ReadIndexJson(const Input& text, ReadFunction read) {
  return ReadDocument<0, IndexJsonDecoder>(text, read);
}

}  // namespace nolm::idl
