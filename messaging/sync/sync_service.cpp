/*
 * Joins the protocols of one user into topics and takes these through opening, running and
 * closing. Opening reads the saved points first and makes channels only when that has worked, so a
 * failure leaves nothing subscribed. From then on a reliable topic's pushes move to the sync
 * thread, while the others are handled on the thread that brings them. The reliable channels share
 * `points_`, from which the getters answer without asking a channel. Closing goes through both
 * threads in turn, so its steps must stay in order.
 */
#include "messaging/sync/sync_service.h"

#include <sqlite3.h>

#include <algorithm>
#include <cerrno>
#include <future>
#include <system_error>
#include <utility>

#include "messaging/loop/log_message.h"
#include "messaging/sync/sync_point.h"

namespace tessmar::wqx {
namespace {

using zunaloop::kError;
using zunaloop::kInfo;
using zunaloop::Log;

constexpr std::int32_t kReliable = 0;  // a protocol type

// What every user has, whatever the modules want.
const auto& kBuiltIn = *new std::vector<WQXSyncProtocolInfo>{
    {"sync", 40, "", kReliable}, {"para", 40, "", 1}, {"sync_failover", 40, "", 1}};

}  // namespace

WQXSyncServiceImpl::WQXSyncServiceImpl(std::shared_ptr<const SyncUser> user,
                                       const std::vector<WQXSyncProtocolInfo>& protocols)
    : user_(std::move(user)) {
  for (const auto* list : {&kBuiltIn, &protocols})
    for (const WQXSyncProtocolInfo& protocol : *list) {
      if (protocol.topic.empty()) {
        Log(kError, "[sync],sync topic empty,bize_name=", protocol.bizName);
      } else if (protocol.bizType <= 0) {
        Log(kError, "[sync],sync biz_type<=0,bize_name=", protocol.bizName);
      } else {
        Topic& topic = topics_[protocol.topic];
        // Several protocols may name one topic: a single reliable one makes the whole topic
        // reliable, and the types add up. "sync" with the built-in 40 and a module's unreliable 7
        // is reliable and serves 40 and 7.
        topic.reliable |= protocol.protocolType == kReliable;
        topic.biz_types.insert(static_cast<std::int32_t>(protocol.bizType));
      }
    }
}

int WQXSyncServiceImpl::Open(const std::string& folder, const std::string& key,
                             SyncPlusDatabaseImpl::ErrorListener on_db_error, std::string* reason) {
  const auto store = std::make_shared<SyncPlusDatabaseImpl>(folder, key, std::move(on_db_error));
  if (const int code = store->Open(reason)) return code;
  const auto files = std::make_shared<const nolm::base::Folder>(folder + "/sync", true);
  int error = *files ? 0 : errno;
  std::map<std::string, std::string> in_files;
  for (const auto& [name, topic] : topics_) {
    if (!topic.reliable || error != 0) continue;
    const auto bytes = files->Read(name);
    // Copied at once, since Exists may change errno.
    const int problem = errno;
    // Only without a file is the topic at its beginning. Else everything would be sent again.
    if (!bytes && problem != ENOENT && files->Exists(name)) error = problem;
    in_files[name] = bytes.value_or("");
  }
  if (error != 0) {
    const std::string text = std::generic_category().message(error);
    Log(kError, "[sync]loadSyncInfo failed,error=", text);
    if (reason) *reason = text;
    // No channel holds the store yet, so it closes on return. A full disk (ENOSPC) comes out as
    // SQLITE_FULL, a refused access (EACCES) as SQLITE_CANTOPEN.
    return ResultCode(error, SQLITE_CANTOPEN);
  }
  const SyncPlusTopicChannel::Parts parts = {user_, store, files, points_};
  for (const auto& [name, topic] : topics_) {
    if (topic.reliable) {
      channels_.push_back(
          std::make_shared<SyncPlusTopicChannel>(name, topic.biz_types, in_files[name], parts));
      user_->rpc->Subscribe(
          name, [sync = user_->sync, weak = std::weak_ptr(channels_.back())](SyncPush push) {
            // A channel guards its state with no lock, so a push has to get to the sync thread
            // first.
            PostTo(*sync, weak, [push = std::move(push)](auto& channel) { channel.Push(push); });
          });
    } else {
      const auto channel = std::make_shared<SyncPlusUnreliableTopicChannel>(name, topic.biz_types, user_);
      unreliable_channels_.push_back(channel);
      user_->rpc->Subscribe(name, [weak = std::weak_ptr(channel)](const SyncPush& push) {
        // Once Close has dropped the channel, a late push is ignored.
        if (const auto channel = weak.lock()) channel->Push(push);
      });
    }
  }
  return 0;
}

void WQXSyncServiceImpl::Run() {
  PostTo(*user_->sync, weak_from_this(), [](auto& self) {
    for (const auto& channel : self.channels_) channel->Run();
  });
}

void WQXSyncServiceImpl::Close() {
  Log(kInfo, "[sync]close sync plus manager");
  const auto run = [](nolm::base::TaskLoop& loop, std::function<void()> task) {
    auto done = std::make_shared<std::promise<void>>();  // which ends the wait too when the task is dropped
    auto ended = done->get_future();
    loop.Post([done = std::move(done), task = std::move(task)] {
      task();
      done->set_value();
    });
    return ended;
  };
  std::vector<std::future<void>> answers;
  // The task may use this thread's locals, because wait() returns only when it has run or been
  // dropped. With get() in its place, a dropped task would throw broken_promise here.
  run(*user_->sync, [&] {
    for (const auto& channel : channels_) answers.push_back(channel->Close());
  }).wait();
  answers.push_back(run(*user_->calls, [] {}));  // behind whoever is just being called
  // One deadline for all: with three answers and a timeout of 2 seconds, the waits take about 2
  // seconds together at most, not 6.
  const auto patience = std::chrono::steady_clock::now() + user_->options.close_timeout;
  for (const auto& answer : answers) answer.wait_until(patience);
  *user_->closed = true;
  run(*user_->sync, [this] {
    // Each channel first writes down what it still holds, its point or unstored objects. Being
    // dropped here, on the sync thread, they also let go of the store they share.
    for (const auto& channel : channels_) channel->End();
    channels_.clear();
    unreliable_channels_.clear();
  }).wait();
}

std::string WQXSyncServiceImpl::GetSyncPoint(const std::string& topic) const {
  // A topic without a point gets the text of a default one, not an error.
  return ToText(points_->Find(topic).value_or(nolmidl::SyncInfoModel()));
}

nolmidl::SyncContextModel WQXSyncServiceImpl::GetSupportSyncContext() const {
  nolmidl::SyncContextModel context;
  // Set even when no topic has a point, so that the map counts as present though empty.
  context.topics.has = true;
  points_->ForEach([&](const std::string& topic, const nolmidl::SyncInfoModel& point) {
    context.topics.value.emplace(topic, ToTopicModel(point));
  });
  return context;
}

bool WQXSyncServiceImpl::Serves(std::int32_t biz_type) const {
  return std::any_of(topics_.begin(), topics_.end(),
                     [biz_type](const auto& entry) { return entry.second.biz_types.contains(biz_type); });
}

}  // namespace tessmar::wqx
