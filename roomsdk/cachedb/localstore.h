// A few small values that outlast the process: the last known endpoints and the users' tokens.
#pragma once
#include <initializer_list>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

struct sqlite3;

namespace cachedb {

namespace defined_key {
inline constexpr char kDBKeyCacheEndpointList[] = "cache.endpoint_list";
}

enum class DBErrorCode {
  kSuccess = 0,
  kFailure = 1,  // not open, or the file can't be read or written
  kNotFound = 2,
  kChecksum = 3,  // the value was changed on disk, or written with another secret
};

/// The store in a data folder. Neither keys nor values can be read in its file; the secret that opens them
/// lies beside it, for the owner's eyes only. Any thread may call it, also while another one closes it.
class LocalStore {
 public:
  /// Opens the process's store. True at once when it is open already, whatever the path.
  static bool Init(const std::string& data_path);
  /// Closes it; a later Init may open another.
  static void Uninit();
  /// None while no store is open.
  static std::shared_ptr<LocalStore> GetInstance();
  static std::string JoinPath(const std::string& directory, std::string_view name);

  LocalStore() = default;
  LocalStore(const LocalStore&) = delete;
  ~LocalStore() { Stop(); }

  /// The folder has to exist. A damaged file is set aside, and the store begins anew.
  bool Start(const std::string& data_path);
  void Stop();

  // The error code, when asked for, is always set.
  bool Set(const std::string& key, const std::string& value, DBErrorCode* error = nullptr);
  bool Get(const std::string& key, std::string* value, DBErrorCode* error = nullptr);
  bool Delete(const std::string& key, DBErrorCode* error = nullptr);

 private:
  int Open(const std::string& path);
  void Close();
  int Run(const char* sql, std::initializer_list<std::string_view> blobs, std::string* result = nullptr);

  std::mutex mutex_;  // guards the rest
  sqlite3* db_ = nullptr;
  std::string secret_;
};

}  // namespace cachedb
