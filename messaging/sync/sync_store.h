// What was pushed to a user and nobody has taken yet. It survives the process, and can't be read on the disk.
#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "messaging/engine/wqx_types.h"

struct sqlite3;

namespace tessmar::wqx {

/// `code`, unless the system has run out of something: then 7, or 13 when the disk is full. Other codes may
/// pass for a damaged database, which is given up with all that is in it.
int ResultCode(int system_error, int code);

/// One pushed object: a row of its topic's table, with the columns in their order.
struct SyncDataObject {
  enum DataType : std::int32_t { kData, kEvent };
  enum EventType : std::int32_t { kTooLong2 };  // what was missed is too much: the listeners are to know

  std::int64_t _id = 0;  // given by the store, and growing
  std::int64_t object_id = 0;
  std::int32_t biz_type = -1;
  std::int64_t timestamp = 0;
  std::int32_t data_type = -1, event_type = -1, object_type = -1;
  std::int64_t min_create_time = 0;
  std::string data{}, serve_id{};
  bool is_offline = false;
};

/// How a topic's point changes with objects. Both are texts that only the caller reads.
struct SyncStep {
  std::string before, behind;
};

/// The queues of the topics "sync", "synca" and "syncb", in one enciphered file. Every operation runs on its
/// caller's thread, one at a time. Once SQLite has called the file damaged, nothing more is written: it will
/// be given up, and what can still be read of it comes out.
class SyncPlusDatabaseImpl {
 public:
  /// Hears of a statement that fails while the store is open, with SQLite's codes and message: once until
  /// something is written again, or fails otherwise. Called within the operation, which then answers that it
  /// failed; it leaves the store alone.
  using ErrorListener = std::function<void(int code, int extended_code, const std::string& message)>;

  /// The same for the same user on the same device, and good for no other.
  static std::string Key(const WQXUserId& user, const std::string& device_id);

  /// The file is "database/sync.sqlite" in the user's folder, which has to exist. Without a key it is plain.
  SyncPlusDatabaseImpl(std::string user_folder, std::string key, ErrorListener on_error = nullptr);
  ~SyncPlusDatabaseImpl() { Close(); }
  SyncPlusDatabaseImpl(const SyncPlusDatabaseImpl&) = delete;

  /// Answers 0, or SQLite's result code and why: 26 when the file has another key or is none of SQLite's.
  /// Then the store is closed, and may be opened again. What it still holds is offline data from now on.
  int Open(std::string* reason = nullptr);
  void Close();

  /// The last row that was there since the store was opened, though it may be gone by now, or 0.
  std::int64_t LastRow(const std::string& topic) const { return Has(topic) ? last_.at(topic) : 0; }

  /// Adds the objects to the topic's queue, all or none, and tells them their rows. When it answers true,
  /// they survive a loss of power, and the step with them.
  bool Put(const std::string& topic, std::vector<SyncDataObject>& objects, const SyncStep& step = {});

  /// The point behind the last objects that were there when the store was opened, if they were put at this
  /// one, or nothing. The process may have been killed before it could keep that point elsewhere.
  std::string PointBehind(const std::string& topic, const std::string& before) const;

  /// The first objects of a business type behind a row, at most `limit`. Nothing when they can't be read.
  std::optional<std::vector<SyncDataObject>> Next(const std::string& topic, std::int32_t biz_type,
                                                  std::int64_t after, int limit);

  /// Removes the objects by their rows, all or none.
  bool Remove(const std::string& topic, const std::vector<SyncDataObject>& objects);

  /// Whether the topic has no object left up to a row. Nothing when that can't be told.
  std::optional<bool> IsEmpty(const std::string& topic, std::int64_t up_to = INT64_MAX);

 private:
  int Prepare();
  bool Has(const std::string& topic) const;
  bool IsDamaged() const;
  void Report();
  template <class Work>
  bool Transact(Work work);

  const std::string folder_, key_;
  const ErrorListener on_error_;
  sqlite3* db_ = nullptr;
  std::map<std::string, std::int64_t> last_;  // row, by topic
  // By topic, the last row and the last step that the store was opened with.
  std::map<std::string, std::int64_t> old_;
  std::map<std::string, SyncStep> steps_;
  int failure_ = 0;  // that the listener knows of
};

}  // namespace tessmar::wqx
