/*
 * Turns touches into named calls to a delegate, and named calls from a player's owner into changes
 * on the screen. Handlers on the bar's parts and on the gesture layer tell the delegate what the
 * user did, while status and progress come in through the operations table. Both directions reach
 * the parts through properties, which begin with the parts built here and can be replaced by name.
 * A dragging flag keeps progress reports from moving the slider under the finger. The view has to
 * be owned by a shared_ptr before it is built, as its handlers hold weak references to it.
 */
#include "adaptors/player/TEQOPlayerControlView.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <limits>
#include <numbers>
#include <string>
#include <utility>

#include "nolm/base/text.h"

using namespace platform;

namespace {

// The numbers are part of the interface, since refreshPlayButtonStatus takes them from outside.
// Its range check uses the first and the last, so a new value has to go between them or move the
// check.
enum Status { kPlaying, kPaused, kCompleted, kLoading };

/// One for all control views, as a user pans one at a time.
enum Direction { kNone, kVertical, kHorizontal };
// Chosen when a pan begins and read until it ends. Nothing resets it afterwards; the next
// beginning overwrites it.
std::atomic<Direction> pan_direction = kNone;

// Draws an ellipse as rows of red, green, blue and alpha bytes. The size is in points: 18 by 18 at
// a scale of 2 gives 36 by 36 pixels, or 5184 bytes.
std::shared_ptr<Image> Circle(Color color, double width, double height) {
  const double scale = CurrentScreen().scale;
  const int columns = static_cast<int>(width * scale), rows = static_cast<int>(height * scale);
  Bytes pixels;
  for (int row = 0; row < rows; ++row)
    for (int column = 0; column < columns; ++column) {
      // Maps the middle of the pixel to the range from -1 to 1. With 36 columns the first gives
      // 1/36 - 1, about -0.97, and the last about 0.97, so the shape is symmetric.
      const double x = (2 * column + 1.0) / columns - 1, y = (2 * row + 1.0) / rows - 1;
      // Parts are expected between 0 and 1, so 0.5 becomes 128. Outside the ellipse all four bytes
      // are 0, which leaves the corners transparent.
      for (const double part : {color.red, color.green, color.blue, color.alpha})
        pixels.push_back(x * x + y * y <= 1 ? static_cast<std::uint8_t>(std::lround(part * 255)) : 0);
    }
  return std::make_shared<Image>(columns, rows, std::move(pixels));
}

// Reads the four names that controlBarBackgroundColor writes, so a colour that was read can be
// handed back.
Color ColorOf(const Dict& color) {
  const auto part = [&](const char* name) { return color[name].ToDouble(); };
  return {part("red"), part("green"), part("blue"), part("alpha")};
}

std::string TimeText(double seconds) {
  constexpr double kMost = std::numeric_limits<std::int32_t>::max();
  // The clamp comes before the cast because converting a double beyond int's range is undefined.
  // NaN and the infinities count as 0.
  const int whole = std::isfinite(seconds) ? static_cast<int>(std::clamp(seconds, -kMost, kMost)) : 0;
  // A value of 3725.9 gives 01:02:05. Hours are not wrapped into days and may take more than two
  // digits.
  return nolm::base::TextF("%02d:%02d:%02d", whole / 3600, whole / 60 % 60, whole % 60);
}

/// Of a time that players tell in milliseconds.
double Seconds(const Value& time) {
  // 90500 becomes 90.5. A value that is not finite becomes 0, so neither the slider's range nor
  // its value is set to NaN.
  const double seconds = time.ToDouble() / 1000;
  return std::isfinite(seconds) ? seconds : 0;
}

/// The bar as it is built. Its owner may use other parts later; these stay in their places.
struct ControlBar : View {
  ControlBar() {
    background = {0, 0, 0, 0.3};
    // The variation selector U+FE0E asks for the plain text form of the triangle instead of an
    // emoji.
    play->normal = {.title = "\u25B6\uFE0E", .image = {}};
    play->highlighted = play->normal();
    // A selected play button stands for a player that plays, so its chosen look is the pause sign.
    play->chosen = {.title = "| |", .image = {}};
    rate->normal = {.title = "倍速", .image = {}};
    rate->font_size = 12;
    rate->border_width = 1;
    rate->border_color = kWhite;
    rate->corner_radius = 8.5;
    for (const auto& time : {current_time, total_time}) {
      time->text = "00:00:00";
      time->font_size = 10;
      time->color = kWhite;
    }
    total_time->alignment = Label::kRight;
    full_screen->normal = {.title = {}, .image = FindImage("VantorResource", "button_fullscreen")};
    full_screen->highlighted = {.title = {}, .image = FindImage("VantorResource", "button_fullcreen")};
    full_screen->chosen = {.title = {}, .image = FindImage("VantorResource", "button_miniscreen")};
    slider->minimum_track = kWhite;
    slider->maximum_track = {1, 1, 1, 0.3};
    slider->thumb = Circle(kWhite, 18, 18);
    // The parts have different types, so the list names the common base for them to convert to.
    for (const std::shared_ptr<View>& part : std::initializer_list<std::shared_ptr<View>>{
             play, loading, current_time, full_screen, total_time, rate, slider})
      Add(part);
  }

