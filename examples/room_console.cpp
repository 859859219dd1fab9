// A client for any room service: commands come on standard input, one a line, and what happens goes to
// standard output, for a person or as JSON. With --demo it brings a service along and shows a session by
// itself.
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <charconv>
#include <condition_variable>
#include <csignal>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <future>
#include <iostream>
#include <iterator>
#include <mutex>
#include <optional>
#include <sstream>
#include <thread>

#include "api/Halvern.h"
#include "examples/host_engines.h"
#include "nolm/base/text.h"
#include "platform/json.h"
#include "platform/rtc_engine.h"
#include "tests/service/long_link_service.h"

using namespace std::chrono_literals;
using nolm::base::Printable;  // others write what a terminal would take for its own commands
using platform::Dict;
using platform::List;
using platform::Value;

namespace {

constexpr auto kLoginLimit = 30s;
constexpr auto kAnswerLimit = 90s;  // the SDK itself gives up before
constexpr auto kLeaveLimit = 5s;
constexpr auto kLikesLimit = 2600ms;  // likes travel together, after this time at the latest

constexpr const char* kUsage =
    R"(usage: room_console --demo [--closed] [--json]       (closed: the room link signs nobody in)
       room_console --discovery HOST:PORT --ca FILE --user NAME [--json | --text]
                    [--app-id A] [--app-key K] [--device D] [--access-token T] [--refresh-token R] [--data DIR]
`./run service` prints the first two values, and any others will do there. Without --data nothing is kept.
)";
constexpr const char* kHelp =
    R"(commands: enter ROOM NICK, leave, detail, users, title TEXT, notice TEXT, kick USER SECONDS, say TEXT, like N,
          comments, mute USER SECONDS, mute-all on|off, live start|stop, play, stop, apply, approve USER, join,
          hang-up, members, board, document NAME, scene TITLE, logout, quit)";

// ---- Options ----

struct Options {
  // When standard output is a pipe or a file, JSON is the default; on a terminal it is text.
  // ReadOptions lets the switches override this.
  bool demo = false, closed = false, json = !isatty(STDOUT_FILENO);
  std::string discovery, ca, user, data, device;
  std::string app_id = "console", app_key = "key", access_token = "token", refresh_token = "refresh";
};

/// What is wrong with the arguments, or nothing.
std::string ReadOptions(int argc, char** argv, Options* options) {
  // Each option that takes a value is paired with the field it fills, so that a new one needs only
  // a line here. The switches have branches of their own below.
  const std::pair<std::string_view, std::string*> texts[] = {{"--discovery", &options->discovery},
                                                             {"--ca", &options->ca},
                                                             {"--app-id", &options->app_id},
                                                             {"--app-key", &options->app_key},
                                                             {"--device", &options->device},
                                                             {"--data", &options->data},
                                                             {"--user", &options->user},
                                                             {"--access-token", &options->access_token},
                                                             {"--refresh-token", &options->refresh_token}};
  bool json = false, text = false;
  for (int i = 1; i < argc; ++i) {
    const std::string_view name = argv[i];
    const auto found =
        std::find_if(std::begin(texts), std::end(texts), [&](auto& t) { return t.first == name; });
    if (name == "--demo") {
      options->demo = true;
    } else if (name == "--closed") {
      options->closed = true;
    } else if (name == "--json") {
      json = true;
    } else if (name == "--text") {
      text = true;
    } else if (found == std::end(texts)) {
      return "unknown option " + std::string(name);
    } else if (++i == argc || !*argv[i]) {
      // The condition above has already moved `i` on to the value, so it catches both an option at
      // the very end and an empty value.
      return std::string(name) + " needs a value";
    } else {
      *found->second = argv[i];
    }
  }
  // Without a switch the guess from the terminal stands. --text alone turns JSON off, and --json
  // wins if both are given. The demo ignores the guess: its output is text even into a pipe,
  // unless --json asks otherwise.
  if (json || text || options->demo) options->json = json;
  // The demo needs none of the three, since main fills in the user and the service by itself.
  const bool complete = !options->discovery.empty() && !options->ca.empty() && !options->user.empty();
  return options->demo || complete ? "" : "--discovery, --ca and --user are needed";
}

/// Points the SDK at the service of the options. Answers what is wrong with them, or nothing.
std::string SetService(const Options& options) {
  HalvernDeployment deployment;
  // The last colon divides host and port, so "host:8443" gives 8443 as the port. Without a colon
  // the port stays empty and is refused below.
  const auto colon = options.discovery.rfind(':');
  const std::string port = colon == std::string::npos ? "" : options.discovery.substr(colon + 1);
  const auto [end, failed] =
      std::from_chars(port.data(), port.data() + port.size(), deployment.discovery_port);
  // from_chars stops at the first character that is no digit, so for "80x" `end` falls short of
  // the text's end. A number too large for the field comes back as an error, and 0 is refused as
  // well.
  if (port.empty() || failed != std::errc() || end != port.data() + port.size() || !deployment.discovery_port)
    return "--discovery takes HOST:PORT";
  deployment.discovery_host = options.discovery.substr(0, colon);
  std::ifstream file(options.ca);
  deployment.roots = {std::string(std::istreambuf_iterator<char>(file), {})};
  // A file that can't be opened reads as an empty string, so this check covers a wrong path too.
  if (deployment.roots[0].find("BEGIN CERTIFICATE") == std::string::npos)
    return "--ca " + options.ca + " holds no certificate";
  SetDeployment(deployment);
  return {};
}

// ---- The session ----

struct Result {
  bool ok = false;
  Value value;  // or the message of a failure
};

/// One for each command. The first answer counts; dropping it unanswered fails the command.
class Answer {
 public:
  // The promise is shared so that every copy of the Answer refers to the same one. When the last
  // copy goes without an answer, the promise is destroyed and the waiting future throws, which Run
  // catches and reports as "no answer".
  explicit Answer(std::promise<Result> promise)
      : promise_(std::make_shared<std::promise<Result>>(std::move(promise))) {}

