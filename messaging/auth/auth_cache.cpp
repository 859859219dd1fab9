#include "messaging/auth/auth_cache.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <map>
#include <mutex>

#include "messaging/engine/wqx_helpers.h"
#include "messaging/loop/log_message.h"
#include "nolm/base/file.h"
#include "nolm/base/text.h"
#include "nolm/idl/model.h"

namespace tessmar::wqx {

// The file's content. These names don't travel.
struct AuthUserKvModel {
  nolm::idl::StringMap values;
};
struct AuthCacheModel {
  std::map<std::string, AuthUserKvModel> users;
};

namespace {

using zunaloop::kInfo;
using zunaloop::kWarning;
using zunaloop::Log;

constexpr std::int64_t kValidSeconds = 30 * 24 * 3600;
constexpr std::size_t kMostUsers = 20;

// Keeps the tokens out of sight of whoever searches files for texts, no more.
std::string Scramble(std::string bytes) {
  const std::string_view key = AuthCacheAccessor::kFile;
  for (std::size_t i = 0; i < bytes.size(); ++i) bytes[i] ^= key[i % key.size()];
  return bytes;
}

// The wall clock, since entries outlive the machine's uptime.
std::int64_t Now() { return TimeUtil::GetTimeStamp() / 1000; }

std::string Text(const AuthUserKvModel& entry, const char* name) {
  const auto value = entry.values.find(name);
  return value == entry.values.end() ? "" : value->second;
}

// In seconds. Negative when the clock was set back since, or isn't set yet: such an entry counts.
std::int64_t Age(const AuthUserKvModel& entry, std::int64_t now) {
  return now - std::max<std::int64_t>(nolm::base::ToInt<std::int64_t>(Text(entry, "token_time")), 0);
}

std::optional<std::string> Read(const std::string& directory) {
  return nolm::base::Folder(directory).Read(AuthCacheAccessor::kFile);
}

// What the file holds, unless there is none or it is damaged.
std::optional<AuthCacheModel> Load(const std::optional<std::string>& bytes, const std::string& uid) {
  if (!bytes || bytes->empty()) {
    Log(kInfo, "[auth]", AuthCacheAccessor::kFile, " is empty, uid=", uid);
    return {};
  }
  AuthCacheModel cache;
  if (nolm::idl::Unpack(Scramble(*bytes), &cache)) return cache;
  Log(kWarning, "[auth]", AuthCacheAccessor::kFile, " unpack failed, uid=", uid);
  return {};
}

// Changes follow one another, whoever makes them.
std::mutex& ChangeMutex() {
  static std::mutex& mutex = *new std::mutex;
  return mutex;
}

bool Store(const std::string& directory, const AuthCacheModel& cache) {
  std::string bytes;
  nolm::idl::Pack(cache, &bytes);
  return nolm::base::Folder(directory).Replace(AuthCacheAccessor::kFile, Scramble(std::move(bytes)));
}

}  // namespace

std::optional<WQXAuthToken> AuthCacheAccessor::GetAuthToken(const WQXUserId& user,
                                                            WQXAuthTokenExpiredReason* reason) const {
  *reason = 1;
  const auto cache = Load(Read(directory_), user.uid);
  if (!cache) return {};
  const auto entry = cache->users.find(UserIdConvert::ConvertToUserId(user));
  if (entry == cache->users.end()) {
    Log(kInfo, "[auth]", user.uid, " not found in cache");
    return {};
  }
  WQXAuthToken token{Text(entry->second, "access_token"), Text(entry->second, "refresh_token")};
  *reason = Age(entry->second, Now()) < kValidSeconds && !token.accessToken.empty() ? 0 : 2;
  if (*reason == 0) return token;
  Log(kWarning, "[auth]auth cache expired, uid=", user.uid);
  return {};
}

bool AuthCacheAccessor::SetAuthToken(const WQXUserId& user, const WQXAuthToken& token) const {
  std::lock_guard lock(ChangeMutex());
  AuthCacheModel cache = Load(Read(directory_), user.uid).value_or(AuthCacheModel());
  const std::string key = UserIdConvert::ConvertToUserId(user);
  cache.users.erase(key);
  const std::int64_t now = Now();
  if (cache.users.size() >= kMostUsers)
    cache.users.erase(
        std::max_element(cache.users.begin(), cache.users.end(), [now](const auto& a, const auto& b) {
          return std::abs(Age(a.second, now)) < std::abs(Age(b.second, now));
        }));
  cache.users[key].values = {{"access_token", token.accessToken},
                             {"refresh_token", token.refreshToken},
                             {"token_time", nolm::base::Concat(now)}};
  return Store(directory_, cache);
}

bool AuthCacheAccessor::RemoveAuthToken(const WQXUserId& user) const {
  std::lock_guard lock(ChangeMutex());
  const auto bytes = Read(directory_);
  auto cache = Load(bytes, user.uid);
  if (bytes && (!cache || cache->users.erase(UserIdConvert::ConvertToUserId(user)) == 0)) return true;
  // When it can't be read or written, the others lose theirs too, and are given new ones: who has signed out
  // stays out.
  return (cache && Store(directory_, *cache)) || unlink((directory_ + "/" + kFile).c_str()) == 0 ||
         errno == ENOENT;
}

}  // namespace tessmar::wqx
