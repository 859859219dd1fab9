// A server at the other end of transports without sockets: it reads real frames and answers as a test says.
#pragma once
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "nolm/ryx/abstract_connection.h"
#include "nolm/ryx/network_service.h"
#include "nolm/ryx/parser.h"
#include "nolm/ryx/setting.h"

class FakeServer;

/// One run of a transport, as the settings' factory makes it.
class Link : public nolm::ryx::AbstractConnection, public std::enable_shared_from_this<Link> {
 public:
  Link(FakeServer& server, std::shared_ptr<nolm::ryx::EventLoop> session,
       std::shared_ptr<nolm::ryx::EventLoop> network)
      : AbstractConnection(std::move(session), std::move(network)), server_(server) {}

  void Connect() override;  // unless the server lets it wait
  void Disconnect() override {}
  void Shutdown() override;
  std::int32_t Send(std::string_view bytes,
                    const std::shared_ptr<nolm::ryx::TransferContext>& context) override;
  bool IsReading() override;

  // The server's side, from any thread.
  void Accept();
  void SendBytes(std::string bytes);
  void Reply(const nolm::ryx::Request& request, int code, std::string body = "",
             const std::map<std::string, std::string>& headers = {});
  void Close();
  void Take(std::int64_t bytes = 1);  // of what the client has sent: they leave it only now

 private:
  template <class Event>
  void Report(Event event) {
    AddTask([self = shared_from_this(), event] {
      if (self->delegate_) event(*self->delegate_, self->connection_id());
    });
  }

  FakeServer& server_;
  nolm::ryx::Parser parser_;
};

class FakeServer {
 public:
  using Handler = std::function<void(const std::shared_ptr<Link>& link,
                                     const std::shared_ptr<nolm::ryx::Message>& frame)>;

  /// Makes every connection of the process end here. The default answers registrations and everything else
  /// with 200.
  FakeServer() {
    struct Network : nolm::ryx::NetworkInterface {
      bool IsNetworkAvailable() override { return true; }
      int net_type() override { return 1; }
      int LocalIpstack() override { return 1; }
    };
    nolm::ryx::NetworkService::GetInstance().set_impl(std::make_shared<Network>());
    nolm::ryx::Setting::Reset();
    nolm::ryx::Setting::Update([this](nolm::ryx::Setting& setting) {
      setting.times.check_connection = 10;
      setting.master_connection_type = nolm::ryx::ConnectionPlugType::pellum_plugin;
      setting.conn_factories[nolm::ryx::ConnectionPlugType::pellum_plugin] =
          [this](const auto& session, const auto& network, nolm::ryx::SiteType) {
            return std::make_shared<Link>(*this, session, network);
          };
    });
  }

  /// An agent that was dropped on a thread of its own may still be ending there.
  ~FakeServer() { nolm::ryx::DispatchManager::Destroy(); }

  static void Answer(const std::shared_ptr<Link>& link, const std::shared_ptr<nolm::ryx::Message>& frame) {
    if (frame->message_type == nolm::ryx::Message::Type::kResponse) return;
    const auto& request = static_cast<const nolm::ryx::Request&>(*frame);
    if (request.uri == "/reg")
      link->Reply(request, 200, "\x80", {{"reg-sid", "session-1"}});
    else
      link->Reply(request, 200, request.body);
  }

  Handler handler = Answer;          // set before anybody connects
  std::atomic<bool> accepts = true;  // else a test calls `Link::Accept`
  std::atomic<bool> is_read = true;  // else the client still works on what has come

  /// Everything that came, as "/uri" or "code".
  std::vector<std::string> seen() {
    std::lock_guard lock(mutex_);
    return seen_;
  }
  std::vector<std::string> frames() {  // the same as it travelled
    std::lock_guard lock(mutex_);
    return frames_;
  }
  int closed() const { return closed_; }  // connections that the client has ended
  std::shared_ptr<Link> link() {
    std::lock_guard lock(mutex_);
    return link_;
  }

 private:
  friend Link;
  std::atomic<int> closed_ = 0;
  std::mutex mutex_;
  std::vector<std::string> seen_;
  std::vector<std::string> frames_;
  std::shared_ptr<Link> link_;  // the last that connected
};

inline void Link::Connect() {
  {
    std::lock_guard lock(server_.mutex_);
    server_.link_ = shared_from_this();
  }
  if (server_.accepts) network_loop_->AddTask([self = shared_from_this()] { self->Accept(); });
}

inline void Link::Accept() {
  Report([](auto& delegate, const auto& id) { delegate.ConnectedOnAbstractConnection(id); });
}

inline void Link::Shutdown() { ++server_.closed_; }
inline bool Link::IsReading() { return server_.is_read; }

inline std::int32_t Link::Send(std::string_view bytes, const std::shared_ptr<nolm::ryx::TransferContext>&) {
  network_loop_->AddTask([self = shared_from_this(), bytes = std::string(bytes)] {
    self->parser_.AddBuffer(bytes);
    bool error;
    while (const auto frame = self->parser_.Parse(&error)) {
      {
        std::lock_guard lock(self->server_.mutex_);
        self->server_.frames_.push_back(frame->Dumps(true));
        self->server_.seen_.push_back(
            frame->StartLine().substr(frame->message_type == nolm::ryx::Message::Type::kRequest ? 4 : 0));
      }
      self->server_.handler(self, frame);
    }
  });
  return static_cast<std::int32_t>(bytes.size());
}

inline void Link::SendBytes(std::string bytes) {
  Report([bytes = std::move(bytes)](auto& delegate, const auto& id) {
    delegate.DidRecvOnConnection(id, bytes, nullptr);
  });
}

inline void Link::Reply(const nolm::ryx::Request& request, int code, std::string body,
                        const std::map<std::string, std::string>& headers) {
  nolm::ryx::Response response(code);
  response.mid = request.mid;
  response.body = std::move(body);
  for (const auto& [name, value] : headers) response.AddHeader(name, value);
  SendBytes(response.Dumps(true));
}

inline void Link::Take(std::int64_t bytes) {
  Report([bytes](auto& delegate, const auto& id) { delegate.DidSendOnConnection(id, bytes); });
}

inline void Link::Close() {
  Report([](auto& delegate, const auto& id) { delegate.DisconnectOnAbstractConnection(id); });
}
