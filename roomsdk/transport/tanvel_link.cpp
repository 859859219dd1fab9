// Two threads for each run of a link. The network thread has all coroutines and tables; the callback thread
// makes every call into the owner. What other threads want comes in through one ordered inbox.
#include "roomsdk/transport/tanvel_link.h"

#include <boost/asio/bind_cancellation_slot.hpp>
#include <boost/asio/cancellation_signal.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/experimental/awaitable_operators.hpp>
#include <boost/asio/io_context.hpp>
#include <future>
#include <latch>
#include <optional>
#include <set>
#include <thread>
#include <tuple>
#include <utility>
#include <variant>

#include "messaging/loop/log_message.h"
#include "nolm/base/callback_slot.h"
#include "nolm/base/clock.h"
#include "nolm/base/connection.h"
#include "nolm/base/crypto.h"
#include "nolm/base/thread.h"
#include "nolm/base/waiting.h"
#include "roomsdk/transport/callback_queue.h"
#include "roomsdk/transport/linkproto_codec.h"
#include "roomsdk/transport/message_ids.h"
#include "roomsdk/transport/netadapter_service.h"
#include "roomsdk/transport/pending_requests.h"

namespace asio = boost::asio;
using asio::awaitable, asio::use_awaitable, asio::ip::tcp;
using nolm::base::CallbackSlot, nolm::base::Connection, nolm::base::ElapsedClock, nolm::base::Event;
using nolm::base::OneShot, nolm::base::Sleep, nolm::base::SleepUntil, nolm::base::StartThread;
using nolm::base::TimerClock;
using zunaloop::Log;

namespace tanvel_client {
namespace {

/// Ends like `task`, and with a log line where that would fail: `||` goes on waiting for the other side then,
/// without a word. A cancelled one hasn't failed.
awaitable<void> Logged(awaitable<void> task) {
  const auto state = co_await asio::this_coro::cancellation_state;
  try {
    co_await std::move(task);
  } catch (const std::exception& error) {
    if (state.cancelled() != asio::cancellation_type::none) throw;
    Log(zunaloop::kError, "[kqv] link failed: ", error.what());
  }
}

/// Whether the user hasn't had a push with this id. All links of the process share the record, since a server
/// may send one again over the next link; and two users in one room may get theirs under the same id.
bool IsNewPush(std::int64_t id, const std::string& user) {
  static auto& record = *new idrecord::IDRecord(262144);
  return record.Insert(id ^ static_cast<std::int64_t>(std::hash<std::string>()(user)));
}

}  // namespace

TanvelError MakeTanvelError(TanvelErrorEnum error) {
  switch (error) {
    case TanvelErrorEnum::kRequestCancel:
      return {true, -2, "-900001", "Request Cancel"};
    case TanvelErrorEnum::kRequestTimeout:
      return {false, -3, "100001", "Request Timeout"};
    case TanvelErrorEnum::kRequestFailNetworkError:
      return {false, -3, "100004", "Request Fail"};
    case TanvelErrorEnum::kLogoutCancel:
      return {false, -3, "100013", "Request Abort (Logout)"};
  }
  return {true, -1, "100010", "Unknown Error"};
}

struct TanvelLink::Owner {
  explicit Owner(const TanvelLinkParam& param) : param(param) {}

  void SetTokens(std::string access, std::string refresh) {
    {
      std::lock_guard lock(mutex);
      access_token = std::move(access);
      refresh_token = std::move(refresh);
    }
    tokens_changed.Notify();
  }
  /// Newer ones may have come since the refused one was sent.
  void ForgetToken(const std::string& refused) {
    std::lock_guard lock(mutex);
    if (access_token == refused) access_token = refresh_token = {};
  }
  std::string AccessToken() {
    std::lock_guard lock(mutex);
    return access_token;
  }

  const TanvelLinkParam param;
  CallbackSlot<void(TokenSuccess, TokenFailure)> on_token;
  CallbackSlot<void(TanvelLinkState)> on_state;
  CallbackSlot<void(const TanvelError&, TanvelResponse)> on_response;
  CallbackSlot<void(TanvelPush)> on_push;
  CallbackSlot<void(const std::string&)> on_kickout;