  /// Buttons at the right end take 40 points each.
  void MakeRoom(bool for_full_screen, bool for_rate) {
    const auto lock = LockViews();
    // With both buttons the total time ends 88 points from the right edge and the rate button 48.
    // With the rate button alone these are 48 and 8.
    total_right = 8 + 40 * (for_full_screen + for_rate);
    rate_right = 8 + 40 * for_full_screen;
    // The bar's own frame has not changed, so the parts are placed again by a direct call.
    Layout();
  }
  void Layout() override {
    const Rect bounds = Bounds();
    const auto place = [&](View& part, double left, double width, double height) {
      // Centres the part vertically: in a bar 45 points high, a button of 35 starts at 5.
      part.SetFrame({left, (bounds.height - height) / 2, width, height});
    };
    place(*play, 5, 35, 35);
    // Centres the indicator on the play button, whose place it takes during loading: 5 + 9.5 =
    // 14.5.
    place(*loading, 5 + (35 - 16) / 2.0, 16, 16);
    place(*current_time, 47, 52, 46);
    // Placed even while hidden. The rate button may then cover the same spot, as MakeRoom reserves
    // nothing for a hidden button.
    place(*full_screen, bounds.width - 5 - 35, 35, 35);
    const double total_left = bounds.width - total_right - 52;
    place(*total_time, total_left, 52, 46);
    place(*rate, bounds.width - rate_right - 35, 35, 21);
    // The slider fills what is left between the two times. In a bar 400 wide with total_right at
    // 48, total_left is 300 and the slider runs from 105 for 189 points. In a narrow bar the width
    // stops at 0 instead of going negative.
    place(*slider, 47 + 52 + 6, std::max(0.0, total_left - 6 - (47 + 52 + 6)), 18);
  }

  const std::shared_ptr<Button> play = std::make_shared<Button>(), rate = std::make_shared<Button>(),
                                full_screen = std::make_shared<Button>();
  const std::shared_ptr<ActivityIndicator> loading = std::make_shared<ActivityIndicator>();
  const std::shared_ptr<Label> current_time = std::make_shared<Label>(),
                               total_time = std::make_shared<Label>();
  const std::shared_ptr<Slider> slider = std::make_shared<Slider>();
  // Distances from the bar's right edge to the right ends of the total time and of the rate
  // button.
  double total_right = 8, rate_right = 8;
};

class TEQOPlayerControlView final : public View {
 public:
  static std::shared_ptr<View> Make(Rect frame, const Dict& options) {
    // Build cannot move into the constructor: weak_from_this is still empty there, so the handlers
    // would never find their view.
    const auto view = std::make_shared<TEQOPlayerControlView>();
    view->Build(options);
    view->SetFrame(frame);
    return view;
  }

 private:
  using Self = TEQOPlayerControlView;

