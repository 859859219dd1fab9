// Every exchange on the long link, from the moment somebody asks for it to its one outcome.
#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "nolm/ryx/message_filter.h"
#include "nolm/ryx/user_context.h"

namespace nolm::ryx {

class RyxConnection;

enum class TransactionStatus : std::int32_t {
  PENDING,     // waits for a connection that may carry it
  TRYING,      // is on the wire, or with the listener of a push
  PROCESSING,  // the server has answered with a code below 200
  END,
};

/// A request of ours with its answer, or one of the server's with ours.
struct Transaction {
  enum class Role { kClient, kServer };

  const Role role;
  const std::string id;                    // of the request, by which its answer is known
  const std::shared_ptr<Request> request;  // its `connection_id` names where it is, or what it waits for
  std::int64_t deadline = 0;               // steady milliseconds
  TransactionStatus state = TransactionStatus::PENDING;
  bool paused = false;        // it waits for its own time, not with all others
  std::int64_t received = 0;  // bytes of an answer that comes in parts
  std::int64_t furthest = 0;  // the same of the earlier sending that brought most
  int in_vain = 0;            // later ones that brought something
};

/// What the transactions ask of their session.
class TransactionManagerDelegate {
 public:
  virtual ~TransactionManagerDelegate() = default;
  /// A connection that may carry the request now; without one it waits, and asks again.
  virtual std::shared_ptr<RyxConnection> GetConnectionByTransaction(Transaction& transaction) = 0;
  virtual std::shared_ptr<RyxConnection> GetConnectionById(std::int32_t connection_id) = 0;  // or null
  virtual void AnsweredOnTransaction(const Request& request) = 0;  // the outcome follows
  /// More of an answer is still to come, and nobody waits for it.
  virtual void UnwantedResponseOnTransaction(const std::shared_ptr<Response>& response) = 0;
  virtual void SendResponseOnTransaction(const std::shared_ptr<Request>& request,
                                         const std::shared_ptr<Response>& response) = 0;
  virtual void IncomingRequestOnTransaction(const std::shared_ptr<Request>& request) = 0;
  virtual void Callback(EventLoop::Task callback) = 0;  // on the callback loop, soon
};

/// Lives in its session, on the session loop. Whatever it calls may call it again, so it walks copies and is
/// done with its own tables before it reports.
class TransactionManager {
 public:
  TransactionManager(std::shared_ptr<UserContext> context, TransactionManagerDelegate* delegate)
      : context_(std::move(context)), delegate_(*delegate) {}
  ~TransactionManager();

  /// Sends it as soon as a connection may carry it. A request that is under way already fails, for the second
  /// context.
  void SendRequest(const std::shared_ptr<Request>& request, const std::shared_ptr<RequestContext>& context);
  /// Fails it, unless it has ended.
  void Withdraw(const std::shared_ptr<Request>& request);
  /// Sends what waits, as far as connections may carry it now: for one site, or for all.
  void RunLoop(std::optional<SiteType> site = {});
  void OnRecvResponse(const std::shared_ptr<Response>& response);

  void OnRecvRequest(const std::shared_ptr<Request>& request);
  void SendResponse(const std::shared_ptr<Request>& request, const std::shared_ptr<Response>& response);

  /// The connection is lost: what was on it goes again if it may, else it fails.
  void ResetTransactions(const RyxConnection& connection, const base::ErrorResult& error);
  void MakeAuthedTransactionsFailed(const base::ErrorResult& error);
  void Clean();  // ends them all
  bool CheckIfExistSpecialTransactions(SiteType site) const;
  /// Whether one is on that connection, or waits for it. Its registration isn't one.
  bool IsBusy(std::int32_t connection_id) const;
  /// Whether an answer comes there in parts, or did so before its connection was lost: it may be a film.
  bool CarriesFilm(std::int32_t connection_id) const;
  /// How much has come of the answers that are still coming there.
  std::int64_t ReceivedOn(std::int32_t connection_id) const;

  bool AddRoutineFilter(std::shared_ptr<MessageFilter> filter);  // before the first request

 private:
  using TransactionPtr = std::shared_ptr<Transaction>;
  using Table = std::map<std::string, TransactionPtr>;  // by message id

  template <class Operation, class... Args>
  void Filter(const char* kind, const char* name, Operation operation, const Args&... args);
  void Deliver(const std::shared_ptr<Request>& request, const std::shared_ptr<RequestContext>& context,
               const std::shared_ptr<Response>& response, bool at_once);
  TransactionPtr Add(Transaction::Role role, const std::shared_ptr<Request>& request);
  void CheckAndSendTransaction(const TransactionPtr& transaction);
  void Requeue(const TransactionPtr& transaction, const RyxConnection& lost);
  void SendLater(const TransactionPtr& transaction, std::int64_t pause);
  void Finish(const TransactionPtr& transaction, const std::shared_ptr<Response>& response);
  void Fail(const std::vector<TransactionPtr>& transactions, const base::ErrorResult& error);
  void SetDeadline(const TransactionPtr& transaction, std::int64_t begin);
  void StartTimer();
  void ProcessTimeouts();
  Table& TableOf(const Transaction& transaction) {
    return transaction.role == Transaction::Role::kClient ? client_ : server_;
  }

  const std::shared_ptr<UserContext> context_;
  TransactionManagerDelegate& delegate_;
  const base::Logger& logger_ = context_->logger;
  std::vector<std::shared_ptr<MessageFilter>> filters_;
  Table client_, server_;
  std::set<std::pair<std::int64_t, TransactionPtr>> deadlines_;
  std::int64_t timer_id_ = EventLoop::kInvalidTimerId;
  std::int64_t timer_due_ = 0;
  std::int64_t went_on_ = 0;  // after the process had stood still
};

/// An answer that was made up on this device; its code is -1 for our own requests.
std::shared_ptr<Response> BuildLocalResponse(const Mid& mid, std::int32_t code, base::ErrorResult error);

}  // namespace nolm::ryx
