#include "nolm/ryx/session.h"

#include <algorithm>

#include "nolm/ryx/agent_service.h"
#include "nolm/ryx/local_error.h"
#include "nolm/ryx/moravel_service.h"
#include "nolm/ryx/network_service.h"
#include "nolm/ryx/ryx_manager.h"
#include "nolm/ryx/setting.h"

namespace nolm::ryx {

using base::ErrorResult;
using enum RyxConnectionStatus;

Session::Session(std::shared_ptr<UserContext> context)
    : context_(std::move(context)),
      transaction_manager_(context_, this),
      connection_manager_(context_, this) {}

void Session::Close() {
  closed_ = true;
  connection_manager_.Close();
  transaction_manager_.Clean();
  SendCallbacks();
}

// ---- Keeping the master connection ----

void Session::StartAutoRun() {
  logger_.Info("session start auto run");
  enable_auto_run_ = true;
  if (Setting::Get()->enable_moravel)
    if (const auto discovery = GetRyxManager()->GetMoravelService()) discovery->Init();
  UpdateSettingConfig();
  ResetConnectInfo();
  connection_manager_.CheckIfNeedReconnect();
}

void Session::EnterForeground() {
  UpdateSettingConfig();
  ResetConnectInfo();
  connection_manager_.CheckIfNeedReconnect();
  connection_manager_.master_connection()->CheckPeer(0);
}

void Session::EnterBackground() { connection_manager_.master_connection()->set_interval_of_heart_beat(0); }

void Session::UpdateSettingConfig() {
  if (!context_->setting_service) return;
  auto& strategy = DisasterStrategy::GetInstance();
  const auto on = context_->setting_service->GetString("nolm", "heartbeat_switch", "1");
  const auto interval = context_->setting_service->GetString("nolm", "heartbeat_interval", "");
  strategy.heartbeat_switch = base::ToInt<std::int64_t>(on) != 0;
  if (!interval.empty()) {
    const auto milliseconds = base::ToInt<std::int64_t>(interval);
    strategy.heartbeat_interval = milliseconds > 0 ? std::max<std::int64_t>(milliseconds, 1000) : 0;
  }
  logger_.Info("Get switch config, heartbeat_switch=", on,
               ", heartbeat_interval=", interval.empty() ? "[ignore]" : interval,
               ", using_heartbeat_interval=", strategy.heartbeat_interval.load());
}

void Session::ResetConnectInfo() {
  connection_manager_.backoff_strategy.Clear();
  connection_manager_.master_connection()->set_interval_of_heart_beat(
      DisasterStrategy::GetInstance().heartbeat_interval);
}

bool Session::IsWanted(const RyxConnection& connection) {
  if (closed_) return false;
  if (connection.site() != SiteType::MainSite)
    return transaction_manager_.CheckIfExistSpecialTransactions(connection.site());
  return enable_auto_run_ && context_->enable_auto_connect && !Setting::Get()->close_master_connection;
}

// ---- Requests ----

void Session::SendRequest(const std::shared_ptr<Request>& request,
                          const std::shared_ptr<RequestContext>& context) {
  const bool main = context->site_id == SiteType::MainSite, need_auth = context->need_auth;
  const ConnectionPtr master = connection_manager_.master_connection();
  // When the device has slept, the connections of before it are probably gone. The question goes first:
  // behind a large request its answer would be late.
  if (main)
    master->CheckPeer(DisasterStrategy::GetInstance().heartbeat_interval);
  else
    connection_manager_.RemoveIdleConnections();
  transaction_manager_.SendRequest(request, context);
  connection_manager_.CheckIfNeedReconnect();
  if (main && need_auth && master->status() == Connected)
    master->registration().Subscribe(nullptr, false, nullptr);
}

void Session::Withdraw(const std::shared_ptr<Request>& request) {
  const ConnectionPtr connection = connection_manager_.GetConnectionById(request->connection_id);
  transaction_manager_.Withdraw(request);
  // Nothing else stops a server that is still sending, and after a time-out there may be none any more. One
  // that is still on its way stays for the next request.
  if (connection && connection->site() != SiteType::MainSite && connection->MayCarry(*request) &&
      !IsBusy(*connection))
    connection_manager_.RemoveConnection(connection);
}

void Session::SendRequestOnRyxConnection(const std::shared_ptr<Request>& request,
                                         const std::shared_ptr<RequestContext>& context) {
  transaction_manager_.SendRequest(request, context);
}

/// The request stays on the connection that it names while that may carry it, else the best is chosen anew.
Session::ConnectionPtr Session::GetConnectionByTransaction(Transaction& transaction) {
  if (closed_) return nullptr;
  Request& request = *transaction.request;
  const std::int32_t named = std::exchange(request.connection_id, 0);  // it isn't in its own way
  ConnectionPtr connection = connection_manager_.GetConnectionById(named);
  if (named != 0 && !connection)
    logger_.Info("can't find valid ryx connection_id=", named, ", site=", request.site_id,
                 ", will continue select another connection.");
  if (!connection || connection->site() != request.site_id || !connection->MayCarry(request))
    connection = connection_manager_.GetConnection(request.site_id);
  if (!connection) return nullptr;
  request.connection_id = connection->id();
  if (connection->status() == Unconnected) connection_manager_.StartReconnectTimer();
  if (connection->MayCarry(request)) return connection;
  logger_.Debug("check transaction limit, ryx connect_id=", connection->id(),
                ", connection_status=", RyxConnection::NameOfStatus(connection->status()),
                ", trans_id=", transaction.id);
  return nullptr;
}

/// On connections for files the backoff goes on until a request is answered, since a server may register
/// everybody and then fail at each file.
void Session::AnsweredOnTransaction(const Request& request) {
  if (request.need_auth) connection_manager_.backoff_strategy.ClearWithConnectId(request.connection_id);
}

/// Nothing but its end stops a server that is still sending. The others on the connection begin anew, which
/// is worth it once as much has come for nothing as they lose.
void Session::UnwantedResponseOnTransaction(const std::shared_ptr<Response>& response) {
  const ConnectionPtr connection = connection_manager_.GetConnectionById(response->connection_id);
  if (!connection || connection->site() == SiteType::MainSite) return;
  connection->unwanted += static_cast<std::int64_t>(response->body.size());
  if (connection->unwanted < transaction_manager_.ReceivedOn(connection->id())) return;
  connection_manager_.RemoveConnection(connection);
  transaction_manager_.RunLoop(connection->site());  // they needn't wait for the next look
  connection_manager_.CheckIfNeedReconnect();
}

// ---- The server's requests, and our answers: these always leave on the master connection ----

void Session::RecvResponseOnRyxConnection(const std::shared_ptr<Response>& response) {
  transaction_manager_.OnRecvResponse(response);
}

void Session::RecvRequestOnRyxConnection(const std::shared_ptr<Request>& request) {
  transaction_manager_.OnRecvRequest(request);
}

void Session::IncomingRequestOnTransaction(const std::shared_ptr<Request>& request) {
  if (const auto listener = context_->listeners.Find(request->uri))
    return Callback([listener = *listener, request] {
      listener->OnRecvRequest(request);
      request->credit = nullptr;  // the answer may take its time, and need others that are still to be read
    });
  const bool ping = request->uri == "/!";
  const auto response = std::make_shared<Response>(ping ? 200 : 400);
  if (!ping) {
    logger_.Warn("can't find listener, process 400 response, uri=", request->uri,
                 ", mid=", request->mid.Dumps());
    response->local_error =
        ErrorResultHelper::BuildLocalError("-10", "", "listener cannot be found, topic=" + request->uri);
  }
  SendResponse(request, response);
}

void Session::Callback(EventLoop::Task callback) {
  callbacks_.push_back(std::move(callback));
  if (callbacks_.size() > 1) return;
  context_->session_loop->QueueTask(Surely([self = shared_from_this()] { self->SendCallbacks(); }));
}

void Session::SendCallbacks() {
  if (callbacks_.empty()) return;
  context_->callback_loop->QueueTask(Surely([callbacks = std::exchange(callbacks_, {})] {
    for (const auto& callback : callbacks) base::Guarded("a callback of the long link", callback);
  }));
}

void Session::SendResponse(const std::shared_ptr<Request>& request,
                           const std::shared_ptr<Response>& response) {
  response->mid = request->mid;
  logger_.Debug("sendResponse, uri=", request->uri, ", mid=", request->mid.id, ", code=", response->code);
  transaction_manager_.SendResponse(request, response);
}

void Session::SendResponseOnTransaction(const std::shared_ptr<Request>& request,
                                        const std::shared_ptr<Response>& response) {
  const ConnectionPtr master = connection_manager_.master_connection();
  if (master->status() >= Connected)
    master->SendResponse(request, response);
  else
    logger_.Error("session send response on transaction failed, the connection is not connectd !");
}

// ---- Registration ----

void Session::Subscribe(AuthCallback callback, const std::shared_ptr<SubscribeExternInfo>& extras) {
  connection_manager_.master_connection()->registration().Subscribe(std::move(callback), true, extras);
  SubscribeOtherConnections(true);
}

/// One that nobody waits for any more is closed: a server that refuses all tokens would have the owner asked
/// for others without end.
void Session::SubscribeOtherConnections(bool force) {
  for (const auto& connection : connection_manager_.OtherConnections())
    if (connection->status() == Connected && !IsWanted(*connection))
      connection_manager_.RemoveConnection(connection);
    else if (connection->status() == Connected && connection_manager_.master_connection()->status() == Authed)
      connection->registration().Subscribe(nullptr, force, nullptr);
}

void Session::NoTokenError() {
  if (context_->AskOwner("IsUserLogin", &UserAgentDelegate::IsUserLogin))
    return logger_.Info("ua is refreshing token .");
  transaction_manager_.MakeAuthedTransactionsFailed(
      ErrorResultHelper::BuildLocalError(ErrorCode::kNoAuthToken));
}

// ---- Connections that come and go. The owner hears of the master only. ----

void Session::ConnectedOnRyxConnection(const ConnectionPtr& connection) {
  if (connection->site() == SiteType::MainSite)
    context_->AskOwner("ConnectedOnSession", &UserAgentDelegate::ConnectedOnUserAgent);
  transaction_manager_.RunLoop(connection->site());
}

void Session::AuthedOnRyxConnection(const ConnectionPtr& connection) {
  if (connection->site() == SiteType::MainSite) {
    context_->AskOwner("AuthedOnSession", &UserAgentDelegate::AuthedOnUserAgent);
    context_->TellServices([](AgentService& service) { service.FlushTransaction(false); });
    connection_manager_.backoff_strategy.ClearWithConnectId(connection->id());
  }
  SubscribeOtherConnections(false);
  transaction_manager_.RunLoop(connection->site());
}

void Session::ConnectFailedOnRyxConnection(const ConnectionPtr& connection, const ErrorResult& error) {
  ProcessExceptionOnConnection(connection, "ConnectFailedOnSession",
                               &UserAgentDelegate::ConnectFailedOnUserAgent, error);
}

void Session::DisconnectOnRyxConnection(const ConnectionPtr& connection) {
  ProcessExceptionOnConnection(connection, "DisconnectOnSession", &UserAgentDelegate::DisconnectOnUserAgent,
                               ErrorResultHelper::BuildLocalError("0", "", "disconnect"));
}

void Session::ProcessExceptionOnConnection(const ConnectionPtr& connection, std::string_view line,
                                           void (UserAgentDelegate::*report)(const ErrorResult&),
                                           const ErrorResult& error) {
  transaction_manager_.ResetTransactions(*connection, error);
  if (connection->site() == SiteType::MainSite) {
    context_->AskOwner(line, report, error);
    return connection_manager_.StartReconnectTimer();
  }
  // What was on it goes with the next look. A change of network takes all connections down, one after the
  // other: whoever looked for another at once would be lost with each of them.
  if (!transaction_manager_.CheckIfExistSpecialTransactions(connection->site()) ||
      connection->CheckIfZombieTimeout())
    connection_manager_.RemoveConnection(connection);
  else
    connection_manager_.CheckIfNeedReconnect();
}

}  // namespace nolm::ryx
