// Views: who is touched, and what a touch does.
#include "platform/view.h"

#include <gtest/gtest.h>

#include <cmath>
#include <thread>

namespace platform {
namespace {

/// A bar along the lower edge, in front of a layer that takes gestures.
struct Player : View {
  // The order of adding is the order from back to front, so the bar lies over the layer. The
  // layout comes last, when all views are in place.
  explicit Player(Rect frame) : View(frame) {
    Add(layer);
    Add(bar);
    bar->Add(play);
    bar->Add(slider);
    Layout();
  }
  // Frames are relative to the parent. With a height of 200 the bar begins at 160 and the play
  // button covers 165 to 195; the slider ends 10 before the right edge.
  void Layout() override {
    const Rect bounds = Bounds();
    layer->SetFrame(bounds);
    bar->SetFrame({0, bounds.height - 40, bounds.width, 40});
    play->SetFrame({5, 5, 30, 30});
    slider->SetFrame({40, 10, bounds.width - 50, 20});
  }

  const std::shared_ptr<View> layer = std::make_shared<View>(), bar = std::make_shared<View>();
  const std::shared_ptr<Button> play = std::make_shared<Button>();
  const std::shared_ptr<Slider> slider = std::make_shared<Slider>();
};

TEST(ViewTest, ATouchReachesTheFrontmostViewThatTakesIt) {
  const auto player = std::make_shared<Player>(Rect{100, 100, 250, 200});
  // The point is relative to the player itself, so the frame's origin of 100, 100 plays no part.
  EXPECT_EQ(player->At({10, 10}), player->layer);
  EXPECT_EQ(player->At({10, 170}), player->play);
  // A new size runs the layout again: the bar moves to 360, and the button with it.
  player->SetFrame({0, 0, 250, 400});
  EXPECT_EQ(player->At({10, 370}), player->play);
  // A view that takes no touches lets them through to what lies behind it, here the bar and, once
  // that is hidden, the layer.
  player->play->interactive = false;
  EXPECT_EQ(player->At({10, 370}), player->bar);
  player->bar->hidden = true;
  EXPECT_EQ(player->At({10, 370}), player->layer);
  // The right edge no longer belongs to the view: with a width of 250, the last column begins
  // below 250.
  EXPECT_EQ(player->At({250, 0}), nullptr);

  int clicks = 0;
  player->play->on_click = [&] { ++clicks; };
  player->play->interactive = true;
  // A hidden parent is enough to keep the button from being tapped, so only the second tap counts.
  player->play->Tap();  // the bar is hidden
  player->bar->hidden = false;
  player->play->Tap();
  EXPECT_EQ(clicks, 1);
}

TEST(ViewTest, AViewHasOneParent) {
  const auto first = std::make_shared<View>(), second = std::make_shared<View>();
  auto child = std::make_shared<View>();
  first->Add(child);
  first->Add(std::make_shared<View>());
  // Adding a child again brings it to the front instead of listing it twice.
  first->Add(child);
  EXPECT_EQ(first->Children().back(), child);
  // The new parent takes the child away from the old one.
  second->Add(child);
  EXPECT_EQ(first->Children().size(), 1u);
  EXPECT_EQ(child->Parent(), second);
  const std::weak_ptr<View> watched = child;
  child.reset();
  // The parent was the last owner, so the child ends with this statement; the temporary pointer
  // from lock() keeps it alive during the call.
  watched.lock()->RemoveFromParent();
  EXPECT_TRUE(watched.expired());

  auto parent = std::make_shared<View>();
  parent->Add(first);
  // Children don't keep their parent alive, and find null once it is gone.
  parent.reset();
  EXPECT_EQ(first->Parent(), nullptr);
}

TEST(ViewTest, TapsAndPansReachTheirGestures) {
  const auto view = std::make_shared<View>();
  std::string heard;
  const auto add = [&](Gesture::Kind kind, std::string name) {
    auto gesture = std::make_shared<Gesture>(kind, [&heard, name](Phase phase, Point movement) {
      // Each entry holds the name, the number of the phase and the horizontal movement: "pan1,40"
      // is a pan that changed by 40.
      heard += name + std::to_string(static_cast<int>(phase)) + "," + std::to_string(int(movement.x)) + " ";
    });
    view->AddGesture(gesture);
    return gesture;
  };
  add(Gesture::kTap, "tap");
  const auto twice = add(Gesture::kDoubleTap, "twice");
  add(Gesture::kPan, "pan");
  view->Tap();
  // The double tap takes both taps for itself while it is enabled; once it is disabled, the same
  // call counts as two single taps.
  view->Tap(2);
  twice->enabled = false;
  view->Tap(2);
  view->Pan(Phase::kBegan, {1, 0});
  view->Pan(Phase::kChanged, {40, 0});
  view->Pan(Phase::kEnded);
  EXPECT_EQ(heard, "tap2,0 twice2,0 tap2,0 tap2,0 pan0,1 pan1,40 pan2,0 ");
}

TEST(ViewTest, ASliderStaysWithinItsLimits) {
  const auto slider = std::make_shared<Slider>(Rect{0, 0, 200, 20});
  std::string heard;
  slider->on_press = [&] { heard += "press "; };
  slider->on_change = [&] { heard += "change "; };
  slider->on_release = [&] { heard += "release "; };
  slider->maximum = 100;
  slider->SetValue(30);
  // Values set by the program are not reported, only those from a touch.
  EXPECT_EQ(heard, "");
  slider->Pan(Phase::kBegan);
  // 20 of the width of 200 is a tenth, so a tenth of the maximum of 100 is added to the 30 from
  // before.
  slider->Pan(Phase::kChanged, {20, 0});
  EXPECT_EQ(slider->Value(), 40);
  slider->Pan(Phase::kChanged, {1000, 0});
  // A cancelled pan also ends with a release, so each press gets its counterpart.
  slider->Pan(Phase::kCancelled);
  EXPECT_EQ(slider->Value(), 100);
  // One whole gesture: press, change and release, with the value taken as it is and not rounded.
  slider->Drag(12.3456);
  EXPECT_EQ(slider->Value(), 12.3456);
  EXPECT_EQ(heard, "press change change release press change release ");
  // What is no number falls back to 0 instead of staying in the slider.
  slider->SetValue(std::nan(""));
  EXPECT_EQ(slider->Value(), 0);
}

TEST(ViewTest, ScreenViewsFollowTheScreen) {
  SetScreen({.width = 800, .height = 600});
  EXPECT_EQ(MakeScreenView()->Frame(), (Rect{0, 0, 800, 600}));
  SetScreen({.width = 0, .height = 0});
  EXPECT_EQ(MakeScreenView()->Frame(), Rect());
}

TEST(ViewTest, ThreadsMayShareATree) {
  const auto player = std::make_shared<Player>(Rect{0, 0, 250, 200});
  const auto work = [&](double width) {
    for (int i = 0; i < 300; ++i) {
      player->SetFrame({0, 0, width, 200});
      // The pointer is a plain one, as a shared one would let the player own itself through its
      // button. The player outlives both threads.
      player->play->on_click = [player = player.get()] { player->bar->RemoveFromParent(); };
      player->play->Tap();
      // Each thread puts the bar back after its own tap, so whichever is last leaves it in place.
      player->Add(player->bar);
      player->At({10, 170});
    }
  };
  std::thread other(work, 300);
  work(400);
  other.join();
  const double width = player->Bounds().width;
  // Which thread set the last width is open, but the slider must fit that width and not a mixture
  // of both.
  EXPECT_EQ(player->slider->Frame().width, width - 50);
  // The layer and the bar, which was not added twice.
  EXPECT_EQ(player->Children().size(), 2u);
}

}  // namespace
}  // namespace platform