  void operator()(Value value = {}) const { Set({true, std::move(value)}); }
  void Fail(const std::string& message) const { Set({false, message}); }

  // In the forms that the SDK calls.
  std::function<void()> Success() const {
    // The lambda holds a copy and not `this`, because the SDK calls it after the Answer it was
    // made from may have gone. The copy also keeps the promise alive until then.
    return [self = *this] { self(); };
  }
  std::function<void(const std::string&)> Failure() const {
    return [self = *this](const std::string& message) { self.Fail(message); };
  }

 private:
  void Set(const Result& result) const {
    try {
      // A second set_value throws instead of changing the result. That is how the first answer
      // wins when, say, a success and a failure both arrive.
      promise_->set_value(result);
    } catch (const std::future_error&) {  // answered before
    }
  }
  std::shared_ptr<std::promise<Result>> promise_;
};

Dict ToDict(const std::map<std::string, std::string>& texts) {
  Dict dict;
  for (const auto& [key, value] : texts) dict.Set(key, value);
  return dict;
}

/// For a person: a line for each entry of a list.
std::string Readable(const Value& value) {
  // Text goes out as it reads, without quotes; other values appear as JSON.
  const auto plain = [](const Value& v) {
    return v.Is<std::string>() ? Printable(v.ToText()) : platform::ToJson(v);
  };
  // A single value is one word or line, and a command without a value prints nothing.
  if (!value.Is<List>() && !value.Is<Dict>()) return value.IsNothing() ? "" : plain(value);
  std::string text;
  // Lists recurse, so each entry gets a line of its own. The fields of a dict go through `plain`
  // instead: a list inside a dict stays JSON on the same line.
  for (const Value& entry : value.ToList()) text += (text.empty() ? "" : "\n  ") + Readable(entry);
  for (const auto& [key, entry] : value.ToDict())
    text += (text.empty() ? "" : ", ") + key + ": " + plain(entry);
  return text;
}

