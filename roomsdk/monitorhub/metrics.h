// What telemetry can report: the id of each event, the metric it is filed under and its name.
#pragma once
#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <iterator>
#include <string_view>

namespace monitorhub {

// One row of the tables below. The texts are views of string literals, which live as long as the
// process, so a row can be constexpr and be passed around by pointer. A row built from a temporary
// string would dangle.
struct MetricItem {
  std::int32_t id;
  // The name alone doesn't tell events apart: "net_disconnect" is 117 under `kRtc` and 543 under
  // `kPublish`, and four ids share "get_rtc_token". A record gets the metric and the name but not
  // the id, so those four look alike in it.
  std::string_view metric, name;
};

namespace metric {
// These texts do two jobs: `ReportNormalEventToRemote` files a record under them, and
// `ReportTraceEventToRemote` compares them to decide whether an event belongs to a procedure.
// Moving an event to another metric therefore also changes which traces accept it.
inline constexpr std::string_view kRtc = "paassdk.rtc.act";
// Apart from `kRtc`, so the events 180 to 184 can't be reported within a procedure that is filed
// under `kRtc`.
inline constexpr std::string_view kRtcHeart = "paassdk.rtc.heart";
inline constexpr std::string_view kWhiteboard = "paassdk.wb.act";
inline constexpr std::string_view kChat = "paassdk.chat.act";
inline constexpr std::string_view kRoom = "paassdk.room.act";
inline constexpr std::string_view kPublish = "meta.client.publish.act";
inline constexpr std::string_view kPlay = "meta.client.play.act";
inline constexpr std::string_view kLink = "corvanta.client.link.act";
}  // namespace metric

// clang-format off
inline constexpr MetricItem kEvents[] = {  // by id
    {94, metric::kRtc, "start_class"},
    {95, metric::kRtc, "stop_class"},
    {96, metric::kRtc, "enter_class"},
    {97, metric::kRtc, "exit_class"},
    {98, metric::kRtc, "share_screen_start"},
    {99, metric::kRtc, "share_screen_end"},
    {100, metric::kRtc, "show_stream"},
    {101, metric::kRtc, "stop_stream"},
    {102, metric::kRtc, "start_preview"},
    {103, metric::kRtc, "stop_preview"},
    {104, metric::kRtc, "create_rtc"},
    {105, metric::kRtc, "destroy_rtc"},
    {106, metric::kRtc, "rtc_push_livestream"},
    {107, metric::kRtc, "get_pushstream_url"},
    {108, metric::kRtc, "sdk_join_channel"},
    {109, metric::kRtc, "sdk_leave_channel"},
    {110, metric::kRtc, "invite_join_rtc"},
    {111, metric::kRtc, "kick_members"},
    {112, metric::kRtc, "start_record"},
    {113, metric::kRtc, "stop_record"},
    {114, metric::kRtc, "rtc_error"},
    {115, metric::kRtc, "performance_low"},
    {116, metric::kRtc, "performance_normal"},
    {117, metric::kRtc, "net_disconnect"},
    {118, metric::kRtc, "net_reconnect"},
    {119, metric::kRtc, "net_reconnect_suc"},
    {120, metric::kRtc, "first_frame_render"},
    {121, metric::kRtc, "net_changed"},
    {122, metric::kRtc, "apply_link_mic"},
    {123, metric::kRtc, "rtc_live_transcoding_event"},
    {124, metric::kRtc, "report_push_live"},
    {125, metric::kRtc, "report_join_status"},
    {126, metric::kRtc, "report_leave_status"},
    {127, metric::kRtc, "get_rtc_token"},
    {129, metric::kRtc, "get_rtc_token"},
    {130, metric::kRtc, "get_rtc_token"},
    {131, metric::kRtc, "get_rtc_token"},
    {180, metric::kRtcHeart, "rtc_stats"},
    {181, metric::kRtcHeart, "local_video_stats"},
    {182, metric::kRtcHeart, "local_audio_stats"},
    {183, metric::kRtcHeart, "remote_video_stats"},
    {184, metric::kRtcHeart, "remote_audio_stats"},
    {227, metric::kWhiteboard, "create_whiteboard"},
    {228, metric::kWhiteboard, "destroy_whiteboard"},
    {229, metric::kWhiteboard, "start_whiteboard_record"},
    {230, metric::kWhiteboard, "stop_whiteboard_record"},
    {231, metric::kWhiteboard, "pause_whiteboard_record"},
    {232, metric::kWhiteboard, "resume_whiteboard_record"},
    {233, metric::kWhiteboard, "error_event"},
    {333, metric::kChat, "mute_all"},
    {334, metric::kChat, "cancel_mute_all"},
    {335, metric::kChat, "mute_user"},
    {336, metric::kChat, "cancel_mute_user"},
    {437, metric::kRoom, "login"},
    {438, metric::kRoom, "logout"},
    {439, metric::kRoom, "enter_room"},
    {440, metric::kRoom, "leave_room"},
    {540, metric::kPublish, "start_live"},
    {541, metric::kPublish, "rtmp_connect"},
    {542, metric::kPublish, "rtmp_close"},
    {543, metric::kPublish, "net_disconnect"},
    {544, metric::kPublish, "net_reconnect_start"},
    {545, metric::kPublish, "publish_live"},
    {546, metric::kPublish, "video_encoder_init"},
    {547, metric::kPublish, "audio_encoder_init"},
    {548, metric::kPublish, "encoder_low_fps"},
    {549, metric::kPublish, "net_low_fps"},
    {550, metric::kPublish, "pause_live"},
    {551, metric::kPublish, "stop_live"},
    {552, metric::kPublish, "net_reconnect_sucess"},
    {553, metric::kPublish, "error_event"},
    {750, metric::kPlay, "live_play"},
    {751, metric::kPlay, "live_stop"},
    {752, metric::kPlay, "live_connect"},
    {753, metric::kPlay, "live_disconnect"},
    {754, metric::kPlay, "live_reconnect"},
    {755, metric::kPlay, "video_decoder_init"},
    {756, metric::kPlay, "audio_decoder_init"},
    {758, metric::kPlay, "first_frame"},
    {759, metric::kPlay, "delay"},
    {761, metric::kPlay, "live_pause"},
    {762, metric::kPlay, "live_seek"},
    {763, metric::kPlay, "error_event"},
    {764, metric::kPlay, "net_loading_begin"},
    {765, metric::kPlay, "net_loading_end"},
    {801, metric::kLink, "conn_state_change"},
};
// clang-format on
static_assert(std::ranges::is_sorted(kEvents, std::less_equal(), &MetricItem::id));

// Procedure ids are counted apart from event ids: 100 is "test_proc" here and "show_stream" in
// `kEvents`. `Find` needs ascending ids in this table too, and no static_assert checks them here,
// so new rows must be put in their place by hand.
inline constexpr MetricItem kProcedures[] = {{100, metric::kRtc, "test_proc"}};

// Takes the table by reference to keep its size, which the compiler deduces as `n`; the search
// needs it to know the end. The ids must ascend, since the search halves the range at each step.
template <std::size_t n>
constexpr const MetricItem* Find(const MetricItem (&table)[n], std::int32_t id) {
  // Finds the first row whose id isn't smaller than the wanted one, which need not be a match: 128
  // stops at the row of 129, and the comparison below turns that into null. For 802 it is the end,
  // which must be ruled out before `at->id` is read.
  const auto at = std::ranges::lower_bound(table, id, {}, &MetricItem::id);
  return at != std::end(table) && at->id == id ? at : nullptr;
}

/// Nothing for an id that isn't in the table.
constexpr const MetricItem* GetEventInfo(std::int32_t id) { return Find(kEvents, id); }
// Null here makes `ReportTraceEventToRemote` drop the whole report, whereas an unknown event
// merely leaves the event name empty.
constexpr const MetricItem* GetProcedureInfo(std::int32_t id) { return Find(kProcedures, id); }

}  // namespace monitorhub
