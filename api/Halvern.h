// The whole SDK.
//
// Create nothing: start with TEQORoomEngine::sharedInstance(). Every operation may be called from any thread.
// The host is never called inside a call that it makes, log lines excepted: events, errors and refusals come
// one after the other on the SDK's main queue, room messages and results on other threads of the SDK, several
// at once. A callback may call back in; what it throws is logged, and the next event still comes.
// `TEQORoomEngine::release()` waits until the last of them has run, so call it without a lock that one takes.
//
// platform/notification_center.h tells when the network changes ("kTEQOReachabilityBecameWiFiNotification",
// "…WWAN…", "…Unrechable…"), and platform/system.h takes the name and version of the host application, and
// the lines that the adaptors for media engines write. A host that draws the views of players, whiteboards
// and co-hosts also includes platform/view.h.
#pragma once
#include "api/Chat/TEQOChat.h"
#include "api/Document/TEQODocument.h"
#include "api/LivePlayer/TEQOLivePlayer.h"
#include "api/LivePusher/TEQOLivePusher.h"
#include "api/RoomChannel/TEQORoomChannel.h"
#include "api/RoomEngine/TEQORoomEngine.h"
#include "api/RoomScene/TEQORoomScene.h"
#include "api/Rtc/TEQORTC.h"
#include "api/Utilities/TEQOEnvironments.h"
#include "api/Utilities/TEQOLog.h"
#include "api/Utilities/TEQOLoggerManager.h"
#include "api/Utilities/TEQOUtility.h"
#include "api/VodPlayer/TEQOVodPlayer.h"
#include "api/WhiteBoard/TEQOWhiteBoard.h"
#include "nolm/base/deployment.h"
#include "platform/json.h"
#include "platform/notification_center.h"
#include "platform/system.h"

/// Host names, ports and trusted roots of the service. Set it before the engine starts.
using HalvernDeployment = nolm::base::Deployment;
using nolm::base::SetDeployment;
