#include "messaging/auth/ryx_service.h"

#include <utility>

#include "messaging/engine/wqx_helpers.h"
#include "messaging/loop/log_message.h"
#include "nolm/base/crypto.h"
#include "nolm/base/deployment.h"
#include "nolm/base/text.h"

namespace tessmar::wqx {

using nolm::base::Concat;
using zunaloop::kInfo;
using zunaloop::Log;

WQXRYXSign::WQXRYXSign(std::string name, std::string device_id, std::string secret)
    : MessageFilter(std::move(name)),
      device_id_(std::move(device_id)),
      secret_(std::move(secret)),
      nonce_(nolm::base::GenerateGUID()) {}

void WQXRYXSign::ProcessRequest(const std::shared_ptr<nolm::ryx::Request>& request,
                                const std::shared_ptr<nolm::ryx::RequestContext>&) {
  if (secret_.empty()) return;
  const std::string body = nolm::base::Base64Encode(std::string_view(request->body).substr(0, 1024));
  const std::int64_t time = TimeUtil::GetServerTimeStamp() / 1000;
  const std::string sign = nolm::base::Md5Hex(Concat(secret_, device_id_, body, time, nonce_));
  request->SetHeader("sign", Concat("version=v1&sign=", sign, "&ts=", time, "&nonce=", nonce_));
}

XOJRYXServiceImpl::XOJRYXServiceImpl(const WQXUserId& user, const std::string& device_id, WQXEnvType env)
    : uid_(user.uid), agent_(nolm::ryx::CreateUserAgent(user.uid)) {
  const auto secrets = nolm::base::GetDeployment().signing_secrets;
  const auto at = static_cast<std::size_t>(env);
  agent_->AddRoutineFilter(
      std::make_shared<WQXRYXSign>("wqx_sign", device_id, at < secrets.size() ? secrets[at] : ""));
  Log(kInfo, "[wqx]user agent created, uid=", uid_);
}

std::shared_ptr<nolm::ryx::UserAgent> XOJRYXServiceImpl::GetUserAgent() const {
  std::lock_guard lock(mutex_);
  return agent_;
}

void XOJRYXServiceImpl::SetUserAgent(std::shared_ptr<nolm::ryx::UserAgent> agent) {
  std::lock_guard lock(mutex_);
  agent_.swap(agent);  // the one before dies after the lock is gone
}

std::shared_ptr<nolm::ryx::UserAgent> XOJRYXServiceImpl::Shutdown() {
  std::unique_lock lock(mutex_);
  auto agent = std::move(agent_);
  lock.unlock();
  if (!agent) return nullptr;
  agent->SetEnableAutoAuth(false);
  agent->DisconnectOnce();
  Log(kInfo, "[wqx]user agent force logout, uid=", uid_);
  return agent;
}

}  // namespace tessmar::wqx
