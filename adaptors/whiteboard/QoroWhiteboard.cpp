/*
 * Shows a whiteboard page in a web view and carries calls in both directions. Create makes the
 * board, asks for the user agent and loads the page. What the page posts arrives in OnMessage,
 * which answers requests for configuration, document data and previews through Reply and hands
 * other events to the delegate, apart from the one that only says the page has loaded. Calls into
 * the page are put together as script text in Invoke, where each argument passes through Literal.
 */
#include "adaptors/whiteboard/QoroWhiteboard.h"

#include <utility>

#include "adaptors/log.h"
#include "platform/json.h"
#include "platform/queue.h"

using adaptors::Log;
using platform::Dict;
using platform::Value;

namespace {

constexpr const char* kPagePath = "/open/core/api/v1/docs/wb-sdk/0.0.17/index.html";
constexpr const char* kPreview = "CORVELBOARD_GET_PREVIEW_URL";

// The script gives the page a notify function that posts to the native side. The handler's name
// must stay the same as the one the script posts to, or no message arrives.
platform::WebView::Settings ViewSettings() {
  return {
      .script =
          "        var corvelBoardJS = new Object();"
          "        corvelBoardJS.notify = function(event,session,data){"
          "            window.webkit.messageHandlers.corvelBoardJS.postMessage("
          "{'event':event, 'session':session, 'data':data});"
          "        }",
      .handler = "corvelBoardJS",
      .mobile = true,
      .inline_media = true,
      .opens_windows = false,
  };
}

/// The text as a script's literal, which nothing inside can end: a page's scripts can read access tokens.
std::string Literal(const std::string& text) {
  // The text it's first becomes "it's" in double quotes, then 'it's' with the outer quotes
  // swapped, and finally 'it\'s'.
  std::string literal = platform::ToJson(text);  // escapes all but the quotes that are used here
  literal.front() = literal.back() = '\'';
  // Begins after the opening quote and ends at the closing one, which find reaches at the latest.
  // The step of 2 passes the new backslash and the quote behind it; a step of 1 would find the
  // same quote again.
  for (std::size_t at = 1; (at = literal.find('\'', at)) < literal.size() - 1; at += 2)
    literal.insert(at, 1, '\\');
  return literal;
}

}  // namespace

std::shared_ptr<QoroWhiteboard> QoroWhiteboard::Create(WhiteboardConfig config,
                                                       std::weak_ptr<QoroWhiteboardDelegate> delegate,
                                                       platform::Rect frame) {
  auto board = std::make_shared<QoroWhiteboard>(std::move(config), std::move(delegate), frame);
  // Can't be done in the constructor: the weak pointer it captures exists only once a shared_ptr
  // owns the board.
  board->setWebViewUA();
  // Only the origin of the configured address is used; its own path and query are replaced by the
  // fixed path.
  const std::string address = platform::OriginOf(board->boardConfig.pageAddress) + kPagePath;
  Log("[TarnisBoard]: loading request(%@)", address);
  board->Load(address);
  return board;
}

QoroWhiteboard::QoroWhiteboard(WhiteboardConfig config, std::weak_ptr<QoroWhiteboardDelegate> delegate,
                               platform::Rect frame)
    : WebView(frame, ViewSettings()), boardConfig(std::move(config)), delegate(std::move(delegate)) {}

void QoroWhiteboard::setWebViewUA() {
  Evaluate("navigator.userAgent", [weak = weak_from_this()](const std::optional<Value>& answer) {
    const auto self = std::static_pointer_cast<QoroWhiteboard>(weak.lock());
    const std::string suffix = " CorvelBoard/" + sdkVersion();
    // The answer comes later, when the board may be gone. A user agent that already has the suffix
    // is left alone, so it isn't added twice.
    if (!self || !answer || answer->ToText().find(suffix) != std::string::npos) return;
    self->user_agent = answer->ToText() + suffix;
  });
}

// ---- Calls of the page ----

void QoroWhiteboard::invokeAPI(const std::string& method, Handler handler) {
  Invoke("corvelBoard.invokeAPI", {method}, std::move(handler));
}

