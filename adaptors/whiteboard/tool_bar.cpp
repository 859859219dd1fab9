/*
 * Builds the strip of buttons over a live board and turns clicks into calls on that board. A table
 * pairs each picture name with an action, and MakeToolBar joins actions to buttons by their
 * position in it. A click marks its button at once and posts the action to the main queue, where
 * it runs if the board still exists. The strip itself lays out its buttons and scrolls them.
 */
#include "adaptors/whiteboard/tool_bar.h"

#include <algorithm>
#include <functional>
#include <vector>

#include "adaptors/whiteboard/TEQOWhiteBoardEngineWrapper.h"
#include "nolm/base/text.h"
#include "platform/queue.h"

using nolm::base::TextF;
using platform::Button;
using platform::Value;

namespace {

using Board = TEQOWhiteBoardEngineWrapper;
using Act = std::function<void(Board& board)>;

Act Call(const char* method, const char* parameter = "") {
  return [=](Board& board) { board.Ask(method, parameter); };
}

Act Zoom(double step) {
  return [=](Board& board) {
    // The reference outlives the wait, since the handler that Ask makes holds the board.
    board.Ask("getScale", "", [&board, step](const Value& answer) {
      // The cast back to float gives std::max two equal types. From 0.5 a step of -0.1 gives 0.4,
      // or 0.45 if that is the least scale.
      const auto scale = static_cast<float>(static_cast<float>(answer.ToDouble()) + step);
      board.Ask("setScale", TextF("%f", std::max(board.minScaleOfWhiteBoard(), scale)));
    });
  };
}

Act Turn(int pages) {
  return [=](Board& board) {
    board.Ask("getCurrentSceneIndex", "", [&board, pages](const Value& answer) {
      board.Ask("gotoScene", TextF("%d", SceneIndex(answer) + pages));
    });
  };
}

struct Tool {
  const char* name;  // of its picture too
  Act act;
};

const std::vector<Tool>& Tools() {
  static const auto* const tools = new std::vector<Tool>{
      {"clear", Call("clearBoard")},
      {"eraser", Call("setToolType", "eraser")},
      {"line", Call("setToolType", "straight")},
      {"pointer", Call("setToolType", "pointer")},
      {"circle", Call("setToolType", "circle")},
      {"pen", Call("setToolType", "pen")},
      {"rect", Call("setToolType", "rect")},
      {"undo", Call("undo")},
      {"redo", Call("redo")},
      {"zoom_in", Zoom(-0.1)},
      {"zoom_out", Zoom(0.1)},
      {"text", Call("setToolType", "text")},
      {"addScene", Call("addScene")},
      {"previousPage", Turn(-1)},
      {"nextPage", Turn(1)},
      {"open_file", [](Board& board) { board.Tell("onWhiteBoardAddSceneForSeriesBackgroundBegin"); }},
  };
  return *tools;
}

/// The buttons stand in one row, which is longer than the strip and scrolls.
class ToolBar : public platform::View {
 public:
  ToolBar(int width, int height) : portrait_(width <= height) {
    // For a board of 1280 by 720 the strip is 832 long and 52 thick, and stands at x 224, y 663.
    const int length = static_cast<int>(std::max(width, height) * 0.65);
    thickness_ = length / 16;
    corner_radius = thickness_ / 3;
    background = platform::kLightGray;
    for (const Tool& tool : Tools()) {
      const auto button = std::make_shared<Button>();
      button->normal = {.title = {}, .image = platform::FindImage("BriselResource", tool.name)};
      button->corner_radius = 5;
      if (tool.name == std::string_view("pen"))
        button->background = platform::kGray;  // the page begins with it
      Add(button);
    }
    if (portrait_) {
      SetFrame({0, 5, double(thickness_), double(length)});
    } else {
      SetFrame({double((width - length) / 2), double(height - thickness_ - 5), double(length),
                double(thickness_)});
    }
  }

  void Choose(const View& chosen) {
    const auto lock = platform::LockViews();
    for (const auto& button : Children())
      button->background = button.get() == &chosen ? platform::kGray : platform::kClear;
  }

 private:
  void Layout() override {
    const double size = thickness_ - 5, across = 2.5;
    // Whole-number divisions: at a thickness of 52 the buttons are 47 wide, the first begins at
    // 17, and each next one 55 further on.
    double along = thickness_ / 3 - scrolled_;
    for (const auto& button : Children()) {
      button->SetFrame(portrait_ ? platform::Rect{across, along, size, size}
                                 : platform::Rect{along, across, size, size});
      along += size + thickness_ / 6;
    }
  }

  void OnPan(platform::Phase phase, platform::Point movement) override {
    if (phase != platform::Phase::kChanged) return;
    const auto lock = platform::LockViews();
    const int buttons = static_cast<int>(Tools().size());
    // This must add up the same margins, sizes and gaps as Layout, or scrolling stops at the wrong
    // place. At a thickness of 52, 16 buttons take 34 + 752 + 120 = 906, of which a strip of 832
    // hides 74.
    const int row = 2 * (thickness_ / 3) + buttons * (thickness_ - 5) + (buttons - 1) * (thickness_ / 6);
    const double hidden = row - std::max(Bounds().width, Bounds().height);
    // The inner max keeps the upper bound from falling below 0, which std::clamp doesn't allow.
    scrolled_ = std::clamp(scrolled_ - (portrait_ ? movement.y : movement.x), 0.0, std::max(hidden, 0.0));
    Layout();
  }

  const bool portrait_;
  int thickness_ = 0;
  double scrolled_ = 0;
};

}  // namespace

std::shared_ptr<platform::View> MakeToolBar(std::int32_t width, std::int32_t height,
                                            std::weak_ptr<Board> board) {
  const auto bar = std::make_shared<ToolBar>(width, height);
  for (std::size_t i = 0; i < Tools().size(); ++i) {
    // The cast holds as long as the strip adds nothing but one Button for each tool, in the
    // table's order.
    const auto button = std::static_pointer_cast<Button>(bar->Children()[i]);
    // The strip owns the button and the button this handler, so a strong pointer to the strip
    // would keep them all alive.
    button->on_click = [=, act = Tools()[i].act, bar = std::weak_ptr(bar), button = button.get()] {
      if (const auto strip = bar.lock()) strip->Choose(*button);
      platform::MainQueue().Post([=] {
        if (const auto target = board.lock()) act(*target);
      });
    };
  }
  return bar;
}
