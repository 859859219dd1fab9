// What the components of a room have in common: what they know of the room, how they tell the host, and how
// they drive an engine that they find by name.
#pragma once
#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>

#include "api/MonitorHub/TEQOMonitorHubManager.h"
#include "api/Utilities/TEQOLog.h"
#include "api/Utilities/module_call.h"
#include "platform/object.h"
#include "roomsdk/network/room.h"

namespace halvern {

/// Calls about one thing that the service makes, or does for the user. Whoever begins it and whoever ends it
/// take turns, so no answer comes too late. From any thread.
///
/// A turn begins inside `Queue` or, when another one is under way, where that one is over, also when the room
/// has been left meanwhile. Whoever calls holds the object that this is a part of.
class Turns {
 public:
  /// Called once, here or on any thread, and holds what the turn holds. Who waits for the service calls it
  /// with the answer; where the host then hears of that and may leave the next moment, before he does.
  using Over = std::function<void()>;
  using Turn = std::function<void(const Over& over)>;

  void Queue(Turn turn) {
    auto shared = std::make_shared<Turn>(std::move(turn));
    std::unique_lock lock(mutex_);
    turns_.push_back(std::move(shared));
    Run(lock);
  }
  /// The user goes: whoever is in the queue waits for no answer any more. Behind a sign-out nothing is sent,
  /// and a late end would hit what he has begun when he is back. For turns that call nobody but the service.
  /// When it returns, they have.
  void Hurry() {
    std::unique_lock lock(mutex_);
    urgent_ = number_ + turns_.size();
    for (Run(lock); runs_; Run(lock)) idle_.wait(lock);
  }

 private:
  /// A turn that is over at once returns here before the next one begins, however many wait.
  void Run(std::unique_lock<std::mutex>& lock) {
    while (!runs_ && !turns_.empty() && (!taken_ || number_ < urgent_)) {
      runs_ = taken_ = true;
      const std::uint64_t number = ++number_;
      auto turn = std::move(turns_.front());
      turns_.pop_front();
      lock.unlock();
      const bool well = nolm::base::Guarded("a call about the room", [&] {
        (*turn)([this, number, turn] {
          std::unique_lock lock(mutex_);
          if (number == number_) taken_ = false;  // else nobody has waited for it
          Run(lock);
        });
      });
      lock.lock();
      if (!well) taken_ = false;  // memory has run out
      runs_ = false;
      idle_.notify_all();
      lock.unlock();
      turn.reset();  // what it holds may call out when it goes
      lock.lock();
    }
  }

  std::mutex mutex_;
  std::condition_variable idle_;
  std::deque<std::shared_ptr<Turn>> turns_;  // shared with whoever may say that it is over
  std::uint64_t number_ = 0, urgent_ = 0;    // of the last one that has begun; the last that can't wait
  bool taken_ = false, runs_ = false;        // that one isn't over; a thread is in it
};

/// The room's instance of a plugin: its live, its conference or its whiteboard. The room has one at a time,
/// and who comes behind an end never gets what is ending.
class Instance : public Turns {
 public:
  explicit Instance(const char* plugin) : plugin(plugin) {}
  const char* const plugin;

  /// Empty while the room has none.
  std::string operator()() const {
    const std::lock_guard lock(mutex_);
    return id_;
  }
  /// On the long link a message may be slower than an answer: one about an instance that has ended doesn't
  /// bring it back.
  void operator=(const std::string& id) {
    const std::lock_guard lock(mutex_);
    if (!ended_.contains(id)) id_ = id;
  }
  void Ended(const std::string& id) {
    const std::lock_guard lock(mutex_);
    ended_.insert(id);
    if (id_ == id) id_.clear();
  }
  /// The room's detail has `now`, and was asked for when `known` was the one: that may have ended without a
  /// word to this side, on another device or because an answer was lost. Answers which one counts.
  std::string Learn(const std::string& known, const std::string& now) {
    if (now != known && !known.empty()) Ended(known);
    const std::lock_guard lock(mutex_);
    if (id_.empty() && !ended_.contains(now)) id_ = now;  // else a message has told of a newer one since
    return id_;
  }

