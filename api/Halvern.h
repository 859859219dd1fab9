// The whole SDK.
//
// Create nothing: start with TEQORoomEngine::sharedInstance(). Every operation may be called from any thread.
// Events, errors and results come on threads of the SDK, several at once; a callback may call back in.
// From the engine's start on, the process ignores SIGPIPE.
#pragma once
#include "api/Chat/TEQOChat.h"
#include "api/RoomChannel/TEQORoomChannel.h"
#include "api/RoomEngine/TEQORoomEngine.h"
#include "api/Utilities/TEQOEnvironments.h"
#include "api/Utilities/TEQOLoggerManager.h"
#include "api/Utilities/TEQOUtility.h"
#include "nolm/base/deployment.h"

/// Host names, ports and trusted roots of the service. Set it before the engine starts.
using HalvernDeployment = nolm::base::Deployment;
using nolm::base::SetDeployment;