// One thread runs the commands, one at a time: Run gives each an Answer and waits on its future.
// What the SDK tells arrives on other threads through the delegate methods, which print it and
// then offer it to Finish or Failed; these end the command if Expect has registered a matching
// source and event. The object must be owned by a shared_ptr, as the delegates are set with
// weak_from_this.
class Console final : public TEQORoomEngineDelegate,
                      public TEQORoomChannelDelegate,
                      public TEQOLivePusherDelegate,
                      public TEQOLivePlayerDelegate,
                      public TEQORTCDelegate,
                      public TEQOWhiteBoardDelegate,
                      public std::enable_shared_from_this<Console> {
 public:
  explicit Console(const Options& options) : options_(options) {}

  void Start() {
    // A folder for each service: the SDK remembers where the last one's link was.
    TEQOEnvironments::shareInstance().setDataPath(options_.data + "/" + options_.discovery);
    // The delegate is set before the SDK is initialised, since the login follows from the started
    // event that it receives.
    engine_.setDelegate(weak_from_this());
    if (!options_.json) {
      engine_.setLogLevel(TEQOLoggerManager::kError);
      platform::SetSystemLog([](std::string_view) {});  // what the engines have to say
    }
    // This only sets things going. The login happens in onTEQORoomEngineEvent, and the first
    // command that needs it waits in WaitForLogin.
    engine_.globalInitOnceWithConfig({options_.app_id, options_.app_key, options_.device});
  }

  /// Runs one line to its end and prints its result. False: the session is over.
  bool Run(const std::string& line);
  bool failed() const { return failed_; }  // any command so far

  /// Leaves the room, if there is one, so that the others hear of it.
  void EndVisit() {
    // A channel without a chat counts as a room that the user isn't in; Run uses the same test.
    if (!channel_ || !channel_->chat()) return;
    std::promise<Result> promise;
    const auto left = promise.get_future();
    // The result is of no interest here, only that the event has come or five seconds have passed.
    // Leave may first sleep for the sake of likes, which adds to that time. If the answer comes
    // later still, the Answer's own share in the promise receives it.
    Leave(Answer(std::move(promise)));
    left.wait_for(kLeaveLimit);
  }

  void Print(const std::string& text) const {
    // Events are printed by the SDK's threads and results by the thread of the commands. The lock
    // keeps a line and its end together.
    const std::lock_guard lock(print_mutex_);
    std::cout << text << std::endl;
  }

 private:
  struct Command;
  static const Command kCommands[];

  // ---- From the SDK ----

  void onTEQORoomEngineEvent(std::int64_t event, const Dict& info) override {
    // The event's code is the index, so the order must follow the SDK's codes.
    static constexpr const char* texts[] = {"* the SDK has started", "",  // "logged in" says it all
                                            "* kicked out",          "* connection lost",
                                            "* connected",           "* logged in"};
    // Every attempt to connect that fails brings the event again.
    const bool told = event != TEQORoomEngineEventDisconnected || connected_.exchange(false);
    // Only this event sets the flag, and the first loss clears it. Connected, lost, lost,
    // connected, lost thus tells a person of two losses, not three.
    if (event == TEQORoomEngineEventConnected) connected_ = true;
    // JSON output gets every event. A person gets only those with a text, so codes outside the
    // table stay silent.
    Tell({{"type", "engine"}, {"code", event}, {"info", info}},
         told && event >= 0 && event < std::ssize(texts) ? texts[event] : "");
    // The login is called before the lock is taken: should it call back into this object on the
    // same thread, a held mutex_ would block it forever.
    if (event == TEQORoomEngineEventStarted) engine_.loginWithUserID(options_.user);
    const std::lock_guard lock(mutex_);
    // These two are what WaitForLogin waits for, so they are changed under its mutex and followed
    // by the notification.
    if (event == TEQORoomEngineEventAuthenticated) authenticated_ = true;
    if (event == TEQORoomEngineEventKickedOut) over_ = "kicked out";
    changed_.notify_all();
  }

  void onTEQORoomEngineError(std::int64_t code, const std::string& message) override {
    TellError("engine", code, message, "! " + Printable(message));
    // The session isn't given up for this one, so over_ stays empty and WaitForLogin goes on
    // waiting.
    if (code == TEQORoomEngineErrorFailedToGetToken) return;  // the SDK asks again
    const std::lock_guard lock(mutex_);
    // This is final, as over_ is not cleared anywhere. Each later command that needs the SDK fails
    // with this message, while help and quit still work.
    over_ = message;
    changed_.notify_all();
  }

  void onTEQORoomEngineRequestToken(const TEQORoomEngineTokenReply& reply) override {
    reply({options_.access_token, options_.refresh_token});
  }
  // The log goes to standard error, which keeps standard output to events and results that a
  // program can parse.
  void onLog(const std::string& line) override { std::cerr << line + "\n"; }

  void onTEQORoomChannelEvent(std::int64_t event, const Dict& info) override {
    Tell({{"type", "channel"}, {"code", event}, {"info", info}},
         event == TEQORoomChannelEventMessageReceived ? Describe(info)
         : event == TEQORoomChannelEventEntered       ? "* you came in"
         : event == TEQORoomChannelEventLeft          ? "* you left"
                                                      : "");
    // It comes after Tell, so that the event is printed before the result of the command that it
    // ends.
    Finish("channel", event, {});
    // Changes of the conference arrive as messages of the room, though the commands waiting for
    // them belong to "rtc".
    if (info["type"] == TEQORoomMessageConferenceChanged) ConferenceChanged(info["data"].ToText());
  }
  void onTEQORoomChannelError(std::int64_t code, const std::string& message) override {
    // This ends a command only if it waits for "channel"; a command that waits for the pusher, for
    // example, goes on.
    Failed("channel", code, message);
  }

  void onTEQOLivePuhserEvent(std::int64_t event, const Dict& info) override {
    const bool streams =
        event == TEQOLivePusherEventStreamingStarted || event == TEQOLivePusherEventStreamingResumed;
    Happened("pusher", event, info, streams ? "* you are on the air" : "");
  }
  void onTEQOLivePusherError(std::int64_t code, const std::string& message) override {
    Failed("pusher", code, message);
  }
  void onTEQOLivePlayerEvent(std::int64_t event, const Dict& info) override {
    Happened("player", event, info,
             event == TEQOLivePlayerEventFirstFrameRendered ? "* you see the live stream" : "");
  }
  void onTEQOLivePlayerError(std::int64_t code, const std::string& message) override {
    Failed("player", code, message);
  }
  void onTEQOWhiteBoardEvent(std::int64_t event, const Dict& info) override {
    Happened("board", event, info, event == TEQOWhiteBoardEventOpened ? "* the whiteboard is open" : "");
  }
  void onTEQOWhiteBoardError(std::int64_t code, const std::string& message) override {
    Failed("board", code, message);
  }

  void onTEQORTCEvent(std::int64_t event, const Dict& info) override {
    // The flag must change before Happened, which may end the join command. The thread of the
    // commands can then run hang-up at once, and HangUp reads the flag.
    if (event == TEQORTCEventJoined) on_stage_ = true;
    if (event == TEQORTCEventLeft) on_stage_ = false;
    Happened("rtc", event, info,
             event == TEQORTCEventJoined ? "* you are on stage"
             : event == TEQORTCEventLeft ? "* you left the stage"
             : event == TEQORTCEventRemotePeerOnline
                 ? "* " + Printable(info["userNick"].ToText()) + " is on stage"
             : event == TEQORTCEventRemotePeerOffline
                 ? "* " + Printable(info["userID"].ToText()) + " left the stage"
                 : "");
  }
  void onTEQORTCError(std::int64_t code, const std::string& message) override {
    Failed("rtc", code, message);
  }

  // It prints the event first and then offers it to the waiting command. The command's value is
  // the event's details, except for a person who was given a text: join shows "* you are on stage"
  // and then an empty result.
  void Happened(const char* source, std::int64_t event, const Dict& info, const std::string& text = {}) {
    Tell({{"type", source}, {"code", event}, {"info", info}}, text);
    // A person who has read the text needs no details.
    Finish(source, event, text.empty() || options_.json ? Value(info) : Value());
  }
  // Any error from the expected source fails the command, whichever events it waits for. Errors of
  // other sources are only printed.
  void Failed(const char* source, std::int64_t code, const std::string& message) {
    TellError(source, code, message);
    std::unique_lock lock(mutex_);
    if (!expected_ || expected_->source != source) return;
    // Taking the entry out under the lock means that one command is answered once, and that a late
    // event finds nothing left to end. The answer itself is given after the unlock, as it wakes
    // the thread of the commands, which may want the lock for its next Expect.
    const auto answer = std::exchange(expected_, {})->answer;
    lock.unlock();
    answer.Fail(message);
  }

  // ---- Commands that end with what the room or a component tells ----

  struct Expected {
    // It must be the same word that the delegate method passes to Happened, Finish or Failed. The
    // view refers to a string literal in every use here.
    std::string_view source;
    // The key is the event's code, and an empty text means success. For play, the first frame maps
    // to "" and succeeds, while the event for no live maps to "no live" and fails.
    std::map<std::int64_t, std::string> events;  // with what is wrong, if it is
    Answer answer;
    std::string member = {};  // whom the notice of a conference must name
  };
  // Call it before the SDK call that brings the event: that may come on another thread at once,
  // and Finish ignores what isn't expected yet. There is room for one entry, so whatever a
  // timed-out command left behind is replaced.
  void Expect(Expected expected) {
    const std::lock_guard lock(mutex_);
    expected_ = std::move(expected);
  }
  void Finish(std::string_view source, std::int64_t event, const Value& value) {
    std::unique_lock lock(mutex_);
    // An event that isn't listed leaves the command waiting. The upload of a document, for one, is
    // reported but doesn't end its command.
    if (!expected_ || expected_->source != source || !expected_->events.contains(event)) return;
    const auto expected = std::move(*std::exchange(expected_, {}));
    lock.unlock();
    const std::string& problem = expected.events.at(event);
    problem.empty() ? expected.answer(value) : expected.answer.Fail(problem);
  }

  // ---- Output ----

  void Tell(const Dict& event, const std::string& text) const {
    // JSON leaves out the text, as the event holds the same facts. For a person an empty text
    // prints nothing, which is how callers keep an event quiet.
    if (options_.json)
      Print(platform::ToJson(event));
    else if (!text.empty())
      Print("  " + text);
  }
  /// A person reads of an error in the result of the command that it ends, or else in `text`.
  void TellError(const char* source, std::int64_t code, const std::string& message,
                 const std::string& text = {}) const {
    Tell({{"type", "error"}, {"source", source}, {"code", code}, {"message", message}}, text);
  }

  /// A message of the room for a person.
  static std::string Describe(const Dict& info) {
    // The message carries its content as JSON inside a text. If that can't be parsed, an empty
    // value takes its place and the fields below come out blank, rather than the event being
    // dropped.
    const Value parsed = platform::ParseJson(info["data"].ToText()).value_or(Value());
    const Dict& data = parsed.ToDict();
    const auto text = [&](const char* key) { return Printable(data[key].ToText()); };
    const auto number = [&](const char* key) { return std::to_string(data[key].ToInt()); };
    switch (info["type"].ToInt()) {
      case TEQORoomMessageUserEntered:
        return "* " + text("nick") + " came in";
      case TEQORoomMessageUserLeft:
        return "* " + text("userId") + " left";
      case TEQORoomMessageTitleUpdated:
        return "* the title is now: " + text("title");
      case TEQORoomMessageNoticeUpdated:
        return "* the notice is now: " + text("notice");
      case TEQORoomMessageUserKicked:
        return "* " + text("kickUser") + " was removed";
      case TEQORoomMessageCommentReceived:
        return text("creatorNick") + ": " + text("content");
      case TEQORoomMessageLikeReceived:
        return "* " + number("likeCount") + " likes";
      case TEQORoomMessageUserMuted:
        return "* " + text("muteUser") + " is muted for " + number("muteTime") + " s";
      case TEQORoomMessageAllMuted:
        return data["muteAll"].ToBool() ? "* everybody is muted" : "* everybody may speak";
      case TEQORoomMessageLiveStarted:
        return "* the live stream begins";
      case TEQORoomMessageLiveStopped:
        return "* the live stream is over";
      case TEQORoomMessagePluginInstanceChanged:
      case TEQORoomMessageLiveCreated:
      case TEQORoomMessageConferenceChanged:
        // These give an empty text, so a person sees nothing; JSON output still has the event.
        return "";
      default:
        // A type that this table doesn't know is shown with its number and raw content, so that
        // nothing new goes unnoticed.
        return "* message " + std::to_string(info["type"].ToInt()) + " " + Printable(info["data"].ToText());
    }
  }

  // ---- Commands ----

  void Enter(const std::string& room, const std::string& nick, const Answer& answer) {
    // This must be over before the Expect below, since leaving registers an expectation of its own
    // in the same single place.
    EndVisit();
    // Without a delegate the old channel can no longer report to this object. A late event from it
    // could otherwise end the command for the new room.
    if (channel_) channel_->setDelegate({});
    // The old stage may not get to report that it was left, so the flag is reset here for the new
    // room.
    on_stage_ = false;
    Expect({"channel", {{TEQORoomChannelEventEntered, ""}}, answer});
    channel_ = engine_.getRoomChannelWithRoomID(room);
    channel_->setDelegate(weak_from_this());
    channel_->enterRoomWithUserNick(nick);
  }

  void Leave(const Answer& answer) {
    // Likes are sent in batches, and leaving before the last batch would cut it off. After a like
    // at 0 ms and a leave at 1000 ms this sleeps for 1600 ms. Once that time has passed it returns
    // at once.
    std::this_thread::sleep_until(last_like_ + kLikesLimit);
    Expect({"channel", {{TEQORoomChannelEventLeft, ""}}, answer});
    channel_->leaveRoom();
  }

  void Detail(const Answer& answer) {
    channel_->getRoomDetail([answer](const std::optional<TEQORoomBasicInfo>& room) {
      // No room means that the query failed. The callback has no message to pass on, so this
      // supplies one.
      if (!room) return answer.Fail("no detail");
      List plugins;
      for (const auto& plugin : room->pluginInstanceInfo.instanceList)
        plugins.push_back(Dict{{"pluginId", plugin.pluginId}, {"instanceId", plugin.instanceId}});
      answer(Dict{{"roomID", room->roomID},
                  {"title", room->title},
                  {"notice", room->notice},
                  {"ownerID", room->ownerID},
                  {"onlineCount", room->onlineCount},
                  {"uv", room->uv},
                  {"pv", room->pv},
                  {"plugins", plugins},
                  {"extension", ToDict(room->extension)}});
    });
  }

  void Users(const Answer& answer) {
    // One page of up to 100 users is asked for; in a fuller room the rest isn't listed.
    channel_->getRoomUserListWithPageNum(
        1, 100,
        [answer](const TEQORoomChannelUserListResponse& users) {
          List list;
          for (const auto& user : users.userList)
            list.push_back(Dict{{"openID", user.openID}, {"nick", user.nick}});
          answer(list);
        },
        answer.Failure());
  }

  void Comments(const Answer& answer) {
    channel_->chat()->queryCommentsWithSortedType(
        0, 1, 100,
        [answer](const TEQORoomChannelCommentsResponse& comments) {
          List list;
          for (const auto& comment : comments.commentList)
            list.push_back(Dict{{"creatorNick", comment.creatorNick}, {"content", comment.content}});
          answer(list);
        },
        answer.Failure());
  }

  void Say(const std::string& text, const Answer& answer) {
    // It doesn't use answer.Failure() because the chat also gives a code. The error is told with
    // that code first, then the command fails with the same message.
    channel_->chat()->sendComment(text, answer.Success(),
                                  [this, answer](std::int64_t code, const std::string& message) {
                                    TellError("chat", code, message);
                                    answer.Fail(message);
                                  });
  }

  void Live(const std::string& what, const Answer& answer) {
    const auto pusher = channel_->livePusher();
    if (!pusher) return answer.Fail("only the room's owner streams");
    pusher->setDelegate(weak_from_this());
    if (what == "start") {
      // Either event will do: one comes for a new stream, the other for one that is taken up
      // again.
      Expect({"pusher",
              {{TEQOLivePusherEventStreamingStarted, ""}, {TEQOLivePusherEventStreamingResumed, ""}},
              answer});
      pusher->startLocalPreviewWithOptions(TEQOLivePusherOptions::defaultOptions());
      pusher->startLiveStreaming();
    } else if (what == "stop") {
      // Nothing would come for a room without a live.
      channel_->getRoomDetail([this, pusher, answer](const std::optional<TEQORoomBasicInfo>& room) {
        // If the detail can't be had, an empty one stands in for it. It lists no plugins, so the
        // command ends with "no live" instead of waiting.
        const auto plugins = room.value_or(TEQORoomBasicInfo()).pluginInstanceInfo.instanceList;
        const auto is_live = [](const auto& plugin) { return plugin.pluginId == "live"; };
        if (std::none_of(plugins.begin(), plugins.end(), is_live)) return answer.Fail("no live");
        // It is registered only now that a live is known to exist, from the SDK's callback while
        // the thread of the commands waits. The order still holds: first Expect, then the call
        // that brings the event.
        Expect({"pusher", {{TEQOLivePusherEventLiveDestroyed, ""}}, answer});
        pusher->stopLiveStreaming();
      });
    } else {
      answer.Fail("usage: live start|stop");
    }
  }

  void Play(const Answer& answer) {
    const auto player = channel_->livePlayer();
    player->setDelegate(weak_from_this());
    // Three of the four outcomes are failures, listed so that the command ends at once with the
    // reason and doesn't wait out the 90 seconds.
    Expect({"player",
            {{TEQOLivePlayerEventFirstFrameRendered, ""},
             {TEQOLivePlayerEventNoLive, "no live"},
             {TEQOLivePlayerEventNotStarted, "the live has not begun"},
             {TEQOLivePlayerEventEnded, "the live is over"}},
            answer});
    player->start();
  }

  // Each command for the stage gets it here, so the delegate is in place before any of their
  // calls.
  std::shared_ptr<TEQORTCProtocol> Stage() {
    const auto rtc = channel_->rtc();
    rtc->setDelegate(weak_from_this());
    return rtc;
  }

  // Only the room's notice says that an application or an invitation has come through.
  void Apply(const Answer& answer) {
    // The source is "rtc" though the code is that of a message of the room: ConferenceChanged
    // passes on exactly this pair. No member is named, so the first notice ends the command.
    Expect({"rtc", {{TEQORoomMessageConferenceChanged, ""}}, answer});
    Stage()->applyForJoining(true);
  }
  void Approve(const std::string& user, const Answer& answer) {
    // The last field makes the command wait for a notice that lists this user. After "approve
    // bob", a notice with only alice in its list changes nothing.
    Expect({"rtc", {{TEQORoomMessageConferenceChanged, ""}}, answer, user});
    Stage()->approveJoiningApplication(true, user);
  }
  void ConferenceChanged(const std::string& notice) {
    const Value parsed = platform::ParseJson(notice).value_or(Value());
    const List& users = parsed.ToDict()["confInfoModel"].ToDict()["userList"].ToList();
    std::unique_lock lock(mutex_);
    // The name is copied under the lock and the lock given up again, because Finish locks the same
    // mutex, which can't be taken twice by one thread. Finish then checks anew whether anything is
    // expected, so a change in between does no harm.
    const std::string member = expected_ ? expected_->member : "";
    lock.unlock();
    const auto named = [&](const Value& user) { return user.ToDict()["userId"] == member; };
    // An empty name accepts every notice, also when no command waits; Finish ignores it then.
    if (member.empty() || std::any_of(users.begin(), users.end(), named))
      Finish("rtc", TEQORoomMessageConferenceChanged, {});
  }

  void Join(const Answer& answer) {
    Expect({"rtc", {{TEQORTCEventJoined, ""}}, answer});
    Stage()->joinChannel();
  }

  void HangUp(const Answer& answer) {
    // Without this check the command could wait up to 90 seconds for an event that nobody on stage
    // would cause.
    if (!on_stage_) return answer.Fail("not on stage");
    Expect({"rtc", {{TEQORTCEventLeft, ""}}, answer});
    Stage()->leaveChannel(false);
  }

  void Members(const Answer& answer) {
    using Users = TEQORoomChannelUserListResponse;
    const auto rtc = Stage();
    // Both lists end up in one; `applies` tells those who still wait from those on stage.
    const auto add = [](const Users& users, bool applies, List* list) {
      for (const auto& user : users.userList)
        list->push_back(Dict{{"openID", user.openID}, {"nick", user.nick}, {"applies", applies}});
    };
    // The second query starts in the first one's callback, so there is one answer with both lists.
    // The lambdas copy `rtc`, the first list and the answer, which keeps them until the second
    // reply. A failure of either query fails the command.
    const auto joined = [=](const Users& members) {
      const auto applied = [=](const Users& applicants) {
        List list;
        add(members, false, &list);
        add(applicants, true, &list);
        answer(list);
      };
      rtc->queryCurrentPeerListWithType(TEQORTCPeerListTypeApplied, 1, 100, applied, answer.Failure());
    };
    rtc->queryCurrentPeerListWithType(TEQORTCPeerListTypeJoined, 1, 100, joined, answer.Failure());
  }

  void Board(const Answer& answer) {
    const auto board = channel_->whiteboard();
    // The delegate and the expectation both come before openWithConfig, so that the opened event
    // can't be missed.
    board->setDelegate(weak_from_this());
    Expect({"board", {{TEQOWhiteBoardEventOpened, ""}}, answer});
    TEQOWhiteBoardConfig config;
    config.whiteboardContentWidth = 1280;
    config.whiteboardContentHeight = 720;
    board->openWithConfig(config);
  }

  /// Uploads it, and has it converted to pictures. Documents tell their callers alone, so the codes are this
  /// program's: one for each step.
  void Document(const std::string& name, const Answer& answer) {
    // Only kConverted is expected below. kUploaded is therefore printed as progress, and the
    // command goes on until the pictures are there.
    enum { kUploaded, kConverted };
    // It makes the failure handler for one step. Failed looks at the source alone, so an error in
    // the upload ends the command just as one in the conversion does, and the code tells which it
    // was.
    const auto fails = [this](std::int64_t step) {
      return [this, step](const std::string& message) { Failed("document", step, message); };
    };
    Expect({"document", {{kConverted, ""}}, answer});
    const auto documents = channel_->document();
    documents->uploadDocument(
        name,
        [this, documents, fails](const std::string& id) {
          // The copies of `documents` in the lambdas keep the service alive until the conversion
          // has been asked for.
          Happened("document", kUploaded, {{"docID", id}});
          documents->convertDocumentFormat(
              id, TEQODocumentFormatPNG,
              [this](const std::string& target, const std::vector<std::string>& urls) {
                Happened("document", kConverted,
                         {{"docID", target}, {"urls", List(urls.begin(), urls.end())}});
              },
              fails(kConverted));
        },
        fails(kUploaded));
  }

  void Scene(const std::string& title, const Answer& answer) {
    // A scene belongs to the engine and not to a room, so it works without entering one. The live
    // is created first, and its live_id is used to fetch the details that become the answer. A
    // failure of either call fails the command.
    const auto scene = engine_.getRoomSceneLive();
    scene->createLiveWithTitle(
        title, "", "", options_.user, {},
        [scene, answer](const Dict& made) {
          scene->getLiveDetailWithLiveID(
              made["live_id"].ToText(), [answer](const Dict& detail) { answer(detail); }, answer.Failure());
        },
        answer.Failure());
  }

  /// Why there is no login, or nothing once there is one.
  std::string WaitForLogin() {
    std::unique_lock lock(mutex_);
    // wait_for returns what the condition says at the end, so false means that 30 seconds passed
    // with neither a login nor a reason against one. Once logged in, it returns at once.
    const bool settled =
        changed_.wait_for(lock, kLoginLimit, [this] { return authenticated_ || !over_.empty(); });
    // The reason comes first, even after a login: a user who was kicked out still has
    // authenticated_ set, but the commands must fail.
    return !over_.empty() ? over_ : settled ? "" : "not logged in";
  }

  const Options options_;
  TEQORoomEngine& engine_ = TEQORoomEngine::sharedInstance();
  // The thread of the commands replaces it without a lock, so the delegate methods must not touch
  // it.
  std::shared_ptr<TEQORoomChannelProtocol> channel_;  // of the thread that runs the commands
  // The time of the last like command, from which Leave reckons how long to wait.
  std::chrono::steady_clock::time_point last_like_;
  // Every line counts, blank ones too, so that a program can match a result in JSON to the line it
  // wrote.
  int line_ = 0;
  bool failed_ = false;

  // It guards authenticated_, over_ and expected_. Answers and calls into the SDK are made without
  // holding it.
  std::mutex mutex_;
  std::condition_variable changed_;
  // Atomic because they are used outside mutex_: on_stage_ is set by the SDK's thread and read by
  // HangUp on the other.
  std::atomic<bool> connected_ = false, on_stage_ = false;
  bool authenticated_ = false;
  std::string over_;  // why there won't be a login any more
  std::optional<Expected> expected_;
  mutable std::mutex print_mutex_;
};

