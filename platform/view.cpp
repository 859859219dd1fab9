#include "platform/view.h"

#include <algorithm>
#include <cmath>
#include <filesystem>

namespace platform {
namespace {

void Run(const Property<Action>& action) {
  if (const auto run = action()) run();
}

auto& TheScreen() {
  static auto* const screen = new Property<Screen>;
  return *screen;
}

bool Contains(const Rect& rect, Point point) {
  return point.x >= rect.x && point.x < rect.x + rect.width && point.y >= rect.y &&
         point.y < rect.y + rect.height;
}

}  // namespace

std::unique_lock<std::recursive_mutex> LockViews() {
  static auto* const mutex = new std::recursive_mutex;
  return std::unique_lock(*mutex);
}

Screen CurrentScreen() { return TheScreen()(); }
void SetScreen(Screen screen) { TheScreen() = screen; }

std::shared_ptr<Image> FindImage(const std::string& bundle, const std::string& name) {
  for (const char* format : {".svg", ".png"}) {
    const std::string file = LibraryFolder() + "/" + bundle + ".bundle/" + name + format;
    if (std::error_code failed; std::filesystem::exists(file, failed)) return std::make_shared<Image>(file);
  }
  return nullptr;
}

View::~View() {
  const auto lock = LockViews();
  for (const auto& child : children_) child->parent_ = nullptr;
}

Rect View::Frame() const {
  const auto lock = LockViews();
  return frame_;
}

Rect View::Bounds() const {
  const Rect frame = Frame();
  return {0, 0, frame.width, frame.height};
}

void View::SetFrame(Rect frame) {
  const auto lock = LockViews();
  frame_ = frame;
  Layout();
}

void View::Add(std::shared_ptr<View> child) {
  const auto lock = LockViews();
  child->RemoveFromParent();
  child->parent_ = this;
  children_.push_back(std::move(child));
}

void View::RemoveFromParent() {
  std::shared_ptr<View> self;  // the parent may be the last to hold it
  const auto lock = LockViews();
  if (!parent_) return;
  auto& siblings = std::exchange(parent_, nullptr)->children_;
  const auto at = std::ranges::find(siblings, this, &std::shared_ptr<View>::get);
  self = std::move(*at);
  siblings.erase(at);
}

std::shared_ptr<View> View::Parent() const {
  const auto lock = LockViews();
  return parent_ ? std::static_pointer_cast<View>(parent_->weak_from_this().lock()) : nullptr;
}

std::vector<std::shared_ptr<View>> View::Children() const {
  const auto lock = LockViews();
  return children_;
}

void View::AddGesture(std::shared_ptr<Gesture> gesture) {
  const auto lock = LockViews();
  gestures_.push_back(std::move(gesture));
}

std::shared_ptr<View> View::At(Point point) {
  const auto lock = LockViews();
  if (hidden() || !interactive() || !Contains(Bounds(), point)) return nullptr;
  for (auto child = children_.rbegin(); child != children_.rend(); ++child) {
    const Rect frame = (*child)->frame_;
    if (auto found = (*child)->At({point.x - frame.x, point.y - frame.y})) return found;
  }
  return std::static_pointer_cast<View>(shared_from_this());
}

bool View::Reachable() const {
  const auto lock = LockViews();
  return !hidden() && interactive() && (!parent_ || parent_->Reachable());
}

void View::Tap(int times) {
  if (Reachable()) OnTap(times);
}

void View::Pan(Phase phase, Point movement) {
  if (Reachable()) OnPan(phase, movement);
}

bool View::Recognize(Gesture::Kind kind, Phase phase, Point movement) {
  auto lock = LockViews();
  const auto gestures = gestures_;
  lock.unlock();
  bool recognized = false;
  for (const auto& gesture : gestures) {
    if (gesture->kind != kind || !gesture->enabled()) continue;
    recognized = true;
    if (const auto action = gesture->action()) action(phase, movement);
  }
  return recognized;
}

void View::OnTap(int times) {
  // Two taps are one double tap, where somebody waits for it.
  if (times == 2 && Recognize(Gesture::kDoubleTap, Phase::kEnded, {})) return;
  while (times-- > 0) Recognize(Gesture::kTap, Phase::kEnded, {});
}

void View::OnPan(Phase phase, Point movement) {
  if (Recognize(Gesture::kPan, phase, movement)) return;
  if (const auto parent = Parent()) parent->OnPan(phase, movement);  // which may scroll
}

std::shared_ptr<View> MakeScreenView() {
  const Screen screen = CurrentScreen();
  return std::make_shared<View>(Rect{0, 0, screen.width, screen.height});
}

void Button::OnTap(int times) {
  while (times-- > 0) Run(on_click);
}

double Slider::Value() const {
  const auto lock = LockViews();
  return std::fmin(std::fmax(value_, minimum()), maximum());
}

void Slider::SetValue(double value) {
  const auto lock = LockViews();
  value_ = std::fmin(std::fmax(value, minimum()), maximum());  // what is no number becomes the minimum
}

void Slider::Drag(double value) {
  if (!Reachable()) return;
  Run(on_press);
  SetValue(value);
  Run(on_change);
  Run(on_release);
}

void Slider::OnPan(Phase phase, Point movement) {
  if (phase == Phase::kBegan) return Run(on_press);
  if (phase != Phase::kChanged) return Run(on_release);
  {
    const auto lock = LockViews();
    const double width = Bounds().width;
    if (width > 0) SetValue(Value() + movement.x * (maximum() - minimum()) / width);
  }
  Run(on_change);
}

VolumeView::VolumeView(Rect frame) : View(frame) { Add(std::make_shared<Slider>()); }

}  // namespace platform
