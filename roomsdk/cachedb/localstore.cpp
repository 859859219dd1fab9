// One SQLite table. A row's key is an HMAC of the key text; its value is a nonce, the text in AES-256-GCM and
// the tag, bound to the key text, so that a value doesn't open under another key.
#include "roomsdk/cachedb/localstore.h"

#include <fcntl.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <sqlite3.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdint>
#include <cstdio>

#include "nolm/base/crypto.h"

namespace cachedb {
namespace {

constexpr std::size_t kSecret = 32, kNonce = 12, kTag = 16;

std::mutex g_mutex;
auto& g_instance = *new std::shared_ptr<LocalStore>;

std::uint8_t* Bytes(std::string& text, std::size_t at = 0) {
  return reinterpret_cast<std::uint8_t*>(text.data()) + at;
}
const std::uint8_t* Bytes(const std::string& text) {
  return reinterpret_cast<const std::uint8_t*>(text.data());
}

// Made at the first start. The lock lets two processes that start together agree on one.
std::string ReadOrMakeSecret(const std::string& path) {
  const int file = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
  if (file < 0) return {};
  std::string secret(kSecret, '\0');
  const bool locked = fchmod(file, 0600) == 0 && flock(file, LOCK_EX) == 0;
  const ssize_t had = locked ? pread(file, secret.data(), kSecret, 0) : -1;
  bool ok = had == kSecret;
  if (!ok && had >= 0) {  // else there may be one, and it just can't be read
    secret = nolm::base::RandomBytes(kSecret);
    ok = pwrite(file, secret.data(), kSecret, 0) == kSecret;
  }
  flock(file, LOCK_UN);  // a process that the host forks just now would keep it
  close(file);
  return ok ? secret : std::string();
}

std::string HiddenKey(const std::string& secret, const std::string& key) {
  std::string out(32, '\0');
  HMAC(EVP_sha256(), secret.data(), static_cast<int>(secret.size()), Bytes(key), key.size(), Bytes(out),
       nullptr);
  return out;
}

// Seals or opens, in place, what stands between the nonce and the tag.
bool Crypt(bool seal, const std::string& secret, const std::string& key, std::string& sealed) {
  const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> cipher(EVP_CIPHER_CTX_new(),
                                                                               EVP_CIPHER_CTX_free);
  std::uint8_t* const text = Bytes(sealed, kNonce);
  const int length = static_cast<int>(sealed.size() - kNonce - kTag);
  int written;
  return EVP_CipherInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, Bytes(secret), Bytes(sealed), seal) ==
             1 &&
         EVP_CipherUpdate(cipher.get(), nullptr, &written, Bytes(key), static_cast<int>(key.size())) == 1 &&
         EVP_CipherUpdate(cipher.get(), text, &written, text, length) == 1 &&
         (seal || EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_AEAD_SET_TAG, kTag, text + length) == 1) &&
         EVP_CipherFinal_ex(cipher.get(), text + length, &written) == 1 &&
         (!seal || EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_AEAD_GET_TAG, kTag, text + length) == 1);
}

// Whether the file is to blame for the code, and not the disk, another process or a shortage.
bool IsDamaged(int code) {
  return code == SQLITE_NOTADB || code == SQLITE_CORRUPT || code == SQLITE_ERROR || code == SQLITE_READONLY;
}

bool Report(DBErrorCode code, DBErrorCode* error) {
  if (error) *error = code;
  return code == DBErrorCode::kSuccess;
}

}  // namespace

bool LocalStore::Init(const std::string& data_path) {
  std::lock_guard lock(g_mutex);
  if (g_instance) return true;
  auto store = std::make_shared<LocalStore>();
  if (!store->Start(data_path)) return false;
  g_instance = std::move(store);
  return true;
}

void LocalStore::Uninit() {
  std::lock_guard lock(g_mutex);
  if (g_instance) g_instance->Stop();
  g_instance = nullptr;
}

std::shared_ptr<LocalStore> LocalStore::GetInstance() {
  std::lock_guard lock(g_mutex);
  return g_instance;
}

std::string LocalStore::JoinPath(const std::string& directory, std::string_view name) {
  std::string path = directory;
  if (!path.empty() && path.back() != '/') path += '/';
  return path.append(name);
}

bool LocalStore::Start(const std::string& data_path) {
  std::lock_guard lock(mutex_);
  Close();
  secret_ = ReadOrMakeSecret(JoinPath(data_path, "kelmosdk_cache.key"));
  if (secret_.empty()) return false;

  const std::string path = JoinPath(data_path, "kelmosdk_cache.db");
  int code = Open(path);
  if (IsDamaged(code)) {
    Close();
    std::rename(path.c_str(), (path + ".damaged").c_str());
    unlink((path + "-journal").c_str());  // it would be played back into the new file
    code = Open(path);
  }
  if (code != SQLITE_OK) Close();
  return code == SQLITE_OK;
}