struct Console::Command {
  const char* name;
  const char* arguments;  // "" none, "t" text to the end, "w" a word, "n" a number
  bool in_room;
  // A plain function pointer, which a lambda without captures turns into; that is why the console
  // is passed in. Null marks quit, which Run handles itself.
  void (*run)(Console& self, const std::vector<std::string>& arguments, const Answer& answer);
};

// The lambdas may index `a` without a check, as Split returns exactly one argument for each
// letter: "wt" gives a[0] and a[1]. Likewise, an entry with in_room set may use channel_ and its
// chat, because Run has tested both. A new command that uses the channel needs that flag.
const Console::Command Console::kCommands[] = {
    {"enter", "wt", false, [](auto& self, auto& a, auto& answer) { self.Enter(a[0], a[1], answer); }},
    {"leave", "", true, [](auto& self, auto&, auto& answer) { self.Leave(answer); }},
    {"detail", "", true, [](auto& self, auto&, auto& answer) { self.Detail(answer); }},
    {"users", "", true, [](auto& self, auto&, auto& answer) { self.Users(answer); }},
    {"title", "t", true,
     [](auto& self, auto& a, auto& answer) {
       self.channel_->updateRoomTitle(a[0], answer.Success(), answer.Failure());
     }},
    {"notice", "t", true,
     [](auto& self, auto& a, auto& answer) {
       self.channel_->updateRoomNotice(a[0], answer.Success(), answer.Failure());
     }},
    {"kick", "wn", true,
     [](auto& self, auto& a, auto& answer) {
       // stoi can't overflow here: Split lets at most nine digits through, and 999'999'999 fits an
       // int.
       self.channel_->kickRoomUserWithUserID(a[0], std::stoi(a[1]), answer.Success(), answer.Failure());
     }},
    {"say", "t", true, [](auto& self, auto& a, auto& answer) { self.Say(a[0], answer); }},
    {"like", "n", true,
     [](auto& self, auto& a, auto& answer) {
       for (int i = std::stoi(a[0]); i > 0; --i) self.channel_->chat()->sendLike();
       // The time is noted after the last like, so that Leave gives the whole batch its time.
       self.last_like_ = std::chrono::steady_clock::now();
       // sendLike reports nothing back, so the command is answered as soon as the likes are handed
       // over. An ok doesn't mean that they have arrived.
       answer();
     }},
    {"comments", "", true, [](auto& self, auto&, auto& answer) { self.Comments(answer); }},
    {"mute", "wn", true,
     [](auto& self, auto& a, auto& answer) {
       self.channel_->chat()->banCommentWithUserID(a[0], std::stoi(a[1]), answer.Success(), answer.Failure());
     }},
    {"mute-all", "w", true,
     [](auto& self, auto& a, auto& answer) {
       // The form "w" accepts any word, so the two allowed ones are checked here.
       if (a[0] != "on" && a[0] != "off") return answer.Fail("usage: mute-all on|off");
       self.channel_->chat()->banAllComment(a[0] == "on", answer.Success(), answer.Failure());
     }},
    {"live", "w", true, [](auto& self, auto& a, auto& answer) { self.Live(a[0], answer); }},
    {"play", "", true, [](auto& self, auto&, auto& answer) { self.Play(answer); }},
    {"stop", "", true,
     [](auto& self, auto&, auto& answer) {
       self.channel_->livePlayer()->stop();
       // Stopping the player is not confirmed by an event that this waits for, so the answer comes
       // at once.
       answer();
     }},
    {"apply", "", true, [](auto& self, auto&, auto& answer) { self.Apply(answer); }},
    {"approve", "w", true, [](auto& self, auto& a, auto& answer) { self.Approve(a[0], answer); }},
    {"join", "", true, [](auto& self, auto&, auto& answer) { self.Join(answer); }},
    {"hang-up", "", true, [](auto& self, auto&, auto& answer) { self.HangUp(answer); }},
    {"members", "", true, [](auto& self, auto&, auto& answer) { self.Members(answer); }},
    {"board", "", true, [](auto& self, auto&, auto& answer) { self.Board(answer); }},
    {"document", "t", true, [](auto& self, auto& a, auto& answer) { self.Document(a[0], answer); }},
    {"scene", "t", false, [](auto& self, auto& a, auto& answer) { self.Scene(a[0], answer); }},
    {"logout", "", false,
     [](auto& self, auto&, auto& answer) {
       // The room is left while the user is still logged in, so that the others hear of it.
       self.EndVisit();
       {
         const std::lock_guard lock(self.mutex_);
         // From here on WaitForLogin refuses every command with this reason. The block ends the
         // lock before logout is called, as the SDK may call back into methods that take it.
         self.over_ = "logged out";
       }
       self.engine_.logout(answer.Success(), answer.Failure());
     }},
    {"quit", "", false, nullptr},
};

