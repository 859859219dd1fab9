// What the services on loopback have in common: the connections, the record of what came in, and the faults
// that a test asks for.
#pragma once
#include <condition_variable>
#include <deque>
#include <functional>
#include <list>
#include <mutex>
#include <thread>
#include <utility>

#include "tests/service/certificates.h"
#include "tests/service/room_service.h"

namespace room_service {

/// What a test asked for, for so many times
template <class T>
struct Wishes {
  std::map<std::string, std::pair<T, int>, std::less<>> by_url;

  const T* Take(const std::string& url) {
    const auto wish = by_url.find(url);
    return wish != by_url.end() && wish->second.second > 0 && wish->second.second-- ? &wish->second.first
                                                                                    : nullptr;
  }
};

/// What a user was answered last. A call that comes again gets the same answer, and does nothing; the ids of
/// a process begin anew after a while.
template <class Id>
class LastAnswers {
 public:
  template <class Carry>
  Answer To(const Id& id, const Carry& carry) {
    if (const auto known = answers_.find(id); known != answers_.end()) return known->second;
    const Answer answer = carry();
    answers_.emplace(id, answer);
    ids_.push_back(id);
    if (ids_.size() > 1000) {
      answers_.erase(ids_.front());
      ids_.pop_front();
    }
    return answer;
  }

 private:
  std::map<Id, Answer> answers_;
  std::deque<Id> ids_;  // the oldest first
};

/// Why a user is kicked out who signs in on another device.
constexpr const char* kElsewhere = "signed in on another device";

/// One thread serves all connections: it polls, and holds the lock while it works. A service derives from it,
/// starts it when it is complete itself, and stops it before it goes.
class Loopback {
 public:
  using Clock = std::chrono::steady_clock;

  struct Connection {
    ~Connection();
    std::uint64_t number = 0;
    int socket = -1;
    nolm::base::Ssl ssl;  // none: silence
    std::string in, out, user;
    bool over = false;
  };

  /// `Locked(service)->frames` holds the lock for a single statement.
  template <class Service>
  struct Locked {
    explicit Locked(Service& service) : lock(service.mutex), service(service) {}
    Service* operator->() { return &service; }
    const std::lock_guard<std::mutex> lock;
    Service& service;
  };

  /// Its certificates come from this root, else from a new one.
  explicit Loopback(std::shared_ptr<const Identity> trusted = nullptr);
  virtual ~Loopback();

  void Start();
  void Stop();
  void Wake();  // what was written by another thread leaves
  /// Ends all connections and refuses new ones, until it listens again, on the same port.
  void Listen(bool on);

  Connection* Find(std::uint64_t number);
  void Flush(Connection& c);
  void Record(const Frame& frame);
  /// Sends a reply, unless a test wants something else.
  void SendReply(Connection& c, const std::string& url, std::string bytes);
  void ReleaseReplies();  // the last one first
  void DropConnections();
  std::vector<Frame> WaitFor(std::string_view url, std::size_t count);

  const std::shared_ptr<const Identity> root;
  const std::string ca;
  std::uint16_t port;

  std::mutex mutex;  // guards the rest
  std::list<Connection> connections;
  std::vector<Frame> frames;
  bool record = true;  // keep what was received
  Certificate certificate = Certificate::kGood;
  Wishes<Answer> answers;
  Wishes<Reply> replies;

 protected:
  /// Works through what is whole at the front of `c.in`, and tells its length.
  virtual std::size_t Take(Connection& c) = 0;
  virtual void OnEnd(const Connection&) {}
  /// Runs it soon, without the lock.
  void Later(std::function<void()> task, Clock::duration delay = {}) {
    later_.emplace(Clock::now() + delay, std::move(task));
  }

 private:
  void Run();
  void Accept();
  void Read(Connection& c);

  std::vector<nolm::base::SslCtx> contexts_;  // by `Certificate`
  const int place_;                           // keeps the port while nobody listens there
  int listener_ = -1;
  const int wake_;
  std::thread thread_;
  char buffer_[65536];
  std::condition_variable arrived_;
  bool stopping_ = false;
  std::uint64_t last_connection_ = 0;
  std::vector<std::pair<std::uint64_t, std::string>> held_;
  std::multimap<Clock::time_point, std::function<void()>> later_;
};

}  // namespace room_service
