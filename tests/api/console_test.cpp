// The example console as scripts use it: a process that reads commands and writes JSON, against a service in
// another one.
#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <condition_variable>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <thread>

#include "platform/json.h"
#include "tests/service/room_service.h"
#include "tests/support/temp_folder.h"

namespace {

using namespace std::chrono_literals;
using platform::Dict;

/// A console with its input and output on pipes.
class Console {
 public:
  // Both pipes are close-on-exec, so a child keeps only the copies that dup2 makes on its standard
  // input and output. Without that, a second console would inherit the writing end of the first
  // one's input, closing it in End would bring no end of file, and End would wait as long as the
  // second console runs.
  explicit Console(std::vector<std::string> arguments) {
    int in[2], out[2];
    if (pipe2(in, O_CLOEXEC) != 0 || pipe2(out, O_CLOEXEC) != 0) std::abort();
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, in[0], STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&files, out[1], STDOUT_FILENO);
    // The program's path becomes argv[0]. It is inserted before any pointer is taken, because the
    // insertion may move the strings that argv points into. The null pointer behind the last one
    // ends the list for posix_spawn.
    arguments.insert(arguments.begin(), ROOM_CONSOLE);
    std::vector<char*> argv;
    for (auto& argument : arguments) argv.push_back(argument.data());
    argv.push_back(nullptr);
    EXPECT_EQ(posix_spawn(&process_, ROOM_CONSOLE, &files, nullptr, argv.data(), environ), 0);
    posix_spawn_file_actions_destroy(&files);
    // The child's ends have to be closed here. While this process held out[1], the reader would
    // never see the end of the output, and the join in End would not return.
    close(in[0]);
    close(out[1]);
    input_ = in[1];
    // The thread starts last, when all the members it uses exist, and it owns the reading end from
    // here on.
    reader_ = std::thread([this, output = out[0]] { Read(output); });
  }
  // A test may have called End already; the second call returns early. If none has, the call joins
  // the reader, since destroying a joinable std::thread terminates the program.
  ~Console() { End(); }

  // The caller puts the newline behind each command. A partial write counts as a failure and isn't
  // continued.
  void Write(const std::string& lines) {
    EXPECT_EQ(write(input_, lines.data(), lines.size()), std::ssize(lines));
  }
  // It must come before End, which reaps the process; after that its number may belong to another
  // one.
  void Interrupt() { kill(process_, SIGINT); }
  /// Ends the input. Answers the exit status.
  int End() {
    // Only the first call learns the status. Each later one gets -1.
    if (input_ < 0) return -1;
    // The order matters: the closed input tells the console to finish, the reader goes on emptying
    // the output until it ends, so that the console can't block on a full pipe, and only then is
    // the process reaped. After End, lines_ is therefore complete, and Lines or With without a
    // count looks at the whole output.
    close(std::exchange(input_, -1));
    reader_.join();
    int status = -1;
    waitpid(process_, &status, 0);
    // A console killed by a signal gives -1, which no test can mistake for an exit status of 0 or
    // 2.
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
  }

  /// The lines that came and hold a text, once there are so many.
  std::vector<std::string> Lines(const std::string& text, std::size_t count = 0) {
    std::unique_lock lock(mutex_);
    std::vector<std::string> found;
    // The list is built anew at each wake-up, so it may hold more than count lines. With a count
    // of 0 the condition holds at once, and the call answers with what is there now.
    const bool came = changed_.wait_for(lock, 60s, [&] {
      found.clear();
      for (const auto& line : lines_)
        if (line.find(text) != std::string::npos) found.push_back(line);
      return found.size() >= count;
    });
    EXPECT_TRUE(came) << "waited for " << count << " of: " << text;
    // After a timeout the list is filled up with empty strings, so that callers may still index
    // it: one line found of two gives that line and "".
    if (!came) found.resize(count);
    return found;
  }
  /// The same, as the objects that they are.
  std::vector<Dict> With(const std::string& text, std::size_t count = 0) {
    std::vector<Dict> found;
    for (const auto& line : Lines(text, count)) {
      const auto parsed = platform::ParseJson(line);
      EXPECT_TRUE(parsed && parsed->Is<Dict>()) << line;
      // A line that isn't JSON fails the test but still adds an entry, which keeps the indexes in
      // step with those of Lines.
      found.push_back(parsed.value_or(platform::Value()).ToDict());
    }
    return found;
  }

 private:
  void Read(int output) {
    // What follows the last newline is kept for the next read: from "a\nb\nc" come the lines "a"
    // and "b", and "c" waits for its end. Text that never gets a newline is never reported.
    std::string rest;
    char bytes[4096];
    for (ssize_t length; (length = read(output, bytes, sizeof bytes)) > 0;) {
      rest.append(bytes, length);
      const std::lock_guard lock(mutex_);
      for (std::size_t end; (end = rest.find('\n')) != std::string::npos; rest.erase(0, end + 1))
        lines_.push_back(rest.substr(0, end));
      changed_.notify_all();
    }
    close(output);
  }

