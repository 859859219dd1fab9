// What every owner of a thread does with it.
#pragma once
#include <pthread.h>

#include <string>
#include <thread>

namespace nolm::base {

/// The kernel keeps the first 15 bytes, and refuses longer names.
inline void NameThisThread(const std::string& name) {
  pthread_setname_np(pthread_self(), name.substr(0, 15).c_str());
}

/// Waits for the thread's end. A thread can't wait for its own: it then goes on alone, and has to hold
/// whatever it still needs. Answers whether it has ended.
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