/// The arguments in the form that a command takes, or nothing.
std::optional<std::vector<std::string>> Split(std::istringstream& rest, std::string_view form) {
  // One argument for each letter of the form: "wt" makes "lobby Alice B" into "lobby" and "Alice
  // B", as only text takes the spaces along. A text can therefore only be last.
  std::vector<std::string> arguments;
  for (const char kind : form) {
    std::string& argument = arguments.emplace_back();
    // The blanks between arguments are skipped first, or a text would begin with one.
    rest >> std::ws;
    if (kind == 't')
      std::getline(rest, argument);
    else
      rest >> argument;
    // Only digits, and fewer than ten of them, so there are no signs and the number fits an int.
    const bool number = !argument.empty() && argument.size() < 10 &&
                        argument.find_first_not_of("0123456789") == std::string::npos;
    if (argument.empty() || (kind == 'n' && !number)) return {};
  }
  std::string more;
  // Whatever is left over refuses the whole line: "leave now" doesn't leave. After a text nothing
  // can be left.
  if (rest >> more) return {};
  return arguments;
}

bool Console::Run(const std::string& line) {
  ++line_;
  std::istringstream rest(line);
  std::string name;
  // A blank line prints no result and doesn't end the session.
  if (!(rest >> name)) return true;
  const auto command = std::find_if(std::begin(kCommands), std::end(kCommands),
                                    [&](const Command& command) { return command.name == name; });
  const bool known = command != std::end(kCommands);
  // Nothing here means either an unknown command or wrong arguments; `known` tells the two apart
  // below.
  const auto arguments = known ? Split(rest, command->arguments) : std::nullopt;
  Result result;
  if (name == "help") {
    // "help" isn't in the table, so `arguments` is empty and the list of commands is printed at
    // the end, as it is after a mistake.
    result.ok = true;
  } else if (!arguments) {
    result.value = known ? "wrong arguments" : "unknown command";
  } else if (!command->run) {
    // Quit waits for no login, so a session that can't log in may still be ended. The same goes
    // for help and for mistakes, which are dealt with before WaitForLogin.
    EndVisit();
    result.ok = true;
  } else if (const std::string problem = WaitForLogin(); !problem.empty()) {
    result.value = problem;
  } else if (command->in_room && !(channel_ && channel_->chat())) {
    result.value = "enter a room first";
  } else {
    std::promise<Result> promise;
    // The future must be taken before the promise is moved into the Answer.
    auto future = promise.get_future();
    command->run(*this, *arguments, Answer(std::move(promise)));
    // It is set beforehand and stands if the time runs out or the Answer is dropped, with ok still
    // false. An answer that comes later is kept by its own promise and reaches nobody.
    result.value = "no answer";
    try {
      if (future.wait_for(kAnswerLimit) == std::future_status::ready) result = future.get();
    } catch (const std::future_error&) {  // whoever was to answer has gone
    }
  }
  // One failure marks the whole session; the demo reads it through failed().
  failed_ |= !result.ok;
  const Dict told{{"type", "result"},
                  {"command", name},
                  {"line", line_},
                  {"ok", result.ok},
                  {result.ok ? "value" : "message", result.value}};
  const std::string text = Readable(result.value);
  Tell(told, result.ok ? text : "! " + text);
  // Only a person gets the list of commands. In JSON it would be a line that can't be parsed.
  if (!arguments && !options_.json) Print(kHelp);
  // Only a quit that was accepted ends the session. "quit now" has an argument too many, fails
  // like any other mistake, and the session goes on.
  return !(result.ok && name == "quit");
}

