// A web view, and what a page in it can do.
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/view.h"

#pragma GCC visibility push(default)
namespace platform {

/// To whom a page belongs: "https://host", with the port unless it is the scheme's own.
std::string OriginOf(std::string_view address);

class WebPage;

/// Used on the main queue, and calls back there.
class WebView : public View {
 public:
  struct Settings {
    std::string script;   // runs in the main frame of every page, before the page itself
    std::string handler;  // the name under which pages send messages
    // For a host that shows the page:
    bool mobile = false;  // which form of a page is asked for
    bool inline_media = false;
    bool opens_windows = true;  // whether scripts may
  };
  struct Frame {
    std::string origin;
    bool main = false;
  };

  WebView(Rect frame, Settings settings) : View(frame), settings(std::move(settings)) {}

  const Settings settings;
  Property<std::string> user_agent{"Mozilla/5.0 (X11; Linux)"};

  void Load(const std::string& address);
  /// Runs in the page that is there now. `done` hears what the script answers, or nothing when it failed; it
  /// is always called, after this call.
  using Done = std::function<void(const std::optional<Value>& answer)>;
  void Evaluate(const std::string& script, Done done = {});

 private:
  friend WebPage;
  std::optional<Value> Run(const std::string& script);
  /// The page, or a frame of it, has sent a message.
  virtual void OnMessage(const Value& /*message*/, const Frame& /*sender*/) {}

  std::shared_ptr<WebPage> page_;
};

/// A page. All of it runs on the main queue.
class WebPage : public std::enable_shared_from_this<WebPage> {
 public:
  virtual ~WebPage() = default;

  /// `script` is the view's.
  virtual void Start(const std::string& /*script*/) {}
  /// A script calls a function with texts: "board.draw". Nothing when that fails, or there is no such one.
  virtual std::optional<Value> Call(const std::string& function,
                                    const std::vector<std::string>& arguments) = 0;

 protected:
  /// By default from the main frame.
  void SendMessage(const std::string& handler, Value message, std::optional<WebView::Frame> sender = {});

 private:
  friend WebView;
  std::weak_ptr<WebView> view_;
  std::string origin_;
};

/// What the web holds: the page at an address, or null. At first there is only the whiteboard's.
using Web = std::function<std::shared_ptr<WebPage>(const std::string& address)>;
void SetWeb(Web web);

}  // namespace platform
#pragma GCC visibility pop
