// The whiteboard of a room, which its component finds by name.
#pragma once
#include <algorithm>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "adaptors/whiteboard/QoroWhiteboard.h"
#include "adaptors/whiteboard/TEQOWhiteBoardEngineConfig.h"

/// What the page answers when it is asked for its current scene, which may be any number.
inline std::int64_t SceneIndex(const platform::Value& answer) {
  return std::clamp<std::int64_t>(answer.ToInt(), 0, INT32_MAX);
}

/// The operations may be called from any thread. They run on the main queue in their order, and so does all
/// else in here.
class TEQOWhiteBoardEngineWrapper final : public platform::Object, public QoroWhiteboardDelegate {
 public:
  // What the tool bar needs
  using Answered = std::function<void(const platform::Value& answer)>;
  /// Calls a function of the page. When the page refuses, the answer is nothing; without a page there is
  /// none.
  void Ask(const std::string& method, const std::string& parameter, Answered answered = {});
  void Tell(const char* callback) const;
  float minScaleOfWhiteBoard() const { return minScaleOfWhiteBoard_; }

 private:
  const platform::Operations& operations() const override;
  void setDelegate(std::shared_ptr<platform::Object> delegate) { delegate_ = delegate; }
  void setBackgroundImageUrlMappedDictionary(platform::Dict urls) { urls_ = std::move(urls); }
  void setupWithConfig(std::shared_ptr<platform::Object> config);
  platform::Value contentView() { return contentView_(); }
  void startReplay();
  void pauseReplay();
  void resumeReplay();
  void stepTo(std::int64_t position);
  void setScale(double scale);
  void getCurrentPageIndex(platform::Function answered);
  void addSceneForSeriesBackgroundImage(platform::List images);
  void teardown();

  QoroWhiteboard::Handler Then(Answered answered);
  void StartAndTell(const char* callback);
  void SetUp();
  void DropBoard();
  void eventNotify(const std::string& event, const std::string& session, const std::string& data) override;
  platform::Dict onEventDataGotten(const std::string& event, const platform::Dict& data) override;

  /// Images that become the backgrounds of new pages.
  struct Series {
    std::vector<std::string> images;
    std::size_t next = 0;
    std::int64_t start_page = 0;
  };
  void BeginSeries();
  void AddNextImage();
  void EndSeries();
  /// What follows a call of the series that is under way. When the page refuses, the series ends.
  QoroWhiteboard::Handler InSeries(Answered next);

  std::weak_ptr<platform::Object> delegate_;
  TEQOWhiteBoardEngineConfig config_;
  platform::Dict urls_;  // by each image's address without its query: the address that can be read now
  platform::Property<std::shared_ptr<platform::View>> contentView_;
  std::shared_ptr<platform::View> toolBar_;
  std::shared_ptr<QoroWhiteboard> whiteBoard_;
  float minScaleOfWhiteBoard_ = 0;              // the page's scale at first
  std::deque<std::shared_ptr<Series>> series_;  // the first is under way
};