// ---- The demo ----

/// What both say, and how the second user, who lives in the service, joins in. False: not all went well.
bool ShowSession(Console& console, room_service::RoomService& service) {
  bool well = true;
  // Bob's requests go straight into the service without the SDK. A status other than 200 spoils
  // the result of the demo but doesn't stop it. The reply is returned parsed, or as an empty value
  // if it isn't JSON.
  const auto bob = [&](const char* call, const Dict& request) {
    const auto answer = service.Call("bob", call, platform::ToJson(request));
    well &= answer.status == 200;
    std::this_thread::sleep_for(300ms);  // long enough to read along
    return platform::ParseJson(answer.body).value_or(Value());
  };
  // Alice's lines take the same way as typed ones, through Run. Her failures aren't noted here, as
  // the console remembers them.
  const auto alice = [&](const std::string& line) {
    console.Print("> " + line);
    console.Run(line);
    std::this_thread::sleep_for(300ms);
  };

  console.Print("Alice uses the SDK. Bob lives in the room service that this program has brought along.\n");
  alice("enter lobby Alice");
  bob("/r/RoomInteract/enterRoom", {{"roomId", "lobby"}, {"nick", "Bob"}});
  // It finds the id of a plugin in the room's detail, which Bob asks for, and gives an empty text
  // if the room has no such plugin.
  const auto instance = [&](const char* plugin_id) {
    const Value detail = bob("/r/RoomInteract/getRoomDetail", {{"roomId", "lobby"}});
    for (const Value& plugin : detail.ToDict()["pluginInstanceModelList"].ToList())
      if (plugin.ToDict()["pluginId"].ToText() == plugin_id) return plugin.ToDict()["instanceId"].ToText();
    return std::string();
  };
  const std::string topic = instance("chat");

  alice("say Hello Bob, can you read this?");
  bob("/r/CommentCommon/sendComment", {{"topicId", topic}, {"content", "Loud and clear!"}});
  bob("/r/CommentCommon/sendLike", {{"topicId", topic}, {"count", 3}});
  alice("like 5");
  alice("title Alice and Bob");
  alice("mute bob 60");
  alice("comments");
  alice("live start");
  alice("play");
  alice("live stop");

  alice("join");
  // It is looked up only now, after Alice has joined, and not along with the chat's id above.
  const std::string conference = instance("rtc");
  // Bob must have applied before Alice can approve him; the first "members" shows him as an
  // applicant.
  bob("/r/RtcRyx/applyLinkMic", {{"confId", conference}, {"apply", true}});
  alice("members");
  alice("approve bob");
  // Bob runs no engine for sound and pictures, so he is put into the simulated conference by hand.
  // His report to the service follows, and the second "members" is asked for after both.
  platform::ChangeRtcConference(conference, [](auto& stage) { stage.users["bob"].name = "Bob"; });
  bob("/r/RtcRyx/reportJoinStatus", {{"confId", conference}, {"joinStatus", 3}});
  alice("members");
  alice("hang-up");
  alice("leave");
  // Bob's calls and Alice's commands must all have succeeded.
  return well && !console.failed();
}

}  // namespace

