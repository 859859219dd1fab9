#include "platform/web_view.h"

#include <algorithm>
#include <utility>

#include "nolm/base/callback_slot.h"
#include "platform/json.h"
#include "platform/queue.h"
#include "platform/whiteboard_page.h"

namespace platform {
namespace {

/// The text of the literal that the script begins with, which is taken from it.
std::optional<std::string> TakeLiteral(std::string_view* script) {
  if (!script->starts_with('\'')) return std::nullopt;
  std::string json = "\"";  // which has the same escapes, except for the quotes
  for (std::size_t i = 1; i < script->size(); ++i) {
    const char c = (*script)[i];
    if (c == '\'') {
      const auto text = ParseJson(json + '"');
      script->remove_prefix(i + 1);
      return text ? std::optional(text->ToText()) : std::nullopt;
    }
    if (c == '\\' && ++i < script->size()) {
      if ((*script)[i] != '\'') json += c;
      json += (*script)[i];
    } else {
      json += c == '"' ? "\\\"" : std::string(1, c);
    }
  }
  return std::nullopt;
}

std::shared_ptr<WebPage> FindWhiteboard(const std::string& address) {
  const bool found = address.starts_with("https://") && address.find("/wb-sdk/") != address.npos;
  return found ? std::make_shared<WhiteboardPage>() : nullptr;
}

auto& TheWeb() {
  static auto* const web =
      new nolm::base::CallbackSlot<std::shared_ptr<WebPage>(const std::string&)>(FindWhiteboard);
  return *web;
}

}  // namespace

void SetWeb(Web web) { TheWeb().Set(web ? std::move(web) : FindWhiteboard); }

std::string OriginOf(std::string_view address) {
  const std::size_t scheme = std::min(address.find("://"), address.size());
  std::string_view host = address.substr(std::min(scheme + 3, address.size()));
  host = host.substr(0, host.find_first_of("/\\?#"));
  host.remove_prefix(host.rfind('@') + 1);  // which is 0 when there is no user
  std::string origin = std::string(address.substr(0, scheme)) + "://" + std::string(host);
  std::ranges::transform(origin, origin.begin(), [](char c) { return c >= 'A' && c <= 'Z' ? c + 32 : c; });
  for (const auto& [own, port] : {std::pair("https:", ":443"), std::pair("http:", ":80")})
    if (origin.starts_with(own) && origin.ends_with(port))
      origin.resize(origin.size() - std::string_view(port).size());
  return origin;
}

void WebView::Load(const std::string& address) {
  MainQueue().Post([view = std::weak_ptr(std::static_pointer_cast<WebView>(shared_from_this())), address] {
    const auto self = view.lock();
    if (!self) return;
    self->page_ = TheWeb()(address);
    if (!self->page_) return;
    self->page_->view_ = view;
    self->page_->origin_ = OriginOf(address);
    self->page_->Start(self->settings.script);
  });
}

void WebView::Evaluate(const std::string& script, Done done) {
  auto answer = Run(script);
  if (done) MainQueue().Post([answer = std::move(answer), done = std::move(done)] { done(answer); });
}

std::optional<Value> WebView::Run(const std::string& script) {
  if (script == "navigator.userAgent") return user_agent();
  // Of all else, only calls of a function with texts are understood.
  const std::size_t open = script.find('(');
  if (!page_ || open == script.npos) return std::nullopt;
  std::vector<std::string> arguments;
  std::string_view rest = script;
  for (rest.remove_prefix(open); rest != ")";) {
    if (rest.empty()) return std::nullopt;
    rest.remove_prefix(rest.starts_with(", ") ? 2 : 1);
    auto argument = TakeLiteral(&rest);
    if (!argument) return std::nullopt;
    arguments.push_back(std::move(*argument));
  }
  const auto page = page_;  // it may be left meanwhile
  return page->Call(script.substr(0, open), arguments);
}

void WebPage::SendMessage(const std::string& handler, Value message, std::optional<WebView::Frame> sender) {
  if (!sender) sender = {origin_, true};
  MainQueue().Post([=, view = view_, page = weak_from_this()] {
    const auto receiver = view.lock();
    // A page that was left says nothing any more: the answer would go to the one that took its place.
    if (!receiver || handler != receiver->settings.handler || page.lock() != receiver->page_) return;
    receiver->OnMessage(message, *sender);
  });
}

}  // namespace platform
