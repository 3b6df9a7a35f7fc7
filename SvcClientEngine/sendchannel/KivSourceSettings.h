#pragma once

#include <atomic>
#include <cstdint>

#include "KivContentType.h"
#include "KivSourceInfo.h"
#include "KivVideoFormat.h"
#include "ZELIdentity.h"

namespace torva {

// What hosts set and several parts of a send channel read. Each value stands for itself.
struct KivSourceSettings {
    explicit KivSourceSettings(uint32_t id) : source_id(id) {}

    std::atomic<uint32_t> source_id;
    std::atomic<int32_t> source_type{KIV_SOURCE_VIDEO};
    std::atomic<uint64_t> identity{uint64_t{zel::ZelSessionNone} << 32};  // as ZELIdentity has it in one number
    std::atomic<uint32_t> app_type{0};     // others than 0 send to a transport, without encode control
    std::atomic<uint32_t> config_kind{7};  // of KivSourceChannelConfig
    std::atomic<uint32_t> output_kind{zel::ZelEncodedStream};  // of its first output
    std::atomic<bool> started{false};
    std::atomic<bool> suspended{false};  // drops all pictures
    std::atomic<bool> rotation_in_time_stamp{false};
    std::atomic<bool> denoise_disabled{false};
    std::atomic<bool> lanczos{false};
    std::atomic<bool> wants_encoder_statistics{false};
    std::atomic<bool> high_fidelity_share{false};
    std::atomic<bool> resolution_follows_uplink{false};  // of a shared screen in H.264
    std::atomic<uint32_t> scene_change_type{~0u};
    std::atomic<uint32_t> av1_speed_word{0};    // for the statistics: the last two speeds
    std::atomic<uint32_t> share_dpc_status{0};  // for the notify sink; 0: nothing new
    std::atomic<uint64_t> share_dpc_time{0};    // ms

    // What decides on the codec
    std::atomic<bool> enable_av1{false};
    std::atomic<bool> av1_vetoed{false};  // by the machine's performance
    std::atomic<bool> av1_share_vetoed{false};
    std::atomic<bool> all_take_av1{false};  // of the receivers
    std::atomic<bool> some_take_av1{false};
    std::atomic<bool> av1_missing{false};    // no encoder could be made since sending began
    std::atomic<bool> will_send_av1{false};  // the decision, but for the subscription
    std::atomic<bool> av1_rgb_wanted{false};
    std::atomic<bool> hardware{false};
    std::atomic<bool> hardware_failed{false};  // for good
    std::atomic<uint32_t> content_type{KIV_CONTENT_TEXT};

    zel::ZELIdentity Identity() const {
        zel::ZELIdentity value;
        value.SetIdentity(identity);
        return value;
    }
    bool IsCamera() const { return source_type == KIV_SOURCE_VIDEO; }
    bool IsSharing() const {
        const int32_t type = source_type;
        return type == KIV_SOURCE_SHARE || type == KIV_SOURCE_SHARE_HIGH_FPS;
    }
    // For a camera every receiver must take it, of a shared screen's one is enough.
    bool IsAV1Subscribed() const { return (IsCamera() && all_take_av1) || (IsSharing() && some_take_av1); }
};

}  // namespace torva
