/*
 * Hands a push's items straight to their handlers and lets the handlers' outcome become the push's
 * answer.
 */
#include "messaging/sync/unreliable_topic.h"

#include "messaging/loop/log_message.h"

namespace tessmar::wqx {

// Answers 200 when the items are taken, or at once for the two too-long types, whose data no
// handler sees.
void SyncPlusUnreliableTopicChannel::Push(const SyncPush& push) const {
  using nolmidl::SyncExtraTypeModel;
  const auto& data = push.model.package.value.data.value;
  const std::int32_t type = push.model.extraType.value.type.value;
  zunaloop::Log(zunaloop::kInfo, "[sync]onReceived:topic=", topic_, ",data_size=", data.size(),
                ",type=", type);
  // Nothing was kept, so nothing can be missing.
  if (type == SyncExtraTypeModel::TYPE_TOO_LONG || type == SyncExtraTypeModel::TYPE_TOO_LONG_TWO)
    return push.answer(200);
  std::vector<WQXSyncData> items;
  // The same bytes fill both `data` and `binaryData`; false marks the item as not offline.
  for (const auto& item : data)
    items.push_back({item.objectType.value, item.data.value, item.data.value, item.bizType.value,
                     item.serveId.value, false});
  DeliverOnce(user_, biz_types_, std::move(items), {0, push.model.extension.value.extFlag4.value},
              Taken([answer = push.answer] { answer(200); },
                    [answer = push.answer](Refusal refusal) {
                      // Other refusals leave the push unanswered.
                      if (refusal == Refusal::kFailed) answer(500);
                    },
                    Refusal::kSilent));
}

}  // namespace tessmar::wqx