void QoroWhiteboard::invokeAPI(const std::string& method, const std::string& parameter, Handler handler) {
  Invoke("corvelBoard.invokeAPI", {method, parameter}, std::move(handler));
}

void QoroWhiteboard::invokeAPIAsync(const std::string& method, const std::string& parameter,
                                    const std::string& session, Handler handler) {
  Invoke("corvelBoard.invokeAPIAsync", {method, parameter, session}, std::move(handler));
}

void QoroWhiteboard::Invoke(const char* function, std::initializer_list<std::string> texts, Handler handler) {
  // The first text is the method's name, so the list must not be empty; the three callers pass at
  // least that. An empty name doesn't reach the page, and the handler hears of it through the main
  // queue.
  if (texts.begin()->empty()) {
    if (handler)
      platform::MainQueue().Post([handler = std::move(handler)] { handler("Invalid methodName"); });
    return;
  }
  std::string script;
  // The texts "a" and "b" become 'a', 'b' and, with the function's name, the call
  // corvelBoard.invokeAPI('a', 'b').
  for (const std::string& text : texts) script += (script.empty() ? "" : ", ") + Literal(text);
  Evaluate(function + ("(" + script + ")"), std::move(handler));
}

// ---- What the page says ----

void QoroWhiteboard::OnMessage(const Value& message, const Frame& sender) {
  const std::string own = platform::OriginOf(boardConfig.pageAddress);
  // Replies hand out the configuration and document data, so only the main frame on the configured
  // origin is heard, and only over https. A board configured with a plain http address gets no
  // answers at all.
  if (!sender.main || sender.origin != own || !own.starts_with("https://"))
    return Log("[TarnisBoard]: message from a foreign page(%@)", sender.origin);
  if (!message.Is<Dict>()) return Log("[TarnisBoard]: js invoke parame error!");
  const Dict& body = message.ToDict();
  const std::string &event = body["event"].ToText(), &session = body["session"].ToText(),
                    &data = body["data"].ToText();
  // The data may hold addresses with their keys.
  Log("ONJSNotify eventName:%@, session:%@, data:%@ bytes", event, session, data.size());

  if (event == "CORVELBOARD_JSAPI_READY") return Log("H5 load complete");
  if (event == "CORVELBOARD_INIT_CONFIG") return Reply(data, boardConfig.configData);
  if (event == "CORVELBOARD_GET_DOCUMENT_DATA") return Reply(data, boardConfig.docData);
  if (event == kPreview) return ReplyWithPreview(data);
  // The page's ready event goes out under another name; the others keep theirs.
  if (const auto listener = delegate.lock())
    listener->eventNotify(event == "CORVELBOARD_READY" ? "E_BoardCreated" : event, session, data);
}

void QoroWhiteboard::Reply(const std::string& request, const std::string& response) {
  invokeAPI("nativeCallback", MakeCallbackData(request, response));
}

void QoroWhiteboard::ReplyWithPreview(const std::string& data) {
  Dict picture = platform::ParseJson(data).value_or(Value()).ToDict();
  // The delegate may replace the picture. Without one, the type and source that the page sent go
  // back to it.
  if (const auto listener = delegate.lock()) picture = listener->onEventDataGotten(kPreview, picture);
  Reply(platform::ToJson(Dict{{"session", picture["session"]}}),
        platform::ToJson(Dict{{"type", picture["type"]}, {"src", picture["src"]}}));
}

std::string QoroWhiteboard::MakeCallbackData(const std::string& request, const std::string& response) {
  Dict reply;
  // Stops at the first text that isn't a JSON object or list. A bad request thus gives an empty
  // object, and a good request with a bad response gives the request alone. An empty response
  // counts as an empty object and is kept.
  for (const auto& [key, text] :
       {std::pair("request", request), {"response", response.empty() ? "{}" : response}}) {
    const auto value = platform::ParseJson(text);
    if (!value || !(value->Is<Dict>() || value->Is<platform::List>())) break;
    reply.Set(key, *value);
  }
  return platform::ToJson(reply);
}
