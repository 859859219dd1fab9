// The web view: which scripts run, and whom messages reach.
#include "platform/web_view.h"

#include <gtest/gtest.h>

#include "tests/support/main_queue.h"

namespace platform {
namespace {

/// Runs it on the main queue, and waits for what it posts there too.
void OnMain(const std::function<void()>& task) {
  MainQueue().Post(task);
  WaitForMainQueue(2);
}

// Puts brackets around each argument, so that empty ones and their number can be seen: 'a' and ''
// give "[a][]". Any other function has no answer.
struct Echo : WebPage {
  std::optional<Value> Call(const std::string& function, const std::vector<std::string>& arguments) override {
    if (function != "board.echo") return std::nullopt;
    std::string all;
    for (const std::string& argument : arguments) all += "[" + argument + "]";
    return all;
  }
};

TEST(WebViewTest, UnderstandsCallsWithTexts) {
  SetWeb([](const std::string&) { return std::make_shared<Echo>(); });
  const auto view = std::make_shared<WebView>(Rect(), WebView::Settings());
  // The page has to be there before a script can reach it.
  OnMain([&] { view->Load("https://host/"); });
  // Only a single call with quoted texts is understood. A quote or backslash inside a text needs a
  // backslash before it; a bare quote ends the text, and what follows makes the script no call.
  // Numbers, a second call and a real line break give no answer either.
  const std::pair<const char*, std::optional<Value>> cases[] = {
      {"board.echo('a')", "[a]"},
      {"board.echo('a', '', '(\"b\")')", "[a][][(\"b\")]"},
      {R"(board.echo('it\'s \\ \"\u00e9\n'))", "[it's \\ \"é\n]"},
      {"board.echo('it's')", std::nullopt},
      {"board.echo('a'); board.echo('b')", std::nullopt},
      {"board.echo('a", std::nullopt},
      {"board.echo('a\n')", std::nullopt},
      {"board.echo('a\\", std::nullopt},
      {"board.echo(1)", std::nullopt},
      {"board.erase('a')", std::nullopt},
      {"", std::nullopt},
  };
  for (const auto& [script, expected] : cases) {
    int answers = 0;
    OnMain([&, script = script, expected = expected] {
      view->Evaluate(script, [&, expected](const std::optional<Value>& answer) {
        EXPECT_EQ(answer, expected) << script;
        ++answers;
      });
      // The answer must not come from within Evaluate, but in a later turn of the main queue.
      EXPECT_EQ(answers, 0);
    });
    // OnMain has also waited for the later turn. A script that isn't understood gets its one
    // answer too, an empty one.
    EXPECT_EQ(answers, 1) << script;
  }
}

TEST(WebViewTest, KnowsToWhomAPageBelongs) {
  // The scheme's usual port is dropped, 443 for https and 80 for http, while 8443 stays; letters
  // become small, and path and query fall away. What stands before an @ is no host, but a
  // backslash ends the host like a slash, so there the part before the @ counts. Brackets keep the
  // colons of an IPv6 address apart from the port.
  const std::pair<const char*, const char*> cases[] = {
      {"https://Host.Example:443/a?b", "https://host.example"},
      {"https://host:8443", "https://host:8443"},
      {"http://host:80/", "http://host"},
      {"https://host@other/", "https://other"},
      {"https://other\\@host/", "https://other"},
      {"https://[::1]:443/", "https://[::1]"},
      {"host", "host://"},
  };
  for (const auto& [address, origin] : cases) EXPECT_EQ(OriginOf(address), origin) << address;
}

}  // namespace
}  // namespace platform