  pid_t process_ = -1;
  int input_ = -1;
  std::thread reader_;
  std::mutex mutex_;
  std::condition_variable changed_;
  // Guarded by mutex_. Lines are only added, so the counts that tests wait for run from the
  // console's start and not from the last command.
  std::vector<std::string> lines_;
};

class ConsoleTest : public testing::Test {
 protected:
  // The stream is a temporary, so the file is written and closed before a test can start a console
  // that reads it.
  ConsoleTest() { std::ofstream(folder + "/ca.pem") << service.ca(); }

  // RefusesBadOptions replaces entries 1 and 3, the address and the certificate's path, by their
  // position.
  std::vector<std::string> Arguments(const std::string& user) const {
    return {"--discovery", service.host() + ":" + std::to_string(service.port()),
            "--ca",        folder + "/ca.pem",
            "--user",      user};
  }

  const TempFolder temp;
  // It refers into temp, which therefore has to be declared first.
  const std::string& folder = temp.path;
  room_service::RoomService service{{.comment_interval = 1}};
};

TEST_F(ConsoleTest, TwoTalkWhileTheirConnectionsAreCut) {
  Console alice(Arguments("alice")), bob(Arguments("bob"));
  alice.Write("enter r Alice\n");
  alice.With(R"("command":"enter")", 1);
  bob.Write("enter r Bob\n");
  // The backslashes belong to the text looked for: the event carries its data as JSON within a
  // string, so the quotes in it arrive escaped.
  alice.With(R"(\"nick\":\"Bob\")", 1);

  constexpr int kComments = 8;
  for (int i = 0; i < kComments; ++i) {
    // Two are carried out, but their senders never hear so.
    if (i == 2) service.Disturb("/r/CommentCommon/sendComment", room_service::Reply::kDropConnection, 2);
    alice.Write("say from alice " + std::to_string(i) + ".\n");
    bob.Write("say from bob " + std::to_string(i) + ".\n");
    if (i == 5) service.DropConnections();
    // Waiting for both answers keeps the two in step: after round i each console has i + 1
    // results, however the connections fared.
    alice.With(R"("command":"say")", i + 1);
    bob.With(R"("command":"say")", i + 1);
    std::this_thread::sleep_for(1ms);  // the limit of the service, which the consoles keep
  }
  for (Console* console : {&alice, &bob})
    for (const std::string name : {"alice", "bob"}) {
      // In their order, and each once.
      const auto heard = console->With(R"(\"content\":\"from )" + name, kComments);
      // With waits for at least this many, so the exact size is what shows that no comment came
      // twice.
      ASSERT_EQ(heard.size(), std::size_t{kComments});
      for (int i = 0; i < kComments; ++i)
        EXPECT_NE(heard[i]["info"].ToDict()["data"].ToText().find(" " + std::to_string(i) + "."),
                  std::string::npos);
    }

  bob.Write("like 3\n");
  alice.With(R"(\"count\":3)", 1);
  bob.Write("leave\n");
  // The comma keeps out types that merely begin with a 1.
  alice.With(R"("type":1,)", 1);
  // Nothing waits for this command before the input ends, so it also shows that commands already
  // written are still carried out.
  alice.Write("like 2\n");
  for (Console* console : {&alice, &bob}) {
    EXPECT_EQ(console->End(), 0);
    EXPECT_TRUE(console->With(R"("ok":false)").empty());
  }
  // The end of its input took Alice out of the room, after her likes.
  EXPECT_EQ(service.Received("/r/CommentCommon/sendLike").size(), 2u);
  EXPECT_EQ(service.Received("/r/RoomInteract/leaveRoom").size(), 2u);
}

TEST_F(ConsoleTest, AnswersEachCommandOnce) {
  Console alice(Arguments("alice"));
  alice.Write(
      "say too early\nenter r Alice\n\nnonsense\nlike many\ntitle A room with a \"title\"\ndetail\nusers\n"
      "mute-all on\ncomments\nscene Talk\nlogout\ndetail\nquit\nafter the end\n");
  // The answer is awaited while the input is still open, so it is owed to the command and not to
  // the end of the input.
  EXPECT_EQ(alice.With(R"("command":"quit")", 1).at(0)["ok"], true);
  EXPECT_EQ(alice.End(), 0);
  // Each result becomes its line number, its command and "+" or "-" with the message. One
  // comparison then finds a result that is missing, doubled or out of order. The empty third line
  // gets no answer but is counted, hence the step from 2 to 4; the line behind quit gets none
  // either.
  std::string told;
  for (const Dict& result : alice.With(R"("type":"result")"))
    told += std::to_string(result["line"].ToInt()) + result["command"].ToText() +
            (result["ok"].ToBool() ? "+ " : "- " + result["message"].ToText() + " ");
  EXPECT_EQ(told,
            "1say- enter a room first 2enter+ 4nonsense- unknown command 5like- wrong arguments 6title+ "
            "7detail+ 8users+ 9mute-all+ 10comments+ 11scene+ 12logout+ 13detail- logged out 14quit+ ");
  EXPECT_EQ(alice.With(R"("command":"detail")").at(0)["value"].ToDict()["title"], "A room with a \"title\"");
  EXPECT_EQ(alice.With(R"("command":"scene")").at(0)["value"].ToDict()["title"], "Talk");
}