  void Build(const Dict& options) {
    // The option speaks of hiding and the property of showing, hence the negation. Without the
    // option the property keeps its default.
    if (const Value* const hidden = options.Find("playrateButtonHidden"))
      showPlayrateButton = !hidden->ToBool();
    // Has to agree with the initial showFullScreenButton, because setShowFullScreenButton returns
    // early when its argument equals the property.
    bar_->full_screen->hidden = true;
    bar_->rate->hidden = !showPlayrateButton();
    bar_->MakeRoom(false, showPlayrateButton());
    // The volume view is kept for the slider among its children, which vertical pans move. It is
    // hidden and not added to this view.
    volumeView()->shows_route_button = false;
    volumeView()->rotation = -std::numbers::pi / 2;
    volumeView()->hidden = true;

    // Handlers are attached to the parts that exist now. A part set by name later gets none from
    // here.
    bar_->play->on_click = On(&Self::onPlayButtonClicked);
    bar_->rate->on_click = On(&Self::playRateButtonClicked);
    bar_->full_screen->on_click = On(&Self::onFullScreenButtonClicked);
    bar_->slider->on_press = On(&Self::onProgressSliderTouchDown);
    bar_->slider->on_change = On(&Self::onProgressSliderValueChanged);
    bar_->slider->on_release = On(&Self::onProgressSliderTouchUp);
    twiceTapGesture()->action = On(&Self::onGestureRecognizerViewTwiceTapped);
    tapGesture()->action = On(&Self::onGestureRecognizerViewTapped);
    panGesture()->action = On(&Self::onGestureRecognizerViewPanned);
    for (const auto& gesture : {twiceTapGesture(), tapGesture(), panGesture()}) layer_->AddGesture(gesture);
    Add(layer_);
    Add(bar_);
  }
  void Layout() override {
    // The layer covers the whole view, while the bar takes the lowest 45 points: in a view 200
    // high it starts at 155.
    layer_->SetFrame(Bounds());
    bar_->SetFrame({0, Bounds().height - 45, Bounds().width, 45});
  }

  /// A handler for a part, which may outlive this view.
  template <class... Params>
  std::function<void(Params...)> On(void (Self::*handler)(Params...)) {
    // The raw pointer is used after the lock has succeeded, and self then keeps the view alive
    // until the handler returns, even if the delegate lets go of it meanwhile.
    return [this, weak = weak_from_this(), handler](Params... params) {
      if (const auto self = weak.lock()) (this->*handler)(params...);
    };
  }

  template <class... Args>
  void Tell(const char* callback, const Args&... args) {
    // The lock holds the delegate for the length of the call. Without one, or after it is gone,
    // the message is dropped.
    if (const auto object = delegate().lock()) object->Call(callback, args...);
  }
  void TellSelf(const char* callback) { Tell(callback, shared_from_this()); }

  // ---- What the user does ----

  // The look changes first: a player that answers at once has the last word on it.
  void Switch(Button& button, const char* from_normal, const char* from_selected) {
    // Taken before the change, since it decides which message goes out: a click on an unselected
    // play button selects it and tells that play was clicked.
    const bool selected = button.selected();
    button.selected = !selected;
    TellSelf(selected ? from_selected : from_normal);
  }
  void onPlayButtonClicked() {
    Switch(*playButton(), "playButtonDidClickedInControlView:", "pauseButtonDidClickedInControlView:");
  }
  void onFullScreenButtonClicked() {
    Switch(*fullScreenButton(),
           "fullScreenButtonDidClickedInControlView:", "miniScreenButtonDidClickedInControlView:");
  }
  void playRateButtonClicked() {
    // Each entry maps the title on the button to the next title and to the rate that goes with
    // that next one. The first title counts as normal speed and does not come back: the round goes
    // 1.5X, 2.0X, 1.0X and on to 1.5X.
    static constexpr struct {
      std::string_view title, next;
      double rate;
    } kRates[] = {{"倍速", "1.5X", 1.5}, {"1.0X", "1.5X", 1.5}, {"1.5X", "2.0X", 2}, {"2.0X", "1.0X", 1}};
    const auto button = playRateButton();
    // The button's title is the only record of the chosen rate, so a title outside the table,
    // perhaps on a host's own button, makes the click do nothing.
    const auto at = std::ranges::find(kRates, button->Title(), [](const auto& entry) { return entry.title; });
    if (at == std::end(kRates)) return;
    button->normal = {.title = std::string(at->next), .image = {}};
    Tell("playRateButtonDidClickedInControlView:", at->rate);
  }

