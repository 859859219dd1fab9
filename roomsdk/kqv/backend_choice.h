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
    if (before != SignIn::kTries) turn_begin_ = now;
    if (before == SignIn::kUnwanted || before == SignIn::kIn) {
      begin_ = now;
      turns_ = 0;
    }
    if (furthest == SignIn::kIn) was_in_ = true;
    if (furthest != SignIn::kTries) return {};

    // A road that has let somebody in keeps its users for as long as their requests wait. Each round makes
    // the next one twice as long, so that a night without a network costs no battery.
    const auto first = was_in_ ? options_.request_limit : options_.login_limit;
    const auto length = std::min(first * (1 << std::min(turns_ / 2, 20)), options_.longest_turn);
    const Clock::duration left = turn_begin_ + length - now, in_vain = now - begin_;
    const bool over = left <= left.zero(), early = in_vain < options_.request_limit;
    return {.change = over,
            .discover = over || (early && in_vain >= options_.login_limit),
            .wait = early ? std::min<Clock::duration>(left, options_.login_limit) : left};
  }

  /// The turn is over. `changed`: the other road is in use now. Else that one has had its turn too.
  void End(bool changed, Clock::time_point now) {
    turn_begin_ = now;
    turns_ += changed ? 1 : 2;
    if (changed) was_in_ = false;
  }

  /// What was in vain until now may not be so any more: turns are short again.
  void BeginAnew() { furthest_ = SignIn::kUnwanted; }

 private:
  const EngineOptions& options_;
  SignIn furthest_ = SignIn::kUnwanted;
  Clock::time_point begin_, turn_begin_;  // since when somebody has been trying: at all, and in this turn
  int turns_ = 0;                         // that are over since then
  bool was_in_ = false;                   // somebody, over the road in use
};

}  // namespace tessmar::kqv
