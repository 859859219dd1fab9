#include "nolm/ryx/transaction_manager.h"

#include <algorithm>

#include "nolm/base/crypto.h"
#include "nolm/ryx/date_time.h"
#include "nolm/ryx/local_error.h"
#include "nolm/ryx/run_time_center.h"
#include "nolm/ryx/ryx_connection.h"
#include "nolm/ryx/setting.h"

namespace nolm::ryx {
namespace {

constexpr std::int64_t kSlowFilter = 100;  // milliseconds

using Role = Transaction::Role;

template <class Table>
auto Copies(const Table& table) {
  std::vector<typename Table::mapped_type> transactions;
  transactions.reserve(table.size());
  for (const auto& entry : table) transactions.push_back(entry.second);
  return transactions;
}

std::int64_t Due(std::int64_t begin, std::int64_t timeout) {
  return timeout < INT64_MAX - begin ? begin + timeout : INT64_MAX;
}

/// The server sends the downloads of a connection one after the other. So while those come that were asked
/// for earlier, this one only waits for its turn.
bool WaitsForOthers(const Request& request, const RyxConnection& connection) {
  const std::int64_t asked = request.context->trying_begin_time;
  return request.site_id == SiteType::DownloadSite && connection.last_answer.asked < asked &&
         connection.last_answer.came > asked;
}

// Tells the caller. Afterwards request and context may be on their way again: what is needed of them is read
// before.
void ReportOutcome(const UserContext& agent, const std::shared_ptr<Request>& request,
                   const std::shared_ptr<RequestContext>& context,
                   const std::shared_ptr<Response>& response) {
  const std::string mid = request->mid.id;
  const std::size_t size = request->body.size();
  context->unpack_status = context->unpack_cost = 0;  // it may have carried another request before
  context->biz_error_result = ErrorResultHelper::BuildLocalError(ErrorCode::kNoError);
  const std::int64_t begin = DateTime::Now();
  if (response->code >= 200 && response->code < 300)
    context->OnSuccess(request, response);
  else
    context->OnFailure(request, response);
  const std::int64_t callback_time = (DateTime::Now() - begin) / 1'000'000;

  if (request->uri != "/!" && agent.logger.Admits(base::LogLevel::INFO))
    agent.logger.Info("[rpc] callback, uri=", request->uri, ", mid=", mid, ", code=", response->code,
                      ", req.size=", size, ", rsq.size=", response->body.size(),
                      ", tag=", response->GetHeaderValueByName(Header::CLIENT_ROUTE_CTX),
                      ", callback_time=", callback_time, ", unpack_cost=", context->unpack_cost,
                      ", unpack_status=", context->unpack_status == 0 ? "success" : "fail",
                      ", biz_err=", context->biz_error_result.ToString());
  if (agent.trace_service && agent.trace_service->Wants("idl_result"))
    agent.CommitStat("idl_result",
                     {{"mid", mid},
                      {"uri", request->uri},
                      {"code", std::to_string(response->code)},
                      {"unpack_status", std::to_string(context->unpack_status)},
                      {"biz_error", context->biz_error_result.ToShortString()}},
                     {{"biz_callback", callback_time},
                      {"rsp_size", response->body.size()},
                      {"unpack_cost", context->unpack_cost}});
}

struct Record {
  service::TraceInterface::Dimensions dimensions;
  std::map<std::string, double> measures;
};

// `request` is missing for an answer to nothing.
Record MakeRecord(Role role, const Request* request, const Response& response) {
  Record record{
      {{"is_fore", RunTimeCenter::GetInstance().is_foreground() ? "1" : "0"},
       {"rpc", role == Role::kClient ? "rpc" : "push"},
       {"error_msg", response.local_error.status == 200 ? "" : response.local_error.ToShortString()}},
      {{"rsq_size", response.body.size()}}};
  if (!request) return record;
  record.dimensions.insert(
      {{"uri", request->uri}, {"code", std::to_string(response.code)}, {"retry_type", "final"}});
  record.measures["req_size"] = static_cast<double>(request->body.size());
  if (const auto& context = request->context)
    record.measures.insert({{"rt_pend", context->PendingCostTime()},
                            {"rt_try", context->TryingCostTime()},
                            {"rt_proc", 0},
                            {"rt_total", context->TotalCostTime()}});
  return record;
}

}  // namespace

std::shared_ptr<Response> BuildLocalResponse(const Mid& mid, std::int32_t code, base::ErrorResult error) {
  auto response = std::make_shared<Response>(code);
  response->mid = mid;
  response->local_error = std::move(error);
  return response;
}

TransactionManager::~TransactionManager() { context_->session_loop->RemoveTimer(timer_id_); }

bool TransactionManager::AddRoutineFilter(std::shared_ptr<MessageFilter> filter) {
  if (!filter) return false;
  filters_.push_back(std::move(filter));
  return true;
}

template <class Operation, class... Args>
void TransactionManager::Filter(const char* kind, const char* name, Operation operation,
                                const Args&... args) {
  for (const auto& filter : filters_) {
    const std::int64_t begin = DateTime::CurrentSteadyClockMillis();
    ((*filter).*operation)(args...);
    if (const auto time = DateTime::CurrentSteadyClockMillis() - begin; time > kSlowFilter)
      logger_.Warn("[filter_chain] [", kind, "= ", filter->name(), "], ", name, " time=", time);
  }
}

void TransactionManager::Deliver(const std::shared_ptr<Request>& request,
                                 const std::shared_ptr<RequestContext>& context,
                                 const std::shared_ptr<Response>& response, bool at_once) {
  const auto report = [agent = context_, request, context, response] {
    ReportOutcome(*agent, request, context, response);
  };
  const auto setting = Setting::Get();
  const auto& direct = setting->direct_callback_uris;
  if (!context->inner_callback && std::ranges::find(direct, request->uri) == direct.end())
    delegate_.Callback(report);
  else if (at_once)
    report();
  else
    context_->session_loop->QueueTask(Surely(report));
}

void TransactionManager::SendRequest(const std::shared_ptr<Request>& request,
                                     const std::shared_ptr<RequestContext>& context) {
  const auto refuse = [&](ErrorCode code) {
    Deliver(request, context, BuildLocalResponse(request->mid, -1, ErrorResultHelper::BuildLocalError(code)),
            false);
  };
  if (request->uri.empty()) return refuse(ErrorCode::kInvalidParam);
  if (const auto same = client_.find(request->mid.id); same != client_.end()) {
    if (same->second->request == request || client_.size() > 0xffff)
      return refuse(ErrorCode::kInvalidOperation);
    while (client_.contains(request->mid.id)) request->GenerateMid();  // ids repeat after a while
  }

  request->context = context;
  request->trace_context = context->trace_context;
  request->site_id = context->site_id;
  request->need_auth |= context->need_auth;
  request->enable_retry |= context->enable_retry;
  if (context->reset_zip) request->zip = false;
  request->zip_level = context->zip_level;
  if (request->connection_id == 0) request->connection_id = context->expect_connect_id;
  for (const auto& [name, value] : context->headers) request->SetHeader(name, value);
  Filter("routine_filter", "ProcessRequest", &MessageFilter::ProcessRequest, request, context);

  context->logger = logger_;
  context->pending_begin_time = DateTime::Now();
  context->trying_begin_time = context->processing_begin_time = context->callback_begin_time = 0;
  const auto transaction = Add(Role::kClient, request);
  if (request->uri != "/!")
    logger_.Info("Role=UAC, enqueue uri=", request->uri, ", transaction_id=", transaction->id,
                 ", site_id=", request->site_id, ", body.size=", request->body.size(),
                 ", enable_retry=", request->enable_retry);
  CheckAndSendTransaction(transaction);
}

TransactionManager::TransactionPtr TransactionManager::Add(Role role,
                                                           const std::shared_ptr<Request>& request) {
  const TransactionPtr transaction(new Transaction{role, request->mid.id, request});
  TableOf(*transaction).emplace(transaction->id, transaction);
  SetDeadline(transaction, DateTime::CurrentSteadyClockMillis());
  return transaction;
}

void TransactionManager::Withdraw(const std::shared_ptr<Request>& request) {
  const auto found = client_.find(request->mid.id);
  if (found != client_.end() && found->second->request == request)
    Fail({found->second}, ErrorResultHelper::BuildLocalError(ErrorCode::kCleaned));
}

/// In the order of the ids. Those whose answers were lost half-way come last, since the others would have to
/// wait until these have come anew.
void TransactionManager::RunLoop(std::optional<SiteType> site) {
  std::vector<TransactionPtr> waiting;
  for (const auto& [id, transaction] : client_)
    if (transaction->state == TransactionStatus::PENDING && !transaction->paused &&
        (!site || transaction->request->site_id == site))
      waiting.push_back(transaction);
  std::ranges::stable_partition(waiting, [](const auto& transaction) { return transaction->furthest == 0; });
  for (const auto& transaction : waiting)
    if (transaction->state == TransactionStatus::PENDING) CheckAndSendTransaction(transaction);
}

void TransactionManager::CheckAndSendTransaction(const TransactionPtr& transaction) {
  const auto connection = delegate_.GetConnectionByTransaction(*transaction);
  if (!connection || transaction->state != TransactionStatus::PENDING) return;
  transaction->state = TransactionStatus::TRYING;
  const auto context = transaction->request->context;
  context->trying_begin_time = DateTime::Now();
  if (context->keep_job_alive) SetDeadline(transaction, DateTime::CurrentSteadyClockMillis());
  connection->SendRequest(transaction->request);
}

void TransactionManager::OnRecvResponse(const std::shared_ptr<Response>& response) {
  Filter("filter", "ProcessResponse", &MessageFilter::ProcessResponse, response);
  const auto found = client_.find(response->mid.id);
  if (found == client_.end()) {
    Record record = MakeRecord(Role::kClient, nullptr, *response);
    record.dimensions["mid"] = response->mid.id;
    record.measures["status"] = response->code;
    context_->CommitStat("not_find_rpc_trans", std::move(record.dimensions), record.measures);
    logger_.Error("unexpect response, transaction not found, tid=", response->mid.id,
                  ", code=", response->code);
    if (response->code < 200) delegate_.UnwantedResponseOnTransaction(response);
    return;
  }
  const TransactionPtr transaction = found->second;
  const auto context = transaction->request->context;
  response->sending = context->trying_begin_time;
  if (const auto connection = delegate_.GetConnectionById(response->connection_id))
    connection->last_answer = {DateTime::Now(), response->sending};
  if (response->code >= 200) {
    const SiteType site = transaction->request->site_id;
    delegate_.AnsweredOnTransaction(*transaction->request);
    Finish(transaction, response);
    if (site != SiteType::MainSite) RunLoop(site);  // somebody may wait for another connection
    return;
  }
  transaction->state = TransactionStatus::PROCESSING;
  transaction->received += static_cast<std::int64_t>(response->body.size());
  context->processing_begin_time = DateTime::Now();
  context->OnPartialSuccess(transaction->request, response);
}

void TransactionManager::OnRecvRequest(const std::shared_ptr<Request>& request) {
  Filter("filter", "ProcessPush", &MessageFilter::ProcessPush, request);
  request->context = std::make_shared<RequestContext>();
  request->context->timeout = Setting::Get()->times.push;
  const auto known = server_.find(request->mid.id);
  const auto transaction = known != server_.end() ? known->second : Add(Role::kServer, request);
  transaction->state = TransactionStatus::TRYING;
  transaction->request->context->trying_begin_time = DateTime::Now();
  delegate_.IncomingRequestOnTransaction(request);
}

void TransactionManager::SendResponse(const std::shared_ptr<Request>& request,
                                      const std::shared_ptr<Response>& response) {
  const auto found = server_.find(request->mid.id);
  if (found != server_.end()) return Finish(TransactionPtr(found->second), response);
  Record record = MakeRecord(Role::kServer, request.get(), *response);
  record.dimensions["mid"] = request->mid.id;
  context_->CommitStat("not_find_push_trans", std::move(record.dimensions), record.measures);
  logger_.Warn("server ask not found, tid=", request->mid.id);
}

void TransactionManager::Finish(const TransactionPtr& transaction,
                                const std::shared_ptr<Response>& response) {
  if (transaction->state == TransactionStatus::END) return;
  const bool ours = transaction->role == Role::kClient;
  const auto request = transaction->request;
  const auto context = request->context;
  transaction->state = TransactionStatus::END;
  TableOf(*transaction).erase(transaction->id);
  deadlines_.erase({transaction->deadline, transaction});
  context->callback_begin_time = DateTime::Now();
  if (!response) return;

  // Whoever gets the outcome may change the request and send it again, so what is told of it is read before.
  std::string line;
  if (logger_.Admits(base::LogLevel::INFO))
    line = base::Concat(ours ? "[rpc] statistics" : "[push] statistics", ", site.id=", request->site_id,
                        ", uri=", request->uri, ", code=", response->code, ", mid=", transaction->id,
                        ", pending_cost=", context->PendingCostTime(),
                        ", trying_cost=", context->TryingCostTime());
  const bool recorded = context_->trace_service && context_->trace_service->Wants("ryx_transaction");
  Record record;
  if (recorded) record = MakeRecord(transaction->role, request.get(), *response);
  const std::int64_t begin = context->callback_begin_time, cost = context->TotalCostTime();

  if (ours) {
    Deliver(request, context, response, true);
  } else {
    delegate_.SendResponseOnTransaction(request, response);
  }

  const std::int64_t process_cost = (DateTime::Now() - begin) / 1'000'000;
  if (!line.empty())
    logger_.Info(line, ", process_cost=", process_cost, ", total_cost=", cost + process_cost);
  if (!recorded) return;
  record.measures["rt_proc"] = static_cast<double>(process_cost);
  record.measures["rt_total"] += static_cast<double>(process_cost);
  context_->CommitStat("ryx_transaction", std::move(record.dimensions), record.measures);
}

void TransactionManager::Fail(const std::vector<TransactionPtr>& transactions,
                              const base::ErrorResult& error) {
  for (const auto& transaction : transactions)
    if (transaction->state != TransactionStatus::END)  // else its request is the caller's again
      Finish(transaction, BuildLocalResponse(transaction->request->mid, -1, error));
}

void TransactionManager::Requeue(const TransactionPtr& transaction, const RyxConnection& lost) {
  Request& request = *transaction->request;
  // What we close ourselves isn't in the pool any more.
  const bool cut = delegate_.GetConnectionById(lost.id()) != nullptr;
  std::int64_t pause = 0;
  if (transaction->received > transaction->furthest) {
    transaction->furthest = transaction->received;
    transaction->in_vain = 0;
  } else if (cut && transaction->received > 0) {
    // An answer that is cut each time would come anew without end. The pauses give a server that restarts, or
    // a bad network, a minute to get well.
    if (++transaction->in_vain == 3)
      return Fail({transaction}, ErrorResultHelper::BuildLocalError(ErrorCode::kNetworkBroken));
    pause = transaction->in_vain * Setting::Get()->times.cut;
  } else if (cut) {
    // The server may end its connections at this request, and others are on them too. So it waits from the
    // fourth time on, and longer each time.
    pause = std::clamp(-request.retry_times, 0, 60) * Setting::Get()->times.check_connection;
  }
  logger_.Info("transaction failed and into queue retry, id=", transaction->id,
               ", connect_id=", request.connection_id, ", uri=", request.uri);
  // Else only the time-out ends the resends; the sequence stops growing with `retry_times`.
  if (request.retry_times-- > 0) ++request.mid.seq;
  request.connection_id = 0;
  transaction->received = 0;
  transaction->state = TransactionStatus::PENDING;
  transaction->paused = pause > 0;
  if (pause > 0) SendLater(transaction, pause);
  if (!request.context->keep_job_alive) return;
  if (WaitsForOthers(request, lost)) request.context->keep_job_alive();
  SetDeadline(transaction,
              std::max({request.context->pending_begin_time / 1'000'000, lost.last_sign(), went_on_}));
}

/// Not with all others as soon as a connection is up: it might take that down again before anybody has his
/// answer. For the same reason those that were lost together don't go together again.
void TransactionManager::SendLater(const TransactionPtr& transaction, std::int64_t pause) {
  const auto spread = base::RandomInt(0, pause / 2 + 1);
  context_->session_loop->AddTimer(pause + spread, [this, weak = std::weak_ptr(transaction)] {
    const auto transaction = weak.lock();
    if (!transaction || transaction->state != TransactionStatus::PENDING) return;
    CheckAndSendTransaction(transaction);
    if (transaction->state == TransactionStatus::PENDING)
      SendLater(transaction, Setting::Get()->times.check_connection);
  });
}

void TransactionManager::ResetTransactions(const RyxConnection& connection, const base::ErrorResult& error) {
  const std::int32_t connection_id = connection.id();
  logger_.Info("make transactions failed, ryx.conn=", connection_id);
  std::vector<TransactionPtr> failed;
  for (const auto& transaction : Copies(client_)) {
    const bool waits = transaction->state == TransactionStatus::PENDING;
    if (waits || transaction->request->connection_id != connection_id) continue;
    if (transaction->request->enable_retry)
      Requeue(transaction, connection);
    else
      failed.push_back(transaction);
  }
  for (const auto& transaction : Copies(server_))
    if (transaction->request->connection_id == connection_id) Finish(transaction, nullptr);
  Fail(failed, error);
}

void TransactionManager::MakeAuthedTransactionsFailed(const base::ErrorResult& error) {
  logger_.Warn("make authed transactions failed");
  auto transactions = Copies(client_);
  std::erase_if(transactions, [](const auto& transaction) { return !transaction->request->need_auth; });
  Fail(transactions, error);
}

void TransactionManager::Clean() {
  auto error = ErrorResultHelper::BuildLocalError(ErrorCode::kCleaned);
  error.status = 408;
  const auto ours = Copies(client_);
  for (const auto& transaction : Copies(server_)) Finish(transaction, nullptr);
  Fail(ours, error);
}

bool TransactionManager::CheckIfExistSpecialTransactions(SiteType site) const {
  return std::ranges::any_of(client_,
                             [site](const auto& entry) { return entry.second->request->site_id == site; });
}

bool TransactionManager::IsBusy(std::int32_t connection_id) const {
  return std::ranges::any_of(client_, [=](const auto& entry) {
    return entry.second->request->connection_id == connection_id && entry.second->request->need_auth;
  });
}

bool TransactionManager::CarriesFilm(std::int32_t connection_id) const {
  return std::ranges::any_of(client_, [=](const auto& entry) {
    const Transaction& transaction = *entry.second;
    return transaction.request->connection_id == connection_id &&
           transaction.state != TransactionStatus::PENDING && transaction.received + transaction.furthest > 0;
  });
}

std::int64_t TransactionManager::ReceivedOn(std::int32_t connection_id) const {
  std::int64_t bytes = 0;
  for (const auto& [id, transaction] : client_)
    if (transaction->request->connection_id == connection_id) bytes += transaction->received;
  return bytes;
}

/// It looks before anything is due, too: for what waits, and to notice when the process has stood still.
void TransactionManager::StartTimer() {
  if (deadlines_.empty()) return;
  const std::int64_t first = deadlines_.begin()->first;
  if (timer_id_ != EventLoop::kInvalidTimerId && timer_due_ <= first) return;
  const std::int64_t now = DateTime::CurrentSteadyClockMillis();
  context_->session_loop->RemoveTimer(timer_id_);
  timer_due_ = std::min(first, now + Setting::Get()->times.check_connection);
  timer_id_ = context_->session_loop->AddTimer(timer_due_ - now, [this] { ProcessTimeouts(); });
}

/// Its time counts from `begin` on. While a request of a job has no connection, that is the job's.
void TransactionManager::SetDeadline(const TransactionPtr& transaction, std::int64_t begin) {
  const RequestContext& context = *transaction->request->context;
  const bool waits = context.keep_job_alive && transaction->state == TransactionStatus::PENDING;
  deadlines_.erase({transaction->deadline, transaction});
  transaction->deadline = Due(begin, waits ? Setting::Get()->times.job : context.timeout);
  deadlines_.emplace(transaction->deadline, transaction);
  StartTimer();
}

void TransactionManager::ProcessTimeouts() {
  timer_id_ = EventLoop::kInvalidTimerId;
  const std::int64_t now = DateTime::CurrentSteadyClockMillis();
  // Answers are still to be read, or were lost with a connection whose death is still to be found out.
  if (context_->session_loop->IsLate()) {
    went_on_ = now;
    for (const auto& [deadline, transaction] : std::set(deadlines_)) {
      SetDeadline(transaction, now);
      if (const auto& keep = transaction->request->context->keep_job_alive) keep();
    }
  }
  std::vector<TransactionPtr> late;
  while (!deadlines_.empty() && deadlines_.begin()->first <= now) {
    const TransactionPtr transaction = deadlines_.extract(deadlines_.begin()).value().second;
    const Request& request = *transaction->request;
    const auto connection = delegate_.GetConnectionById(request.connection_id);
    const bool sent = transaction->role == Role::kClient && transaction->state != TransactionStatus::PENDING;
    const std::int64_t begin = connection && sent ? connection->last_sign(request) : 0;
    if (begin > 0 && Due(begin, request.context->timeout) > now) {
      SetDeadline(transaction, begin);  // a file may take longer than any limit, as long as something moves
      // So does its job. Once it was cut three times only answers keep that alive, its own or those that it
      // waits for, or it might have no end.
      if (request.context->keep_job_alive &&
          (request.retry_times >= 0 || WaitsForOthers(request, *connection)))
        request.context->keep_job_alive();
    } else {
      late.push_back(transaction);
    }
  }
  StartTimer();
  // When the connection has died without a word, there is still time to ask over another one.
  const auto waits = [](const auto& entry) {
    const Transaction& transaction = *entry.second;
    return transaction.state == TransactionStatus::TRYING && transaction.request->need_auth &&
           transaction.request->site_id == SiteType::MainSite;
  };
  if (std::ranges::any_of(client_, waits)) context_->CheckPeer(2 * Setting::Get()->times.ping);
  for (const auto& transaction : late) {
    if (transaction->state == TransactionStatus::END) continue;
    logger_.Error("Transaction id=", transaction->id,
                  ", timer process T2 timeout, uri=", transaction->request->uri);
    auto error = ErrorResultHelper::BuildLocalError(ErrorCode::kTimeout);
    error.status = transaction->role == Role::kClient ? -1 : 408;
    Finish(transaction, BuildLocalResponse(transaction->request->mid, error.status, error));
  }
  RunLoop();
}

}  // namespace nolm::ryx
