// The requests of a link that have no outcome yet.
#pragma once
#include <chrono>
#include <cstdint>
#include <list>
#include <optional>
#include <string>
#include <unordered_map>
#include <utility>

namespace tanvel_client {

/// A request from its acceptance to its outcome.
struct PendingRequest {
  std::int64_t message_id = 0;
  std::uint64_t request_id = 0;
  bool retry = false;  // an unanswered one goes out again on the next connection
  std::string frame;   // until it can't be needed any more
  std::chrono::milliseconds until = {};
  bool sent = false;

  void Send(std::string& out) {
    out += frame;
    sent = true;
    if (!retry) std::string().swap(frame);
  }
};

/// In the order in which they came, which is that of their time-outs too: all have the same time. For one
/// thread.
class PendingRequests {
 public:
  using List = std::list<PendingRequest>;

  bool empty() const { return requests_.empty(); }

  PendingRequest& Add(PendingRequest&& request) {
    requests_.push_back(std::move(request));
    by_message_.emplace(requests_.back().message_id, std::prev(requests_.end()));
    return requests_.back();
  }

  /// The id of the request that an answer belongs to. Nothing when the request has ended before.
  std::optional<std::uint64_t> Take(std::int64_t message_id) {
    const auto found = by_message_.extract(message_id);
    if (!found) return std::nullopt;
    const std::uint64_t request_id = found.mapped()->request_id;
    requests_.erase(found.mapped());
    return request_id;
  }

  List TakeOverdue(std::chrono::milliseconds waited) {
    auto end = requests_.begin();
    while (end != requests_.end() && end->until < waited) by_message_.erase(end++->message_id);
    List taken;
    taken.splice(taken.end(), requests_, requests_.begin(), end);
    return taken;
  }

  template <class Predicate>
  List TakeIf(Predicate matches) {
    List taken;
    for (auto at = requests_.begin(); at != requests_.end();) {
      const auto request = at++;
      if (!matches(*request)) continue;
      by_message_.erase(request->message_id);
      taken.splice(taken.end(), requests_, request);
    }
    return taken;
  }

  /// Over a new connection.
  void SendAll(std::string& out) {
    for (PendingRequest& request : requests_) request.Send(out);
  }

 private:
  List requests_;
  std::unordered_map<std::int64_t, List::iterator> by_message_;
};

}  // namespace tanvel_client
