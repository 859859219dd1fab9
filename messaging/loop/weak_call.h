// Calls to objects that may be gone by then, with a log line that says so.
#pragma once
#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "messaging/loop/log_message.h"

namespace zunaloop {

/// A line that is written when the last copy goes, unless it was disarmed. Nothing is built below the level.
///   runner->Post(WeakBind(LateLine(kWarning, "service is gone"), &Service::Reload, weak_service, id));
class LateLine {
 public:
  template <class... Args>
  explicit LateLine(int severity, nolm::base::At place, const Args&... rest) {
    if (ShouldCreateLogMessage(severity))
      line_ = std::make_shared<Line>(severity, place, nolm::base::Concat(place.text, rest...));
  }

  void Disarm() const {
    if (line_) line_->armed = false;
  }

 private:
  struct Line {
    Line(int severity, const nolm::base::At& place, std::string text)
        : severity(severity), place(place), text(std::move(text)) {}
    ~Line() {
      if (armed && ShouldCreateLogMessage(severity)) WriteLogLine(severity, place, text);
    }

    const int severity;
    const nolm::base::At place;
    const std::string text;
    std::atomic<bool> armed = true;
  };

  std::shared_ptr<Line> line_;
};

/// Calls a member of the object at once, or answers `fallback` when the object is gone.
template <class Result, class Member, class T, class... Args>
Result WeakCall(const LateLine& line, Result fallback, Member member, const std::weak_ptr<T>& object,
                Args&&... args) {
  const std::shared_ptr<T> alive = object.lock();
  if (!alive) return fallback;
  line.Disarm();
  return std::invoke(member, *alive, std::forward<Args>(args)...);
}

/// A task that calls a member of the object with copies of the arguments, and does nothing when the object is
/// gone.
template <class Member, class T, class... Args>
std::function<void()> WeakBind(LateLine line, Member member, std::weak_ptr<T> object, Args... args) {
  return [=, line = std::move(line), object = std::move(object)] {
    const std::shared_ptr<T> alive = object.lock();
    if (!alive) return;
    line.Disarm();
    std::invoke(member, *alive, args...);
  };
}

}  // namespace zunaloop
