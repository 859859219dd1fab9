#include "nolm/ryx/ryx_connection.h"

#include <utility>

#include "nolm/ryx/date_time.h"
#include "nolm/ryx/local_error.h"
#include "nolm/ryx/network_service.h"
#include "nolm/ryx/run_time_center.h"
#include "nolm/ryx/setting.h"

namespace nolm::ryx {
namespace {

using base::ErrorResult;
using enum RyxConnectionStatus;

/// The answer to a registration.
struct DeliveryRegModel {
  idl::ModelValue<std::string> one, two;
  idl::ModelValue<std::int64_t> server_time;  // milliseconds
  idl::ModelValue<std::int32_t> code;
  idl::ModelValue<bool> five;
  idl::ModelValue<std::string> unit_name;
};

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

}  // namespace

std::int64_t CalculateIntervalOfHeartbeat(std::int64_t interval, std::int64_t last_data, bool* due) {
  *due = false;
  if (interval < 1) return -1;
  const std::int64_t elapsed = DateTime::CurrentSteadyClockMillis() - last_data;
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
      check_auth_monitor_(context_),
      heart_beat_interval_(DisasterStrategy::GetInstance().heartbeat_interval),
      last_recv_time_(DateTime::CurrentSteadyClockMillis()),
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
  const auto owner = context_->delegate().lock();
  if (owner && delegate_ && site_ == SiteType::MainSite) owner->DidConnectionChanged(status);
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
  const auto self = shared_from_this();
  connect_begin_time_ = DateTime::CurrentSteadyClockMillis();
  connect_end_time_ = auth_begin_time_ = 0;
  if (!transport_) {
    transport_ = MakeTransport();
    if (!transport_) return OnConnectFailed(ErrorResultHelper::BuildLocalError(ErrorCode::kNoConnect));
    transport_->set_delegate(this);
    cid_ = transport_->connection_id();
    parser_ = std::make_shared<Parser>();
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

void RyxConnection::ReconnectIfNeed() {
  need_reconnect = false;
  if (site_ != SiteType::MainSite || !Setting::Get()->close_master_connection) Connect();
}

void RyxConnection::DropTransport() {
  context_->session_loop->RemoveTimer(std::exchange(connect_timer_id_, EventLoop::kInvalidTimerId));
  context_->session_loop->RemoveTimer(std::exchange(heart_beat_timer_id_, EventLoop::kInvalidTimerId));
  parser_ = nullptr;
  unsent_.clear();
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
  connect_end_time_ = DateTime::CurrentSteadyClockMillis();
  CommitConnectStat("connect", error);
  check_auth_monitor_.TriggerCheckAuthCallback(false,
                                               ErrorResultHelper::BuildLocalError(ErrorCode::kNetworkBroken));
  SetStatus(Unconnected);
  if (delegate_) delegate_->ConnectFailedOnRyxConnection(self, error);
}

void RyxConnection::Disconnect() {
  if (status_ == Unconnected) return DropTransport();
  const auto self = shared_from_this();
  if (status_ >= Connected && context_->trace_service)
    context_->CommitStat("ryx_status", {{"cid", cid_}, {"session_id", session_id_}},
                         {{"survival_time", DateTime::CurrentSteadyClockMillis() - connect_end_time_},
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
  check_auth_monitor_.TriggerCheckAuthCallback(false,
                                               ErrorResultHelper::BuildLocalError(ErrorCode::kUnknown));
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
  context_->session_loop->RemoveTimer(std::exchange(connect_timer_id_, EventLoop::kInvalidTimerId));
  connect_end_time_ = last_recv_time_ = last_data_time_ = DateTime::CurrentSteadyClockMillis();
  SetStatus(Connected);
  if (status_ == Connected && delegate_) delegate_->ConnectedOnRyxConnection(self);
  CheckHeartBeatStatus();
  if (status_ != Connected) return;
  if (context_->enable_auto_auth || check_auth_monitor_.QueryCallbackCount() > 0) {
    Subscribe(nullptr, false, nullptr);
  } else {
    auto fine = ErrorResultHelper::BuildLocalError(ErrorCode::kNoError);
    fine.status = 200;
    CommitConnectStat("connect", fine);
  }
}

void RyxConnection::ConnectFailedOnAbstractConnection(const std::string& id, const ErrorResult& error) {
  if (!IsCurrent(id, "connect failed")) return;
  DropTransport();
  if (status_ != Unconnected) OnConnectFailed(error);
}

void RyxConnection::DisconnectOnAbstractConnection(const std::string& id) {
  if (!IsCurrent(id, "disconnect")) return;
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
  last_recv_time_ = DateTime::CurrentSteadyClockMillis();
  while (parser == parser_) {  // a frame may have ended the connection
    bool error;
    const auto frame = parser->Parse(&error);
    if (error) {
      logger_.Error(log_, " parse failed, will disconnect. buf_len=", bytes.size());
      return Disconnect();
    }
    if (!frame || !delegate_) return;
    frame->from_peer = true;
    if (frame->message_type == Message::Type::kResponse) {
      last_data_time_ = last_recv_time_;
      delegate_->RecvResponseOnRyxConnection(std::static_pointer_cast<Response>(frame));
      continue;
    }
    const auto request = std::static_pointer_cast<Request>(frame);
    if (request->uri != "/!") last_data_time_ = last_recv_time_;
    request->connection_id = id_;
    request->trace_context.dye = base::ToInt(request->GetHeaderValueByName(Header::DYE)) != 0;
    request->trace_context.trace_id =
        base::GenerateTraceId(request->trace_context.dye, request->mid.id, session_id_);
    if (context && !context->client_route_context.empty())
      request->SetHeader(Header::CLIENT_ROUTE_CTX, context->client_route_context);
    logger_.Info(log_, " onrecv.request=", request->ToString());
    delegate_->RecvRequestOnRyxConnection(request);
  }
}

// ---- Sending ----

void RyxConnection::SendRequest(const std::shared_ptr<Request>& request) {
  if (request->uri != "/!") last_data_time_ = DateTime::CurrentSteadyClockMillis();
  if (request == registration_ && status_ == Connected) SetStatus(Authing);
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
  if (!route.empty() || unsent_.size() > 65536)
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

// ---- Registration ----

void RyxConnection::Subscribe(AuthCallback callback, bool force,
                              const std::shared_ptr<SubscribeExternInfo>& extras) {
  if (!force && !context_->enable_auto_auth && check_auth_monitor_.QueryCallbackCount() == 0) return;
  const auto self = shared_from_this();
  check_auth_monitor_.AddCheckAuthCallback(std::move(callback));
  if (status_ == Authed)
    return ReportRegistration(true, ErrorResultHelper::BuildLocalError(ErrorCode::kIsAuthed));
  if (status_ == Authing || registration_) return;  // its result is for all who wait

  if (auth_begin_time_ == 0) auth_begin_time_ = DateTime::CurrentSteadyClockMillis();
  std::string token;
  if (extras)
    token = extras->token ? extras->token() : "";
  else if (const auto owner = context_->delegate().lock())
    token = owner->TokenRequiredOnUserAgent();
  if (token.empty()) {
    logger_.Error(log_, ", [subscribe] auto subscribe with empty token");
    ReportRegistration(false, ErrorResultHelper::BuildLocalError(ErrorCode::kNoAuthToken));
    if (delegate_) delegate_->NoTokenError();
  } else if (status_ == Connected) {
    return SendRegistration(token, extras);
  } else {
    check_auth_monitor_.StartSubscribeTimerIfNeed(Setting::Get()->times.registration);
  }
  ReconnectIfNeed();  // the registration follows when it is connected, and some requests need none
}

void RyxConnection::SendRegistration(const std::string& token,
                                     const std::shared_ptr<SubscribeExternInfo>& extras) {
  const auto request = std::make_shared<Request>("/reg");
  const auto owner = context_->delegate().lock();
  request->AddHeader(Header::DID, context_->DeviceId());
  request->AddHeader("token", token);
  if (site_ != SiteType::MainSite)
    request->AddHeader("subscribe", "false");
  else if (owner)
    for (const auto& [name, value] : owner->GetRegHeaders())
      if (!name.empty()) request->AddHeader(name, value);
  request->AddHeader("dt", "p");
  if (!extras)
    idl::Pack(owner ? owner->GetRpcRegModelOnSessionForAutoSubscribe() : RpcRegModel(), &request->body);
  else if (extras->make_body)
    extras->make_body(request);

  if (status_ != Connected || registration_) return;
  check_auth_monitor_.CancelSubscribeTimer();  // the request has a time-out of its own
  registration_ = request;
  SendOwnRequest(request, Setting::Get()->times.registration,
                 [weak = weak_from_this()](const auto& request, const auto& response) {
                   const auto self = weak.lock();
                   if (!self || self->registration_ != request) return;
                   self->registration_ = nullptr;
                   self->OnRegistrationAnswer(response);
                 });
}

void RyxConnection::OnRegistrationAnswer(const std::shared_ptr<Response>& response) {
  const bool main = site_ == SiteType::MainSite;
  const std::string sid = response->GetHeaderValueByName("reg-sid");
  DeliveryRegModel model;
  ErrorResult error;
  if (response->code < 200 || response->code > 299) {
    error = RebuildIdlFailureError(response);
  } else if (!idl::Unpack(response->body, &model) && main) {
    error = ErrorResultHelper::BuildUnpackError();
  } else if (main && sid.empty()) {
    error = {500, std::to_string(model.code.value), "sid is not found"};
    error.scope = kNolmDadEvoScope;
  } else {
    logger_.Info(log_, ", [subscribe] auto subscribe reg success, uid=",
                 base::Printable(response->GetHeaderValueByName("reg-uid")), ", sid=", base::Digest(sid),
                 ", unit_name=", base::Printable(model.unit_name.value));
    if (main) SetConnectionSid(sid);
    if (status_ != Authing)  // the owner closed it
      return ReportRegistration(false, ErrorResultHelper::BuildLocalError(ErrorCode::kNetworkBroken));
    SetStatus(Authed);
    if (status_ == Authed && delegate_) delegate_->AuthedOnRyxConnection(shared_from_this());
    RunTimeCenter::GetInstance().set_service_time(model.server_time.value, response->cost_time);
    return ReportRegistration(true, ErrorResultHelper::BuildLocalError(ErrorCode::kNoError));
  }

  logger_.Warn(log_, ", [subscribe] auto subscribe failed, err.info=", base::Printable(error.ToString()));
  if (status_ == Authing && response->code != 418) SetStatus(Connected);
  ReportRegistration(false, error);
  if (response->code != 401) {
    if (status_ >= Connected) Disconnect();  // else it was lost, and the owner may have begun anew
    return;
  }
  // The connection waits for a new token.
  const auto owner = context_->delegate().lock();
  const auto agent = context_->agent.lock();
  if (owner && agent && delegate_) owner->AsyncTokenRequiredOnUserAgent(agent, error);
}

void RyxConnection::SetConnectionSid(const std::string& sid) {
  if (session_id_.empty())
    session_id_ = sid;
  else if (session_id_ != sid)
    logger_.Error(log_, ", set cur_session_id=", base::Digest(session_id_),
                  " not equal to new.sid=", base::Digest(sid));
  const auto owner = context_->delegate().lock();
  if (!owner || !owner->SetMainServerCookieOnSession(session_id_))
    logger_.Error(log_, ", setMainServerCookieOnRyxConnection error, sid=", base::Digest(session_id_));
}

void RyxConnection::ReportRegistration(bool success, const ErrorResult& error) {
  check_auth_monitor_.TriggerCheckAuthCallback(success, error);
  CommitConnectStat("auth", error);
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

void RyxConnection::SendHeartBeatRequest() {
  SendOwnRequest(std::make_shared<Request>("/!"), Setting::Get()->times.ping,
                 [weak = weak_from_this()](const auto&, const auto& response) {
                   const auto self = weak.lock();
                   if (!self) return;
                   if (!response->local_error.local) {
                     RunTimeCenter::GetInstance().set_service_time(
                         base::ToInt<std::int64_t>(response->GetHeaderValueByName("server-timestamp")),
                         response->cost_time);
                   } else if (self->status_ >= Connected && self->CheckIfZombieTimeout()) {
                     self->logger_.Info(self->log_, ", ping failed, long time no data receive, will close");
                     self->Disconnect();
                   }
                 });
}

bool RyxConnection::CheckIfIdleTimeout() const {
  return DateTime::CurrentSteadyClockMillis() - last_data_time_ >= Setting::Get()->times.idle;
}

bool RyxConnection::CheckIfZombieTimeout() const {
  return DateTime::CurrentSteadyClockMillis() - last_recv_time_ >= Setting::Get()->times.idle;
}

void RyxConnection::CommitConnectStat(const char* kind, const ErrorResult& error) const {
  if (!context_->trace_service) return;
  auto& center = RunTimeCenter::GetInstance();
  const bool available = NetworkService::GetInstance().IsNetworkAvailable();
  const std::int64_t now = DateTime::CurrentSteadyClockMillis();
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
