#include "nolm/ryx/ryx_connection.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "nolm/ryx/date_time.h"
#include "nolm/ryx/local_error.h"
#include "nolm/ryx/moravel_service.h"
#include "nolm/ryx/network_service.h"
#include "nolm/ryx/run_time_center.h"
#include "nolm/ryx/ryx_manager.h"
#include "nolm/ryx/setting.h"

namespace nolm::ryx {
namespace {

using base::ErrorResult;
using enum RyxConnectionStatus;

constexpr std::size_t kFrameSize = 512;  // about what a frame without a body takes up
constexpr std::size_t kPacket = 1200;    // frames that fill one leave while the next are made

class OwnRequestContext final : public RequestContext {
 public:
  using Answer = std::function<void(const std::shared_ptr<Request>&, const std::shared_ptr<Response>&)>;
  explicit OwnRequestContext(Answer answer) : answer_(std::move(answer)) {}
  void OnSuccess(const std::shared_ptr<Request>& request,
                 const std::shared_ptr<Response>& response) override {
    answer_(request, response);
  }
  void OnFailure(const std::shared_ptr<Request>& request,
                 const std::shared_ptr<Response>& response) override {
    answer_(request, response);
  }

 private:
  const Answer answer_;
};

// None while it is switched off.
std::shared_ptr<MoravelService> Discovery() {
  return Setting::Get()->enable_moravel ? GetRyxManager()->GetMoravelService() : nullptr;
}

}  // namespace

std::int64_t CalculateIntervalOfHeartbeat(std::int64_t interval, std::int64_t last_data, bool* due) {
  *due = false;
  if (interval < 1) return -1;
  const std::int64_t elapsed = DateTime::ElapsedMillis() - last_data;
  if (elapsed >= 0 && elapsed < interval) return interval - elapsed;
  *due = DisasterStrategy::GetInstance().heartbeat_switch;
  return interval;
}

RyxConnection::RyxConnection(std::shared_ptr<UserContext> context, SiteType site, std::int32_t id,
                             RyxConnectionDelegate* delegate)
    : context_(std::move(context)),
      site_(site),
      id_(id),
      delegate_(delegate),
      log_(base::Concat("[net] [site=", site, "] ryx.conn=", id)),
      heart_beat_interval_(DisasterStrategy::GetInstance().heartbeat_interval),
      last_recv_time_(DateTime::ElapsedMillis()),
      last_data_time_(last_recv_time_) {}

RyxConnection::~RyxConnection() { DropTransport(); }

const char* RyxConnection::NameOfStatus(RyxConnectionStatus status) {
  static constexpr const char* kNames[] = {"Unconnected", "Connecting", "Connected", "Authing", "Authed"};
  return status >= Unconnected && status <= Authed ? kNames[static_cast<int>(status) - 1] : "Unknown";
}

// ---- Connecting and closing. The owner hears of every status and may act at once: what comes after a report
// looks anew at how things stand. ----

void RyxConnection::SetStatus(RyxConnectionStatus status) {
  logger_.Info(log_, ", status change from ", NameOfStatus(status_), "[", status_, "]->",
               NameOfStatus(status), "[", status, "]");
  status_ = status;
  if (delegate_ && site_ == SiteType::MainSite)
    context_->AskOwner(
        base::Concat("DidConnectionChanged master connection status change to [", NameOfStatus(status), "]"),
        &UserAgentDelegate::DidConnectionChanged, status);
}

std::shared_ptr<AbstractConnection> RyxConnection::MakeTransport() const {
  const auto setting = Setting::Get();
  const auto plug =
      site_ == SiteType::MainSite ? setting->master_connection_type : ConnectionPlugType::pellum_plugin;
  const auto factory = setting->conn_factories.find(plug);
  const bool valid = factory != setting->conn_factories.end() && factory->second;
  const auto transport = valid ? factory->second(context_->session_loop, context_->net_loop, site_) : nullptr;
  if (!transport) {
    logger_.Error(log_, " create net connection failed, factory=", valid ? "Valid" : "NULL",
                  ", plug=", GetConnPlugDescript(plug));
    return nullptr;
  }
  transport->set_unique_mark(context_->unique_mark);
  transport->site_type = site_;
  return transport;
}

void RyxConnection::Connect() {
  if (status_ != Unconnected) return;
  if (site_ == SiteType::MainSite && Setting::Get()->close_master_connection) return;
  const auto self = shared_from_this();
  connect_begin_time_ = DateTime::ElapsedMillis();
  connect_end_time_ = auth_begin_time_ = 0;
  if (!transport_) {
    transport_ = MakeTransport();
    if (!transport_) return OnConnectFailed(ErrorResultHelper::BuildLocalError(ErrorCode::kNoConnect));
    transport_->set_delegate(this);
    cid_ = transport_->connection_id();
    parser_ = std::make_shared<Parser>();
    if (const auto discovery = Discovery()) transport_->SetServerList(discovery->GetServerList(site_));
  }
  connect_timer_id_ = context_->session_loop->AddTimer(Setting::Get()->times.connect, [this] {
    connect_timer_id_ = EventLoop::kInvalidTimerId;
    const char* network = NetworkService::GetInstance().IsNetworkAvailable() ? "available" : "unavailable";
    OnConnectFailed(ErrorResultHelper::BuildLocalError(
        "-3", "",
        base::Concat(
            "local timer timeout, network type=", GetConnPlugDescript(Setting::Get()->master_connection_type),
            ", network status=", network)));
  });
  const auto transport = transport_;
  SetStatus(Connecting);
  if (transport_ != transport) return;
  logger_.Info(log_, ", start connect, net_cid=", cid_);
  transport->Connect();
}

// A server that the transport has not tried, or not to an end, has no result.
void RyxConnection::NotifyMoravelConnectResult() const {
  const auto discovery = Discovery();
  if (!discovery) return;
  auto profiles = transport_->ConnectionProfiles();
  std::string dumps;
  for (const ConnectionProfile& profile : profiles)
    dumps += base::Concat("(ip=", profile.address, ", success=", profile.success,
                          ", errType=", profile.error_kind, ", errCode=", profile.error_code, ")");
  logger_.Info("profile dumps, count=", profiles.size(), dumps);
  std::vector<ConnectResultContext> results;
  for (const std::string& server : transport_->ServerList()) {
    const auto profile = std::ranges::find(profiles, server, &ConnectionProfile::address);
    if (profile == profiles.end()) continue;
    results.push_back({profile->success, server, site_});
    profiles.erase(profile);
  }
  discovery->UpdateConnectStatus(results);
}

void RyxConnection::DropTransport() {
  context_->session_loop->RemoveTimer(std::exchange(connect_timer_id_, EventLoop::kInvalidTimerId));
  context_->session_loop->RemoveTimer(std::exchange(heart_beat_timer_id_, EventLoop::kInvalidTimerId));
  Flush();  // the transport still sends what it has taken
  parser_ = nullptr;
  pings_.clear();
  given_ = left_ = 0;
  session_id_.clear();
  if (const auto transport = std::exchange(transport_, nullptr)) {
    transport->set_delegate(nullptr);
    transport->Disconnect();
    transport->Shutdown();
  }
}

void RyxConnection::OnConnectFailed(const ErrorResult& error) {
  const auto self = shared_from_this();
  logger_.Error(log_, " OnConnectFailed, err_result=", error.ToString(), ", net_cid=", cid_);
  connect_end_time_ = DateTime::ElapsedMillis();
  CommitConnectStat("connect", error);
  registration_.Report(false, ErrorResultHelper::BuildLocalError(ErrorCode::kNetworkBroken));
  SetStatus(Unconnected);
  if (delegate_) delegate_->ConnectFailedOnRyxConnection(self, error);
}

void RyxConnection::Disconnect() {
  if (status_ == Unconnected) return DropTransport();
  const auto self = shared_from_this();
  if (status_ >= Connected && context_->trace_service)
    context_->CommitStat("ryx_status", {{"cid", cid_}, {"session_id", session_id_}},
                         {{"survival_time", DateTime::ElapsedMillis() - connect_end_time_},
                          {"conn_status", static_cast<int>(status_)},
                          {"site_id", static_cast<int>(site_)},
                          {"server_time", RunTimeCenter::GetInstance().service_time()}});
  logger_.Info(log_, " close abstract connection");
  DropTransport();
  SetStatus(Unconnected);
  if (delegate_) delegate_->DisconnectOnRyxConnection(self);
}

void RyxConnection::CloseSilently() {
  delegate_ = nullptr;
  Disconnect();
  registration_.Report(false, ErrorResultHelper::BuildLocalError(ErrorCode::kUnknown));
}

// ---- What the transport reports ----

bool RyxConnection::IsCurrent(const std::string& transport_id, const char* event) const {
  if (transport_ && transport_->connection_id() == transport_id) return true;
  logger_.Warn(log_, ", ", event, " callback on a different net_cid=", transport_id);
  return false;
}

void RyxConnection::ConnectedOnAbstractConnection(const std::string& id) {
  if (!IsCurrent(id, "connected")) return;
  if (status_ >= Connected) return logger_.Error(log_, ", on_connected repeatly will ignored");
  const auto self = shared_from_this();
  NotifyMoravelConnectResult();
  context_->session_loop->RemoveTimer(std::exchange(connect_timer_id_, EventLoop::kInvalidTimerId));
  connect_end_time_ = last_recv_time_ = last_data_time_ = DateTime::ElapsedMillis();
  unwanted = 0;
  SetStatus(Connected);
  if (status_ == Connected && delegate_) delegate_->ConnectedOnRyxConnection(self);
  CheckHeartBeatStatus();
  if (status_ != Connected) return;
  if (context_->enable_auto_auth || registration_.IsAwaited()) {
    registration_.Subscribe(nullptr, false, nullptr);
  } else {
    auto fine = ErrorResultHelper::BuildLocalError(ErrorCode::kNoError);
    fine.status = 200;
    CommitConnectStat("connect", fine);
  }
}

void RyxConnection::ConnectFailedOnAbstractConnection(const std::string& id, const ErrorResult& error) {
  if (!IsCurrent(id, "connect failed")) return;
  NotifyMoravelConnectResult();
  DropTransport();
  if (status_ != Unconnected) OnConnectFailed(error);
}

void RyxConnection::DisconnectOnAbstractConnection(const std::string& id) {
  if (!IsCurrent(id, "disconnect")) return;
  unsent_.clear();  // nobody takes it any more
  if (status_ >= Connected) return Disconnect();
  ConnectFailedOnAbstractConnection(id, ErrorResultHelper::BuildLocalError(ErrorCode::kNetworkBroken));
}

void RyxConnection::DidRecvOnConnection(const std::string& id, std::string_view bytes,
                                        const std::shared_ptr<TransferContext>& context) {
  if (!IsCurrent(id, "recv")) return;
  const auto self = shared_from_this();
  logger_.Debug(log_, ", recv buffer.size=", bytes.size());
  const auto parser = parser_;
  parser->AddBuffer(bytes);
  last_recv_time_ = DateTime::ElapsedMillis();
  while (parser == parser_) {  // a frame may have ended the connection
    bool error;
    const auto frame = parser->Parse(&error);
    if (error) {
      logger_.Error(log_, " parse failed, will disconnect. buf_len=", bytes.size());
      return Disconnect();
    }
    const Message* const news = frame ? frame.get() : parser->unfinished();
    if (news && news->message_type == Message::Type::kResponse) NoteSign();
    if (!frame || !delegate_) return;
    frame->from_peer = true;
    frame->connection_id = id_;
    frame->credit = transport_->Hold(kFrameSize + frame->body.size());
    if (frame->message_type == Message::Type::kResponse) {
      last_data_time_ = last_recv_time_;
      delegate_->RecvResponseOnRyxConnection(std::static_pointer_cast<Response>(frame));
      continue;
    }
    const auto request = std::static_pointer_cast<Request>(frame);
    if (request->uri != "/!") last_data_time_ = last_recv_time_;
    request->trace_context.dye = base::ToInt(request->GetHeaderValueByName(Header::DYE)) != 0;
    request->trace_context.trace_id =
        base::GenerateTraceId(request->trace_context.dye, request->mid.id, session_id_);
    if (context && !context->client_route_context.empty())
      request->SetHeader(Header::CLIENT_ROUTE_CTX, context->client_route_context);
    logger_.Info(log_, " onrecv.request=", request->ToString());
    delegate_->RecvRequestOnRyxConnection(request);
  }
}

void RyxConnection::NoteSign() {
  if (status_ == Authed) last_sign_ = DateTime::CurrentSteadyClockMillis();
}

// ---- Sending ----

void RyxConnection::DidSendOnConnection(const std::string& id, std::int64_t count) {
  if (!IsCurrent(id, "send")) return;
  NoteSign();
  for (auto& [request, ping] : pings_)
    if (left_ < ping.place)
      ping = {ping.place, DateTime::ElapsedMillis(), DateTime::CurrentSteadyClockMillis()};
  left_ += count;
  logger_.Debug(log_, ", did send data.len=", count, ", net_cid=", id);
}

std::int64_t RyxConnection::last_sign(const Request& request) const {
  const auto ping = pings_.find(&request);
  return ping == pings_.end() ? last_sign() : ping->second.timer;
}

void RyxConnection::SendRequest(const std::shared_ptr<Request>& request) {
  if (request->uri != "/!") last_data_time_ = DateTime::ElapsedMillis();
  if (registration_.IsRequest(request) && status_ == Connected) SetStatus(Authing);
  Send(request.get());
}

void RyxConnection::SendResponse(const std::shared_ptr<Request>& request,
                                 const std::shared_ptr<Response>& response) {
  if (const auto route = request->GetHeaderValueByName(Header::CLIENT_ROUTE_CTX); !route.empty())
    response->SetHeader(Header::CLIENT_ROUTE_CTX, route);
  Send(response.get());
}

void RyxConnection::Send(Message* message) {
  if (!transport_) return logger_.Error(log_, ", invalid abstract connection ");
  const auto& trace = message->trace_context;
  if (context_->related_event)
    context_->related_event(trace.trace_id, base::GenerateTraceId(trace.dye, message->mid.id, session_id_));
  if (status_ != Authed) AddCacheHeader(message);
  if (trace.dye) message->SetHeader(Header::DYE, "1");

  const std::string route = message->GetHeaderValueByName(Header::CLIENT_ROUTE_CTX);
  message->RemoveHeaderByName(Header::CLIENT_ROUTE_CTX);
  // Frames of one go leave together. A route travels beside its frame, which then goes alone.
  const bool first = unsent_.empty();
  if (!route.empty()) Flush();
  unsent_ += message->Dumps(true);
  if (!route.empty() || unsent_.size() >= kPacket)
    Flush(route);
  else if (first)
    context_->session_loop->QueueTask([weak = weak_from_this()] {
      if (const auto self = weak.lock()) self->Flush();
    });
}

void RyxConnection::Flush(const std::string& route) {
  const std::string bytes = std::exchange(unsent_, {});
  const auto transport = transport_;
  if (bytes.empty() || !transport) return;
  logger_.Debug(log_, ", flush txbuf, buffer.size=", bytes.size());
  const auto sent = transport->Send(bytes, std::make_shared<TransferContext>(TransferContext{route}));
  given_ += sent;
  if (sent != static_cast<std::int64_t>(bytes.size()))
    logger_.Error(log_, ", physical conn=", transport->connection_id(),
                  " send data exception, has_send=", sent, ", txbuf_in_length=", bytes.size());
}

void RyxConnection::AddCacheHeader(Message* message) const {
  std::string names;
  const auto add = [&](const std::map<std::string, std::string>& headers) {
    for (const auto& [name, value] : headers) {
      message->SetHeader(name, value);
      names += names.empty() ? name : " " + name;
    }
  };
  add(Setting::Get()->cache_headers);
  add(context_->cache_headers);
  if (const auto did = context_->own_did(); !did.empty()) message->SetHeader(Header::DID, did);
  message->SetHeader(Header::CACHE_HEADER, names);
  logger_.Info(log_, ", set cache header on request, uri=", message->StartLine(), ", cachelist=", names);
}

void RyxConnection::SendOwnRequest(const std::shared_ptr<Request>& request, std::int64_t timeout,
                                   Answer answer) {
  const auto context = std::make_shared<OwnRequestContext>(std::move(answer));
  context->site_id = site_;
  context->expect_connect_id = id_;
  context->need_auth = false;
  context->timeout = timeout;
  context->inner_callback = true;
  if (delegate_) delegate_->SendRequestOnRyxConnection(request, context);
}

// ---- Heartbeat ----

void RyxConnection::set_interval_of_heart_beat(std::int64_t milliseconds) {
  if (milliseconds < 0) return;
  heart_beat_interval_ = milliseconds;
  CheckHeartBeatStatus();
}

void RyxConnection::CheckHeartBeatStatus() {
  if (site_ != SiteType::MainSite || heart_beat_timer_id_ != EventLoop::kInvalidTimerId) return;
  if (RunTimeCenter::GetInstance().is_foreground())
    heart_beat_interval_ = DisasterStrategy::GetInstance().heartbeat_interval;
  bool due;
  const std::int64_t delay = CalculateIntervalOfHeartbeat(heart_beat_interval_, last_recv_time_, &due);
  if (delay < 0 || status_ < Connected) return;
  heart_beat_timer_id_ = context_->session_loop->AddTimer(delay, [this] {
    heart_beat_timer_id_ = EventLoop::kInvalidTimerId;
    CheckHeartBeatStatus();
  });
  if (due) SendHeartBeatRequest();
}

void RyxConnection::CheckPeer(std::int64_t silence) {
  const auto& strategy = DisasterStrategy::GetInstance();
  if (status_ < Connected || checks_peer_ || !strategy.heartbeat_switch || strategy.heartbeat_interval < 1 ||
      DateTime::ElapsedMillis() - last_recv_time_ < silence)
    return;
  checks_peer_ = true;
  SendHeartBeatRequest(true);
}

void RyxConnection::SendHeartBeatRequest(bool closes) {
  const auto request = std::make_shared<Request>("/!");
  pings_[request.get()] = {given_ + static_cast<std::int64_t>(unsent_.size()), DateTime::ElapsedMillis()};
  SendOwnRequest(request, Setting::Get()->times.ping,
                 [weak = weak_from_this(), closes](const auto& request, const auto& response) {
                   if (const auto self = weak.lock()) self->OnPingEnd(*request, *response, closes);
                 });
}

void RyxConnection::OnPingEnd(const Request& request, const Response& response, bool closes) {
  if (closes) checks_peer_ = false;
  const auto ping = pings_.extract(&request);
  if (ping.empty()) return;  // so is the connection that it was on
  const std::int64_t now = DateTime::ElapsedMillis();
  if (!response.local_error.local)
    return RunTimeCenter::GetInstance().set_service_time(
        base::ToInt<std::int64_t>(response.GetHeaderValueByName("server-timestamp")),
        now - ping.mapped().begin);
  // The answer may wait behind what somebody still works on: the peer isn't to blame.
  if (transport_ && !transport_->IsReading()) last_recv_time_ = now;
  if (status_ < Connected) return;
  // What came right behind the question may have lain in the socket for as long as the process stood still.
  const bool silent = now - last_recv_time_ >= Setting::Get()->times.ping * 9 / 10;
  if (closes ? silent : CheckIfZombieTimeout()) {
    logger_.Info(log_, ", ping failed, long time no data receive, will close");
    Disconnect();
  } else if (closes) {
    CheckPeer(0);  // until it answers, or nothing comes
  }
}

bool RyxConnection::CheckIfIdleTimeout() const {
  return DateTime::ElapsedMillis() - last_data_time_ >= Setting::Get()->times.idle;
}

bool RyxConnection::CheckIfZombieTimeout() const {
  return DateTime::ElapsedMillis() - last_recv_time_ >= Setting::Get()->times.idle;
}

void RyxConnection::CommitConnectStat(const char* kind, const ErrorResult& error) const {
  if (!context_->trace_service) return;
  auto& center = RunTimeCenter::GetInstance();
  const bool available = NetworkService::GetInstance().IsNetworkAvailable();
  const std::int64_t now = DateTime::ElapsedMillis();
  context_->CommitStat("ryx_connect",
                       {{"connect", kind},
                        {"cid", cid_},
                        {"error_code", error.code},
                        {"error_dev_msg", error.developMessage},
                        {"is_fore", center.is_foreground() ? "1" : "0"},
                        {"net_status", available ? "available" : "unavailable"}},
                       {{"connect_cost", connect_end_time_ - connect_begin_time_},
                        {"auth_cost", auth_begin_time_ == 0 ? 0 : now - auth_begin_time_},
                        {"error_status", error.status},
                        {"server_time", center.service_time()},
                        {"site_id", static_cast<int>(site_)}});
}

}  // namespace nolm::ryx
