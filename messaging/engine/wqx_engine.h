// The messaging engine as the room layers see it. There is at most one in a process; it stands in one slot.
#pragma once
#include <memory>

#include "messaging/engine/wqx_types.h"

namespace nolm::ryx {
class UserAgent;
}

namespace tessmar::wqx {

class WQXUtListener;
class WQXUtService {
 public:
  virtual ~WQXUtService() = default;
  virtual bool AddListener(const std::shared_ptr<WQXUtListener>& listener) = 0;
  virtual bool RemoveListener(const std::shared_ptr<WQXUtListener>& listener) = 0;
  virtual void RemoveAllListeners() = 0;
};

/// A user's long-link service.
class XOJRYXService {
 public:
  virtual ~XOJRYXService() = default;
  virtual std::shared_ptr<nolm::ryx::UserAgent> GetUserAgent() = 0;  // empty before there is one
};

class WQXManagerEx {
 public:
  virtual ~WQXManagerEx() = default;
  virtual std::shared_ptr<XOJRYXService> GetRYXService() = 0;
};

class WQXEngineEx {
 public:
  virtual ~WQXEngineEx() = default;
  virtual std::shared_ptr<WQXManagerEx> GetWQXManagerEx(const WQXUserId& user) = 0;
};

/// The engine of the process, or none. The slot owns it together with those who hold it.
std::shared_ptr<WQXEngineEx> GetWQXEngine();
void SetWQXEngine(std::shared_ptr<WQXEngineEx> engine);

}  // namespace tessmar::wqx
