/*
 * Queues pushed objects in an SQLite file, one table per topic, next to a table with each topic's
 * last step. Opening sets the key, makes the tables and notes the rows and steps found there,
 * which later tell old objects from new ones. Writes of objects run through one transaction helper
 * that tries again once when the disk is full. Failures while open go to one place that remembers
 * the last code: this keeps the listener from hearing it twice in a row and, when it means damage,
 * stops further writes. No lock is taken, so callers must not overlap.
 */
#include "messaging/sync/sync_store.h"

#include <openssl/evp.h>

#include <algorithm>
#include <cerrno>
#include <tuple>
#include <utility>

#include "messaging/loop/log_message.h"
#include "nolm/base/file.h"
#include "nolm/base/text.h"
#include "nolm/idl/record.h"
#include "sqlite-ext/codec_vfs.h"
#include "sqlite-ext/halvern_sqlite.h"
#include "sqlite-ext/sql.h"

namespace tessmar::wqx {
namespace {

using nolm::base::Concat;
using sqlite_ext::Execute;
using sqlite_ext::Statement;
using zunaloop::Log;

// The names must equal the field names of SyncDataObject, which List puts into the statements. A
// new field needs a column here, and IF NOT EXISTS won't add it to a table that is already in a
// file. AUTOINCREMENT keeps the number of a deleted row from being given again.
constexpr char kColumns[] =
    " ( _id INTEGER PRIMARY KEY  AUTOINCREMENT   NOT NULL , object_id INTEGER  NOT NULL , "
    "biz_type INTEGER  NOT NULL , timestamp INTEGER  NOT NULL , data_type INTEGER  NOT NULL , "
    "event_type INTEGER  NOT NULL , object_type INTEGER  NOT NULL , min_create_time INTEGER  NOT NULL , "
    "data BLOB  NOT NULL , serve_id TEXT , is_offline INTEGER DEFAULT 1 )";

// What stands for each column: its name, or the same text.
std::string List(std::string_view text = {}) {
  // List() gives "_id,object_id,..." and List("?") as many question marks, so columns and values
  // always match in number.
  std::string list;
  for (const std::string_view name : nolm::idl::kFieldNames<SyncDataObject>)
    list.append(list.empty() ? "" : ",").append(text.empty() ? name : text);
  return list;
}

void Take(sqlite3_stmt* statement, int column, std::string& text) {
  // SQLite answers null for NULL and for an empty blob; the text then stays as it was, which is
  // empty in a new object. The length is asked for after the bytes, and zeros within them survive.
  if (const void* const bytes = sqlite3_column_blob(statement, column))
    text.assign(static_cast<const char*>(bytes), sqlite3_column_bytes(statement, column));
}
template <class Number>
void Take(sqlite3_stmt* statement, int column, Number& number) {
  number = static_cast<Number>(sqlite3_column_int64(statement, column));
}

// Runs a statement that answers no rows, and makes it ready for the next values.
bool Step(sqlite3_stmt* statement) {
  // A reset keeps the bound values, so whatever isn't bound again goes into the next run as well.
  return sqlite3_step(statement) == SQLITE_DONE && sqlite3_reset(statement) == SQLITE_OK;
}

int Meaning(sqlite3* db, int code) {
  // These two codes only say that the file system failed. With ENOSPC behind it, SQLITE_IOERR
  // becomes SQLITE_FULL, which Transact can do something about; with EACCES it stays.
  const bool is_vague = code == SQLITE_IOERR || code == SQLITE_CANTOPEN;
  return is_vague ? ResultCode(sqlite3_system_errno(db), code) : code;
}
int Code(sqlite3* db) { return Meaning(db, sqlite3_errcode(db)); }

std::string Describe(sqlite3* db) {
  return Concat("code=", Code(db), ",ext_err_code", sqlite3_extended_errcode(db),
                ",err_str=", sqlite3_errmsg(db));
}

}  // namespace

int ResultCode(int system_error, int code) {
  switch (system_error) {
    case ENOSPC:
    case EDQUOT:
      return SQLITE_FULL;
    case EMFILE:
    case ENFILE:
    case ENOMEM:
      return SQLITE_NOMEM;
    default:
      return code;
  }
}

// "ab", "c" and device "d" become "2:ab1:c1:d" before hashing, but "a", "bc" and "d" become
// "1:a2:bc1:d". Any change to this text makes the existing files unreadable.
std::string SyncPlusDatabaseImpl::Key(const WQXUserId& user, const std::string& device_id) {
  std::string text;  // the lengths tell "ab", "c" from "a", "bc"
  for (const std::string* part : {&user.uid, &user.domain, &device_id})
    text += Concat(part->size(), ':', *part);
  unsigned char digest[EVP_MAX_MD_SIZE];
  EVP_Digest(text.data(), text.size(), digest, nullptr, EVP_sha256(), nullptr);
  // Only the first kBlock bytes of the digest are the key. The length is given because a digest
  // may contain zeros.
  return {reinterpret_cast<const char*>(digest), sqlite_ext::PageCipher::kBlock};
}

SyncPlusDatabaseImpl::SyncPlusDatabaseImpl(std::string user_folder, std::string key, ErrorListener on_error)
    : folder_(std::move(user_folder)), key_(std::move(key)), on_error_(std::move(on_error)) {}

int SyncPlusDatabaseImpl::Open(std::string* reason) {
  if (db_) {
    Log(zunaloop::kWarning, "[sync]already opened");
    return SQLITE_OK;
  }
  Log(zunaloop::kInfo, "[sync]Initialize,db_dir=", folder_, "/database");
  Log(zunaloop::kInfo, "[sync]Use default encryption hash(key): ", nolm::base::Digest(key_));
  // Where it can't be made, the file can't be opened, which tells enough.
  nolm::base::Folder(folder_).Open("database", true);

  // The system's error and SQLite's message belong to the connection, so they are read before
  // Close ends it.
  const int result = Prepare(), code = Meaning(db_, result);
  if (code == SQLITE_OK) {
    Log(zunaloop::kInfo, "[sync]syncdb open success");
    return SQLITE_OK;
  }
  Log(zunaloop::kError, "[sync]open sync db failed!,error=", Describe(db_));
  if (reason) *reason = sqlite3_errmsg(db_);
  Close();
  return code;
}

int SyncPlusDatabaseImpl::Prepare() {
  if (const int code = sqlite_ext::RegisterCodecVfs()) return code;
  const std::string path = folder_ + "/database/sync.sqlite";
  // Even a failed open usually leaves a handle in `db_`; it holds the message, and Close has to
  // free it.
  if (const int code = sqlite3_open_v2(path.c_str(), &db_, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE,
                                       sqlite_ext::kVfsName))
    return code;
  sqlite3_busy_timeout(db_, 3000);
  if (const int code = sqlite3_key(db_, key_.data(), static_cast<int>(key_.size()))) return code;
  Execute(db_, "PRAGMA journal_mode=WAL");  // a wrong key shows in the next statement
  // In WAL mode, only FULL syncs the log at each commit. With NORMAL, a loss of power could undo a
  // Put that has answered true.
  Execute(db_, "PRAGMA synchronous=FULL");
  // A megabyte instead of four: on a small disk the logs of a few users would leave no room to write down
  // what they hold, and nobody could sign in any more.
  Execute(db_, "PRAGMA wal_autocheckpoint=250");
  for (const std::string topic : {"sync", "synca", "syncb"}) {
    if (const int code = Execute(db_, "CREATE TABLE IF NOT EXISTS " + topic + kColumns)) return code;
    Statement last(db_, "SELECT max(_id) FROM " + topic);
    // max() answers one row even for an empty table, so no row means an error.
    if (!last.Next()) return last.code();
    // `old_` stays as it is until Close, while `last_` moves on with each Put.
    old_[topic] = last_[topic] = last.Int(0);
  }
  if (const int code =
          Execute(db_, "CREATE TABLE IF NOT EXISTS steps (topic TEXT PRIMARY KEY, before BLOB, behind BLOB)"))
    return code;
  // Read only here: Put writes new steps to the file but not to `steps_`, so PointBehind keeps
  // answering for the time of opening.
  Statement steps(db_, "SELECT topic, before, behind FROM steps");
  while (steps.Next()) steps_[steps.Text(0)] = {steps.Text(1), steps.Text(2)};
  return steps.code();
}

void SyncPlusDatabaseImpl::Close() {
  if (db_) Log(zunaloop::kInfo, "[sync]close sync db");
  // Does nothing for null, so closing twice, or after a failed open, is fine. Emptying `old_`
  // below makes Has refuse every topic.
  sqlite3_close(db_);
  db_ = nullptr;
  failure_ = SQLITE_OK;
  last_.clear();
  old_.clear();
  steps_.clear();
}

bool SyncPlusDatabaseImpl::Put(const std::string& topic, std::vector<SyncDataObject>& objects,
                               const SyncStep& step) {
  Log(zunaloop::kInfo, "[sync]Insert,object size=", objects.size());
  const auto put = [&] {
    Statement insert(db_, "INSERT INTO " + topic + "(" + List() + ") VALUES(" + List("?") + ")");
    for (SyncDataObject& object : objects) {
      // Starts at 1 and grows before each bind, so the first value bound is number 2. Number 1,
      // the row, stays NULL, and SQLite picks it.
      int place = 1;  // the row, which SQLite gives
      const auto bind = [&](auto&, auto&... values) { (insert.Bind(++place, values), ...); };
      std::apply(bind, nolm::idl::Fields(object));
      if (!Step(insert.get())) return false;
      // A second attempt overwrites these; when Put fails, they name no row.
      object._id = sqlite3_last_insert_rowid(db_);
    }
    // In the same transaction as the objects, so neither can be on the disk without the other.
    // REPLACE keeps one step per topic.
    return step.behind.empty() ||
           Execute(db_, "REPLACE INTO steps VALUES(?,?,?)", topic, step.before, step.behind) == SQLITE_OK;
  };
  if (!Has(topic) || !Transact(put)) return false;
  if (!objects.empty()) last_[topic] = objects.back()._id;
  return true;
}

std::string SyncPlusDatabaseImpl::PointBehind(const std::string& topic, const std::string& before) const {
  const auto step = steps_.find(topic);
  // With a step from A to B, a caller whose file still holds A gets B. One whose file already
  // holds B gets nothing and keeps its own point.
  return step != steps_.end() && step->second.before == before ? step->second.behind : std::string();
}

std::optional<std::vector<SyncDataObject>> SyncPlusDatabaseImpl::Next(const std::string& topic,
                                                                      std::int32_t biz_type,
                                                                      std::int64_t after, int limit) {
  std::vector<SyncDataObject> objects;
  // In an open store, an unknown topic has an empty queue; a closed store can't tell.
  if (!Has(topic)) return db_ ? std::optional(objects) : std::nullopt;
  const std::string sql =
      "SELECT " + List() + " FROM " + topic + " WHERE biz_type=? AND _id>? ORDER BY _id LIMIT ?";
  Statement select(db_, sql, biz_type, after, limit);
  const std::int64_t old = old_[topic];
  while (select.Next()) {
    SyncDataObject& object = objects.emplace_back();
    int column = 0;
    const auto take = [&](auto&... values) { (Take(select.get(), column++, values), ...); };
    std::apply(take, nolm::idl::Fields(object));
    // Opened with rows up to 57, the store marks 57 as offline, but 58, put later, only if it was
    // pushed so.
    object.is_offline |= object._id <= old;
  }
  if (select.code() == SQLITE_OK) return objects;
  Report();
  // Report has just set the code that IsDamaged looks at. From a damaged file the rows read so far
  // still come out; after other errors none do, lest a part pass for the whole.
  return IsDamaged() ? std::optional(objects) : std::nullopt;
}

bool SyncPlusDatabaseImpl::Remove(const std::string& topic, const std::vector<SyncDataObject>& objects) {
  const auto remove = [&] {
    Statement statement(db_, "DELETE FROM " + topic + " WHERE _id=?");
    // Deleting a row that is gone already isn't an error, so the same objects may be removed
    // twice.
    return std::all_of(objects.begin(), objects.end(), [&](const SyncDataObject& object) {
      statement.Bind(1, object._id);
      return Step(statement.get());
    });
  };
  return Has(topic) && Transact(remove);
}

std::optional<bool> SyncPlusDatabaseImpl::IsEmpty(const std::string& topic, std::int64_t up_to) {
  if (!Has(topic)) return {};
  Statement any(db_, "SELECT 1 FROM " + topic + " WHERE _id<=? LIMIT 1", up_to);
  // With rows 5 and 9 left, the answer is empty up to 4, but not up to 5.
  const bool found = any.Next();
  if (any.code() == SQLITE_OK) return !found;
  Report();
  return {};
}

// Only names that are known here become a part of a statement.
bool SyncPlusDatabaseImpl::Has(const std::string& topic) const {
  const bool has = old_.contains(topic);
  if (!has) Log(zunaloop::kWarning, "[sync]", db_ ? "no table for this topic" : "db closed");
  return has;
}

bool SyncPlusDatabaseImpl::IsDamaged() const {
  return failure_ == SQLITE_CORRUPT || failure_ == SQLITE_NOTADB;
}

void SyncPlusDatabaseImpl::Report() {
  const int code = Code(db_);
  // After FULL, FULL, IOERR the listener has heard two calls. A successful transaction clears the
  // code, so that the next FULL is told again; damage stays until Close.
  if (IsDamaged() || std::exchange(failure_, code) == code) return;
  Log(zunaloop::kError, "[sync]OnDBError,db runtime error err=", Describe(db_));
  if (on_error_) on_error_(code, sqlite3_extended_errcode(db_), sqlite3_errmsg(db_));
}

// Work may run twice, so it must start from the beginning each time and leave nothing behind but
// what a rollback undoes or the next run overwrites.
template <class Work>
bool SyncPlusDatabaseImpl::Transact(Work work) {
  if (IsDamaged()) return false;
  for (bool again = false;; again = true) {
    // IMMEDIATE takes the write lock at once, so waiting for another writer happens before any
    // work is done.
    if (Execute(db_, "BEGIN IMMEDIATE") == SQLITE_OK && work() && Execute(db_, "COMMIT") == SQLITE_OK) {
      failure_ = SQLITE_OK;
      return true;
    }
    const bool gives_up = again || Code(db_) != SQLITE_FULL;
    // Comes before ROLLBACK, which would replace the error that Report reads.
    if (gives_up) Report();
    // After some errors, such as a full disk, SQLite may have rolled back by itself, and after a
    // failed BEGIN there is nothing to undo. The checkpoint below needs the transaction to be
    // over.
    if (!sqlite3_get_autocommit(db_)) Execute(db_, "ROLLBACK");
    if (gives_up) return false;
    // The log of earlier changes takes up room, which can be had back.
    Execute(db_, "PRAGMA wal_checkpoint(TRUNCATE)");
  }
}

}  // namespace tessmar::wqx