  std::mutex mutex;
  std::string access_token, refresh_token;
  const Event tokens_changed;
};

class TanvelLink::Run : public std::enable_shared_from_this<Run> {
 public:
  explicit Run(std::shared_ptr<Owner> owner) : owner_(std::move(owner)) {}

  bool Launch() {
    asio::co_spawn(network_, Logged(Live()), asio::bind_cancellation_slot(stop_.slot(), asio::detached));
    std::lock_guard lock(mutex_);
    const auto make_calls = [self = shared_from_this()] {
      self->callbacks_.Run();
      self->callbacks_done_.count_down();
    };
    const bool calls =
        nolm::base::CanWait(network_) && StartThread(&callback_thread_, "kqv.link.call", make_calls);
    callback_thread_id_ = callback_thread_.get_id();
    const bool runs = calls && StartThread(&network_thread_, "kqv.link", [self = shared_from_this()] {
                        self->network_.run();
                        self->End();
                        self->network_done_.count_down();
                      });
    if (runs) return true;
    Log(zunaloop::kError, "[kqv] no threads or file descriptors are left for a link");
    closed_ = true;  // requests are refused
    network_done_.count_down();
    calls ? callbacks_.Finish() : callbacks_done_.count_down();
    return false;
  }

  void Stop() {
    std::thread network, callback;
    std::thread::id callback_id;
    {
      std::lock_guard lock(mutex_);
      closed_ = true;
      network.swap(network_thread_);
      callback.swap(callback_thread_);
      callback_id = callback_thread_id_;
    }
    // Of two threads that stop the link at once, only one can join; the other waits for the same end.
    if (network.joinable()) {
      asio::post(network_, [this] { stop_.emit(asio::cancellation_type::terminal); });
      network.join();
    } else {
      network_done_.wait();
    }
    if (std::this_thread::get_id() == callback_id) {
      callbacks_.Drain();
      if (callback.joinable()) callback.detach();  // it ends with the call that we are in
    } else if (callback.joinable()) {
      callback.join();
    } else {
      callbacks_done_.wait();
    }
  }

  bool Request(const TanvelRequest& request) {
    linkproto::LinkMsgHeader header;
    PendingRequest pending{NewMessageId(), request.request_id, request.retry, {}};
    header.set_url(request.url);
    header.set_msg_id(pending.message_id);
    return linkproto_codec::Encode(header, request.payload_type, request.body, pending.frame) &&
           Accept(std::move(pending));
  }

  bool CancelRequest(std::uint64_t request_id) {
    const auto found = std::make_shared<std::promise<bool>>();
    return Accept([this, request_id, found] { found->set_value(Cancel(request_id)); }) &&
           found->get_future().get();
  }

  void Login(TanvelLogin login) {
    // Requests may follow before the network thread knows of it, and their ids name the user.
    if (!named_.exchange(true)) node_ = static_cast<std::uint16_t>(std::hash<std::string>()(login.user_id));
    Accept([this, login = std::move(login)]() mutable {
      if (logged_in_) return login_again_.Notify();
      logged_in_ = true;
      ++logins_;
      login_ = std::move(login);
      got_in_ = doubtful_ = false;
      login_changed_.Notify();
    });
  }

  void Logout() {
    named_ = false;
    Accept([this] { LogOut(); });
  }

  bool ready() const { return ready_; }

 private:
  using Step = std::function<void()>;

  /// The outcome of a request, unless there is a step: outcomes are by far the most frequent, and need no
  /// closure this way.
  struct OwnerCall {
    Owner* owner;
    Step step;
    TanvelError error;
    TanvelResponse response;
    void operator()() { step ? step() : owner->on_response(error, std::move(response)); }
  };

  // ---- From any thread to the network thread ----

  /// Requests and steps are taken up in the order in which they came. False: stopped.
  bool Accept(std::variant<PendingRequest, Step> item) {
    {
      std::lock_guard lock(mutex_);
      if (closed_) return false;
      inbox_.push_back(std::move(item));
      if (std::exchange(woken_, true)) return true;  // one wake-up for a burst
    }
    asio::post(network_, [this] {
      Absorb();
      Flush();
      Deliver();
    });
    return true;
  }

