#include "roomsdk/monitorhub/producer/log_api.h"

#include <boost/algorithm/string/predicate.hpp>
#include <ctime>

#include "nolm/base/crypto.h"
#include "nolm/base/text.h"
#include "roomsdk/monitorhub/producer/httpc.h"
#include "roomsdk/monitorhub/producer/inner_log.h"

using nolm::base::Concat;

namespace {

// "Mon, 01 Jan 2024 00:00:00 GMT", whatever language the host application has set.
std::string HttpDate(std::int64_t unix_time) {
  const std::time_t time = unix_time;
  std::tm utc{};
  gmtime_r(&time, &utc);
  constexpr const char* kDays[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
  constexpr const char* kMonths[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                     "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
  char rest[32];
  std::strftime(rest, sizeof rest, " %Y %H:%M:%S GMT", &utc);
  return Concat(kDays[utc.tm_wday], utc.tm_mday < 10 ? ", 0" : ", ", utc.tm_mday, " ", kMonths[utc.tm_mon],
                rest);
}

}  // namespace

std::string md5_to_string(std::string_view bytes) {
  std::string digits = nolm::base::Md5Hex(bytes);
  for (char& c : digits)
    if (c >= 'a') c -= 'a' - 'A';
  return digits;
}

post_log_result post_logs_from_lz4buf(const std::string& endpoint, const log_credentials& credentials,
                                      const std::string& project, const std::string& logstore,
                                      const lz4_log_buf& package, const log_post_options& options) {
  const std::string target = Concat("/logstores/", logstore, "/shards/lb");
  const std::string date = HttpDate(options.time);
  const std::string digest = md5_to_string(package.bytes);

  // The service's own headers are signed, in the order of their names.
  std::string signed_headers;
  if (!credentials.security_token.empty())
    signed_headers += Concat("x-zeb-security-token:", credentials.security_token, "\n");
  signed_headers += Concat("x-log-apiversion:0.6.0\nx-log-bodyrawsize:", package.raw_length, "\n");
  if (package.compressed) signed_headers += "x-log-compresstype:lz4\n";
  signed_headers += "x-log-signaturemethod:hmac-sha1\n";
  const std::string signature = nolm::base::Base64Encode(nolm::base::HmacSha1(
      credentials.access_key,
      Concat("POST\n", digest, "\napplication/x-protobuf\n", date, "\n", signed_headers, target)));

  qloxsdk_httpc http = qloxsdk_httpc_ctx_new(producer_log_level >= LOG_PRODUCER_LEVEL_TRACE, true, endpoint,
                                             target, options.connect_timeout_sec, options.send_timeout_sec);
  const std::pair<const char*, std::string> headers[] = {
      {"Content-Type", "application/x-protobuf"},
      {"x-log-apiversion", "0.6.0"},
      {"x-log-compresstype", package.compressed ? "lz4" : ""},
      {"x-zeb-security-token", credentials.security_token},
      {"x-log-signaturemethod", "hmac-sha1"},
      {"Date", date},
      {"Content-MD5", digest},
      {"Content-Length", std::to_string(package.bytes.size())},
      {"x-log-bodyrawsize", std::to_string(package.raw_length)},
      {"Host", Concat(project, ".", endpoint)},
      {"Authorization", Concat("LOG ", credentials.access_id, ":", signature)},
      {"User-Agent", "log-c-lite_0.1.0"},
  };
  for (const auto& [name, value] : headers) qloxsdk_httpc_ctx_set_request_header(&http, name, value);
  http.body = package.bytes;

  post_log_result result;
  if (!qloxsdk_httpc_do_request(&http)) {
    result.error_message = http.error.message();
    return result;
  }
  result.status = http.status;
  result.error_message = std::move(http.answer_body);
  for (const auto& [name, value] : http.answer_headers)
    if (boost::algorithm::istarts_with(name, "x-log-")) result.request_id = Concat(name, ":", value);
  return result;
}

log_send_result SendStatusToResult(const post_log_result& result) {
  if (result.status >= 200 && result.status < 300) return log_send_result::ok;
  if (result.status <= 0) return log_send_result::network_error;
  // Without an id the answer isn't the service's own.
  if (result.status >= 500 || result.request_id.empty()) return log_send_result::server_error;
  if (result.status == 401) return log_send_result::unauthorized;
  if (result.status == 404) return log_send_result::not_found;
  if (result.status == 403) return log_send_result::quota_error;
  if (result.error_message.find("RequestTimeExpired") != std::string::npos)
    return log_send_result::time_error;
  return log_send_result::discard_error;
}