int main(int argc, char** argv) {
  // argc is tested first because argv[1] is null without arguments. Asking for help gives 0,
  // giving nothing gives 2.
  if (argc == 1 || argv[1] == std::string_view("--help")) {
    std::cerr << kUsage << kHelp << "\n";
    return argc == 1 ? 2 : 0;
  }
  Options options;
  std::string problem = ReadOptions(argc, argv, &options);
  std::optional<room_service::RoomService> service;
  // It holds a pointer to the service, so it is declared after it and thus destroyed before it.
  std::optional<room_service::LongLinkService> long_link;
  if (problem.empty() && options.demo) {
    service.emplace();
    long_link.emplace(&*service);
    if (options.closed) service->Disturb("/reg", room_service::Reply::kLose, INT_MAX);
    options.user = "alice";
    SetDeployment(service->deployment());
  } else if (problem.empty()) {
    problem = SetService(options);
  }
  // Several may run at once, and nobody else may read their tokens: each makes a folder of its own.
  std::string folder;
  if (problem.empty() && options.data.empty()) {
    folder = (std::filesystem::temp_directory_path() / "halvern-console-XXXXXX").string();
    // mkdtemp replaces the six X in place, so `folder` holds the real path afterwards, and it
    // creates the folder for this user alone.
    if (!mkdtemp(folder.data())) problem = "no temporary folder";
    options.data = folder;
  }
  // Whatever went wrong so far ends here, before the SDK is touched.
  if (!problem.empty()) {
    std::cerr << "room_console: " << problem << "\n" << kUsage;
    return 2;
  }
  if (options.device.empty())  // another one for each folder, as the service knows a user's devices by it
    options.device = nolm::base::Digest(std::filesystem::absolute(options.data).string());

  // The classes must be registered before the SDK looks for them, hence before Start.
  RegisterHostEngines();
  const auto console = std::make_shared<Console>(options);
  if (options.closed)
    console->Print("The room link signs nobody in. In ten seconds the session takes another road.");
  console->Start();
  // With a service from outside there is nothing to show, which counts as going well.
  const bool well = !service || ShowSession(*console, *service);
  // After the demo, input is read only from a terminal; with a pipe the program ends after the
  // show.
  if (!service || isatty(STDIN_FILENO)) {
    if (service) console->Print("\nNow it's your turn: enter ROOM NICK, say TEXT, users, … quit");
    struct sigaction end_input = {};  // Ctrl-C does, once, so that the user leaves and the folder goes
    end_input.sa_handler = [](int) {};
    // SA_RESTART is left out, so the signal makes a waiting read fail instead of resume, and the
    // loop below ends. SA_RESETHAND restores the default action: a second Ctrl-C kills the program
    // if leaving takes too long.
    end_input.sa_flags = SA_RESETHAND;
    sigaction(SIGINT, &end_input, nullptr);
    std::string line;
    while (std::getline(std::cin, line) && console->Run(line)) {
    }
    // When the input ends without a quit, the room is left here.
    console->EndVisit();
  }
  // The SDK is released before its folder is deleted, as it keeps its data there. A folder given
  // with --data stays, because `folder` is empty then.
  TEQORoomEngine::sharedInstance().release();
  if (!folder.empty()) std::filesystem::remove_all(folder);
  // The exit code speaks of the demo alone; failed commands that were typed or piped in show up
  // only in their results.
  return well ? 0 : 1;
}
