// When the engine takes the other road to the service.
#pragma once
#include <algorithm>
#include <utility>

#include "nolm/base/clock.h"
#include "roomsdk/kqv/kqv_engine_proxy.h"

namespace tessmar::kqv {

/// How far a user has got. Of several, the one who has got furthest counts.
enum class SignIn {
  kUnwanted,  // signed out, or kicked out
  kHeldUp,    // the application owes the tokens, or the road before hasn't let the user go yet
  kTries,
  kIn,
};

/// While somebody wants in and nobody is in, the roads take turns. This only counts: who uses it has the
/// clock and the roads.
class Turns {
 public:
  using Clock = nolm::base::TimerClock;

  struct Next {
    bool change = false;                            // it's the other road's turn
    bool discover = false;                          // the servers may be others by now
    Clock::duration wait = Clock::duration::max();  // until the next look, unless something happens before
  };

  explicit Turns(const EngineOptions& options) : options_(options) {}  // which outlive it

  /// Due whenever a user may have got further or been thrown back.
  Next Look(SignIn furthest, Clock::time_point now) {
    const SignIn before = std::exchange(furthest_, furthest);
    const Clock::duration passed = now - std::exchange(last_look_, now), lasted = now - since_;
    if (before != furthest) since_ = now;
    // Only time in which somebody tries uses up a turn, and nobody does while the process stands still. Who
    // signs out pauses it, since he may do so for the very reason that he doesn't get in.
    if (before == SignIn::kTries && !nolm::base::StoodStill(due_, now)) {
      turn_ += passed;
      in_vain_ += passed;
    }
    was_in_ |= before == SignIn::kIn;
    // Somebody was in, and not thrown out at once, or nobody wants in any more: all begins anew.
    if (before == SignIn::kIn ? 10 * lasted >= options_.login_limit
                              : before == SignIn::kUnwanted && lasted >= options_.login_limit) {
      turn_ = in_vain_ = {};
      turns_ = 0;
      was_in_ = before == SignIn::kIn;
      renewed_ = false;
    }
    if (furthest != SignIn::kTries) return {};

    // A road that has let somebody in keeps its users for as long as their requests wait. Each round makes
    // the next one twice as long, so that a night without a network costs no battery.
    const auto first = was_in_ ? options_.request_limit : options_.login_limit;
    const auto length = std::min(first * (1 << std::min(turns_ / 2, 20)), options_.longest_turn);
    const Clock::duration left = length - turn_;
    const bool over = left <= left.zero(), early = in_vain_ < options_.request_limit;
    const auto wait = early ? std::min<Clock::duration>(left, options_.login_limit) : left;
    due_ = now + wait;
    return {over, over || (early && in_vain_ >= options_.login_limit), wait};
  }

  /// The turn is over. `changed`: the other road is in use now. Else that one has had its turn too.
  void End(bool changed, Clock::time_point now) {
    last_look_ = now;
    turn_ = {};
    turns_ += changed ? 1 : 2;
    if (changed) was_in_ = false;
    renewed_ = false;
  }

  /// What was in vain until now may not be so any more: this turn begins again, and turns are short. Once in
  /// each, or a network that comes and goes would keep everybody on a road that leads nowhere.
  void BeginAnew(Clock::time_point now) {
    if (std::exchange(renewed_, true)) return;
    last_look_ = now;
    turn_ = in_vain_ = {};
    turns_ = 0;
  }

 private:
  const EngineOptions& options_;
  SignIn furthest_ = SignIn::kUnwanted;
  Clock::time_point since_;             // when it became that
  Clock::time_point last_look_, due_;   // the next one, while somebody tries
  Clock::duration turn_{}, in_vain_{};  // for how long somebody has been trying: in this turn, and at all
  int turns_ = 0;                       // that are over since somebody began to try
  bool was_in_ = false;                 // somebody, over the road in use
  bool renewed_ = false;                // this turn
};

}  // namespace tessmar::kqv
