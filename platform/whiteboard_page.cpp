#include "platform/whiteboard_page.h"

#include <algorithm>
#include <unordered_set>

#include "platform/json.h"

namespace platform {

void WhiteboardPage::Start(const std::string& script) {
  can_notify_ = script.find("corvelBoardJS.notify = function(event,session,data)") != script.npos &&
                script.find(
                    "webkit.messageHandlers.corvelBoardJS.postMessage("
                    "{'event':event, 'session':session, 'data':data})") != script.npos;
  Notify("CORVELBOARD_JSAPI_READY");
  Ask("CORVELBOARD_INIT_CONFIG", {}, [this](const Dict& config) {
    config_ = config;
    Ask("CORVELBOARD_GET_DOCUMENT_DATA", {}, [this](const Dict& document) { Open(document); });
  });
}

void WhiteboardPage::Open(const Dict& document) {
  const bool replay = config_["replay"].ToBool();
  const Dict& access = replay ? config_ : document;
  const char* const id = replay ? "recordId" : "docKey";
  if (access["accessToken"].ToText().empty() || access[id].ToText().empty())
    return Notify("CORVELBOARD_ERROR_EVENT");
  Notify("CORVELBOARD_READY");
  if (replay) Notify("CORVELBOARD_REPLAYER_READY");
}

void WhiteboardPage::Notify(const std::string& event, const std::string& session, const std::string& data) {
  if (can_notify_) SendMessage("corvelBoardJS", Dict{{"event", event}, {"session", session}, {"data", data}});
}

void WhiteboardPage::Ask(const std::string& event, Dict question, Answered answered) {
  const std::string session = std::to_string(++last_question_);
  question.Set("session", session);
  questions_[session] = std::move(answered);
  Notify(event, {}, ToJson(question));
}

std::optional<Value> WhiteboardPage::Call(const std::string& function,
                                          const std::vector<std::string>& arguments) {
  const auto argument = [&](std::size_t index) { return index < arguments.size() ? arguments[index] : ""; };
  if (function == "corvelBoard.invokeAPI") return Invoke(argument(0), argument(1));
  if (function != "corvelBoard.invokeAPIAsync") return std::nullopt;
  const auto accepted = Invoke(argument(0), argument(1));
  const auto end = [this, session = argument(2)](const Dict&) { Notify("API", session); };
  if (!accepted) return std::nullopt;
  if (argument(0) == "addBackgroundImage") {  // a picture's address may have changed
    Ask("CORVELBOARD_GET_PREVIEW_URL", {{"type", "image"}, {"src", argument(1)}}, end);
  } else {
    end({});
  }
  return accepted;
}

std::optional<Value> WhiteboardPage::Invoke(const std::string& method, const std::string& parameter) {
  static const auto* const accepted = new std::unordered_set<std::string>{
      "addBackgroundImage", "clearBoard", "pause", "redo", "setToolType", "start", "stepTo", "undo"};
  if (accepted->contains(method)) return Value();
  if (method == "nativeCallback") {
    const Dict reply = ParseJson(parameter).value_or(Value()).ToDict();
    const auto question = questions_.extract(reply["request"].ToDict()["session"].ToText());
    if (question) question.mapped()(reply["response"].ToDict());
    return Value();
  }
  if (method == "getScale") return scale_;
  if (method == "getCurrentSceneIndex") return scene_;
  if (method == "addScene" && scenes_ < config_["maxSceneCount"].ToInt()) {
    ++scenes_;
    ++scene_;  // behind the one that was shown
    return Value();
  }
  const Value number = ParseJson(parameter).value_or(Value());
  if (method == "setScale" && number.ToDouble() > 0) {
    scale_ = std::max(number.ToDouble(), config_["minScale"].ToDouble());
    return Value();
  }
  if (method == "gotoScene" && number.ToInt(-1) >= 0 && number.ToInt() < scenes_) {
    scene_ = number.ToInt();
    return Value();
  }
  return std::nullopt;
}

}  // namespace platform
