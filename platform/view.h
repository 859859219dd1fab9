// Views and controls: what a window would show, and what its user does there. Nothing is drawn here; a host
// that has a window draws the tree and passes on the touches.
#pragma once
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "platform/object.h"

#pragma GCC visibility push(default)
namespace platform {

struct Point {
  double x = 0, y = 0;
  bool operator==(const Point&) const = default;
};
struct Rect {
  double x = 0, y = 0, width = 0, height = 0;
  bool operator==(const Rect&) const = default;
};
struct Color {
  double red = 0, green = 0, blue = 0, alpha = 0;
  bool operator==(const Color&) const = default;
};
inline constexpr Color kClear{}, kBlack{0, 0, 0, 1}, kWhite{1, 1, 1, 1}, kGray{0.5, 0.5, 0.5, 1},
    kLightGray{2.0 / 3, 2.0 / 3, 2.0 / 3, 1};

/// One lock guards all views, so they can be used from any thread. Hold it around steps that belong together.
/// What a view calls back (actions) runs outside it.
[[nodiscard]] std::unique_lock<std::recursive_mutex> LockViews();

/// Read and written whole: `view->hidden()` and `view->hidden = true`.
template <class T>
class Property {
 public:
  Property() = default;
  explicit Property(T value) : value_(std::move(value)) {}
  Property(const Property&) = delete;

  T operator()() const {
    const auto lock = LockViews();
    return value_;
  }
  void operator=(T value) {
    const auto lock = LockViews();
    std::swap(value_, value);  // the old one dies after the lock is given back
  }

 private:
  T value_{};
};

/// The main screen. Without a size there is none.
struct Screen {
  double width = 1280, height = 720;
  double scale = 1;  // pixels to a point
};
Screen CurrentScreen();
void SetScreen(Screen screen);

/// A picture: either pixels, or a file that the host reads when it draws.
class Image : public Object {
 public:
  Image(int width, int height, Bytes pixels) : width(width), height(height), pixels(std::move(pixels)) {}
  explicit Image(std::string file) : file(std::move(file)) {}

  const int width = 0, height = 0;
  const Bytes pixels;  // red, green, blue and alpha of each, row by row
  const std::string file;
};

/// A picture that is shipped beside this library, as BUNDLE.bundle/NAME.svg or .png. Null when there is none.
std::shared_ptr<Image> FindImage(const std::string& bundle, const std::string& name);

enum class Phase { kBegan, kChanged, kEnded, kCancelled };

/// One way to touch a view that isn't a control.
class Gesture : public Object {
 public:
  enum Kind { kTap, kDoubleTap, kPan };
  /// A tap only ends. A pan begins with a movement that tells its direction; each change tells how far the
  /// finger went since the call before.
  using Action = std::function<void(Phase phase, Point movement)>;

  explicit Gesture(Kind kind, Action action = {}) : kind(kind), action(std::move(action)) {}

  const Kind kind;
  Property<bool> enabled{true};
  Property<Action> action;
};

class View : public Object {
 public:
  explicit View(Rect frame = {}) : frame_(frame) {}
  ~View() override;
  View(const View&) = delete;

  Property<bool> hidden{false};
  Property<bool> interactive{true};  // otherwise touches pass through it and what it holds
  Property<Color> background, border_color;
  Property<double> border_width, corner_radius, rotation;  // in radians

  Rect Frame() const;  // in the parent
  Rect Bounds() const;
  void SetFrame(Rect frame);
  /// Places the children. Runs under the lock whenever the frame is set; a view whose children move for
  /// another reason calls it.
  virtual void Layout() {}

  /// In front of the other children. A view has one parent; adding it again brings it to the front.
  void Add(std::shared_ptr<View> child);
  void RemoveFromParent();
  std::shared_ptr<View> Parent() const;
  std::vector<std::shared_ptr<View>> Children() const;  // the front one is the last
  void AddGesture(std::shared_ptr<Gesture> gesture);

  /// Whom a touch at this point of the view reaches: the frontmost one there that is shown and interactive.
  std::shared_ptr<View> At(Point point);
  /// What the user does to the view. Nothing happens when touches don't reach it. A pan that it has no use
  /// for goes to its parent.
  void Tap(int times = 1);
  void Pan(Phase phase, Point movement = {});

 protected:
  bool Reachable() const;  // whether touches reach it

 private:
  bool Recognize(Gesture::Kind kind, Phase phase, Point movement);
  virtual void OnTap(int times);
  virtual void OnPan(Phase phase, Point movement);

  Rect frame_;
  View* parent_ = nullptr;
  std::vector<std::shared_ptr<View>> children_;
  std::vector<std::shared_ptr<Gesture>> gestures_;
};

/// A view that covers the screen; without a screen it has no size.
std::shared_ptr<View> MakeScreenView();

struct Label : View {
  using View::View;

  enum Alignment { kLeft, kCenter, kRight };
  Property<std::string> text;
  Property<double> font_size{17};
  Property<Color> color{kBlack};
  Property<Alignment> alignment{kLeft};
};

struct ActivityIndicator : View {
  using View::View;

  Property<bool> animating{false};
};

using Action = std::function<void()>;

class Button : public View {
 public:
  using View::View;

  struct Look {
    std::string title;
    std::shared_ptr<Image> image;
  };
  Property<Look> normal, highlighted, chosen;  // as it is, under a finger, and while it is selected
  Property<double> font_size{15};
  Property<bool> selected{false};
  Property<Action> on_click;

  std::string Title() const { return (selected() ? chosen : normal)().title; }

 private:
  void OnTap(int times) override;
};

class Slider : public View {
 public:
  using View::View;

  Property<double> minimum{0}, maximum{1};
  Property<Color> minimum_track, maximum_track;
  Property<std::shared_ptr<Image>> thumb;
  /// The user touches it, moves it, and lets it go. A value that the program sets calls none of them.
  Property<Action> on_press, on_change, on_release;

  double Value() const;  // within the limits
  void SetValue(double value);

  /// The user touches it, moves it to a value and lets it go.
  void Drag(double value);

 private:
  void OnPan(Phase phase, Point movement) override;

  double value_ = 0;
};

/// The system's volume. What moves it is a slider among its children.
struct VolumeView : View {
  explicit VolumeView(Rect frame = {});

  Property<bool> shows_route_button{true};
};

}  // namespace platform
#pragma GCC visibility pop