TEST_F(ConsoleTest, OneStreamsAndTheOtherWatches) {
  Console alice(Arguments("alice")), bob(Arguments("bob"));
  alice.Write("enter r Alice\nplay\nlive start\n");
  // Bob may only try to play once Alice's live has begun. Her own "play" came before it and is the
  // first failure checked below.
  alice.With(R"("command":"live")", 1);
  bob.Write("enter r Bob\nlive start\nplay\n");
  EXPECT_EQ(bob.With(R"("command":"play")", 1).at(0)["value"].ToDict()["width"], 1280);
  // No count is given, so the event must have come by the time that the result of "play" is there.
  EXPECT_EQ(bob.With(R"("type":"player","code":4)").size(), 1u);
  alice.Write("live stop\nlive stop\n");
  alice.With(R"("type":"pusher","code":11)", 1);
  // The console writes types as decimal numbers, so the text looked for is 8196. Bob has to hear
  // of the end before he plays again, or the second refusal would not be certain.
  bob.With(std::to_string(0x2004), 1);
  bob.Write("play\n");
  bob.With(R"("command":"play")", 2);
  for (Console* console : {&alice, &bob}) EXPECT_EQ(console->End(), 0);
  EXPECT_EQ(alice.With(R"("ok":false)").at(0)["message"], "the live has not begun");
  EXPECT_EQ(alice.With(R"("ok":false)").at(1)["message"], "no live");
  const auto refused = bob.With(R"("ok":false)");
  ASSERT_EQ(refused.size(), 2u);
  EXPECT_EQ(refused[0]["message"], "only the room's owner streams");
  EXPECT_EQ(refused[1]["message"], "the live is over");
}

TEST_F(ConsoleTest, AGuestComesOnStage) {
  Console alice(Arguments("alice")), bob(Arguments("bob"));
  alice.Write("enter r Alice\nhang-up\njoin\n");
  alice.With(R"("command":"join")", 1);
  const std::string changed = "\"type\":" + std::to_string(0x3004);
  alice.With(changed, 2);  // the conference, and Alice in it
  bob.Write("enter r Bob\napply\n");
  EXPECT_EQ(bob.With(R"("command":"apply")", 1).at(0)["ok"], true);
  alice.Write("approve bob\n");
  alice.With(R"("command":"approve")", 1);
  bob.Write("join\n");
  EXPECT_EQ(bob.With(R"("command":"join")", 1).at(0)["ok"], true);
  bob.With(changed, 3);  // the application, the invitation, and Bob on stage
  // Both commands go out together, and the list is made before Bob hangs up, so he is still in it.
  bob.Write("members\nhang-up\n");
  const auto members = bob.With(R"("command":"members")", 1).at(0)["value"].ToList();
  ASSERT_EQ(members.size(), 2u);
  EXPECT_EQ(members[1], (Dict{{"openID", "bob"}, {"nick", "Bob"}, {"applies", false}}));
  bob.With(R"("command":"hang-up")", 1);
  for (Console* console : {&alice, &bob}) EXPECT_EQ(console->End(), 0);
  EXPECT_EQ(alice.With(R"("ok":false)").at(0)["message"], "not on stage");
  EXPECT_TRUE(bob.With(R"("ok":false)").empty());
}