  void Absorb() {
    {
      std::lock_guard lock(mutex_);
      inbox_.swap(absorbed_);
      woken_ = false;
    }
    const auto until = waited_ + owner_->param.request_timeout;
    for (auto& item : absorbed_) {
      if (auto* const request = std::get_if<PendingRequest>(&item)) {
        request->until = until;
        Add(std::move(*request));
      } else {
        std::get<Step>(item)();
      }
    }
    absorbed_.clear();
  }

  std::int64_t NewMessageId() {
    for (int tries = 1;; ++tries) {
      if (const auto id = snowflake_id::Gen(node_)) return *id;
      if (tries < 10)
        std::this_thread::yield();
      else
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
  }

  // ---- The life of the link: every coroutine has ended before the one that waits for it goes on ----

  awaitable<void> Live() {
    using namespace asio::experimental::awaitable_operators;
    co_await (KeepConnected() || EndOverdue() || RefreshTokens());
  }

  awaitable<void> KeepConnected() {
    using namespace asio::experimental::awaitable_operators;
    bool refused = false;  // the server refused a token that was stored before the attempt
    for (;;) {
      Report(TanvelLinkState::kDisconnected);
      if (!logged_in_) {
        while (!logged_in_) co_await login_changed_.Wait();
        continue;
      }
      const bool paced = connected_login_ == logins_ && !refused;
      connected_login_ = logins_;
      refused = false;
      co_await (Logged(Connect(paced, refused)) || LoginEnd());
    }
  }

  /// The login that the present attempt is for has ended, though a new one may have begun.
  bool LoginEnded() const { return !logged_in_ || connected_login_ != logins_; }
  awaitable<void> LoginEnd() {
    while (!LoginEnded()) co_await login_changed_.Wait();
  }

  /// One attempt, and all that goes over its connection.
  awaitable<void> Connect(bool paced, bool& refused) {
    using namespace asio::experimental::awaitable_operators;
    const TanvelLinkParam& param = owner_->param;
    const auto interval = param.min_reconnect_interval;
    // Once all servers in turn were busy they get ever more room, until an attempt ends in any other way.
    // Each is asked as often as if it were the only one, since any may have a place by now.
    const bool busy = std::exchange(doubtful_, false);
    if (!busy) busy_.clear();
    const bool all_busy = busy && !busy_.emplace(login_.host, login_.port).second;
    spread_ = all_busy ? std::min(spread_ + interval, 10 * interval / static_cast<int>(busy_.size()))
                       : interval / 2;
    // If there are no other tokens, these have another try. The link lacks none, so it asks now and then.
    if (busy && TimerClock::now() >= next_doubt_) {
      next_doubt_ = TimerClock::now() + param.max_token_retry_pause;
      co_await FetchToken(param.token_fetch_timeout);
    }
    if (paced) {
      // All who have lost a server together would come back together. Pauses go on while the device sleeps,
      // but its timers don't.
      const TanvelLinkParam::Time later(nolm::base::RandomInt(0, spread_.count() + 1));
      const auto due = last_paced_ + interval + later;
      for (auto now = ElapsedClock::now(); now < due; now = ElapsedClock::now())
        co_await Sleep(std::min<ElapsedClock::duration>(due - now, param.check_interval));
      last_paced_ = ElapsedClock::now();
    }

    Report(TanvelLinkState::kGettingToken);
    const bool stored = !owner_->AccessToken().empty();
    if (!stored) co_await (AskForTokens() || HaveTokens());
    Report(TanvelLinkState::kTokenReady);

    Report(TanvelLinkState::kConnecting);
    if (login_.next_server && !got_in_) std::tie(login_.host, login_.port) = login_.next_server();
    got_in_ = false;
    const bool tls = login_.connection_type != ConnTypeEnum::kTcp;
    const auto shared_conn = std::make_shared<Connection>(network_.get_executor(), tls, login_.ca_list);
    Connection& conn = *shared_conn;
    const auto opened = co_await (conn.Open(login_.host, login_.port) || Sleep(param.connect_timeout));
    if (opened.index() != 0 || !std::get<0>(opened)) {
      const std::string& tls_problem = conn.tls_problem();
      Complain(nolm::base::Concat("not connected, host=", nolm::base::Printable(login_.host),
                                  ", port=", login_.port, ", reason: ",
                                  opened.index() != 0   ? "no answer in time"
                                  : tls_problem.empty() ? conn.error().message()
                                                        : tls_problem));
      co_return;
    }
    sent_token_ = owner_->AccessToken();
    if (LoginEnded() || sent_token_.empty()) co_return;  // who signs out drops his tokens first
    Report(TanvelLinkState::kConnected);

    const Current current(*this, conn);
    Report(TanvelLinkState::kRegistering);
    Register();
    const sockaddr_storage address = conn.LocalAddress();
    const auto begin = TimerClock::now();
    co_await (ReadFrames(conn) || Watch() || WatchAddress(address));
    // A server that registers everybody and closes at once leaves the way to the next.
    got_in_ = ready_ && TimerClock::now() >= begin + interval;
    refused = stored && refused_;
    Log(zunaloop::kInfo, "[kqv] link connection ended, registered=", ready_.load());
  }

  /// As long as it lives, frames go out over this connection.
  struct Current {
    Current(Run& run, Connection& conn) : run(run) {
      run.conn_ = &conn;
      run.refused_ = false;
      run.decisive_heartbeat_ = 0;
      run.last_read_ = ElapsedClock::now();
    }
    ~Current() {
      run.ready_ = false;
      run.conn_ = nullptr;
    }
    Run& run;
  };

  awaitable<void> ReadFrames(Connection& conn) {
    constexpr std::size_t kIdle = 4 << 10, kBusy = 64 << 10;  // an idle link shall hold little
    std::string in(kIdle, 0);
    std::size_t have = 0, burst = 0;
    for (;;) {
      const int count = conn.Read(in.data() + have, in.size() - have);
      if (count < 0) co_return;
      have += static_cast<std::size_t>(count);
      burst += static_cast<std::size_t>(count);
      const bool full = have == in.size(), more = count > 0 && conn.More();
      const std::optional<std::size_t> used = TakeFrames({in.data(), have});
      // All that came is answered and handed on together, unless the next step waits for the owner.
      if (!used || !more || burst > kBusy || OwnerIsBehind()) {
        Flush();
        Deliver();
      }
      if (!used) co_return;
      while (OwnerIsBehind()) co_await caught_up_.Wait();
      have -= *used;
      // A slow line brings a large frame bit by bit. A trickle fills no buffer.
      if ((*used > 0 || full) && decisive_heartbeat_ == 0) last_read_ = ElapsedClock::now();
      if (*used > 0) std::memmove(in.data(), in.data() + *used, have);
      if (full && (have == in.size() || in.size() < kBusy))
        in.resize(2 * in.size());
      else if (have == 0 && in.size() > kBusy)
        std::string(kIdle, 0).swap(in);

      if (more && burst <= kBusy) continue;
      burst = 0;
      if (more)  // a peer that never pauses doesn't keep the thread for itself
        co_await asio::post(use_awaitable);
      else
        co_await conn.Ready(tcp::socket::wait_read);
    }
  }

  /// Heartbeats, and an end for a connection on which nothing comes.
  awaitable<void> Watch() {
    const TanvelLinkParam& param = owner_->param;
    const auto start = ElapsedClock::now();
    std::optional<ElapsedClock::time_point> last_heartbeat;
    int looks = 0;     // since the decisive heartbeat; a freeze or a sleep is one, however long it lasts
    int patience = 1;  // looks that the registration took: a slow line gets as many for this answer
    for (auto last_look = start;; ++looks) {
      const auto now = ElapsedClock::now(), before = std::exchange(last_look, now);
      if (!ready_ && now >= start + param.register_timeout) co_return;
      if (!ready_) patience = looks + 1;
      if (!last_heartbeat || now > *last_heartbeat + param.heartbeat_interval) {
        last_heartbeat = now;
        const std::int64_t id = NewMessageId();
        SendEmpty("/h", id, linkproto::kPLT_Protobuf3);
        Flush();
        // What can be read behind a freeze or a sleep may be as old as that. Only an answer from now on tells
        // that the connection lives. Another sleep doesn't begin this anew, or a phone that sleeps most of
        // the time would keep a dead one.
        if (now > before + param.heartbeat_interval && decisive_heartbeat_ == 0) {
          decisive_heartbeat_ = id;
          // A radio that wakes up takes its time for the first answer. It gets that only behind a short
          // pause, which seems longer by up to two looks: behind a long one the connection is probably dead.
          const bool is_long = now > before + param.read_idle_timeout + 2 * param.check_interval;
          looks = is_long ? 0 : -2;
          last_read_ = std::min(last_read_, before);
        }
      }
      if (OwnerIsBehind()) last_read_ = now;  // that nothing is read isn't the server's fault
      if (now > last_read_ + param.read_idle_timeout && looks >= patience) co_return;
      co_await Sleep(param.check_interval);
    }
  }

  /// On the callback thread: the system may take its time while interfaces change, and this one has none.
  awaitable<std::optional<bool>> AskForAddress(sockaddr_storage address) {
    OneShot<bool> answer;
    Call([answer, address] {
      if (const auto available = netadapter_service::IsNetAdapterAvailable(address))
        answer.Resume(*available);
    });
    Deliver();
    co_return co_await answer.Wait(Event::Duration::max());
  }

  /// A device that changes networks may not hear for minutes that its connection is dead; its missing address
  /// tells at once. While frames come, nobody need ask.
  awaitable<void> WatchAddress(sockaddr_storage address) {
    const TanvelLinkParam& param = owner_->param;
    for (auto missing = TanvelLinkParam::Time(0); missing < param.adapter_missing_threshold;) {
      co_await Sleep(param.check_interval);
      const bool quiet = ElapsedClock::now() > last_read_ + param.check_interval;
      const std::optional<bool> available = quiet ? co_await AskForAddress(address) : true;
      if (available) missing = *available ? TanvelLinkParam::Time(0) : missing + param.check_interval;
    }
  }

  /// Counts its looks in place of the time: behind a freeze, answers are still to be read, or were lost with
  /// the connection. Those for an owner who is behind lie behind pushes, so they may take five times as long.
  awaitable<void> EndOverdue() {
    const auto interval = owner_->param.check_interval;
    for (;;) {
      if (pending_.empty()) {
        awaits_request_ = true;
        co_await request_added_.Wait();
      }
      co_await Sleep(interval);
      waited_ += OwnerIsBehind() ? interval / 5 : interval;
      FailAll(pending_.TakeOverdue(waited_), TanvelErrorEnum::kRequestTimeout);
      Deliver();
    }
  }

  // ---- Tokens ----

  awaitable<void> RefreshTokens() {
    const TanvelLinkParam& param = owner_->param;
    for (;;) {
      auto pause = param.token_refresh_pause;
      // Without any, the next registration asks for them.
      for (int tries = 0; tries < 3 && logged_in_ && !owner_->AccessToken().empty(); ++tries) {
        if (co_await FetchToken(param.token_refresh_timeout)) {
          pause = param.token_refresh_interval;
          break;
        }
        co_await Sleep(param.token_retry_pause);
      }
      co_await Sleep(pause);
    }
  }

  awaitable<void> HaveTokens() {
    while (owner_->AccessToken().empty()) co_await owner_->tokens_changed.Wait();
  }

  /// For as long as it is let. An owner who has none is asked ever less often; another login tells that there
  /// may be some now, but only one in each pause is believed at once: it may be the answer to the question.
  awaitable<void> AskForTokens() {
    const TanvelLinkParam& param = owner_->param;
    login_again_ = {};
    for (auto pause = param.token_retry_pause;;) {
      co_await FetchToken(param.token_fetch_timeout);
      const auto end = TimerClock::now() + pause;
      co_await SleepUntil(std::min(end, next_login_again_));
      const bool again = co_await login_again_.Wait(end - TimerClock::now());
      if (again) next_login_again_ = TimerClock::now() + param.token_retry_pause;
      pause = again ? param.token_retry_pause : std::min(2 * pause, param.max_token_retry_pause);
    }
  }

  /// Whether tokens came within the limit. Later ones are taken too, unless the user has logged out by then.
  awaitable<bool> FetchToken(TimerClock::duration limit) {
    OneShot<bool> answer;
    AskOwner(answer);
    co_return (co_await answer.Wait(limit)).value_or(false);
  }
  void AskOwner(const OneShot<bool>& answer) {
    const auto take = [weak = weak_from_this(), login = logins_, answer](const std::string& access,
                                                                         const std::string& refresh) {
      const auto run = weak.lock();
      if (!run) return;
      run->Accept([run = run.get(), login, answer, access, refresh] {
        const bool good = !access.empty() && run->logged_in_ && login == run->logins_;
        if (good) run->owner_->SetTokens(access, refresh);
        answer.Resume(good);
      });
    };
    Call([this, take, answer] { owner_->on_token(take, [answer] { answer.Resume(false); }); });
    Deliver();
  }

  void Register() {
    linkproto::RegisterReq request;
    request.set_app_id(login_.app_id);
    request.set_access_token(sent_token_);
    request.set_did(login_.device_id);
    request.set_uid(login_.user_id);
    linkproto::LinkMsgHeader header;
    header.set_url("/reg");
    header.set_msg_id(NewMessageId());
    (*header.mutable_meta_kv())["ua"] = login_.user_agent;
    (*header.mutable_meta_kv())["device-type"] = login_.device_type;
    linkproto_codec::Encode(header, linkproto::kPLT_Protobuf3, request.SerializeAsString(), conn_->out);
    Flush();
  }

  // ---- Frames ----

  /// How many bytes the whole frames took, or nothing when the connection has to end.
  std::optional<std::size_t> TakeFrames(std::string_view bytes) {
    for (std::size_t at = 0;;) {
      std::uint16_t type;
      std::uint32_t offset, length;
      const auto rest = bytes.substr(at);
      const auto result = linkproto_codec::Decode(rest, received_, type, offset, length);
      if (result == linkproto_codec::kTooShort) return at;
      if (result != linkproto_codec::kOk) {
        Log(zunaloop::kWarning, "[kqv] link got a malformed frame, result=", result);
        return std::nullopt;
      }
      if (!Dispatch(type, rest.substr(offset, length))) return std::nullopt;
      at += offset + length + 4;
    }
  }

  /// False: the connection has to end.
  bool Dispatch(std::uint16_t type, std::string_view body) {
    if (LoginEnded()) return false;
    const std::string& url = received_.url();
    if (url == "/p") {
      const std::int64_t id = received_.msg_id();
      if (IsNewPush(id, login_.user_id)) {
        TanvelPush push{static_cast<std::uint64_t>(id), std::string(body)};
        untaken_ += Weight(push);
        Call([this, push = std::move(push)]() mutable {
          const std::size_t weight = Weight(push);
          nolm::base::Guarded("a push handler", [&] { owner_->on_push(std::move(push)); });
          const std::size_t before = untaken_.fetch_sub(weight);
          if (before > kMostUntaken && before - weight <= kMostUntaken) caught_up_.Notify();
        });
      }
      SendEmpty("/p", id, type);
      return true;
    }
    if (url == "/h" && received_.msg_id() >= decisive_heartbeat_) decisive_heartbeat_ = 0;
    if (url == "/h" || url == "/unreg") return true;
    if (url == "/kickout") {
      linkproto::KickoutNotice notice;
      if (!notice.ParseFromArray(body.data(), static_cast<int>(body.size()))) notice.Clear();
      named_ = false;
      Call([this, message = notice.message()] { owner_->on_kickout(message); });
      SendEmpty("/p", received_.msg_id(), type);
      LogOut();
      return false;
    }
    TanvelError error;
    for (const auto& [key, value] : received_.meta_kv()) {
      if (key == "httpStatus") error.status = nolm::base::ToInt(value);
      if (key == "errorCode") error.code = value;
      if (key == "errorMsg") error.message = value;
    }
    if (url == "/reg") return error.status == 200 ? Registered() : Refused(error.status);
    if (const auto request_id = pending_.Take(received_.msg_id()))
      Answer(*request_id, std::move(error), body);
    return true;
  }

  bool Registered() {
    if (ready_.exchange(true)) return true;
    complaints_.clear();
    Report(TanvelLinkState::kRegistered);
    const auto lost = [](const PendingRequest& request) { return request.sent && !request.retry; };
    FailAll(pending_.TakeIf(lost), TanvelErrorEnum::kRequestFailNetworkError);
    pending_.SendAll(conn_->out);
    return true;
  }

  bool Refused(std::int32_t status) {
    Complain(nolm::base::Concat("registration refused, status=", status));
    doubtful_ = status == 429 || status >= 500;  // a server that fails may do so for everybody
    refused_ = !doubtful_;
    if (refused_) owner_->ForgetToken(sent_token_);
    return false;
  }

  /// Whoever runs the application finds in its log why nobody gets in, once for each cause.
  void Complain(const std::string& cause) {
    Log(complaints_.insert(cause).second ? zunaloop::kError : zunaloop::kInfo, "[kqv] link ", cause);
  }

  void SendEmpty(const char* url, std::int64_t id, std::uint16_t type) {
    sent_.set_url(url);
    sent_.set_msg_id(id);
    linkproto_codec::Encode(sent_, type, {}, conn_->out);
  }

  void Flush() {
    if (conn_) conn_->Flush();
  }

  // ---- Requests ----

  void Add(PendingRequest&& request) {
    if (!logged_in_) return Answer(request.request_id, MakeTanvelError(TanvelErrorEnum::kLogoutCancel));
    PendingRequest& added = pending_.Add(std::move(request));
    if (ready_) added.Send(conn_->out);
    if (std::exchange(awaits_request_, false)) request_added_.Notify();
  }

  void Answer(std::uint64_t request_id, TanvelError error, std::string_view body = {}) {
    calls_.push_back({owner_.get(), {}, std::move(error), {request_id, std::string(body)}});
  }

  void FailAll(const PendingRequests::List& requests, TanvelErrorEnum error) {
    for (const PendingRequest& request : requests) Answer(request.request_id, MakeTanvelError(error));
  }
  void FailAll(TanvelErrorEnum error) {
    FailAll(pending_.TakeIf([](const auto&) { return true; }), error);
  }

  bool Cancel(std::uint64_t request_id) {
    const auto cancelled =
        pending_.TakeIf([=](const auto& request) { return request.request_id == request_id; });
    FailAll(cancelled, TanvelErrorEnum::kRequestCancel);
    return !cancelled.empty();
  }

  void LogOut() {
    if (!std::exchange(logged_in_, false)) return;
    ready_ = false;
    FailAll(TanvelErrorEnum::kLogoutCancel);
    login_changed_.Notify();
  }

  // ---- Into the owner ----

  /// A server that pushes faster than the owner takes it has to wait, or the process would grow without end.
  bool OwnerIsBehind() const { return untaken_ > kMostUntaken; }
  static std::size_t Weight(const TanvelPush& push) { return push.body.size() + 256; }

  void Call(Step step) { calls_.push_back({owner_.get(), std::move(step), {}, {}}); }
  void Deliver() { callbacks_.Post(calls_); }
  void Report(TanvelLinkState state) {
    Call([this, state] { owner_->on_state(state); });
    Deliver();
  }

  /// The last thing on the network thread. Nobody waits for an answer for ever.
  void End() {
    {
      std::lock_guard lock(mutex_);
      if (!std::exchange(closed_, true)) Log(zunaloop::kError, "[kqv] link ended without being stopped");
    }
    Absorb();
    FailAll(TanvelErrorEnum::kRequestTimeout);
    Deliver();
    callbacks_.Finish();
  }

  const std::shared_ptr<Owner> owner_;
  asio::io_context network_{1};
  asio::cancellation_signal stop_;
  CallbackQueue<OwnerCall> callbacks_;
  std::latch network_done_{1}, callbacks_done_{1};
  std::atomic<std::uint16_t> node_{0};
  std::atomic<bool> named_{false};  // `node_` is that of the user who is logged in
  std::atomic<bool> ready_{false};  // registered
  static constexpr std::size_t kMostUntaken = 1 << 20;
  std::atomic<std::size_t> untaken_{0};  // bytes of pushes on their way to the owner

  std::mutex mutex_;  // of these
  std::vector<std::variant<PendingRequest, Step>> inbox_;
  bool woken_ = false, closed_ = false;
  std::thread network_thread_, callback_thread_;
  std::thread::id callback_thread_id_;

  // Only on the network thread:
  std::vector<std::variant<PendingRequest, Step>> absorbed_;
  std::vector<OwnerCall> calls_;
  PendingRequests pending_;
  TanvelLinkParam::Time waited_{};  // for answers, by the looks for overdue ones
  Event request_added_, login_changed_, login_again_, caught_up_;
  bool awaits_request_ = false;
  bool logged_in_ = false;
  std::uint64_t logins_ = 0, connected_login_ = 0;  // counted from 1
  TanvelLogin login_;
  ElapsedClock::time_point last_paced_ = ElapsedClock::now() - std::chrono::hours(1);
  TanvelLinkParam::Time spread_{};  // the most by which chance puts off the next attempt
  std::set<std::pair<std::string, std::uint16_t>> busy_;  // servers, since an attempt has ended otherwise
  TimerClock::time_point next_login_again_;               // that skips a pause
  bool got_in_ = false;                                   // over the connection before, and stayed
  Connection* conn_ = nullptr;
  std::string sent_token_;                   // with the last registration
  bool refused_ = false, doubtful_ = false;  // that token
  TimerClock::time_point next_doubt_;        // about which the owner is asked
  std::set<std::string> complaints_;         // since the last registration
  ElapsedClock::time_point last_read_;
  std::int64_t decisive_heartbeat_ = 0;  // until it is answered, nothing else counts as read
  linkproto::LinkMsgHeader received_, sent_;
};

TanvelLink::TanvelLink(TanvelLinkParam param) : owner_(std::make_shared<Owner>(param)) {}
TanvelLink::~TanvelLink() { Stop(); }

void TanvelLink::SetGetAuthTokenCallback(TokenCallback callback) {
  owner_->on_token.Set(std::move(callback));
}
void TanvelLink::SetTanvelLinkStateCallback(StateCallback callback) {
  owner_->on_state.Set(std::move(callback));
}
void TanvelLink::SetResponseHandler(ResponseHandler handler) { owner_->on_response.Set(std::move(handler)); }
void TanvelLink::SetPushHandler(PushHandler handler) { owner_->on_push.Set(std::move(handler)); }
void TanvelLink::SetKickoutHandler(KickoutHandler handler) { owner_->on_kickout.Set(std::move(handler)); }

std::shared_ptr<TanvelLink::Run> TanvelLink::Running() const {
  std::lock_guard lock(mutex_);
  return run_;
}

bool TanvelLink::Start() {
  for (;;) {
    const auto before = Running();
    if (before) before->Stop();
    std::lock_guard lock(mutex_);
    if (run_ != before) continue;  // another thread was faster
    run_ = std::make_shared<Run>(owner_);
    return run_->Launch();
  }
}

void TanvelLink::Stop() {
  if (const auto run = Running()) run->Stop();
}

void TanvelLink::Login(TanvelLogin login) {
  if (const auto run = Running()) run->Login(std::move(login));
}

void TanvelLink::Logout() {
  if (const auto run = Running()) run->Logout();
}

void TanvelLink::UpdateAuthToken(const std::string& access_token, const std::string& refresh_token) {
  owner_->SetTokens(access_token, refresh_token);
}

std::uint64_t TanvelLink::MakeRequestID() { return next_request_id_++; }

bool TanvelLink::Request(const TanvelRequest& request) {
  const auto run = Running();
  return run && run->Request(request);
}

bool TanvelLink::CancelRequest(std::uint64_t request_id) {
  const auto run = Running();
  return run && run->CancelRequest(request_id);
}

bool TanvelLink::IsLinkReady() const {
  const auto run = Running();
  return run && run->ready();
}

}  // namespace tanvel_client