void LocalStore::Stop() {
  std::lock_guard lock(mutex_);
  Close();
}

bool LocalStore::Set(const std::string& key, const std::string& value, DBErrorCode* error) {
  std::lock_guard lock(mutex_);
  std::string sealed = nolm::base::RandomBytes(kNonce);
  sealed.append(value).append(kTag, '\0');
  const bool stored =
      db_ && Crypt(true, secret_, key, sealed) &&
      Run("INSERT OR REPLACE INTO cache VALUES (?, ?)", {HiddenKey(secret_, key), sealed}) == SQLITE_DONE;
  return Report(stored ? DBErrorCode::kSuccess : DBErrorCode::kFailure, error);
}

bool LocalStore::Get(const std::string& key, std::string* value, DBErrorCode* error) {
  std::lock_guard lock(mutex_);
  if (!db_) return Report(DBErrorCode::kFailure, error);
  std::string sealed;
  const int code = Run("SELECT value FROM cache WHERE key = ?", {HiddenKey(secret_, key)}, &sealed);
  if (code != SQLITE_ROW)
    return Report(code == SQLITE_DONE ? DBErrorCode::kNotFound : DBErrorCode::kFailure, error);
  if (sealed.size() < kNonce + kTag || !Crypt(false, secret_, key, sealed))
    return Report(DBErrorCode::kChecksum, error);
  value->assign(sealed, kNonce, sealed.size() - kNonce - kTag);
  return Report(DBErrorCode::kSuccess, error);
}

bool LocalStore::Delete(const std::string& key, DBErrorCode* error) {
  std::lock_guard lock(mutex_);
  const auto run = [&] { return Run("DELETE FROM cache WHERE key = ?", {HiddenKey(secret_, key)}); };
  int code = db_ ? run() : SQLITE_ERROR;
  // There may be no room or no file descriptor for a journal, but who signs out leaves no tokens behind.
  if (code == SQLITE_FULL || code == SQLITE_CANTOPEN) {
    Run("PRAGMA journal_mode = MEMORY", {});
    code = run();
    Run("PRAGMA journal_mode = DELETE", {});
  }
  if (code != SQLITE_DONE) return Report(DBErrorCode::kFailure, error);
  return Report(sqlite3_changes(db_) > 0 ? DBErrorCode::kSuccess : DBErrorCode::kNotFound, error);
}

// The whole file is checked, since it is small and its first page alone says little.
int LocalStore::Open(const std::string& path) {
  const int opened = sqlite3_open_v2(path.c_str(), &db_, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE, nullptr);
  if (opened != SQLITE_OK) return opened;
  sqlite3_busy_timeout(db_, 1000);
  const int made =
      Run("CREATE TABLE IF NOT EXISTS cache (key BLOB PRIMARY KEY, value BLOB NOT NULL) WITHOUT ROWID", {});
  if (made != SQLITE_DONE) return made;
  std::string health;
  const int checked = Run("PRAGMA integrity_check(1)", {}, &health);
  if (checked != SQLITE_ROW) return checked;
  if (health != "ok") return SQLITE_CORRUPT;
  // What can be read but not written would keep its tokens for ever. This statement needs no room on the
  // disk, but both columns: their names may be damaged too.
  const int written = Run("DELETE FROM cache WHERE key = '' AND value = ''", {});
  return IsDamaged(written) ? written : SQLITE_OK;
}

void LocalStore::Close() {
  sqlite3_close(db_);
  db_ = nullptr;
}

// SQLITE_ROW when there was one, whose first column is the result, SQLITE_DONE when not, or an error.
int LocalStore::Run(const char* sql, std::initializer_list<std::string_view> blobs, std::string* result) {
  sqlite3_stmt* statement = nullptr;
  int code = sqlite3_prepare_v2(db_, sql, -1, &statement, nullptr);
  if (code != SQLITE_OK) return code;
  int place = 0;
  for (const auto blob : blobs)
    sqlite3_bind_blob64(statement, ++place, blob.data(), blob.size(), SQLITE_STATIC);
  code = sqlite3_step(statement);
  if (code == SQLITE_ROW && result) {
    const auto* bytes = static_cast<const char*>(sqlite3_column_blob(statement, 0));
    result->assign(bytes ? bytes : "", sqlite3_column_bytes(statement, 0));
  }
  sqlite3_finalize(statement);
  return code;
}

}  // namespace cachedb
