// The whiteboard application as a page: a board, or a recording of one.
#pragma once
#include <functional>
#include <map>
#include <string>

#include "platform/web_view.h"

#pragma GCC visibility push(default)
namespace platform {

/// It asks the view for its configuration and its document, opens them, and tells what happens. Tools and
/// replays are accepted and leave no picture; scenes and the scale are kept.
class WhiteboardPage : public WebPage {
 public:
  void Start(const std::string& script) override;
  std::optional<Value> Call(const std::string& function, const std::vector<std::string>& arguments) override;

 protected:
  /// One function of the board. Nothing when it refuses.
  virtual std::optional<Value> Invoke(const std::string& method, const std::string& parameter);
  void Notify(const std::string& event, const std::string& session = {}, const std::string& data = {});

 private:
  using Answered = std::function<void(const Dict& response)>;
  void Ask(const std::string& event, Dict question, Answered answered);
  void Open(const Dict& document);

  bool can_notify_ = false;
  std::int64_t last_question_ = 0;
  std::map<std::string, Answered> questions_;
  Dict config_;
  double scale_ = 1;
  std::int64_t scenes_ = 1, scene_ = 0;
};

}  // namespace platform
#pragma GCC visibility pop
