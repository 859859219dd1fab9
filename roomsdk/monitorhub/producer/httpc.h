// The log producer's HTTP client: one exchange at a time and thread, over plain TCP.
#pragma once
#include <chrono>
#include <string>
#include <string_view>
#include <system_error>
#include <utility>
#include <vector>

/// A request, and afterwards its answer.
struct qloxsdk_httpc {
  using Headers = std::vector<std::pair<std::string, std::string>>;

  bool verbose = false;  // requests and answers go to the log, secrets masked
  bool post = false;
  std::string host;  // a name or an address; with ":PORT" unless that is 80
  std::string target;
  std::chrono::milliseconds connect_timeout, total_timeout;  // the first covers the look-up of the name
  Headers headers;                                           // sent in this order
  std::string body;

  std::error_code error;
  int status = 0;
  Headers answer_headers;
  std::string answer_body;
};

/// Requests are answered between these two; several users count themselves in. When the last has gone,
/// requests that are under way end with an error.
void qloxsdk_httpc_init();
void qloxsdk_httpc_uninit();

/// Timeouts that aren't above 0 become 3 and 15 seconds; the total is never less than the one for connecting.
qloxsdk_httpc qloxsdk_httpc_ctx_new(bool verbose, bool post, std::string_view host, std::string_view target,
                                    int connect_timeout_sec, int send_timeout_sec);
/// Replaces a header of the same name. An empty value is not sent.
void qloxsdk_httpc_ctx_set_request_header(qloxsdk_httpc* context, std::string_view name,
                                          std::string_view value);
/// Waits for the answer. False without one; then `error` says why.
bool qloxsdk_httpc_do_request(qloxsdk_httpc* context);
