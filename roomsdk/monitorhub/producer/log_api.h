// The signed upload of one package, and what the log service's answer means.
#pragma once
#include <cstdint>
#include <string>

#include "roomsdk/monitorhub/producer/log_group.h"

struct log_credentials {
  std::string access_id, access_key, security_token;
  bool operator==(const log_credentials&) const = default;
};

struct log_post_options {
  int connect_timeout_sec = 3, send_timeout_sec = 15;
  std::int64_t time = 0;  // Unix seconds of the request's date
};

struct post_log_result {
  int status = 0;  // 0: no answer
  std::string error_message, request_id;
};

enum class log_send_result {
  ok,
  network_error,
  quota_error,
  unauthorized,
  server_error,
  discard_error,
  time_error,
  not_found
};

std::string md5_to_string(std::string_view bytes);  // 32 upper-case digits

/// Waits for the answer.
post_log_result post_logs_from_lz4buf(const std::string& endpoint, const log_credentials& credentials,
                                      const std::string& project, const std::string& logstore,
                                      const lz4_log_buf& package, const log_post_options& options);

log_send_result SendStatusToResult(const post_log_result& result);