 private:
  mutable std::mutex mutex_;
  std::string id_;
  std::set<std::string> ended_;
};

/// One visit to a room. Its channel and its components share it; what isn't known yet is empty. The channel
/// learns of the room's instances from its detail and from pushes.
struct Room {
  explicit Room(TEQOMonitorHubConfigModel identity) : identity(std::move(identity)) {}

  const TEQOMonitorHubConfigModel identity;  // whom telemetry speaks of
  const std::string &id = identity.roomID, &user = identity.userID;
  TEQOAtomic<std::string> nick, owner;
  Instance liveID{tessmar::room::PluginType::LIVE}, conferenceID{tessmar::room::PluginType::RTC},
      whiteboardID{tessmar::room::PluginType::WITHEBOARD};
  TEQOAtomic<std::optional<std::string>> chatID;
  std::atomic<bool> changed = false;  // it may have other instances than the detail told of
  std::atomic<bool> left = false;     // and never again in it: who comes back gets a new record
  std::atomic<int> entries = 0;       // calls to enter that haven't failed; without any it isn't heard

  bool IsOwner() const { return !user.empty() && owner() == user; }
};

using nolm::base::WithoutQueries;

/// Asks a class for an object. Null without the class, or when it has none to give. Then the log says so:
/// whoever has misspelt a name would wonder why nothing happens.
template <class... Args>
std::shared_ptr<platform::Object> Create(const std::string& class_name, std::string_view operation,
                                         const Args&... arguments) {
  const auto found = platform::FindClass(class_name);
  auto made = found ? found->Call(operation, arguments...).ToObject() : nullptr;
  if (!made) TEQOLogWarning("%@::%@ answers nothing: is the class registered?", class_name, operation);
  return made;
}

/// A call that makes or ends an instance.
template <class Req, class Rsp>
using RoomCall = network_module_helper::Call<Req, Rsp> tessmar::room::RoomExtInterface::*;

/// A component that drives an engine and is its delegate: `operations()` lists what the engine calls, on any
/// thread. The host hears of events through `kEvent` and of errors through `kError`, until the room is left.
///
/// The channel makes it under its lock, so the constructor calls neither host nor engine. Nor is any lock
/// held when a component calls out later, and nothing waits for the main queue but the engine's release: the
/// host may hold a lock of its own there.
template <class Protocol, class Delegate, auto kEvent, auto kError>
class MediaComponent : public Protocol, public platform::Object {
 public:
  void setDelegate(std::weak_ptr<Delegate> delegate) final { host_.Set(std::move(delegate)); }
  std::shared_ptr<Delegate> delegate() const final { return host_.Get(); }

  /// The user signs out: ends what plays, streams or shows, and what is about to. It may come more than once,
  /// and the host can start it all again.
  void End() {
    ++ends_;
    EndNow();
  }
  /// The same for good: the user leaves the room, or its channel has another one.
  void Retire() {
    *retired_ = true;
    End();
  }

 protected:
  /// `create` is the operation of the engine's class that answers a new engine.
  MediaComponent(std::shared_ptr<Room> room, const char* name, const char* engine_class, const char* create)
      : room_(std::move(room)), name_(name), engine_class_(engine_class), create_(create) {}

  void Event(std::int64_t event, platform::Dict info = {}) const { Tell(kEvent, event, std::move(info)); }
  void Error(std::int64_t code, const std::string& message) const { Tell(kError, code, message); }
  /// What has an operation of its own in the delegate.
  template <class Method, class... Values>
  void Tell(Method method, Values... values) const {
    host_.TellIf([retired = retired_] { return !*retired; }, method, std::move(values)...);
  }

  virtual void StopAll() = 0;  // that the engine or the service does for the user
  /// For whatever the host starts: nobody would end it. Whoever keeps a component over a second visit would
  /// wonder why nothing happens.
  bool IsOver(const char* operation) const {
    if (*retired_)
      TEQOLogWarning("%@::%@ does nothing: the room was left, or has another component by now.", name_,
                     operation);
    return *retired_;
  }

  // ---- For calls to the service ----