  void onProgressSliderTouchDown() {
    // Set before the delegate hears of it, so that progress it reports in answer is already
    // ignored.
    isProgressSliderDragging = true;
    TellSelf("progressSliderBeginToDragInControlView:");
  }
  // Progress reports are ignored during a drag, so the label has to follow the slider from here.
  void onProgressSliderValueChanged() { currentTimeLabel()->text = TimeText(progressSlider()->Value()); }
  void onProgressSliderTouchUp() {
    // The flag is cleared last. If the delegate reports an old position while it handles the seek,
    // the slider does not jump back.
    Tell("progressSliderDidDragToTime:inControlView:", progressSlider()->Value(), shared_from_this());
    onProgressSliderValueChanged();
    isProgressSliderDragging = false;
  }

  void onGestureRecognizerViewTapped(Phase, Point) { TellSelf("controlViewDidTapped:"); }
  void onGestureRecognizerViewTwiceTapped(Phase, Point) { TellSelf("controlViewDidTwiceTapped:"); }
  /// Sideways through a recording, up and down for the volume. The beginning decides for the whole movement.
  void onGestureRecognizerViewPanned(Phase phase, Point movement) {
    if (phase == Phase::kBegan) {
      // An exact diagonal counts as sideways. A movement of (3, -10) is upright and goes to the
      // volume.
      const bool upright = std::abs(movement.y) > std::abs(movement.x);
      // Without a duration there is nothing to seek in, so a sideways pan does nothing until the
      // next one begins.
      pan_direction = upright ? kVertical : isMediaItemLiveVideo() ? kNone : kHorizontal;
      // A sideways pan goes through the slider's own press and release handlers, so the delegate
      // hears the same messages as for a drag of the slider.
      if (pan_direction == kHorizontal) onProgressSliderTouchDown();
    } else if (phase == Phase::kChanged) {
      const double width = Bounds().width;
      // The width divides the movement below; a view not laid out yet has none.
      if (width <= 0) return;
      const auto volume = VolumeSlider(), progress = progressSlider();
      // A movement across the full width is worth the whole duration: 40 points of 400 in a
      // recording of 600 seconds add 60 seconds. For the volume, up is negative y, hence the
      // minus.
      if (pan_direction == kHorizontal)
        progress->SetValue(progress->Value() + movement.x * Duration() / width);
      else if (pan_direction == kVertical && volume)
        volume->SetValue(volume->Value() - movement.y * volume->maximum() / width);
    } else if (pan_direction == kHorizontal) {
      onProgressSliderTouchUp();
    }
  }

  double Duration() {
    // The answer has to be in seconds, since pans add it to the slider's value. Without a source
    // it is 0, which counts as live.
    const auto source = dataSource().lock();
    return source ? source->Call("playerDurationForControlView:", shared_from_this()).ToDouble() : 0;
  }
  bool isMediaItemLiveVideo() {
    const double duration = Duration();
    return duration == 0 || std::isnan(duration);
  }
  /// The system's volume view has it somewhere among its children, once it is there.
  std::shared_ptr<Slider> VolumeSlider() {
    // A slider set by name or found earlier wins. Otherwise the first one among the direct
    // children is remembered; until there is one the result is null and vertical pans do nothing.
    if (const auto set = volumeSlider()) return set;
    for (const auto& child : volumeView()->Children())
      if (auto slider = std::dynamic_pointer_cast<Slider>(child)) {
        volumeSlider = slider;
        return slider;
      }
    return nullptr;
  }

  // ---- What the player's owner tells ----

