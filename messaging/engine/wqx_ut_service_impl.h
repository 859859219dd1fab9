// A user's usage tracking, and the long link's statistics on their way there.
#pragma once
#include <functional>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <utility>

#include "messaging/engine/facade.h"
#include "messaging/engine/listener_list.h"
#include "messaging/engine/settings.h"
#include "messaging/engine/wqx_thread_service.h"
#include "messaging/engine/wqx_ut_service.h"
#include "nolm/ryx/trace.h"

namespace tessmar::wqx {

/// Adds what is known of device and system to every record.
class WQXUtServiceImpl final : public WQXUtService, public std::enable_shared_from_this<WQXUtServiceImpl> {
 public:
  // Static constexpr members are inline, so no source file has to define them.
  static constexpr const char* kSdkVersion = "59dac04";
  static constexpr const char* kBuildId = "halvern-1.0";

  // The object must belong to a shared_ptr before shared_from_this works, and inside the
  // constructor it doesn't yet. Whatever needs it belongs in a later call.
  WQXUtServiceImpl(const Settings& settings, std::shared_ptr<WQXThreadService> threads);

  bool AddListener(const std::shared_ptr<WQXUtListener>& listener) override;
  bool RemoveListener(const std::shared_ptr<WQXUtListener>& listener) override;
  void RemoveAllListeners() override { listeners_.Clear(); }
  bool HasListeners() const { return !listeners_.empty(); }
  void CommitSuccess(const std::string& module, const std::string& monitorPoint,
                     const WQXUtDimensions& extensions) override;
  void CommitFail(const std::string& module, const std::string& monitorPoint, std::int32_t errorCode,
                  const std::string& errorMsg, const WQXUtDimensions& extensions) override;
  void CommitCount(const std::string& module, const std::string& monitorPoint, double count,
                   const WQXUtDimensions& extensions) override;
  // The one commit that carries measures next to its dimensions; registered_ below is about points
  // of this kind.
  void CommitStat(const std::string& module, const std::string& monitorPoint,
                  const WQXUtDimensions& dimensionValues, const WQXUtMeasures& measureValues) override;

 private:
  // Takes the dimensions by value, so the caller of a commit keeps its own map unchanged. Being
  // const, it can read common_ but not alter it.
  WQXUtDimensions WithCommon(WQXUtDimensions dimensions) const;
  // The function gets one listener at a time. It comes by value, so it can be kept for another
  // thread; references to a commit's arguments inside it wouldn't last that long.
  void Report(std::function<void(WQXUtListener& listener)> report);

  const std::shared_ptr<WQXThreadService> threads_;
  // Can't change after construction, so reading it needs no lock.
  const WQXUtDimensions common_;
  ListenerList<WQXUtListener> listeners_;
  // Keyed by module and point together: ("a", "x") and ("b", "x") are two entries. No lock in this
  // class guards the set, so other threads must stay away from it.
  std::set<std::pair<std::string, std::string>>
      registered_;  // points with statistics; on the callback thread
};

/// The half that callers hold.
class WQXUtServiceEx final : public WQXUtService, private Facade<WQXUtServiceImpl> {
 public:
  // Facade is a private base, so callers get the interface and can't reach the implementation
  // through this object.
  explicit WQXUtServiceEx(const std::shared_ptr<WQXUtServiceImpl>& impl)
      : Facade(impl, nullptr, {0, 19, "ut impl is null."}) {}

  bool AddListener(const std::shared_ptr<WQXUtListener>& listener) override {
    // Calls that return a value go through Ask, with false as the first argument; those that
    // return nothing go through Do.
    return Ask(false, &WQXUtServiceImpl::AddListener, listener);
  }
  bool RemoveListener(const std::shared_ptr<WQXUtListener>& listener) override {
    return Ask(false, &WQXUtServiceImpl::RemoveListener, listener);
  }
  void RemoveAllListeners() override { Do(&WQXUtServiceImpl::RemoveAllListeners); }
  void CommitSuccess(const std::string& module, const std::string& monitorPoint,
                     const WQXUtDimensions& extensions) override {
    // The member pointer needs no cast as long as the implementation has one method of this name.
    // A second overload of CommitSuccess there would make this line ambiguous.
    Do(&WQXUtServiceImpl::CommitSuccess, module, monitorPoint, extensions);
  }
  void CommitFail(const std::string& module, const std::string& monitorPoint, std::int32_t errorCode,
                  const std::string& errorMsg, const WQXUtDimensions& extensions) override {
    Do(&WQXUtServiceImpl::CommitFail, module, monitorPoint, errorCode, errorMsg, extensions);
  }
  void CommitCount(const std::string& module, const std::string& monitorPoint, double count,
                   const WQXUtDimensions& extensions) override {
    Do(&WQXUtServiceImpl::CommitCount, module, monitorPoint, count, extensions);
  }
  void CommitStat(const std::string& module, const std::string& monitorPoint,
                  const WQXUtDimensions& dimensionValues, const WQXUtMeasures& measureValues) override {
    Do(&WQXUtServiceImpl::CommitStat, module, monitorPoint, dimensionValues, measureValues);
  }
};

/// Takes the statistics of a user's long link.
class TraceListener final : public nolm::service::TraceInterface {
 public:
  // Shares ownership, so the service lives at least as long as this listener. If the service held
  // the listener strongly in turn, neither would be freed.
  explicit TraceListener(std::shared_ptr<WQXUtServiceImpl> service) : service_(std::move(service)) {}

  /// The first one in any case: it registers the point.
  bool Wants(std::string_view point) override;
  void CommitSuccess(const std::string& module, const std::string& point,
                     const Dimensions& dimensions) override;
  void CommitFail(const std::string& module, const std::string& point, std::int32_t code,
                  const std::string& message, const Dimensions& dimensions) override;
  void CommitCount(const std::string& module, const std::string& point, double value,
                   const Dimensions& dimensions) override;
  void CommitStat(const std::string& module, const std::string& point, const Dimensions& dimensions,
                  const std::map<std::string, double>& measures) override;

 private:
  const std::shared_ptr<WQXUtServiceImpl> service_;
  // The service pointer is const, which leaves wanted_ as the state that needs this lock.
  std::mutex mutex_;
  // The transparent std::less<> allows a lookup by string_view, as Wants gets it, without building
  // a string first.
  std::set<std::string, std::less<>> wanted_;  // points, though nobody listened
};

}  // namespace tessmar::wqx
