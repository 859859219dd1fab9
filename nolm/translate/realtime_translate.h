// One stream of speech: announced, sent in fragments while it is spoken, and committed. Its text comes back
// sentence by sentence, meanwhile and afterwards.
#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "nolm/ryx/agent_service.h"
#include "nolm/ryx/service_job.h"
#include "nolm/translate/data_stream.h"

namespace nolm::ryx {

/// What the server pushes: a sentence as far as it is known. A higher sequence takes the place of a lower
/// one.
struct RealTimeSpeechResultModel {
  idl::ModelValue<std::int32_t> sentence_index;
  std::string text;
  bool is_end = false;  // the sentence is finished
  std::int32_t extra_1 = 0, extra_2 = 0;
  std::string transaction_id;
  bool is_last = false;  // so is the stream
  idl::ModelValue<std::int32_t> sequence;
};

struct PreResponseModel {
  std::string biz_transaction_id, sticky_info;
  std::int32_t send_bytes = 0;
};

class RealtimeTranslate final : public ServiceJob {
 public:
  using Task = service::RealtimeTranslateTask;
  using Callbacks = JobCallbacks<service::AsrProgress, service::AsrResult>;

  RealtimeTranslate(std::shared_ptr<UserContext> context, std::weak_ptr<CommonTransactionManager> manager,
                    std::shared_ptr<Task> task, const Callbacks& callbacks)
      : ServiceJob(std::move(context), std::move(manager)), task_(std::move(task)), callbacks_(callbacks) {}

  std::string GetTransTypeDescript() const override { return "audio_transfor_task"; }
  void Start() override { callbacks_.Start(); }
  void PreProcess() override;
  void Process() override;
  void Complete() override;
  void OnFinished(const base::ErrorResult& error) override;

  void TakeAudio(std::string_view audio, bool is_end);
  void TakeResult(const RealTimeSpeechResultModel& result);
  void Commit();  // once; the server then ends the stream

  /// Whether audio is under way, or its end. That has a limit of its own.
  bool IsSending() const { return in_flight_ > 0; }

  /// The server's name for the stream, empty until it has answered.
  const std::string& biz_transaction_id() const { return stream_.biz_transaction_id; }

 private:
  template <class... Args>
  void Log(base::LogLevel level, base::At first, const Args&... rest) const {
    const base::At begin("voice_translate, trans.id=", first.file, first.line, first.function);
    logger_.Log(level, begin, trans_id, first.text, rest...);
  }

  template <class Answer, class Model>
  void Send(const char* operation, std::int64_t timeout, const Model& model,
            std::function<void(const Answer& answer)> take);
  void OnPreResponse(const PreResponseModel& answer);
  void WatchLink() const;
  void SendAudio();
  void SendFragment();
  bool IsNews(const RealTimeSpeechResultModel& result);
  void ReportProgress();

  const std::shared_ptr<Task> task_;
  const Callbacks callbacks_;

  PreResponseModel stream_;
  DataStream audio_;
  bool audio_ended_ = false, commit_sent_ = false;
  std::int32_t last_fragment_ = -1, in_flight_ = 0;

  struct Version {
    std::int32_t sequence = -1;
    bool is_end = false;
  };
  std::map<std::int32_t, Version> newest_;              // by sentence
  std::map<std::int32_t, service::AsrProgress> fresh_;  // what the caller doesn't know yet, by sentence
};

}  // namespace nolm::ryx
