#include "nolm/ryx/registration.h"

#include <utility>

#include "nolm/ryx/date_time.h"
#include "nolm/ryx/local_error.h"
#include "nolm/ryx/run_time_center.h"
#include "nolm/ryx/ryx_connection.h"
#include "nolm/ryx/setting.h"

namespace nolm::ryx {
namespace {

using base::ErrorResult;
using enum RyxConnectionStatus;

/// The answer to a registration.
struct DeliveryRegModel {
  idl::ModelValue<std::string> bytes1, bytes2;
  idl::ModelValue<std::int64_t> server_time;  // milliseconds
  idl::ModelValue<std::int32_t> code;
  idl::ModelValue<bool> flag5;
  idl::ModelValue<std::string> unit_name;
};

}  // namespace

Registration::~Registration() { Report(false, ErrorResultHelper::BuildLocalError(ErrorCode::kUnknown)); }

void Registration::Subscribe(AuthCallback callback, bool force,
                             const std::shared_ptr<SubscribeExternInfo>& extras) {
  if (!force && !connection_.context_->enable_auto_auth && !IsAwaited()) return;
  const auto alive = connection_.shared_from_this();
  if (callback) callbacks_.push_back(std::move(callback));
  if (connection_.status_ == Authed)
    return End(true, ErrorResultHelper::BuildLocalError(ErrorCode::kIsAuthed));
  if (connection_.status_ == Authing || request_) return;  // its result is for all who wait

  if (extras) extras_ = extras;
  if (connection_.auth_begin_time_ == 0) connection_.auth_begin_time_ = DateTime::ElapsedMillis();
  // What is asked for a token or a body may act on the agent, and end this registration.
  const auto asked = extras_;
  const std::string token = !asked ? connection_.context_->Token() : asked->token ? asked->token() : "";
  if (token.empty()) {
    connection_.logger_.Error(connection_.log_, ", [subscribe] auto subscribe with empty token");
    End(false, ErrorResultHelper::BuildLocalError(ErrorCode::kNoAuthToken));
    if (connection_.delegate_) connection_.delegate_->NoTokenError();
  } else if (connection_.status_ == Connected) {
    return Send(token, asked);
  } else if (timer_id_ == EventLoop::kInvalidTimerId) {
    timer_id_ = connection_.context_->session_loop->AddTimer(Setting::Get()->times.registration, [this] {
      timer_id_ = EventLoop::kInvalidTimerId;
      Report(false, ErrorResultHelper::BuildLocalError(ErrorCode::kTimeout));
    });
  }
  connection_.Connect();  // the registration follows when it is connected, and some requests need none
}

void Registration::Send(const std::string& token, const std::shared_ptr<SubscribeExternInfo>& extras) {
  const UserContext& context = *connection_.context_;
  const bool main = connection_.site_ == SiteType::MainSite;
  const auto request = std::make_shared<Request>("/reg");
  if (main)
    for (const auto& [name, value] : context.AskOwner("", &UserAgentDelegate::GetRegHeaders))
      request->AddHeader(name, value);
  else
    request->AddHeader("subscribe", "false");
  // What the owner can't decide comes last, so that no header travels twice.
  request->SetHeader(Header::DID, context.DeviceId());
  request->SetHeader("token", token);
  request->SetHeader("dt", "p");
  if (!extras)
    idl::Pack(context.AskOwner("", &UserAgentDelegate::GetRpcRegModelOnSessionForAutoSubscribe),
              &request->body);
  else if (extras->make_body)
    extras->make_body(request);

  if (connection_.status_ != Connected || request_) return;  // the owner has acted
  context.session_loop->RemoveTimer(std::exchange(timer_id_, EventLoop::kInvalidTimerId));
  request_ = request;  // it has a time-out of its own
  const std::int64_t begin = DateTime::ElapsedMillis();
  connection_.SendOwnRequest(
      request, Setting::Get()->times.registration,
      [this, token, begin, weak = connection_.weak_from_this()](const auto& request, const auto& response) {
        const auto alive = weak.lock();
        if (!alive || request_ != request) return;
        request_ = nullptr;
        OnAnswer(token, response, DateTime::ElapsedMillis() - begin);
      });
}

void Registration::OnAnswer(const std::string& token, const std::shared_ptr<Response>& response,
                            std::int64_t cost) {
  const bool main = connection_.site_ == SiteType::MainSite;
  const std::string sid = response->GetHeaderValueByName("reg-sid");
  DeliveryRegModel model;
  ErrorResult error;
  if (response->code < 200 || response->code > 299) {
    error = RebuildIdlFailureError(response);
  } else if (!idl::Unpack(response->input(), &model) && main) {
    error = ErrorResultHelper::BuildUnpackError();
  } else if (main && sid.empty()) {
    error = {500, std::to_string(model.code.value), "sid is not found"};
    error.scope = kNolmDadEvoScope;
  } else {
    connection_.logger_.Info(connection_.log_, ", [subscribe] auto subscribe reg success, uid=",
                             response->GetHeaderValueByName("reg-uid"), ", sid=", base::Digest(sid),
                             ", unit_name=", model.unit_name.value);
    if (main) SetConnectionSid(sid);
    if (connection_.status_ != Authing)  // the owner closed it
      return End(false, ErrorResultHelper::BuildLocalError(ErrorCode::kNetworkBroken));
    connection_.transport_->Registered();
    connection_.SetStatus(Authed);
    if (connection_.status_ == Authed && connection_.delegate_)
      connection_.delegate_->AuthedOnRyxConnection(connection_.shared_from_this());
    RunTimeCenter::GetInstance().set_service_time(model.server_time.value, cost);
    return End(true, ErrorResultHelper::BuildLocalError(ErrorCode::kNoError));
  }

  connection_.logger_.Warn(connection_.log_,
                           ", [subscribe] auto subscribe failed, err.info=", error.ToString());
  if (connection_.status_ == Authing && response->code != 418) connection_.SetStatus(Connected);
  const bool refused = response->code == 401;  // then the connection waits for a new token
  // There may be one by now, since another connection was refused first.
  if (refused && connection_.delegate_ && connection_.context_->RequireToken(error, token) && !extras_)
    return Subscribe(nullptr, true, nullptr);
  End(false, error);
  // A connection that was lost may have been begun anew by its owner.
  if (!refused && connection_.status_ >= Connected) connection_.Disconnect();
}

void Registration::SetConnectionSid(const std::string& sid) {
  std::string& current = connection_.session_id_;
  if (current.empty())
    current = sid;
  else if (current != sid)
    connection_.logger_.Error(connection_.log_, ", set cur_session_id=", base::Digest(current),
                              " not equal to new.sid=", base::Digest(sid));
  if (!connection_.context_->AskOwner("SetMainServerCookieOnSession",
                                      &UserAgentDelegate::SetMainServerCookieOnSession, current))
    connection_.logger_.Error(connection_.log_,
                              ", setMainServerCookieOnRyxConnection error, sid=", base::Digest(current));
}

void Registration::End(bool success, const ErrorResult& error) {
  Report(success, error);
  connection_.CommitConnectStat("auth", error);
}

void Registration::Report(bool success, const ErrorResult& error) {
  connection_.context_->session_loop->RemoveTimer(std::exchange(timer_id_, EventLoop::kInvalidTimerId));
  connection_.logger_.Info("[subscribe] succ=", success, ", error=", error.ToString());
  extras_ = nullptr;
  for (const auto& callback : std::exchange(callbacks_, {})) callback(success, error);
}

}  // namespace nolm::ryx
