// The whiteboard of a room that was entered.
#pragma once
#include "api/Utilities/component.h"
#include "api/WhiteBoard/TEQOWhiteBoard.h"

namespace tessmar::wb {
struct WhiteboardAccessInfo;
}

class TEQOWhiteBoard final : public halvern::MediaComponent<TEQOWhiteBoardProtocol, TEQOWhiteBoardDelegate,
                                                            &TEQOWhiteBoardDelegate::onTEQOWhiteBoardEvent,
                                                            &TEQOWhiteBoardDelegate::onTEQOWhiteBoardError> {
 public:
  static constexpr auto kName = "TEQOWhiteBoard";
  explicit TEQOWhiteBoard(std::shared_ptr<halvern::Room> room)
      : MediaComponent(std::move(room), kName, "TEQOWhiteBoardEngineWrapper", "createWhiteBoard") {}
  ~TEQOWhiteBoard() override;

  /// The user signs out: a recording that was stopped doesn't go on. The whiteboard stays.
  void Hurry();

  void openWithConfig(const TEQOWhiteBoardConfig& config) override;
  void destroy() override;
  std::shared_ptr<platform::Object> whiteboardView() const override;

  void startRecording(std::function<void(const std::string& recordID)> onSuccess,
                      OnFailure onFailure) override;
  void pauseRecording(OnSuccess onSuccess, OnFailure onFailure) override;
  void resumeRecording(OnSuccess onSuccess, OnFailure onFailure) override;
  void stopRecording(OnSuccess onSuccess, OnFailure onFailure) override;

  void startReplay() override { Command("startReplay"); }
  void pauseReplay() override { Command("pauseReplay"); }
  void resumeReplay() override { Command("resumeReplay"); }
  void seek(std::int64_t position) override;

  void updateContentWidth(double width, double height) override;
  void addPagesWithDocumentID(const std::string& documentID,
                              const std::vector<std::string>& backgroundImages) override;
  void addPagesWithBackgroundImages(const std::vector<std::string>& backgroundImages) override;

 private:
  void StopAll() override;
  /// One opening. The next one, or the end of the whiteboard, takes its place.
  struct Board {
    const TEQOWhiteBoardConfig config;
    std::atomic<bool> created = false;  // the service knows its pages
  };
  using BoardPtr = std::shared_ptr<Board>;
  struct Recording {
    const std::string board;
    TEQOAtomic<std::string> id;         // empty until the service has told it
    std::atomic<bool> ended = false;    // or so it was meant to: the service may not have heard
    std::atomic<bool> refused = false;  // the last stop, by the service
  };

  /// What follows a success, unless the board has been given up meanwhile.
  template <class Next>
  auto ThenOn(const BoardPtr& board, Next next) {
    return Then([this, board, next = std::move(next)](const auto& answer) {
      if (board_() == board) next(answer);
    });
  }
  void Find(const BoardPtr& board);
  void Load(const BoardPtr& board);
  void SetUp(const BoardPtr& board, const tessmar::wb::WhiteboardAccessInfo& access);
  std::string DocKey() const;  // of what is open
  template <class Method>
  void ChangeRecording(Method method, bool goes_on, OnSuccess onSuccess, OnFailure onFailure);

  // What the engine calls
  const platform::Operations& operations() const override;
  void Opened() { Event(TEQOWhiteBoardEventOpened, {{"docKey", DocKey()}}); }

  TEQOAtomic<BoardPtr> board_;
  halvern::Turns recordings_;
  TEQOAtomic<std::shared_ptr<Recording>> recording_;  // that the service makes, or may make
};
