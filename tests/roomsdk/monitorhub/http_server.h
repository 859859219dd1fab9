// A log service on loopback: takes one request after the other and keeps them.
#pragma once
#include <arpa/inet.h>
#include <lz4.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

class HttpServer {
 public:
  struct Request {
    std::string line;
    std::map<std::string, std::string> headers;  // names in lower case
    std::string body;                            // as it was before compression
    std::string sent_body;
  };
  /// The answer's text; an empty one closes the connection instead.
  using Answer = std::function<std::string(const Request&)>;

  static constexpr const char* kOk = "HTTP/1.1 200 OK\r\nContent-Length: 0\r\nX-Log-RequestId: 1\r\n\r\n";

  explicit HttpServer(Answer answer = [](const Request&) { return kOk; }) : answer_(std::move(answer)) {
    listener_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    if (bind(listener_, reinterpret_cast<sockaddr*>(&address), size) != 0 || listen(listener_, 64) != 0)
      abort();
    getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
    port_ = ntohs(address.sin_port);
    thread_ = std::thread([this] { Run(); });
  }
  ~HttpServer() {
    shutdown(listener_, SHUT_RDWR);
    thread_.join();
    close(listener_);
  }

  std::uint16_t port() const { return port_; }
  std::string address() const { return "127.0.0.1:" + std::to_string(port_); }

  /// The requests so far, once there are `count`; fewer after half a minute.
  std::vector<Request> Wait(std::size_t count) {
    std::unique_lock lock(mutex_);
    changed_.wait_for(lock, std::chrono::seconds(30), [&] { return requests_.size() >= count; });
    return requests_;
  }

 private:
  void Run() {
    for (int connection; (connection = accept(listener_, nullptr, nullptr)) >= 0; close(connection)) {
      Request request;
      if (!Read(connection, &request)) continue;
      const std::string answer = answer_(request);
      {
        const std::lock_guard lock(mutex_);
        requests_.push_back(std::move(request));
      }
      changed_.notify_all();
      if (send(connection, answer.data(), answer.size(), MSG_NOSIGNAL) < 0) continue;
    }
  }

  static bool Read(int connection, Request* request) {
    std::string text;
    std::size_t head = std::string::npos, length = 0;
    for (char buffer[65536]; head == std::string::npos || text.size() < head + 4 + length;) {
      const ssize_t size = recv(connection, buffer, sizeof buffer, 0);
      if (size <= 0) return false;
      text.append(buffer, static_cast<std::size_t>(size));
      if (head != std::string::npos || (head = text.find("\r\n\r\n")) == std::string::npos) continue;
      for (std::size_t at = text.find("\r\n") + 2; at < head + 2; at = text.find("\r\n", at) + 2) {
        const std::size_t colon = text.find(':', at);
        std::string name = text.substr(at, colon - at);
        std::transform(name.begin(), name.end(), name.begin(),
                       [](unsigned char c) { return std::tolower(c); });
        std::string value = text.substr(colon + 1, text.find("\r\n", at) - colon - 1);
        request->headers[name] = value.starts_with(' ') ? value.substr(1) : value;
      }
      length = std::stoul(request->headers["content-length"]);
    }
    request->line = text.substr(0, text.find("\r\n"));
    request->sent_body = text.substr(head + 4);
    request->body.resize(std::stoul(request->headers["x-log-bodyrawsize"]));
    const int raw = LZ4_decompress_safe(request->sent_body.data(), request->body.data(),
                                        static_cast<int>(length), static_cast<int>(request->body.size()));
    request->body.resize(std::max(raw, 0));
    return true;
  }

  const Answer answer_;
  int listener_ = -1;
  std::uint16_t port_ = 0;
  std::mutex mutex_;
  std::condition_variable changed_;
  std::vector<Request> requests_;
  std::thread thread_;
};

/// What a log group holds.
struct Log {
  std::int64_t time = 0;
  std::map<std::string, std::string> fields;
};

class LogGroupReader {
 public:
  static std::vector<Log> Logs(std::string_view group) {
    std::vector<Log> logs;
    Each(group, [&](int field, std::string_view log, std::uint64_t) {
      if (field != 1) return;
      Log& read = logs.emplace_back();
      Each(log, [&](int part, std::string_view pair, std::uint64_t number) {
        if (part == 1) read.time = static_cast<std::int64_t>(number);
        std::string key_and_value[3];
        if (part == 2)
          Each(pair, [&](int i, std::string_view text, std::uint64_t) { key_and_value[i] = text; });
        if (part == 2) read.fields[key_and_value[1]] = key_and_value[2];
      });
    });
    return logs;
  }

  static std::size_t Count(std::string_view group) {
    std::size_t count = 0;
    Each(group, [&](int field, std::string_view, std::uint64_t) { count += field == 1; });
    return count;
  }

 private:
  static std::uint64_t Number(std::string_view* from) {
    std::uint64_t value = 0;
    for (int shift = 0; !from->empty(); shift += 7) {
      const auto byte = static_cast<unsigned char>(from->front());
      from->remove_prefix(1);
      value |= std::uint64_t{byte & 0x7fu} << shift;
      if (byte < 0x80) break;
    }
    return value;
  }
  template <class Call>
  static void Each(std::string_view message, Call call) {
    while (!message.empty()) {
      const std::uint64_t tag = Number(&message), value = Number(&message);
      const std::string_view bytes = message.substr(0, (tag & 7) == 2 ? value : 0);
      message.remove_prefix(bytes.size());
      call(static_cast<int>(tag >> 3), bytes, value);
    }
  }
};