  /// What follows a success. It keeps the component alive, and starts nothing once that has retired.
  template <class Next>
  auto Then(Next next) {
    return [this, self = this->shared_from_this(), next = std::move(next)](const auto&... answer) {
      this->InRoom([&] { next(answer...); });
    };
  }
  /// What follows a failure that is an error, and nothing else but `first`.
  OnFailure Fails(std::int64_t code, std::function<void()> first = {}) {
    return [this, self = this->shared_from_this(), code, first](const std::string& message) {
      Run(first);
      Error(code, message);
    };
  }

  // ---- The room's instances ----

  /// `next` gets the instance in its turn. The room's detail tells which one that is, since the owner may
  /// have made or ended one elsewhere; without the detail it is the one that was known last. Who finds none
  /// has one made by `create`, in whose answer it is `id`. When either call fails, he hears `error`, and the
  /// next in the queue tries again.
  template <class Req, class Rsp, class Id, class Next>
  void WithInstance(Instance& instance, RoomCall<Req, Rsp> create, const std::type_identity_t<Req>& request,
                    Id id, std::int64_t error, Next next) {
    instance.Queue([=, this, &instance, next = Then(std::move(next))](const Turns::Over& over) {
      const std::string known = instance();
      const auto take = [=](const std::string& found) {
        next(found);
        over();
      };
      const OnFailure fails = Fails(error, over);
      const auto take_or_make = [=, this, &instance](const std::string& now) {
        const std::string found = instance.Learn(known, now);
        if (!found.empty()) return take(found);
        if (*retired_) return over();  // nobody would end one that is made now
        CallModule<tessmar::room::RoomModule>(
            room_->user, create, request,
            [=, &instance](const Rsp& rsp) {
              instance = std::invoke(id, rsp);
              take(instance());
            },
            fails);
      };
      LookFor(instance, take_or_make, [=, &instance](const std::string& message) {
        const std::string last = instance();
        last.empty() ? fails(message) : take(last);
      });
    });
  }
  /// In its turn. `next` gets the id of what has ended. If the room has none by then that is `known`, the one
  /// that it had when the host called. If it has another one meanwhile, that is an error: the next end is for
  /// that one.
  template <class Req, class Rsp, class Next>
  void EndInstance(Instance& instance, RoomCall<Req, Rsp> destroy, std::int64_t error, Next next,
                   const std::string& known = {}) {
    instance.Queue([=, this, &instance, next = Then(std::move(next))](const Turns::Over& over) {
      const std::string id = instance();
      if (id.empty() && !known.empty()) next(known);
      if (id.empty()) return over();
      const auto ended = [=, &instance] {
        instance.Ended(id);
        next(id);
        over();
      };
      const OnFailure fails = Fails(error, over);
      CallModule<tessmar::room::RoomModule>(
          room_->user, destroy, {room_->id, id}, [ended](const Rsp&) { ended(); },
          UnlessGone(
              instance, id,
              [=, &instance](const std::string& message) { instance().empty() ? ended() : fails(message); },
              fails));
    });
  }

  /// For a call about an instance that fails. It may have ended without a word to this side: on another
  /// device, or because the answer to its end was lost. Then `gone` follows, and `fails` otherwise.
  OnFailure UnlessGone(Instance& instance, const std::string& id, OnFailure gone, OnFailure fails) {
    return [=, this, &instance, self = this->shared_from_this()](const std::string& message) {
      const auto judge = [=, self = self, &instance](const std::string& now) {
        instance.Learn(id, now);
        Run(now == id ? fails : gone, message);
      };
      LookFor(instance, judge, [judge, &instance](const std::string&) { judge(instance()); });
    };
  }
  /// `next` gets what the room has of a plugin by now, or an empty id: some instances come and go without a
  /// message that names them.
  void LookFor(const Instance& instance, std::function<void(const std::string& id)> next, OnFailure fails) {
    CallModule<tessmar::room::RoomModule>(
        room_->user, &tessmar::room::RoomRpcInterface::GetRoomDetail, {room_->id},
        [plugin = instance.plugin, next = std::move(next)](const tessmar::room::GetRoomDetailRsp& detail) {
          std::string found;
          for (const auto& instance : detail.pluginInstanceModelList)
            if (instance.pluginId == plugin) found = instance.instanceId;
          next(found);
        },
        std::move(fails));
  }

