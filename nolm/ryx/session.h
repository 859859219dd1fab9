// The coordinator of one user agent: which connection carries what, when to connect, when to register.
#pragma once
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

#include "nolm/ryx/connection_manager.h"
#include "nolm/ryx/transaction_manager.h"

namespace nolm::ryx {

/// The inner core of a user agent, on the session loop. The agent's tasks own it, so that it outlives the
/// agent until `Close` has run; nothing in it points back to the agent but weakly.
class Session final : public TransactionManagerDelegate,
                      public RyxConnectionDelegate,
                      public std::enable_shared_from_this<Session> {
 public:
  explicit Session(std::shared_ptr<UserContext> context);

  void StartAutoRun();
  void ResetConnectInfo();  // forgets all backoff
  void EnterForeground();
  void EnterBackground();

  void SendRequest(const std::shared_ptr<Request>& request, const std::shared_ptr<RequestContext>& context);
  void Withdraw(const std::shared_ptr<Request>& request);
  void CheckPeer(std::int64_t silence) { connection_manager_.master_connection()->CheckPeer(silence); }
  void SendResponse(const std::shared_ptr<Request>& request, const std::shared_ptr<Response>& response);
  bool AddRoutineFilter(std::shared_ptr<MessageFilter> filter) {
    return transaction_manager_.AddRoutineFilter(std::move(filter));
  }

  /// Registers the master connection, then the others that wait for it.
  void Subscribe(AuthCallback callback, const std::shared_ptr<SubscribeExternInfo>& extras);

  void DisconnectOnce() { connection_manager_.DisconnectConnectionPool(); }
  void ClearTransactionsManager() { transaction_manager_.Clean(); }

  /// The end: every request gets its outcome, every connection is closed, and nobody hears of it.
  void Close();

 private:
  using ConnectionPtr = std::shared_ptr<RyxConnection>;

  // What the transactions ask.
  ConnectionPtr GetConnectionByTransaction(Transaction& transaction) override;
  ConnectionPtr GetConnectionById(std::int32_t connection_id) override {
    return connection_manager_.GetConnectionById(connection_id);
  }
  void AnsweredOnTransaction(const Request& request) override;
  void UnwantedResponseOnTransaction(const std::shared_ptr<Response>& response) override;
  void SendResponseOnTransaction(const std::shared_ptr<Request>& request,
                                 const std::shared_ptr<Response>& response) override;
  void IncomingRequestOnTransaction(const std::shared_ptr<Request>& request) override;
  /// What comes up in one go crosses over together, in order: waking a thread costs more than most answers.
  void Callback(EventLoop::Task callback) override;

  // What the connections report.
  void SendRequestOnRyxConnection(const std::shared_ptr<Request>& request,
                                  const std::shared_ptr<RequestContext>& context) override;
  void RecvRequestOnRyxConnection(const std::shared_ptr<Request>& request) override;
  void RecvResponseOnRyxConnection(const std::shared_ptr<Response>& response) override;
  void ConnectedOnRyxConnection(const ConnectionPtr& connection) override;
  void AuthedOnRyxConnection(const ConnectionPtr& connection) override;
  void ConnectFailedOnRyxConnection(const ConnectionPtr& connection, const base::ErrorResult& error) override;
  void DisconnectOnRyxConnection(const ConnectionPtr& connection) override;
  void NoTokenError() override;
  bool IsWanted(const RyxConnection& connection) override;
  bool IsBusy(const RyxConnection& connection) override {
    return transaction_manager_.IsBusy(connection.id());
  }
  bool CarriesFilm(const RyxConnection& connection) override {
    return transaction_manager_.CarriesFilm(connection.id());
  }

  void SendCallbacks();
  void UpdateSettingConfig();
  void SubscribeOtherConnections(bool force);
  void ProcessExceptionOnConnection(const ConnectionPtr& connection, std::string_view line,
                                    void (UserAgentDelegate::*report)(const base::ErrorResult& error),
                                    const base::ErrorResult& error);

  const std::shared_ptr<UserContext> context_;
  const base::Logger& logger_ = context_->logger;
  TransactionManager transaction_manager_;
  ConnectionManager connection_manager_;
  bool enable_auto_run_ = false;
  bool closed_ = false;
  std::vector<EventLoop::Task> callbacks_;
};

}  // namespace nolm::ryx
