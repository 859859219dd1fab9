// The web view that holds the whiteboard application, and the bridge between both.
#pragma once
#include <memory>
#include <string>

#include "platform/web_view.h"

/// What the page asks for, as JSON texts.
struct WhiteboardConfig {
  std::string pageAddress;  // of the service that the page comes from: "https://host"
  std::string configData;
  std::string docData;  // empty for a replay
};

class QoroWhiteboardDelegate {
 public:
  virtual ~QoroWhiteboardDelegate() = default;
  virtual void eventNotify(const std::string& event, const std::string& session, const std::string& data) = 0;
  /// What the page gets as the answer to `data`.
  virtual platform::Dict onEventDataGotten(const std::string& event, const platform::Dict& data) = 0;
};

/// Used on the main queue.
class QoroWhiteboard final : public platform::WebView {
 public:
  /// The page begins to load.
  static std::shared_ptr<QoroWhiteboard> Create(WhiteboardConfig config,
                                                std::weak_ptr<QoroWhiteboardDelegate> delegate,
                                                platform::Rect frame);

  /// Calls a function of the page. The handler hears what it answers, or nothing when it failed.
  using Handler = Done;
  void invokeAPI(const std::string& method, Handler handler = {});
  void invokeAPI(const std::string& method, const std::string& parameter, Handler handler = {});
  /// The page hands the session back with the event that ends the call.
  void invokeAPIAsync(const std::string& method, const std::string& parameter, const std::string& session,
                      Handler handler = {});

  /// {"request", "response"} from two JSON texts. It ends before the first that is no object or array.
  static std::string MakeCallbackData(const std::string& request, const std::string& response);
  static std::string sdkVersion() { return "1.0.17"; }

  WhiteboardConfig boardConfig;
  std::weak_ptr<QoroWhiteboardDelegate> delegate;

  QoroWhiteboard(WhiteboardConfig config, std::weak_ptr<QoroWhiteboardDelegate> delegate,
                 platform::Rect frame);

 private:
  void setWebViewUA();
  void Invoke(const char* function, std::initializer_list<std::string> texts, Handler handler);
  void OnMessage(const platform::Value& message, const Frame& sender) override;
  void Reply(const std::string& request, const std::string& response);
  void ReplyWithPreview(const std::string& data);
};
