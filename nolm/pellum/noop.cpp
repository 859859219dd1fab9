#include "nolm/pellum/noop.h"

#include <utility>

namespace pellum::link {
namespace {

using std::chrono::milliseconds;

constexpr std::size_t kMaxProfiles = 30, kDropped = 15;

}  // namespace

bool LongLinkIdentifyChecker::GetIdentifyBuffer(std::string* request) {
  if (done_) return false;
  expected_.clear();
  const IdentifyMode mode = noop_.func_identify_request(request, &expected_);
  done_ = mode == IdentifyMode::kNever;
  asked_ = mode == IdentifyMode::kNow && !request->empty();
  return asked_;
}

bool LongLinkIdentifyChecker::OnIdentifyResp(std::string_view received) {
  if (!asked_) return false;
  const std::optional<bool> accepted = noop_.func_identify_response(received, expected_);
  if (!accepted) return false;
  asked_ = false;
  done_ = *accepted;
  return true;
}

Heartbeats::Heartbeats(const Noop& noop, std::vector<NoopProfile>* profiles)
    : noop_(noop), pace_(noop.pace ? noop.pace : std::make_shared<SmartHeartbeat>()), profiles_(*profiles) {
  pace_->OnLongLinkEstablished();
}

Heartbeats::~Heartbeats() {
  if (deadline_ != Clock::time_point::max()) End(false);
  pace_->OnLongLinkDisconnect();
}

milliseconds Heartbeats::Interval() const {
  return noop_.interval.count() > 0 ? noop_.interval : pace_->GetNextHeartbeatInterval();
}

std::string Heartbeats::Request(milliseconds planned, milliseconds measured) {
  if (deadline_ != Clock::time_point::max()) return "";
  if (profiles_.size() > kMaxProfiles) profiles_.erase(profiles_.begin(), profiles_.begin() + kDropped);
  profiles_.push_back(
      {.interval = planned.count(), .measured_interval = measured.count(), .start_time = Ticks()});
  pace_->NotifyHeartbeatReq(planned, measured);
  deadline_ = Clock::now() + (measured >= noop_.long_pause ? noop_.short_timeout : noop_.timeout);
  std::string request;
  return identify_checker_.GetIdentifyBuffer(&request) ? request : noop_.func_request();
}

bool Heartbeats::OnResponse(std::string_view received) {
  if (!identify_checker_.OnIdentifyResp(received) && !noop_.func_is_response(received)) return false;
  if (std::exchange(deadline_, Clock::time_point::max()) != Clock::time_point::max()) End(true);
  return true;
}

void Heartbeats::Defer() {
  if (deadline_ != Clock::time_point::max()) deadline_ = Clock::now() + noop_.timeout;
}

void Heartbeats::End(bool success) {
  NoopProfile& last = profiles_.back();
  last.success = success;
  last.cost = Ticks() - last.start_time;
  pace_->NotifyHeartbeatResult(milliseconds(last.interval), success);
  if (noop_.ReportHeartbeatProfiles) noop_.ReportHeartbeatProfiles(profiles_);
}

}  // namespace pellum::link