  void refreshPlayButtonStatus(std::int64_t now) {
    const auto lock = LockViews();
    // Stored before the range check, so an unknown number can be read back while the parts stay as
    // they are.
    status = now;
    if (now < kPlaying || now > kLoading) return;
    activityIndicatorView()->animating = now == kLoading;
    playButton()->hidden = now == kLoading;
    // Loading leaves the selection alone. Paused and completed look the same, both with the play
    // sign.
    if (now != kLoading) playButton()->selected = now == kPlaying;
  }
  void refreshPlayerProgressWithTimeInfo(const Dict& info) {
    const auto lock = LockViews();
    // A drag owns the slider until its release, and during loading the shown time stands still.
    if (isProgressSliderDragging() || status() == kLoading) return;
    if (const Value* const duration = info.Find("duration")) {
      // Times arrive in milliseconds and are shown in seconds. Either entry may come alone; when
      // both come, the range is set before the value that has to fit in it.
      progressSlider()->maximum = Seconds(*duration);
      totalTimeLabel()->text = TimeText(Seconds(*duration));
    }
    if (const Value* const time = info.Find("currentTime")) {
      progressSlider()->SetValue(Seconds(*time));
      progressSlider()->interactive = true;
      currentTimeLabel()->text = TimeText(Seconds(*time));
    }
  }
  void setShowFullScreenButton(bool on) {
    const auto lock = LockViews();
    if (showFullScreenButton() == on) return;
    showFullScreenButton = on;
    fullScreenButton()->hidden = !on;
    // With the rate button shown, the total time moves from 48 to 88 points from the right edge
    // and the rate button from 8 to 48.
    bar_->MakeRoom(on, showPlayrateButton());
  }
  void setShowPlayrateButton(bool on) { showPlayrateButton = on; }  // for the next one that makes room
  std::string timeStringForTimeInterval(double seconds) { return TimeText(seconds); }

  Dict controlBarBackgroundColor() {
    const Color color = playerControlBar()->background();
    return {{"red", color.red}, {"green", color.green}, {"blue", color.blue}, {"alpha", color.alpha}};
  }
  void setControlBarBackgroundColor(const Dict& color) { playerControlBar()->background = ColorOf(color); }

  // ---- Properties by name ----

  template <auto property>
  static Operation Get() {
    // The cast holds because these operations stand in this class's own table, which is reached
    // through its objects.
    return [](Object& self, const List&) {
      const auto value = (static_cast<Self&>(self).*property)();
      // Delegate and source are stored weakly; the caller gets a strong pointer, or an empty one
      // when the object is gone.
      if constexpr (requires { value.lock(); })
        return Value(value.lock());
      else
        return Value(value);
    };
  }
  /// A part that is set takes the place of the one before in all that follows, but not on the screen.
  template <auto property>
  static Operation Set() {
    return [](Object& self, const List& arguments) {
      auto& own = static_cast<Self&>(self).*property;
      const auto given = internal::Argument<std::shared_ptr<Object>>(arguments, 0);
      // A weak property takes whatever is given, so null clears the delegate. A part is replaced
      // only by an object of its type: null or another type leaves the old one, and the handlers
      // can go on using parts without a null check.
      if constexpr (requires { own().lock(); })
        own = given;
      else if (auto part = std::dynamic_pointer_cast<typename decltype(own())::element_type>(given))
        own = std::move(part);
      return Value();
    };
  }
  /// A switch that belongs to a part; `on` is what the part says then.
  template <auto part, auto flag, bool on = true>
  static Operation GetSwitch() {
    return [](Object& self, const List&) {
      // For showControlBar `on` is false and the flag is hidden: a hidden bar gives true == false,
      // so the answer is false.
      return Value(((*(static_cast<Self&>(self).*part)()).*flag)() == on);
    };
  }
  template <auto part, auto flag, bool on = true>
  static Operation SetSwitch() {
    // The reverse of GetSwitch: setShowControlBar: with true stores true == false, so hidden
    // becomes false.
    return [](Object& self, const List& arguments) {
      (*(static_cast<Self&>(self).*part)()).*flag = internal::Argument<bool>(arguments, 0) == on;
      return Value();
    };
  }
  const Operations& operations() const override;

