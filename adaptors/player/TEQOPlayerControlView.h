// What a user sees and touches of an on-demand player: a bar with buttons, times and a slider along the lower
// edge, and a layer for gestures over the rest.
#pragma once
#include <memory>

#include "platform/view.h"

/// Driven and heard by name, like the adaptors: a host may wire it to a player of its own. The delegate and
/// the source of the duration are held weakly, and asked only for what they have. The pictures of the
/// full-screen button are the host's: VantorResource.bundle, in the folder of the platform's library.
std::shared_ptr<platform::View> MakePlayerControlView(platform::Rect frame);
