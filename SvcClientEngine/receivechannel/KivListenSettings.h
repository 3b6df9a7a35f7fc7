#pragma once

#include <atomic>
#include <cstdint>

#include "KivEncodeParam.h"
#include "KivEncodedUnit.h"
#include "KivVideoFormat.h"
#include "ZELIdentity.h"

namespace torva {

constexpr uint32_t kUnknownCsi = 0xFFFFFFFF;

// What the host set, and what all parts of a receive channel know of the stream. Each value stands for itself.
struct KivListenSettings {
    explicit KivListenSettings(uint32_t id) : source_id(id) {}

    std::atomic<uint32_t> source_id;
    std::atomic<uint32_t> vid{0};
    std::atomic<uint64_t> identity{uint64_t{zel::ZelSessionNone} << 32};  // as ZELIdentity has it in one number
    std::atomic<bool> is_share{false};
    std::atomic<uint32_t> render_block_timeout{5000};  // ms
    std::atomic<bool> super_resolution{false};
    std::atomic<bool> super_resolution_1pt5{false};
    std::atomic<bool> force_key_frames{false};
    std::atomic<bool> smooth_play{false};
    std::atomic<bool> external_decoder{false};
    std::atomic<uint32_t> hardware_codecs{0};  // a bit for each KivCodecType
    std::atomic<uint32_t> buffer_frames{90};
    std::atomic<uint32_t> min_buffer_ms{0};
    std::atomic<uint32_t> key_frame_gap_for_test{0};  // ms; 0: the usual

    // What the decoder is told, before its next picture
    std::atomic<uint32_t> video_type{zel::ZelI420};
    std::atomic<bool> p2p{false};
    std::atomic<bool> roi{false};
    std::atomic<bool> content_sei{false};
    std::atomic<int64_t> codec_option{-1};         // -1: the library's own
    std::atomic<uint32_t> error_concealment{1};    // as the host said it
    std::atomic<bool> concealment_by_host{false};  // else the content decides
    std::atomic<uint32_t> concealment_mode{7};     // 0: damaged pictures aren't shown
    std::atomic<uint32_t> decoder_settings{1};     // counts their changes

    // The stream
    std::atomic<uint32_t> codec_type{KIV_CODEC_H264};
    std::atomic<uint32_t> ware_type{0};  // 1: decoded in hardware
    std::atomic<bool> has_decoder{false};
    std::atomic<uint32_t> csi{kUnknownCsi};
    std::atomic<bool> motion_content{false};
    std::atomic<bool> hidden{false};       // decoded, but not shown, to catch up
    std::atomic<uint32_t> relay_flags{0};  // of the last relayed unit

    zel::ZELIdentity Identity() const {
        zel::ZELIdentity value;
        value.SetIdentity(identity);
        return value;
    }
    // Some hosts relay units only to keep the decoder up to date.
    bool HidesRelayed() const { return (relay_flags & 8) != 0; }
    bool WantsHardware() const { return codec_type < 32 && (hardware_codecs >> codec_type & 1) != 0; }
    const char* Tag() const { return is_share ? "[ScreenShare]" : "[Video]"; }
    void TellDecoder() { ++decoder_settings; }
};

}  // namespace torva
