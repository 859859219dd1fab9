#include "nolm/file/upload_queue.h"

namespace nolm::ryx {

void UploadQueue::Remove(const Upload& upload) {
  std::erase_if(uploads_, [&](const auto& one) { return one.get() == &upload; });
}

bool UploadQueue::MayRun(const Upload& upload) const {
  return std::ranges::any_of(Running(), [&](const auto& one) { return one.get() == &upload; });
}

void UploadQueue::SendFragments() {
  constexpr std::int64_t kMaxBytes = 5 << 20;
  constexpr std::int64_t kMaxFragments = 5;
  for (;;) {
    std::int64_t fragments = 0, bytes = 0;
    for (const auto& upload : Running()) {
      fragments += upload->under_way();
      bytes += upload->under_way() * upload->fragment_length();
    }
    const auto end = uploads_.begin() + std::ssize(Running());
    const auto turn = std::find_if(uploads_.begin(), end, [=](const auto& upload) {
      const bool has_room = fragments < kMaxFragments && bytes + upload->fragment_length() <= kMaxBytes;
      return upload->HasFragment() && (has_room || upload->under_way() == 0);
    });
    if (turn == end) return;
    const auto next = *turn;
    std::rotate(turn, turn + 1, end);
    next->SendNextFragment();
  }
}

}  // namespace nolm::ryx