  // These two have to be declared before the properties, whose initialisers read them; members are
  // initialised in the order of declaration.
  const std::shared_ptr<ControlBar> bar_ = std::make_shared<ControlBar>();
  const std::shared_ptr<View> layer_ = std::make_shared<View>();

  // Weak, because an owner that holds this view and is also its delegate would otherwise form a
  // cycle that never ends.
  Property<std::weak_ptr<Object>> delegate, dataSource;
  Property<std::int64_t> status{kPlaying};
  Property<bool> isProgressSliderDragging, showFullScreenButton, showPlayrateButton;

  Property<std::shared_ptr<View>> gestureRecognizerView{layer_}, playerControlBar{bar_};
  Property<std::shared_ptr<Gesture>> tapGesture{std::make_shared<Gesture>(Gesture::kTap)},
      twiceTapGesture{std::make_shared<Gesture>(Gesture::kDoubleTap)},
      panGesture{std::make_shared<Gesture>(Gesture::kPan)};
  Property<std::shared_ptr<Button>> playButton{bar_->play}, playRateButton{bar_->rate},
      fullScreenButton{bar_->full_screen};
  Property<std::shared_ptr<ActivityIndicator>> activityIndicatorView{bar_->loading};
  Property<std::shared_ptr<Label>> currentTimeLabel{bar_->current_time}, totalTimeLabel{bar_->total_time};
  // volumeSlider begins empty, unlike the other parts, so code goes through VolumeSlider() and
  // checks for null.
  Property<std::shared_ptr<Slider>> progressSlider{bar_->slider}, volumeSlider;
  Property<std::shared_ptr<VolumeView>> volumeView{std::make_shared<VolumeView>()};
};

const Operations& TEQOPlayerControlView::operations() const {
  // Made once and never freed. Plain properties use the templates; names whose change needs more
  // work, or a search as for volumeSlider, are bound to methods.
  static const auto* const table = new Operations{
      {"refreshPlayButtonStatus:", Bind(&Self::refreshPlayButtonStatus)},
      {"refreshPlayerProgressWithTimeInfo:", Bind(&Self::refreshPlayerProgressWithTimeInfo)},
      {"isMediaItemLiveVideo", Bind(&Self::isMediaItemLiveVideo)},
      {"timeStringForTimeInterval:", Bind(&Self::timeStringForTimeInterval)},
      {"status", Get<&Self::status>()},
      {"isProgressSliderDragging", Get<&Self::isProgressSliderDragging>()},
      {"showFullScreenButton", Get<&Self::showFullScreenButton>()},
      {"setShowFullScreenButton:", Bind(&Self::setShowFullScreenButton)},
      {"showPlayrateButton", Get<&Self::showPlayrateButton>()},
      {"setShowPlayrateButton:", Bind(&Self::setShowPlayrateButton)},
      {"gestureRecognizerEnabled", GetSwitch<&Self::gestureRecognizerView, &View::interactive>()},
      {"setGestureRecognizerEnabled:", SetSwitch<&Self::gestureRecognizerView, &View::interactive>()},
      {"tapGestureRecognizerEnabled", GetSwitch<&Self::tapGesture, &Gesture::enabled>()},
      {"setTapGestureRecognizerEnabled:", SetSwitch<&Self::tapGesture, &Gesture::enabled>()},
      {"twiceTapGestureRecognizerEnabled", GetSwitch<&Self::twiceTapGesture, &Gesture::enabled>()},
      {"setTwiceTapGestureRecognizerEnabled:", SetSwitch<&Self::twiceTapGesture, &Gesture::enabled>()},
      {"panGestureRecognizerEnabled", GetSwitch<&Self::panGesture, &Gesture::enabled>()},
      {"setPanGestureRecognizerEnabled:", SetSwitch<&Self::panGesture, &Gesture::enabled>()},
      {"showControlBar", GetSwitch<&Self::playerControlBar, &View::hidden, false>()},
      {"setShowControlBar:", SetSwitch<&Self::playerControlBar, &View::hidden, false>()},
      {"controlBarBackgroundColor", Bind(&Self::controlBarBackgroundColor)},
      {"setControlBarBackgroundColor:", Bind(&Self::setControlBarBackgroundColor)},
      {"delegate", Get<&Self::delegate>()},
      {"setDelegate:", Set<&Self::delegate>()},
      {"dataSource", Get<&Self::dataSource>()},
      {"setDataSource:", Set<&Self::dataSource>()},
      {"gestureRecognizerView", Get<&Self::gestureRecognizerView>()},
      {"setGestureRecognizerView:", Set<&Self::gestureRecognizerView>()},
      {"tapGesture", Get<&Self::tapGesture>()},
      {"setTapGesture:", Set<&Self::tapGesture>()},
      {"twiceTapGesture", Get<&Self::twiceTapGesture>()},
      {"setTwiceTapGesture:", Set<&Self::twiceTapGesture>()},
      {"panGesture", Get<&Self::panGesture>()},
      {"setPanGesture:", Set<&Self::panGesture>()},
      {"playerControlBar", Get<&Self::playerControlBar>()},
      {"setPlayerControlBar:", Set<&Self::playerControlBar>()},
      {"playButton", Get<&Self::playButton>()},
      {"setPlayButton:", Set<&Self::playButton>()},
      {"playRateButton", Get<&Self::playRateButton>()},
      {"setPlayRateButton:", Set<&Self::playRateButton>()},
      {"fullScreenButton", Get<&Self::fullScreenButton>()},
      {"setFullScreenButton:", Set<&Self::fullScreenButton>()},
      {"activityIndicatorView", Get<&Self::activityIndicatorView>()},
      {"setActivityIndicatorView:", Set<&Self::activityIndicatorView>()},
      {"currentTimeLabel", Get<&Self::currentTimeLabel>()},
      {"setCurrentTimeLabel:", Set<&Self::currentTimeLabel>()},
      {"totalTimeLabel", Get<&Self::totalTimeLabel>()},
      {"setTotalTimeLabel:", Set<&Self::totalTimeLabel>()},
      {"progressSlider", Get<&Self::progressSlider>()},
      {"setProgressSlider:", Set<&Self::progressSlider>()},
      {"volumeView", Get<&Self::volumeView>()},
      {"setVolumeView:", Set<&Self::volumeView>()},
      {"volumeSlider", Bind(&Self::VolumeSlider)},
      {"setVolumeSlider:", Set<&Self::volumeSlider>()},
  };
  return *table;
}

// For a host that wants a control view of its own, and a thumb in its colour.
[[maybe_unused]] const bool registered = [] {
  // Arguments come as dictionaries, since a caller by name has no Rect or Color to pass.
  const auto create = [](const List& arguments) {
    const Dict frame = internal::Argument<Dict>(arguments, 0);
    const auto length = [&](const char* name) { return frame[name].ToDouble(); };
    return Value(TEQOPlayerControlView::Make({length("x"), length("y"), length("width"), length("height")},
                                             internal::Argument<Dict>(arguments, 1)));
  };
  const auto circle = [](const List& arguments) {
    const Dict size = internal::Argument<Dict>(arguments, 1);
    return Value(Circle(ColorOf(internal::Argument<Dict>(arguments, 0)), size["width"].ToDouble(),
                        size["height"].ToDouble()));
  };
  // The registered object is a factory: its two operations make a view or an image and need no
  // view to exist first.
  RegisterClass("TEQOPlayerControlView",
                MakeObject({{"initWithFrame:options:", create}, {"circleImageWithColor:size:", circle}}));
  return true;
}();

}  // namespace

// Empty options leave the rate button at the property's default; a host that needs to choose goes
// through initWithFrame:options:.
std::shared_ptr<View> MakePlayerControlView(Rect frame) { return TEQOPlayerControlView::Make(frame, {}); }
