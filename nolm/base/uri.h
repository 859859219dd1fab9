// The addresses that servers, settings and discovery hand out.
#pragma once
#include <map>
#include <string>
#include <string_view>

namespace nolm::base {

/// "scheme://user:password@host:port/path?name=value#fragment"; all but the host may be missing.
struct Uri {
  Uri() = default;
  explicit Uri(std::string_view text) { Parse(text); }

  /// False without a scheme or a host, with a port below 1, and for an IPv6 host without a port. Host and
  /// port are filled all the same, as far as they can be read: some lists hold a bare "host:port".
  bool Parse(std::string_view text);
  /// Scheme, host, port unless it is the scheme's default, path, and the parameters by name.
  std::string Dumps() const;

  /// The first of that name.
  std::string GetParameter(const std::string& name, std::string fallback = {}) const;
  /// Takes the place of all of that name.
  void SetParameter(const std::string& name, std::string value);

  std::string scheme, user, password;
  std::string host;  // an IPv6 address without its brackets
  int port = 0;      // 443 for "https" and "tls", 80 for other schemes, unless there is one
  std::string path;  // with its "/"
  std::string query;
  std::multimap<std::string, std::string> parameters;  // of the query, decoded
  std::string fragment;
};

}  // namespace nolm::base