  // ---- The engine ----

  /// Made when it is first needed. Without its class it is an object that does nothing.
  std::shared_ptr<platform::Object> Engine() {
    if (auto engine = engine_()) return engine;
    const std::uint64_t ends = ends_;  // first, as below
    const auto engine = *retired_ ? nullptr : Create(engine_class_, create_);
    if (!engine) return platform::MakeObject({});
    Prepare(*engine);
    engine->Call("setDelegate:", this->shared_from_this());
    const auto kept = engine_.Replace(nullptr, engine);  // another thread may have been faster
    if (kept != engine) Discard(engine);
    if (ends == ends_) return kept;
    if (kept == engine) DropEngine();  // the user has left or signed out meanwhile: nobody else would end it
    return platform::MakeObject({});
  }
  virtual void Prepare(platform::Object& /*engine*/) {}  // before anybody else uses it
  /// What the host asks of the engine, with a line in the log.
  template <class... Args>
  platform::Value Command(const char* operation, const Args&... arguments) {
    TEQOLogDebug("%@::%@", name_, operation);
    const auto engine = Engine();
    const platform::Value answer = engine->Call(operation, arguments...);
    if (engine != engine_()) Discard(engine);  // it has ended meanwhile, and this may have woken it
    return answer;
  }
  /// Has the engine play what the host wants, who may stop it or choose another stream while it begins or
  /// ends one. What the engine refuses inside the call hasn't taken the place of a stream chosen since.
  void KeepPlaying(const char* operation, const TEQOAtomic<std::string>& url,
                   const std::atomic<bool>& plays) {
    bool again;
    do {
      const auto engine = Engine();  // first: while it is made, the host may choose another stream
      const std::string now = url();
      refused_ = false;
      engine->Call(operation, now);
      const bool stopped = !plays;
      if (stopped) engine->Call("stop");
      again = plays && (stopped || (!refused_ && url() != now));
    } while (again);
  }
  /// Its camera, picture and sound end with it.
  void DropEngine() {
    if (auto engine = engine_.Exchange(nullptr)) Discard(std::move(engine));
  }
  /// It may be the engine that is calling just now, so it is destroyed on the main queue.
  virtual void Discard(std::shared_ptr<platform::Object> engine) {
    platform::MainQueue().Post([engine = std::move(engine)] {});
  }

  /// Entries of `operations()` for what counts only in the room: a method to call, or an event to tell. What
  /// an engine has to say after that, too, is an entry with `platform::Bind`.
  template <class Method>
  static platform::Operations::value_type Hears(const char* operation, Method method) {
    return {operation, [operation, method](platform::Object& object, const platform::List& arguments) {
              auto& self = static_cast<MediaComponent&>(object);
              self.InRoom([&] {
                TEQOLogDebug("%@::%@", self.name_, operation);
                if constexpr (std::is_member_function_pointer_v<Method>)
                  platform::Bind(method)(self, arguments);
                else
                  self.Event(method);
              });
              return platform::Value();
            }};
  }

  const std::shared_ptr<Room> room_;
  const std::shared_ptr<std::atomic<bool>> retired_ =
      std::make_shared<std::atomic<bool>>(false);         // see `Retire`
  std::atomic<std::uint64_t> ends_ = 0;                   // so far
  TEQOAtomic<std::shared_ptr<platform::Object>> engine_;  // null while there is none
  /// Whether an engine has told this thread of an error; it may do so inside a call.
  static inline thread_local bool refused_ = false;

 private:
  void EndNow() {
    StopAll();
    DropEngine();
  }
  /// What the user leaves behind while it begins ends as well.
  template <class Step>
  void InRoom(Step step) {
    const std::uint64_t ends = ends_;  // first: whoever retires it meanwhile counts as one more
    if (*retired_) return;
    step();
    if (ends != ends_) EndNow();
  }

  DelegateSlot<Delegate> host_;
  const char *const name_, *const engine_class_, *const create_;
};

}  // namespace halvern
