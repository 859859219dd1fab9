#include "nolm/ryx/message.h"

#include <openssl/crypto.h>

#include <algorithm>
#include <utility>

#include "nolm/base/crypto.h"
#include "nolm/base/text.h"
#include "nolm/base/zip.h"
#include "nolm/ryx/short_id.h"

namespace nolm::ryx {
namespace {

bool HoldsLineEnd(std::string_view text) {
  return std::ranges::any_of(text, [](char c) { return c == '\r' || c == '\n' || c == '\0'; });
}

}  // namespace

void Mid::GenerateMid() {
  static ShortIds ids;
  id = ids.Next();
}

std::string Mid::Dumps() const { return base::Concat(id, " ", seq); }

bool Mid::Loads(std::string_view text) {
  const auto blank = text.find(' ');
  if (blank == std::string_view::npos || blank == 0 || HoldsLineEnd(text)) return false;
  // The number may have blanks and a sign before it, and nothing after it.
  auto digits = text.substr(blank + 1);
  digits.remove_prefix(std::min(digits.find_first_not_of(" \t\n\v\f\r"), digits.size()));
  std::int32_t number;
  if (!base::ParseInt(digits, &number) || number < 0 || number > 100) return false;
  id = text.substr(0, blank);
  seq = number;
  return true;
}

bool Message::IsHeaderName(std::string_view name) {
  return std::ranges::all_of(name, [](unsigned char c) {
    return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '-' || c == '_';
  });
}

bool Message::IsHeaderExistWithName(std::string_view name) const { return headers_.contains(name); }

std::string Message::GetHeaderValueByName(std::string_view name) const {
  const auto header = headers_.lower_bound(name);
  return header != headers_.end() && header->first == name ? header->second : "";
}

void Message::AddHeader(std::string_view name, std::string_view value) {
  if (name == Header::MID || name == Header::LEN || name == Header::ZIP) return;
  if (name.empty() || value.empty() || HoldsLineEnd(value) || !IsHeaderName(name)) return;
  headers_.emplace(name, value);
}

void Message::SetHeader(std::string_view name, std::string_view value) {
  if (HoldsLineEnd(value)) return;
  RemoveHeaderByName(name);
  AddHeader(name, value);
}

void Message::RemoveHeaderByName(std::string_view name) {
  const auto [begin, end] = headers_.equal_range(name);
  headers_.erase(begin, end);
}

std::set<std::string> Message::GetHeaderNames() const {
  std::set<std::string> names;
  for (const auto& header : headers_) names.insert(header.first);
  return names;
}

std::vector<std::string> Message::GetHeaderValues(std::string_view name) const {
  std::vector<std::string> values;
  for (auto [header, end] = headers_.equal_range(name); header != end; ++header)
    values.push_back(header->second);
  return values;
}

void Message::set_headers(const Headers& headers) {
  const Headers copy = headers;  // they may be our own
  headers_.clear();
  for (const auto& [name, value] : copy) AddHeader(name, value);
}

std::string Message::Dumps(bool with_body) const {
  std::string frame = StartLine();
  frame.reserve(frame.size() + 64 * (headers_.size() + 3) + (with_body ? body.size() : 0));
  const auto add_line = [&frame](std::string_view name, std::string_view value) {
    frame += name;
    frame += ':';
    frame += value;
    frame += Header::LF;
  };
  frame += Header::LF;
  add_line(Header::MID, mid.Dumps());
  for (const auto& [name, value] : headers_) add_line(name, value);

  if (body.empty()) return frame += Header::LF;
  std::optional<std::string> packed;
  if (!zip && body.size() >= CompressThreshold) packed = base::Compress(body, zip_level);
  const std::string& sent = packed ? *packed : body;
  if (zip || packed) add_line(Header::ZIP, Header::V_TRUE);
  add_line(Header::LEN, std::to_string(sent.size()));
  if (with_body) {
    frame += Header::LF;
    frame += sent;
  }
  return frame;
}

Request::Request(std::string uri)
    : Message(Type::kRequest), uri(HoldsLineEnd(uri) ? std::string() : std::move(uri)) {
  GenerateMid();
}

Request::~Request() { OPENSSL_cleanse(body.data(), body.size()); }

std::string Request::StartLine() const { return base::Concat(Header::RYX, " ", uri); }

std::string Request::ToString() const {
  return base::Concat(base::Printable(uri), ", mid=", mid.Dumps(), ", len=", body.size());
}

const std::string& Request::cache_key() {
  if (enable_cache && cache_key_.empty()) cache_key_ = base::Md5Hex(body);
  return cache_key_;
}

std::string Response::StartLine() const { return std::to_string(code); }

std::string Response::ToString() const {
  auto text = base::Concat("code=", code, ", mid=", mid.Dumps(), ", len=", body.size());
  if (local_error.local) text += ", local_error=" + local_error.ToString();
  return text;
}

}  // namespace nolm::ryx
