#include "nolm/base/uri.h"

#include <algorithm>
#include <cctype>
#include <utility>

#include "nolm/base/crypto.h"
#include "nolm/base/text.h"

namespace nolm::base {
namespace {

// Takes the text up to one of the separators; the rest begins with it, or is empty.
std::string_view Cut(std::string_view* rest, std::string_view separators) {
  const std::string_view front = rest->substr(0, rest->find_first_of(separators));
  rest->remove_prefix(front.size());
  return front;
}

int DefaultPort(std::string scheme) {
  std::transform(scheme.begin(), scheme.end(), scheme.begin(),
                 [](unsigned char c) { return std::tolower(c); });
  return scheme == "https" || scheme == "tls" ? 443 : 80;
}

std::multimap<std::string, std::string> ReadParameters(std::string_view query) {
  std::multimap<std::string, std::string> parameters;
  while (!query.empty()) {
    std::string_view pair = Cut(&query, "&");
    if (!query.empty()) query.remove_prefix(1);
    const auto name = UrlDecode(Trim(Cut(&pair, "=")));
    if (!pair.empty()) pair.remove_prefix(1);
    const std::string_view value = Trim(pair);
    const auto decoded = value.empty() ? std::string() : UrlDecode(value);
    if (name && decoded) parameters.emplace(*name, *decoded);
  }
  return parameters;
}

}  // namespace

bool Uri::Parse(std::string_view text) {
  *this = Uri();
  const std::size_t colon = text.find("://");
  const bool has_scheme = colon != text.npos && colon > 0;
  if (colon != text.npos) {
    scheme = text.substr(0, colon);
    text.remove_prefix(colon + 3);
  }

  std::string_view authority = Cut(&text, "/?#");
  if (const std::size_t at = authority.rfind('@'); at != authority.npos) {
    std::string_view login = authority.substr(0, at);
    user = Cut(&login, ":");
    if (!login.empty()) password = login.substr(1);
    authority.remove_prefix(at + 1);
  }
  const bool is_ipv6 = authority.starts_with('[') && authority.find(']') != authority.npos;
  if (is_ipv6) {
    authority.remove_prefix(1);
    host = Cut(&authority, "]");
    authority.remove_prefix(1);
  } else {
    host = Cut(&authority, ":");
  }
  const bool has_port = authority.starts_with(':');
  port = has_port ? ToInt(authority.substr(1)) : 0;
  const bool port_reads = has_port ? port >= 1 : !is_ipv6;
  if (port < 1) port = DefaultPort(scheme);

  path = Cut(&text, "?#");
  if (text.starts_with('?')) {
    text.remove_prefix(1);
    query = Cut(&text, "#");
    parameters = ReadParameters(query);
  }
  if (!text.empty()) fragment = text.substr(1);
  return has_scheme && !host.empty() && port_reads;
}

std::string Uri::Dumps() const {
  const bool is_ipv6 = host.find(':') != host.npos;
  std::string out = is_ipv6 ? Concat(scheme, "://[", host, "]") : Concat(scheme, "://", host);
  if (port != DefaultPort(scheme)) Append(out, Concat(':', port));
  out += path;
  char separator = '?';
  for (const auto& [name, value] : parameters)
    out += Concat(std::exchange(separator, '&'), UrlEncode(name), '=', UrlEncode(value));
  return out;
}

std::string Uri::GetParameter(const std::string& name, std::string fallback) const {
  const auto found = parameters.lower_bound(name);
  return found == parameters.end() || found->first != name ? fallback : found->second;
}

void Uri::SetParameter(const std::string& name, std::string value) {
  parameters.erase(name);
  parameters.emplace(name, std::move(value));
}

}  // namespace nolm::base
