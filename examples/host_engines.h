// What only a host application can bring: the engine that films and sends a live stream, and the way to its
// object storage. These send nothing; they answer at once as if all went well.
#pragma once
#include <memory>

#include "platform/object.h"

inline std::shared_ptr<platform::Object> MakePusherEngine() {
  using platform::List, platform::Value;
  const auto delegate = std::make_shared<std::weak_ptr<platform::Object>>();
  const auto tells = [delegate](const char* what) {
    return [delegate, what](const List&) {
      if (const auto pusher = delegate->lock()) pusher->Call(what);
      return Value();
    };
  };
  return platform::MakeObject({{"setDelegate:",
                                [delegate](const List& arguments) {
                                  *delegate = arguments.at(0).ToObject();
                                  return Value();
                                }},
                               {"setupLivePusherEngineWithOptions:", tells("onLivePusherPreviewStarted")},
                               {"startLiveStreaming", tells("onLivePuhserStreamingStarted")},
                               {"restartLiveStreaming", tells("onLivePuhserStreamingRestarted")}});
}

inline std::shared_ptr<platform::Object> MakeStorage() {
  using platform::List, platform::Value;
  return platform::MakeObject(
      {{"startUploadingWithFileURL:strovaBucket:strovaObject:onSuccess:onFailure:",
        [](const List& arguments) { return arguments.at(3)(); }},
       {"startDownloadingWithStrovaBucket:strovaObject:onSuccess:onFailure:", [](const List& arguments) {
          return arguments.at(2)({platform::Bytes(), true});
        }}});
}

/// The SDK finds them by these names.
inline void RegisterHostEngines() {
  using platform::List, platform::MakeObject, platform::RegisterClass, platform::Value;
  RegisterClass("TEQOLivePusherEngineWrapper",
                MakeObject({{"createPusherEngine", [](const List&) { return Value(MakePusherEngine()); }}}));
  RegisterClass("TEQOLivePusherEngineOptions",
                MakeObject({{"defaultOptions", [](const List&) { return Value(MakeObject({})); }}}));
  RegisterClass("TEQODocumentStrovaWrapper",
                MakeObject({{"createStrovaWrapperWithAccessKeyId:accessKeySecret:securityToken:",
                             [](const List&) { return Value(MakeStorage()); }}}));
}
