/*
 * Turns usage records into calls of the listeners on the callback thread. A commit copies its
 * arguments, adds the dimensions that were fixed at construction and posts a task that holds the
 * service weakly, so records still queued when the service goes are dropped. TraceListener feeds
 * the same service, but first prefixes the names and replaces session ids by digests.
 */
#include "messaging/engine/wqx_ut_service_impl.h"

#include "nolm/base/text.h"

namespace tessmar::wqx {
namespace {

template <class Map>
std::vector<std::string> Keys(const Map& map) {
  std::vector<std::string> keys;
  for (const auto& [key, value] : map) keys.push_back(key);
  return keys;
}

// Whoever knows a session's id may speak for it.
WQXUtDimensions Safe(WQXUtDimensions dimensions) {
  // Works on its own copy, so the caller's map keeps the plain id. A map without a session id
  // passes unchanged.
  if (const auto session = dimensions.find("session_id"); session != dimensions.end())
    session->second = nolm::base::Digest(session->second);
  return dimensions;
}

// Used for modules and points alike: "a" becomes "quorva_a".
std::string Name(const std::string& name) { return "quorva_" + name; }

}  // namespace

// The settings are read once, here, so later changes don't show in the records. Name and type of
// the device are joined without a separator: "Pad" and "tablet" give "Padtablet".
WQXUtServiceImpl::WQXUtServiceImpl(const Settings& settings, std::shared_ptr<WQXThreadService> threads)
    : threads_(std::move(threads)),
      common_{{"sdkVer", kSdkVersion},
              {"osName", settings.os_name},
              {"osVer", settings.os_version},
              {"device", settings.device_name + settings.device_type},
              {"ostroId", kBuildId}} {}

bool WQXUtServiceImpl::AddListener(const std::shared_ptr<WQXUtListener>& listener) {
  listeners_.Add(listener);
  return true;
}

bool WQXUtServiceImpl::RemoveListener(const std::shared_ptr<WQXUtListener>& listener) {
  bool removed;
  listeners_.Remove(listener, &removed);
  return removed;
}

WQXUtDimensions WQXUtServiceImpl::WithCommon(WQXUtDimensions dimensions) const {
  // The common values win: an osName that the caller passes is overwritten.
  for (const auto& [key, value] : common_) dimensions[key] = value;
  return dimensions;
}

void WQXUtServiceImpl::Report(std::function<void(WQXUtListener&)> report) {
  // The service must be owned by a shared_ptr, or the weak pointer is empty and nothing is
  // reported. Post() queues even on the callback thread, so a listener that commits a record isn't
  // called again from inside its own call.
  threads_->Post(WQXThreadService::CB, weak_from_this(),
                 [report = std::move(report)](WQXUtServiceImpl& self) {
                   self.listeners_.ForEach("[wqx]ut listener has released.", report);
                 });
}

void WQXUtServiceImpl::CommitSuccess(const std::string& module, const std::string& monitorPoint,
                                     const WQXUtDimensions& extensions) {
  // The arguments are references that may end with the call, so the closure holds copies.
  Report([=, all = WithCommon(extensions)](WQXUtListener& listener) {
    listener.OnSuccessReport(module, monitorPoint, all);
  });
}

void WQXUtServiceImpl::CommitFail(const std::string& module, const std::string& monitorPoint,
                                  std::int32_t errorCode, const std::string& errorMsg,
                                  const WQXUtDimensions& extensions) {
  Report([=, all = WithCommon(extensions)](WQXUtListener& listener) {
    listener.OnFailReport(module, monitorPoint, errorCode, errorMsg, all);
  });
}

void WQXUtServiceImpl::CommitCount(const std::string& module, const std::string& monitorPoint, double count,
                                   const WQXUtDimensions& extensions) {
  Report([=, all = WithCommon(extensions)](WQXUtListener& listener) {
    listener.OnCountReport(module, monitorPoint, count, all);
  });
}

void WQXUtServiceImpl::CommitStat(const std::string& module, const std::string& monitorPoint,
                                  const WQXUtDimensions& dimensionValues,
                                  const WQXUtMeasures& measureValues) {
  // Bypasses Report() because registered_ is looked up inside the task: on the callback thread
  // alone, it needs no lock.
  threads_->Post(WQXThreadService::CB, weak_from_this(), [=](WQXUtServiceImpl& self) {
    // True once for each pair of module and point, not once for each listener. Of two commits of
    // one pair, the first registers and reports, the second just reports.
    const bool first = self.registered_.emplace(module, monitorPoint).second;
    const WQXUtDimensions all = self.WithCommon(dimensionValues);
    self.listeners_.ForEach("[wqx]ut listener has released.", [&](WQXUtListener& listener) {
      // Registration names the caller's own keys; the five common dimensions come on top in the
      // report.
      if (first) listener.OnStatRegister(module, monitorPoint, Keys(dimensionValues), Keys(measureValues));
      listener.OnStatReport(module, monitorPoint, all, measureValues);
    });
  });
}

bool TraceListener::Wants(std::string_view point) {
  // With a listener each point passes and none is noted. Without one a point passes once: asked
  // twice for "x", this answers true, then false. The lock is for wanted_, which several threads
  // may reach at once.
  if (service_->HasListeners()) return true;
  std::lock_guard lock(mutex_);
  return !wanted_.contains(point) && wanted_.emplace(point).second;
}

void TraceListener::CommitSuccess(const std::string& module, const std::string& point,
                                  const Dimensions& dimensions) {
  service_->CommitSuccess(Name(module), Name(point), Safe(dimensions));
}
void TraceListener::CommitFail(const std::string& module, const std::string& point, std::int32_t code,
                               const std::string& message, const Dimensions& dimensions) {
  service_->CommitFail(Name(module), Name(point), code, message, Safe(dimensions));
}
void TraceListener::CommitCount(const std::string& module, const std::string& point, double value,
                                const Dimensions& dimensions) {
  service_->CommitCount(Name(module), Name(point), value, Safe(dimensions));
}
void TraceListener::CommitStat(const std::string& module, const std::string& point,
                               const Dimensions& dimensions, const std::map<std::string, double>& measures) {
  // Just the dimensions go through Safe(); the measures are numbers and pass as they are.
  service_->CommitStat(Name(module), Name(point), Safe(dimensions), measures);
}

}  // namespace tessmar::wqx
