/*
 * Keeps the running speech streams of one user context and leads audio, cancellation and
 * recognised text to the right one. What callers and pushes bring is queued on the file service
 * loop, where a stream is found by its task id for a caller and by the server's transaction id for
 * a push. `Begin` makes a stream and hands it to the transaction manager, whose calls back add it
 * to the list that pushes are matched against, and take it out again. Results from the link and
 * from the sync service end in the same `TakeResult`.
 */
#include "nolm/translate/translate_service.h"

#include <algorithm>
#include <ranges>
#include <utility>
#include <vector>

#include "nolm/ryx/push_listener.h"
#include "nolm/translate/realtime_translate.h"

namespace nolm::ryx {
namespace {

using base::ErrorResult;

// A sync message is taken only when its topic and its business type both match; others are
// answered with false.
constexpr char kSyncTopic[] = "/s/para";
constexpr std::int32_t kSyncBizType = 50000;
constexpr std::int32_t kRealtimeTask = 3;

ErrorResult Error(std::string code, std::string develop_message) {
  return ErrorResultHelper::BuildLocalError(std::move(code), "", std::move(develop_message));
}

class TranslateService final : public SpeechServiceInterface,
                               public ServiceJobDelegate,
                               public std::enable_shared_from_this<TranslateService> {
 public:
  explicit TranslateService(std::shared_ptr<UserContext> context) : context_(std::move(context)) {}

  // ---- Its agent ----

  /// Results come over the link itself, and through a sync service when one is registered.
  void SetUserAgent(const std::shared_ptr<UserAgent>& agent) override {
    // Holds the service weakly, so a subscription that outlives the service neither keeps it alive
    // nor calls into it.
    struct Listener final : PushListenerBase {
      explicit Listener(std::weak_ptr<TranslateService> service) : service(std::move(service)) {}
      void OnRecvRequest(const std::shared_ptr<Request>& request) override {
        if (const auto self = service.lock()) self->TakePush(request);
      }
      const std::weak_ptr<TranslateService> service;
    };
    agent->Subscribe("/s/biz/real_time_speech_translate", std::make_shared<Listener>(weak_from_this()));

    const auto sync =
        service::ServiceFactory::GetInstance()->GetService<service::SyncInterface>("sync_service_1_0");
    if (!sync) return;
    sync->Subscribe("nolm_ai_translate", kSyncTopic,
                    [weak = weak_from_this()](const std::string& data, const std::string& topic, std::int32_t,
                                              std::int32_t biz_type) {
                      const auto self = weak.lock();
                      if (topic != kSyncTopic || biz_type != kSyncBizType || !self) return false;
                      // The answer is only that of the queueing. Whether the data unpacks and
                      // belongs to a stream turns out later, on the loop, and isn't reported back
                      // here.
                      return self->Post([data](TranslateService& service) { service.TakeResult(data); });
                    });
  }
  void FlushTransaction(bool) override {}  // no stream waits for a token
  void Clean(const ErrorResult& error) override { jobs_.Clean(error); }

  // ---- Its callers ----

  void CreateStream(const std::shared_ptr<service::BaseAsrTask>& task, std::function<void()> on_start,
                    std::function<void(const service::AsrProgress&)> on_progress,
                    std::function<void(const service::AsrResult&)> on_success,
                    std::function<void(const ErrorResult&)> on_failure) override {
    const RealtimeTranslate::Callbacks callbacks(context_, std::move(on_start), std::move(on_progress),
                                                 std::move(on_success), std::move(on_failure));
    // The work gets a copy of the callbacks, so they can still be used here when the loop doesn't
    // take it, and the caller hears of a failure.
    if (!Post([task, callbacks](TranslateService& service) { service.Begin(task, callbacks); }))
      callbacks.Fail(NoAgent());
  }

  void SendStreamData(const std::string& task_id, const char* data, std::int64_t size, bool is_end) override {
    // The bytes are copied because the work runs later, when the caller's buffer may be gone. A
    // null pointer, or a size of zero or less, gives an empty fragment, so `is_end` can come
    // without audio.
    std::string audio(data && size > 0 ? std::string_view(data, static_cast<std::size_t>(size)) : "");
    Post([task_id, audio = std::move(audio), is_end](TranslateService& service) {
      if (const auto stream = Stream(service.jobs_.GetTransaction(task_id)))
        return stream->TakeAudio(audio, is_end);
      service.logger_.Error("voice_translate, task.id=", task_id,
                            ", send stream data failure, transaction not exist .");
    });
  }

  void CancelStream(const std::string& task_id) override {
    Post([task_id](TranslateService& service) {
      const auto stream = Stream(service.jobs_.GetTransaction(task_id));
      if (!stream) return;
      // The commit comes before the transfer: first the server is told to end the stream, then the
      // job is ended here. That goes through the error path, although the message speaks of
      // success.
      stream->Commit();
      service.jobs_.TransferToNextStateWithError(
          stream, Error("file_task_cancel_error", "voice_translate service cancel task success"));
    });
  }

  // ---- Its streams ----

  void OnPending(const Job& job) override { streams_.push_back(Stream(job)); }
  void OnTerminated(const Job& job) override { std::erase(streams_, job); }
  bool OnCheckIfReady(const Job&, ErrorResult*) override { return true; }
  bool IsWaiting(const Job& job) override { return Stream(job)->IsSending(); }
  ErrorResult OnExpired(const Job&, std::int64_t milliseconds) override {
    return Error("-3", base::Concat("voice_translate task expired timeout=", milliseconds));
  }

 private:
  /// Runs it on the file service loop, unless the service has gone by then.
  template <class Work>
  bool Post(Work work) {
    // What comes back is the loop's answer to the queueing, not whether the work ran.
    return context_->file_service_loop->QueueTask([weak = weak_from_this(), work = std::move(work)] {
      // The lock lasts as long as the work, so the service can't be destroyed in the middle of it.
      if (const auto self = weak.lock()) work(*self);
    });
  }

  // The cast needs no check, as `Begin` alone puts jobs into `jobs_`, and they are all of this
  // type. A null job stays null, which the lookups by task id depend on.
  static std::shared_ptr<RealtimeTranslate> Stream(const Job& job) {
    return std::static_pointer_cast<RealtimeTranslate>(job);
  }

  static ErrorResult NoAgent() { return Error("-2", "voice_translate with invalid user_agent"); }

  // Runs on the loop. Each early return settles the callbacks, with a failure or, for an id that
  // is already under way, with `Ignore`.
  void Begin(const std::shared_ptr<service::BaseAsrTask>& task,
             const RealtimeTranslate::Callbacks& callbacks) {
    // Who keeps the service for longer than the agent would begin streams that nothing ends.
    if (context_->agent.expired()) {
      callbacks.Fail(NoAgent());
      return;
    }
    // A null task casts to null and is refused together with the wrong types, which is why the
    // message below has to ask for `task` again.
    const auto realtime = std::dynamic_pointer_cast<service::RealtimeTranslateTask>(task);
    if (!realtime || realtime->type != kRealtimeTask) {
      const auto error =
          Error("invalid_param", base::Concat("voice_translate, task.id=", task ? task->id : "null",
                                              ", not support the task.type=", task ? task->type : 0));
      logger_.Error(error.developMessage);
      callbacks.Fail(error);
      return;
    }
    // The stream that already runs under this id goes on undisturbed.
    if (jobs_.GetTransaction(task->id)) {
      logger_.Warn("voice_translate, task.id=", task->id, " has exist or invalid task .");
      return callbacks.Ignore();
    }
    // This pointer aims at `jobs_` but shares the ownership of the whole service, since the
    // manager is a member without a count of its own. The stream keeps it as a weak pointer, so
    // the two don't hold each other alive in a circle.
    const auto stream = std::make_shared<RealtimeTranslate>(
        context_, std::shared_ptr<CommonTransactionManager>(shared_from_this(), &jobs_), realtime, callbacks);
    // Set before the manager gets the job, as later calls ask for it by the task's id.
    stream->trans_id = task->id;
    jobs_.TransferToNextState(stream, BaseTransactionStatus::PENDING);
    jobs_.RunLoop();
  }

  // The server is answered from the loop once the result has been handled: 400 when it doesn't
  // unpack or fits no stream, otherwise 200.
  void TakePush(const std::shared_ptr<Request>& request) {
    Post([request](TranslateService& service) {
      const int code = service.TakeResult(request->input()) ? 200 : 400;
      service.logger_.Info("voice_translate, realtime push handler ack response, status=", code);
      service.context_->SendResponse(request, std::make_shared<Response>(code));
    });
  }

  /// Hands it to the stream that it is of. False when there is none.
  bool TakeResult(const idl::Input& data) {
    RealTimeSpeechResultModel result;
    std::string error;
    if (!idl::Unpack(data, &result, &error)) {
      logger_.Error("voice_translate, realtime push handler, unpack error=", error,
                    ", data.size=", data.bytes.size());
      return false;
    }
    // Should two streams carry the same server id, the one that was added last gets the result.
    const auto newest_first = streams_ | std::views::reverse;
    const auto stream =
        std::ranges::find(newest_first, result.transaction_id, &RealtimeTranslate::biz_transaction_id);
    // A stream that the server hasn't answered yet has an empty id, which a push without an id
    // would match. The first condition rules that out.
    if (result.transaction_id.empty() || stream == newest_first.end()) {
      logger_.Error("voice_translate, get transaction failure, key=", result.transaction_id);
      return false;
    }
    (*stream)->TakeResult(result);
    return true;
  }

  // Has to stand before `logger_` and `jobs_`, which are initialised from it, as members are built
  // in the order of their declaration.
  const std::shared_ptr<UserContext> context_;
  const base::Logger& logger_ = context_->logger;
  CommonTransactionManager jobs_{context_, *this};
  std::vector<std::shared_ptr<RealtimeTranslate>> streams_;  // those in `jobs_`
};

}  // namespace

// The service must be owned by a shared pointer from the start: without one `weak_from_this` is
// empty, and posted work would do nothing.
std::shared_ptr<SpeechServiceInterface> MakeTranslateService(const std::shared_ptr<UserContext>& context) {
  return std::make_shared<TranslateService>(context);
}

}  // namespace nolm::ryx
