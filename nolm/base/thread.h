// What every owner of a thread does with it.
#pragma once
#include <pthread.h>
#include <signal.h>

#include <string>
#include <system_error>
#include <thread>
#include <utility>

#include "nolm/base/guarded.h"

namespace nolm::base {

/// Whether the caller is on one of this library's threads. Whoever ends an engine waits for them, unless it
/// is one of them. The host's main queue is none: it belongs to the platform's library, which has its own
/// copy.
inline thread_local bool on_sdk_thread = false;

/// The kernel keeps the first 15 bytes, and refuses longer names.
inline void NameThisThread(const std::string& name) {
  pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());
}

/// OpenSSL writes to sockets whose peer may have gone. The signal stays as it is for the host's own threads.
inline void BlockSigpipeOnThisThread() {
  sigset_t signals;
  sigemptyset(&signals);
  sigaddset(&signals, SIGPIPE);
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

/// Runs `body` on a new thread, and logs an exception out of it. False when the system refuses the thread:
/// that is a failed request, never the end of the host's process.
template <class Body>
[[nodiscard]] bool StartThread(std::thread* thread, std::string name, Body body) {
  try {
    *thread = std::thread([name = std::move(name), body = std::move(body)]() mutable {
      NameThisThread(name);
      BlockSigpipeOnThisThread();
      on_sdk_thread = true;
      Guarded(name, body);
    });
    return true;
  } catch (const std::system_error&) {
    return false;
  }
}

/// Waits for the thread's end. A thread can't wait for its own: it then goes on alone, and has to hold
/// whatever it still needs. Returns whether it has ended.
inline bool JoinOrDetach(std::thread& thread) {
  if (!thread.joinable()) return true;
  if (thread.get_id() == std::this_thread::get_id()) {
    thread.detach();
    return false;
  }
  thread.join();
  return true;
}

}  // namespace nolm::base
