// Which backend the engine goes to next.
#pragma once
#include "roomsdk/kqv/kqv_engine.h"

namespace tessmar::kqv {

struct Situation {
  KqvEngineType in_use = KqvEngineType::kNone;  // none until the first one has started
  bool has_room = true, has_messaging = true;   // which there are; one that has just failed to start is none
  bool endpoints_known = true;                  // or known to be none
  bool room_listed = true;                      // the endpoints name a room service
  bool nobody_gets_in = false;                  // somebody has been trying for too long
  bool somebody_was_in = false;                 // on the one in use
};

enum class Choice {
  kStay,
  kRoom,
  kMessaging,
  kAskAgain,  // for other endpoints: the known ones may be old, or the device was offline at the start
  kPause,     // nothing is left to be tried
};

inline Choice Choose(const Situation& now) {
  if (now.in_use == KqvEngineType::kNone) {
    if (!now.endpoints_known) return Choice::kStay;
    if (now.has_room && (now.room_listed || !now.has_messaging)) return Choice::kRoom;
    return now.has_messaging ? Choice::kMessaging : Choice::kPause;
  }
  if (!now.nobody_gets_in) return Choice::kStay;
  const bool other_road = now.in_use == KqvEngineType::kRoom && now.has_messaging && !now.somebody_was_in;
  return other_road ? Choice::kMessaging : Choice::kAskAgain;
}

}  // namespace tessmar::kqv
