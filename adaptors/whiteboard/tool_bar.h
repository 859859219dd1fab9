// The strip of buttons over a board that its user may change.
#pragma once
#include <memory>

#include "platform/view.h"

class TEQOWhiteBoardEngineWrapper;

/// For a board of this size: along the left edge when it is no wider than high, else along the lower edge.
std::shared_ptr<platform::View> MakeToolBar(std::int32_t width, std::int32_t height,
                                            std::weak_ptr<TEQOWhiteBoardEngineWrapper> board);
