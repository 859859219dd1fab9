// The engine's threads, apart from its main one and those of the links.
#pragma once
#include <functional>
#include <map>
#include <memory>
#include <mutex>

#include "nolm/base/task_loop.h"

namespace tessmar::kqv {

/// Threads by their number. Each starts with its first task.
class KQVThreadService {
 public:
  enum Type : int { kBusiness = 1, kCallback = 2, kIo = 4, kTimer = 8 };

  KQVThreadService();
  ~KQVThreadService() { Stop(); }

  /// From any thread. Tasks of one type run in the order in which they came, tasks of two types side by side.
  void RunTask(int type, std::function<void()> task);
  /// Ends the threads behind what was posted, the callbacks last. Later tasks die unrun.
  void Stop();

 private:
  std::mutex mutex_;
  std::map<int, std::shared_ptr<nolm::base::TaskLoop>> threads_{
      {kIo, {}}, {kBusiness, {}}, {kTimer, {}}, {kCallback, {}}};
};

}  // namespace tessmar::kqv
