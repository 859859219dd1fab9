#include "nolm/pellum/smart_heartbeat.h"

#include <algorithm>
#include <utility>

#include "nolm/base/crypto.h"
#include "nolm/base/file.h"
#include "nolm/base/text.h"
#include "nolm/pellum/profile.h"

namespace pellum::link {
namespace {

using Millis = SmartHeartbeat::Millis;

constexpr Millis kForegroundInterval{20'000};
constexpr Millis kMinInterval{170'000};
constexpr Millis kMaxInterval{870'000};
constexpr Millis kIncrease{50'000}, kDecrease{70'000}, kProbe{20'000};
constexpr Millis kDozeGap{20'000};
constexpr std::int64_t kProbeAge = 7 * 24 * 3600;  // seconds after which a longer interval is tried again
constexpr int kEnough = 3;                         // results in a row that count
constexpr int kMinFailures = 6;                    // in a row, with the shortest pause
constexpr std::size_t kMaxSections = 20;
constexpr int kMobile = 2;

std::int64_t Now() {
  return std::chrono::floor<std::chrono::seconds>(std::chrono::system_clock::now().time_since_epoch())
      .count();
}

bool IsName(std::string_view text) {
  return !text.empty() && std::ranges::all_of(text, [](unsigned char c) {
    return (c >= '0' && c <= '9') || ((c | 32) >= 'a' && (c | 32) <= 'z') || c == '_' || c == ' ' ||
           c == '-' || c == '.';
  });
}

}  // namespace

IniSections ParseIni(std::string_view text) {
  IniSections sections;
  std::map<std::string, std::string>* section = nullptr;
  while (!text.empty()) {
    const std::string_view line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    if (line.starts_with("//")) continue;
    if (line.starts_with('[')) {
      const std::string_view name = line.substr(1, line.find(']') - 1);
      section = IsName(name) && line.find(']') != line.npos ? &sections[std::string(name)] : nullptr;
      continue;
    }
    const std::size_t equals = line.find('=');
    if (!section || equals == line.npos || !IsName(line.substr(0, equals))) continue;
    if (auto value = nolm::base::UrlDecode(line.substr(equals + 1)))
      (*section)[std::string(line.substr(0, equals))] = std::move(*value);
  }
  return sections;
}

std::string DumpIni(const IniSections& sections) {
  std::string text;
  for (const auto& [name, values] : sections) {
    if (values.empty()) continue;
    text += "[" + name + "]\n";
    for (const auto& [key, value] : values) text += key + "=" + nolm::base::UrlEncode(value) + "\n";
  }
  return text;
}

SmartHeartbeat::SmartHeartbeat(std::filesystem::path file) : file_(std::move(file)) {
  if (!file_.empty()) sections_ = ParseIni(nolm::base::ReadFile(file_).value_or(""));
}

bool SmartHeartbeat::IsDozeStyle() const {
  return info_.net_type == kMobile && doze_count_ > 2 * normal_count_;
}

Millis SmartHeartbeat::GetNextHeartbeatInterval() const {
  if (is_foreground) return kForegroundInterval;
  if (is_active || success_heart_count_ < kEnough || info_.label.empty()) return kMinInterval;
  if (IsDozeStyle() && info_.cur_heart != kMaxInterval && info_.heart_type != kDoze) return kMinInterval;
  return info_.cur_heart;
}

void SmartHeartbeat::OnLongLinkEstablished() {
  if (file_.empty()) return;
  Load();
  info_.cur_succ_count = success_heart_count_ = 0;
}

void SmartHeartbeat::OnLongLinkDisconnect() { info_.cur_succ_count = success_heart_count_ = 0; }

void SmartHeartbeat::NotifyHeartbeatReq(Millis planned, Millis measured) {
  if (is_active || info_.net_type != kMobile) return;
  const bool dozed = std::chrono::abs(measured - planned) >= kDozeGap;
  ++(dozed ? doze_count_ : normal_count_);
  int& other = dozed ? normal_count_ : doze_count_;
  other = std::max(other - 1, 0);
}

void SmartHeartbeat::NotifyHeartbeatResult(Millis interval, bool success) {
  if (info_.label.empty()) return;
  const bool proven = success_heart_count_ >= kEnough;  // the connection itself, with short intervals
  success_heart_count_ += success;
  if (proven && !success && info_.is_stable) Report(Action::kStableFailed);
  if (!proven) info_.min_heart_fail = success ? 0 : info_.min_heart_fail + 1;
  if (info_.min_heart_fail >= kMinFailures && report_callback) {
    Report(Action::kMinFailed);
    info_.min_heart_fail = 0;
  }
  if (!proven || interval != info_.cur_heart) return;

  if (success) {
    ++info_.cur_succ_count;
    info_.fail_heart_count = 0;
    if (info_.is_stable) {
      if (info_.cur_heart < kMaxInterval && Now() - info_.last_modify_time >= kProbeAge)
        Change(info_.cur_heart + kProbe, false);
    } else if (info_.cur_succ_count < kEnough) {
      Save();
    } else if (info_.cur_heart >= kMaxInterval) {
      Change(kMaxInterval, true);
    } else {
      Change(IsDozeStyle() ? kMaxInterval : info_.cur_heart + kIncrease, false);
    }
    return;
  }

  ++info_.fail_heart_count;
  if (interval == kMinInterval) return;
  if (info_.fail_heart_count < kEnough) {
    Save();
  } else if (info_.is_stable) {
    Change(kMinInterval, false);  // the network has changed: begin again
  } else {
    Change(IsDozeStyle() ? kMinInterval : info_.cur_heart - kDecrease, true);
  }
}

void SmartHeartbeat::Change(Millis heart, bool stable) {
  const Millis before = std::exchange(info_.cur_heart, std::clamp(heart, kMinInterval, kMaxInterval));
  const bool was_stable = std::exchange(info_.is_stable, stable);
  if (stable) info_.heart_type = IsDozeStyle() ? kDoze : kNormal;
  info_.cur_succ_count = info_.fail_heart_count = 0;
  logger_.Info("[Pellum]:heartbeat interval from ", before.count(), " to ", info_.cur_heart.count(),
               ", stable=", stable);
  Save();
  if (stable || was_stable) Report(stable ? Action::kFound : Action::kProbing);
}

void SmartHeartbeat::Load() {
  std::string label;
  const int net_type = getCurrNetLabel(&label);
  if (!label.empty() && label == info_.label) return;
  info_ = {};
  info_.label = label;
  info_.net_type = net_type;
  if (label.empty()) return;

  const auto found = sections_.find(nolm::base::Md5Hex(label));
  if (found == sections_.end()) {
    LimitSize();
    return Save();
  }
  const auto number = [&](const char* key) { return nolm::base::ToInt<std::int64_t>(found->second[key]); };
  info_.cur_heart = std::clamp(Millis(number("curHeart")), kMinInterval, kMaxInterval);
  info_.is_stable = found->second["stable"] == "true";
  info_.heart_type = static_cast<int>(number("hearttype"));
  info_.last_modify_time = std::min(number("modifyTime"), Now());
  info_.fail_heart_count = static_cast<int>(number("failHeartCount"));
  info_.min_heart_fail = static_cast<int>(number("minheartfail"));
}

void SmartHeartbeat::Save() {
  info_.last_modify_time = Now();
  sections_[nolm::base::Md5Hex(info_.label)] = {
      {"curHeart", std::to_string(info_.cur_heart.count())},
      {"failHeartCount", std::to_string(info_.fail_heart_count)},
      {"hearttype", std::to_string(info_.heart_type)},
      {"minheartfail", std::to_string(info_.min_heart_fail)},
      {"modifyTime", std::to_string(info_.last_modify_time)},
      {"name", info_.label},
      {"netType", std::to_string(info_.net_type)},
      {"stable", info_.is_stable ? "true" : "false"},
  };
  std::string error;
  if (!nolm::base::ReplaceFile(file_, DumpIni(sections_), &error))
    logger_.Warn("[Pellum]:heartbeat file not written, ", error);
}

/// Makes room for one more network.
void SmartHeartbeat::LimitSize() {
  const auto modified = [](auto& section) {
    const auto time = nolm::base::ToInt<std::int64_t>(section.second["modifyTime"]);
    return time > Now() ? 0 : time;  // a time to come is no better than none
  };
  while (sections_.size() >= kMaxSections) sections_.erase(std::ranges::min_element(sections_, {}, modified));
}

}  // namespace pellum::link
