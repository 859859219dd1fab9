/*
 * Races non-blocking TCP connects against each other and keeps the first that completes. Each turn
 * of the loop either starts one attempt or waits until a socket is ready, an attempt has run out
 * of time, the next start is due or the breaker is broken. It runs wholly on the caller's thread,
 * which also hears of the failures through on_failed.
 */
#include "nolm/pellum/connect.h"

#include <errno.h>
#include <sys/socket.h>

#include <algorithm>
#include <utility>
#include <vector>

namespace pellum::comm {
namespace {

struct Attempt {
  std::size_t index;
  Socket socket;
  Clock::time_point start;
};

int PendingError(const Socket& socket) {
  // A non-blocking connect leaves its outcome in SO_ERROR once the socket is ready; 0 means
  // connected.
  int error = 0;
  socklen_t size = sizeof error;
  return getsockopt(socket.fd(), SOL_SOCKET, SO_ERROR, &error, &size) == 0 ? error : errno;
}

std::chrono::milliseconds Since(Clock::time_point start) {
  return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start);
}

}  // namespace

ConnectResult Connect(std::span<const SocketAddress> addresses, const ConnectPace& pace,
                      const SocketBreaker& breaker, const std::function<void(std::size_t, int)>& on_failed) {
  const auto begin = Clock::now();
  ConnectResult result;
  std::vector<Attempt> attempts;  // those under way, in the order of their start
  std::size_t next = 0;
  Clock::time_point next_start;

  const auto fail = [&](std::size_t index, int error) {
    result.error = ErrorNumber(error);
    on_failed(index, result.error);
  };

  while (next < addresses.size() || !attempts.empty()) {
    const auto now = Clock::now();
    const bool may_start = next < addresses.size() && attempts.size() < pace.max_attempts;
    // With nothing open the interval doesn't hold back the next address. By the defaults, if
    // address 0 is refused after 1 s, address 1 starts at once, and address 2 at 5 s if 1 is still
    // open.
    if (may_start && (now >= next_start || attempts.empty())) {
      const SocketAddress& address = addresses[next];
      Socket socket(::socket(address.get()->sa_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
      next_start = now + pace.interval;
      result.tried = static_cast<int>(next + 1);
      if (socket && (connect(socket.fd(), address.get(), address.size()) == 0 || errno == EINPROGRESS)) {
        attempts.push_back({next, std::move(socket), now});
      } else {
        fail(next, errno);
      }
      ++next;
      continue;
    }

    // At max_attempts next_start is left out: once it had passed, the wait would end at once,
    // again and again.
    auto until = may_start ? next_start : Clock::time_point::max();
    std::vector<pollfd> watched{breaker.Watch()};
    for (const Attempt& attempt : attempts) {
      until = std::min(until, attempt.start + pace.timeout);
      watched.push_back({attempt.socket.fd(), POLLOUT, 0});
    }
    Wait(watched, until);
    if (watched[0].revents) break;

    const auto woken = Clock::now();
    for (std::size_t i = 0; i < attempts.size(); ++i) {
      Attempt& attempt = attempts[i];
      const bool ready = watched[i + 1].revents != 0;
      if (!ready && woken < attempt.start + pace.timeout) continue;
      const std::size_t index = attempt.index;
      const int error = ready ? PendingError(attempt.socket) : ETIMEDOUT;
      if (error == 0) {
        // Those that failed earlier in this pass have an empty socket and were reported already.
        for (const Attempt& other : attempts) {
          if (other.index < index && other.socket) on_failed(other.index, kTimeoutError);
        }
        result.socket = std::move(attempt.socket);
        result.index = static_cast<int>(index);
        result.error = 0;
        result.rtt = Since(attempt.start);
        result.cost = Since(begin);
        return result;
      }
      // Only emptied here and erased after the loop, so that watched[i + 1] still belongs to
      // attempts[i].
      attempt.socket = {};
      fail(index, error);
    }
    std::erase_if(attempts, [](const Attempt& attempt) { return !attempt.socket; });
  }
  result.cost = Since(begin);
  return result;
}

}  // namespace pellum::comm