TEST_F(ConsoleTest, OpensAWhiteboardAndConvertsADocument) {
  // The room has to be Alice's before Bob's console asks for a board, and her own console enters
  // only after that.
  service.Call("alice", "/r/RoomInteract/enterRoom", R"({"roomId":"r"})");
  Console alice(Arguments("alice")), bob(Arguments("bob"));
  bob.Write("enter r Bob\nboard\n");
  EXPECT_EQ(bob.With(R"("command":"board")", 1).at(0)["message"], "Only room owner can create whiteboard");
  alice.Write("enter r Alice\nboard\ndocument lesson.pdf\ndocument lesson.png\n");
  const auto documents = alice.With(R"("command":"document")", 2);
  EXPECT_TRUE(documents[0]["value"].ToDict()["urls"].ToList().at(0).ToText().starts_with("http://"));
  EXPECT_EQ(documents[1]["message"], "source document type equal to targe type.");
  EXPECT_EQ(alice.With(R"("type":"board","code":0,"info":{"docKey":"wb-)").size(), 1u);
  EXPECT_EQ(alice.With(R"("type":"document")").size(), 3u);
  EXPECT_EQ(alice.With(R"("source":"document")").size(), 1u);
}

TEST_F(ConsoleTest, ShowsOthersTextsWithoutControlCharacters) {
  auto arguments = Arguments("bob");
  arguments.push_back("--text");
  Console alice(Arguments("alice")), bob(arguments);
  alice.Write("enter r Alice\n");
  alice.With(R"("command":"enter")", 1);
  bob.Write("enter r Bob\n");
  alice.With(R"(\"nick\":\"Bob\")", 1);
  // An escape character and a bell enclose a sequence that would rename a terminal's window. Each
  // of the two becomes one "?" in Bob's output, and the characters between them stay.
  alice.Write("title a\x1b]0;b\a\n");
  EXPECT_EQ(bob.Lines("title", 1).at(0), "  * the title is now: a?]0;b?");
  alice.Write("mute-all on\n");
  EXPECT_EQ(bob.Lines("everybody", 1).at(0), "  * everybody is muted");
}

TEST_F(ConsoleTest, AUserIsKickedOutByHisOtherDevice) {
  Console phone(Arguments("alice"));
  phone.Write("enter r Alice\n");
  phone.With(R"("command":"enter")", 1);
  Console tablet(Arguments("alice"));
  tablet.Write("enter r Alice\n");
  phone.With(R"("type":"engine","code":2)", 1);
  phone.Write("users\n");
  EXPECT_EQ(phone.With(R"("command":"users")", 1).at(0)["ok"], false);
  tablet.Write("users\n");
  // Two devices of one user count as one user in the room.
  EXPECT_EQ(tablet.With(R"("command":"users")", 1).at(0)["value"].ToList().size(), 1u);
}

TEST_F(ConsoleTest, KeepsItsDataWhereItIsToldAndElseNowhere) {
  const std::string temporary = folder + "/tmp", kept = folder + "/kept";
  std::filesystem::create_directory(temporary);
  // A child gets its environment when it is spawned, so the variable is needed only while the two
  // consoles are constructed.
  setenv("TMPDIR", temporary.c_str(), 1);
  service.SetToken("bob", "secret");
  auto arguments = Arguments("bob");
  arguments.insert(arguments.end(),
                   {"--text", "--data", kept, "--device", "tablet", "--app-id", "app", "--app-key", "key",
                    "--access-token", "secret", "--refresh-token", "refresh"});
  Console alice(Arguments("alice")), bob(arguments);
  unsetenv("TMPDIR");
  alice.Write("enter r Alice\n");
  alice.With(R"("command":"enter")", 1);
  bob.Write("help\nenter r Bob\n");
  bob.Lines("enter ROOM NICK", 1);
  alice.With(R"(\"nick\":\"Bob\")", 1);
  const auto mode = std::filesystem::directory_iterator(temporary)->status().permissions();
  EXPECT_EQ(mode, std::filesystem::perms::owner_all);
  // She has to catch the signal and exit by herself: End would give -1 if it killed her, and her
  // folder would stay behind in the temporary one.
  alice.Interrupt();
  for (Console* console : {&alice, &bob}) EXPECT_EQ(console->End(), 0);
  EXPECT_TRUE(std::filesystem::is_empty(temporary));
  EXPECT_FALSE(std::filesystem::is_empty(kept));
}

TEST_F(ConsoleTest, RefusesBadOptions) {
  const std::vector<std::string> cases[] = {{"--user"}, {"--nonsense"}, {"--user", "alice"}};
  // The last case lacks the service's address and certificate. End closes the input at once, so
  // the status comes from the options alone.
  for (const auto& arguments : cases) EXPECT_EQ(Console(arguments).End(), 2);
  auto arguments = Arguments("alice");
  arguments[1] = "nowhere";
  EXPECT_EQ(Console(arguments).End(), 2);
  arguments = Arguments("alice");
  arguments[3] = "/nowhere";
  EXPECT_EQ(Console(arguments).End(), 2);
}

// The demonstration gets neither an address nor a certificate, and its input ends at once.
TEST_F(ConsoleTest, ShowsASession) { EXPECT_EQ(Console({"--demo"}).End(), 0); }
TEST_F(ConsoleTest, ShowsASessionThatTakesTheOtherRoad) {
  EXPECT_EQ(Console({"--demo", "--closed"}).End(), 0);
}

}  // namespace
