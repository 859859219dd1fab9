#include "messaging/engine/wqx_db_exception_monitor.h"

#include <algorithm>
#include <array>
#include <utility>

#include "messaging/loop/log_message.h"
#include "nolm/base/text.h"

namespace tessmar::wqx {
namespace {

using nolm::base::Concat;
using zunaloop::kError;
using zunaloop::kInfo;
using zunaloop::Log;

constexpr const char* kModule = "quorva_DBManager";

}  // namespace

std::string DBError::ToString() const {
  static constexpr std::array kNames = {"sqlite", "logic", "fts"};
  const char* name = kind >= 0 && kind < 3 ? kNames[kind] : "";
  return Concat(name, "code=", code, ",ext_err_code=", extended_code, ",err_str=", message, ",domian=", name);
}

WQXDBExceptionMonitor::WQXDBExceptionMonitor(std::shared_ptr<UserFolder> folder,
                                             std::shared_ptr<UserSide> side,
                                             std::shared_ptr<WQXUtService> usage,
                                             std::shared_ptr<WQXThreadService> threads)
    : folder_(std::move(folder)),
      side_(std::move(side)),
      usage_(std::move(usage)),
      threads_(std::move(threads)) {}

// ---- What an error means ----

bool WQXDBExceptionMonitor::ToWQXError(const DBError& error, WQXError* out) {
  struct Meaning {
    std::int32_t sqlite, code;
    const char* text;
  };
  static constexpr Meaning kMeanings[] = {{7, 107, "DB no memory"}, {8, 106, "DB readonly"},
                                          {10, 106, "DB broken"},   {11, 106, "DB broken"},
                                          {26, 106, "DB broken"},   {13, 105, "DB full"}};
  const auto* const meaning = std::find_if(std::begin(kMeanings), std::end(kMeanings),
                                           [&](const Meaning& at) { return at.sqlite == error.code; });
  if (error.kind != DBError::kSqlite || meaning == std::end(kMeanings)) return false;
  out->code = meaning->code;
  out->developerMessage = meaning->text;
  return true;
}

bool WQXDBExceptionMonitor::IsRetryNecessary(const DBError& error) {
  struct Verdict {
    std::int32_t code;
    bool retry;
    const char* text;
  };
  static constexpr Verdict kSqlite[] = {{1, false, "DB missing or under constraint, no need retry."},
                                        {19, false, "DB missing or under constraint, no need retry."},
                                        {5, false, "DB file is busy, no need retry."},
                                        {7, false, "No memory, no need retry."},
                                        {8, true, "DB readonly, retry."},
                                        {10, true, "DB file mailformed retry."},
                                        {11, true, "DB file mailformed retry."},
                                        {14, true, "DB file mailformed retry."},
                                        {26, true, "DB file mailformed retry."},
                                        {13, false, "DB Full, no need retry."},
                                        {18, false, "Too big, no need retry."}};
  Verdict verdict = {0, true, "Unknown DB error, retry."};
  if (error.kind == DBError::kLogic) {
    verdict = {0, false, "Logical error, retry DB is NOT necessary."};
  } else if (error.kind == DBError::kFullText) {
    verdict = {0, true, "FTS error, retry."};
  } else if (error.kind != DBError::kSqlite) {
    Log(kError, "Unknown error, skip retry.", error.ToString());
    return false;
  } else {
    for (const Verdict& known : kSqlite)
      if (known.code == error.code) verdict = known;
  }
  Log(kError, verdict.text);
  return verdict.retry;
}

// ---- Opening ----

std::optional<WQXError> WQXDBExceptionMonitor::OpenWithRetries(const Open& open) {
  while (const auto error = open(folder_->path())) {
    WQXError told = {0, 104};
    ToWQXError(*error, &told);
    told.developerMessage = error->message;
    if (!IsRetryNecessary(*error)) return told;
    if (reopens_++ == 0) {
      Log(kInfo, "[wqx]TryToReopen,reopen_count:", reopens_);
      continue;
    }
    if (cleans_++ > 0) {
      if (usage_)
        usage_->CommitStat(kModule, "quorva_RetryFailed", {}, {{"code", static_cast<double>(error->code)}});
      return told;
    }
    Log(kInfo, "[wqx]CleanAndRetry,clean_and_retry_count:", cleans_);
    Log(kInfo, "[wqx]Mark db mailformed done:", folder_->Mark());
    Log(kInfo, "[wqx]Re generate done:", folder_->Validate());
  }
  return {};
}

// ---- In use ----

void WQXDBExceptionMonitor::MarkDBMailformed(const std::shared_ptr<UserFolder>& folder,
                                             const std::shared_ptr<WQXUtService>& usage,
                                             WQXThreadService& threads) {
  if (folder->marked.exchange(true)) return;
  if (usage) usage->CommitCount("quorva_db", "quorva_db_broken_marked", 1, {});
  const auto mark = [folder, name = folder->name()] {  // the user may have a new one by then
    folder->marked = XOJUserDataPathManager::MarkDBMailformed(folder->data_path(), name);
  };
  threads.RunDelayTask(WQXThreadService::IO, mark, 0);
}

void WQXDBExceptionMonitor::OnDBRuntimeException(const DBError& error) {
  WQXError told;
  const bool means_something = ToWQXError(error, &told);
  if (usage_)
    usage_->CommitCount(kModule, means_something ? "quorva_DBBrokenError" : "quorva_DBNormalError", 1,
                        {{"code", Concat(means_something ? told.code : error.code)},
                         {"developer_message", means_something ? told.developerMessage : error.message}});
  if (!means_something) return;
  if (told.code == 106) MarkDBMailformed(folder_, usage_, *threads_);
  threads_->RunDelayTask(
      WQXThreadService::CB, [side = side_, told] { side->OnDBError(told); }, 0);
}

}  // namespace tessmar::wqx
