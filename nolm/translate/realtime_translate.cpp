#include "nolm/translate/realtime_translate.h"

#include <cerrno>
#include <utility>

#include "nolm/base/text.h"
#include "nolm/ryx/setting.h"

namespace nolm::ryx {
namespace {

using base::ErrorResult;
using enum base::LogLevel;
using enum BaseTransactionStatus;

constexpr std::int32_t kMaxInFlight = 5;  // fragments

struct PreRequestModel {
  std::string biz_type, biz_id;
  bool option_flag = false;
  idl::ModelValue<std::string> biz_transaction_id = {};
  std::int32_t sample_rate = 0, input_format = 0;
  idl::Unused reserved_text = {};
  std::int32_t sync_type = 0;
  std::string option_text;
};
struct FragRequestModel {
  std::string biz_transaction_id, data;
  std::int32_t frag_seq = 0;
};
struct CommitRequestModel {
  std::string biz_transaction_id;
  std::int32_t last_frag_seq = 0;
};
struct Done {};

}  // namespace

template <class Answer, class Model>
void RealtimeTranslate::Send(const char* operation, std::int64_t timeout, const Model& model,
                             std::function<void(const Answer&)> take) {
  Ask<Answer>(PackRequest(base::Concat("/r/RealTimeSpeechTranslate/", operation), model),
              {.timeout = timeout,
               .headers = {{"uip", stream_.sticky_info}}},  // leads to the server that has the stream
              [take](const Answer& answer, const auto&) { take(answer); });
}

// ---- The announcement ----

void RealtimeTranslate::PreProcess() {
  if (!audio_.Open(Setting::Get()->root_path, trans_id))
    return Fail(Error("system_memory_error", base::Concat("open audio stream failed, errno=", errno)));
  PreRequestModel request{.biz_type = task_->biz_type,
                          .biz_id = task_->biz_id,
                          .option_flag = task_->option_flag,
                          .sample_rate = task_->sample_rate,
                          .input_format = task_->input_format,
                          .sync_type = task_->sync_type,
                          .option_text = task_->option_text};
  if (!task_->biz_transaction_id.empty()) request.biz_transaction_id = task_->biz_transaction_id;
  Send<PreResponseModel>("pre", Setting::Get()->times.speech, request,
                         [this](const PreResponseModel& answer) { OnPreResponse(answer); });
  WatchLink();
}

void RealtimeTranslate::OnPreResponse(const PreResponseModel& answer) {
  const auto text = base::Concat(", biz_trans.id=", answer.biz_transaction_id,
                                 ", stickey.info=", answer.sticky_info, ", send_bytes=", answer.send_bytes);
  if (answer.biz_transaction_id.empty() || answer.sticky_info.empty() || answer.send_bytes <= 0)
    return Fail(Error("invalid_param", base::Concat("pre reponse error, tans.id", trans_id, text)));
  Log(INFO, ", collect pre-response info", text);
  stream_ = answer;
  MoveTo(PROCESSING);
}

/// The link may die without a word. Whoever waits for his text can't wait until its next heartbeat, too.
void RealtimeTranslate::WatchLink() const {
  const std::int64_t silence = Setting::Get()->times.ping;
  context_->file_service_loop->AddTimer(silence, [this, weak = weak_from_this(), silence] {
    const auto self = weak.lock();
    if (!self || status() > PROCESSING) return;
    context_->CheckPeer(silence);
    WatchLink();
  });
}

// ---- The audio. Its requests may take as long as the whole job. ----

void RealtimeTranslate::TakeAudio(std::string_view audio, bool is_end) {
  if (audio_ended_) return Log(ERROR, ", recv stream data failure, has tag stream eof .");
  if (!audio_.Append(audio))
    return Fail(Error("system_memory_error", base::Concat("write audio stream failed, errno=", errno)));
  audio_ended_ = is_end;
  if (status() == PROCESSING) MoveTo(PROCESSING);
}

void RealtimeTranslate::Process() {
  SendAudio();
  if (status() == PROCESSING) ReportProgress();
}

void RealtimeTranslate::SendAudio() {
  const std::int64_t enough = audio_ended_ ? 1 : stream_.send_bytes;  // only the last fragment may be shorter
  while (audio_.remaining() >= enough && in_flight_ < kMaxInFlight && status() == PROCESSING) SendFragment();
  if (audio_ended_ && audio_.remaining() == 0 && in_flight_ == 0) Commit();
}

void RealtimeTranslate::SendFragment() {
  FragRequestModel fragment{stream_.biz_transaction_id, {}, last_fragment_ + 1};
  if (!audio_.Read(stream_.send_bytes, &fragment.data))
    return Fail(Error("system_memory_error", base::Concat("read audio stream failed, errno=", errno)));
  ++last_fragment_;
  ++in_flight_;
  Log(INFO, ", frag_seq=", last_fragment_, ", cur_read_size=", fragment.data.size(),
      ", whole.data.size=", audio_.size(), ", cur_frag_num=", in_flight_);
  Send<Done>("frag", Setting::Get()->times.job, fragment, [this, number = last_fragment_](const Done&) {
    --in_flight_;
    Log(INFO, ", frag_seq=", number, " success.");
    MoveTo(PROCESSING);
  });
}

void RealtimeTranslate::Commit() {
  if (std::exchange(commit_sent_, true)) return;
  ++in_flight_;
  Log(INFO, ", do commit request, biz_transaction=", stream_.biz_transaction_id,
      ", whole.data.size=", audio_.size());
  const CommitRequestModel commit{stream_.biz_transaction_id, last_fragment_};
  Send<Done>("commit", Setting::Get()->times.job, commit, [this](const Done&) {
    --in_flight_;
    Log(INFO, ", commit success, biz_transaction=", stream_.biz_transaction_id);
    MoveTo(PROCESSING);
  });
}

// ---- The text ----

void RealtimeTranslate::TakeResult(const RealTimeSpeechResultModel& result) {
  UpdateLastRecvTime();
  if (IsNews(result))
    fresh_[result.sentence_index.value] = {result.sentence_index.value, result.text, result.is_end,
                                           result.extra_1, result.extra_2};
  // Of results that have come at once, only the newest of each sentence is told, and in the order of speech.
  Post([this, next = result.is_last ? COMPLETE : PROCESSING] { MoveTo(next); });
}

bool RealtimeTranslate::IsNews(const RealTimeSpeechResultModel& result) {
  const std::int32_t sentence = result.sentence_index.value, sequence = result.sequence.value;
  if (!result.sentence_index.has || !result.sequence.has) {
    Log(ERROR, ", index=", sentence, ", sequence=", sequence,
        ", push model sentence index or push sequence not exist.");
    return false;
  }
  Version& newest = newest_[sentence];
  Log(DEBUG, ", sentence=", sentence, ", is_end=", newest.is_end, ", has_report_seq=", newest.sequence,
      ", cur_seq=", sequence);
  if (newest.is_end || newest.sequence >= sequence) return false;
  newest = {sequence, result.is_end};
  return true;
}

void RealtimeTranslate::ReportProgress() {
  for (const auto& [index, progress] : std::exchange(fresh_, {})) callbacks_.Report(progress);
}

// ---- The end ----

void RealtimeTranslate::Complete() {
  ReportProgress();
  audio_.Close();
  MoveTo(END);
  callbacks_.Succeed({});
}

void RealtimeTranslate::OnFinished(const ErrorResult& error) {
  audio_.Close();
  callbacks_.Fail(error);
}

}  // namespace nolm::ryx
