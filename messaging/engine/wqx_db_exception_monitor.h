// What becomes of a user's database that fails.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "messaging/engine/backend.h"
#include "messaging/engine/user_data_path.h"
#include "messaging/engine/wqx_thread_service.h"
#include "messaging/engine/wqx_ut_service.h"

namespace tessmar::wqx {

struct DBError {
  enum Kind : std::int32_t { kSqlite, kLogic, kFullText };
  std::int32_t kind = kSqlite;
  std::int32_t code = 0;           // SQLite's primary result code
  std::int32_t extended_code = 0;  // for the log
  std::string message{};

  std::string ToString() const;
};

/// One for each database, as long as it lives.
class WQXDBExceptionMonitor {
 public:
  WQXDBExceptionMonitor(std::shared_ptr<UserFolder> folder, std::shared_ptr<UserSide> side,
                        std::shared_ptr<WQXUtService> usage, std::shared_ptr<WQXThreadService> threads);

  /// Opens the database below a folder, and answers what went wrong, if anything.
  using Open = std::function<std::optional<DBError>(const std::string& folder)>;
  /// Tries it once more where that may help, then in a new folder, and then gives up. On one thread at a
  /// time.
  std::optional<WQXError> OpenWithRetries(const Open& open);

  /// The database is open, and an operation failed. A damaged one is given up: the next start of the user has
  /// a new folder. From any thread.
  void OnDBRuntimeException(const DBError& error);

  /// Gives a user's folder up on the thread for long work; once, unless that could not be written down.
  static void MarkDBMailformed(const std::shared_ptr<UserFolder>& folder,
                               const std::shared_ptr<WQXUtService>& usage, WQXThreadService& threads);

  static bool IsRetryNecessary(const DBError& error);
  /// Writes code and text for errors that mean something to the application, else nothing.
  static bool ToWQXError(const DBError& error, WQXError* out);

 private:
  const std::shared_ptr<UserFolder> folder_;
  const std::shared_ptr<UserSide> side_;
  const std::shared_ptr<WQXUtService> usage_;
  const std::shared_ptr<WQXThreadService> threads_;
  int reopens_ = 0, cleans_ = 0;  // over the database's whole life
};

}  // namespace tessmar::wqx
