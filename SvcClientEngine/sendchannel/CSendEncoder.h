#pragma once

#include <array>
#include <atomic>

#include "CEncoderLock.h"
#include "CEncoderRequests.h"
#include "CKivVideoEncoder.h"
#include "KivEncodeParam.h"
#include "KivGuarded.h"
#include "KivPtr.h"
#include "KivSourceSettings.h"
#include "KivVideoEncoderFactory.h"

namespace torva {

// Which codec a channel uses now, and what makes it.
struct KivCodecChoice {
    uint32_t codecType = KIV_CODEC_H264;
    bool bHW = false;
};

// A channel's encoder, with all that every new one must be told. Whoever touches the encoder or what is kept
// for it holds the lock; the rest is for any thread.
class CSendEncoder {
public:
    static constexpr uint32_t kNoCodec = 0x10000000;

    // What is set for the encoder. Guarded by the lock.
    struct Settings {
        uint8_t simulcast_avc = true;
        uint8_t simulcast_av1 = false;
        uint8_t entropy_mode = false;
        uint8_t content_detection = false;
        uint8_t adaptive_fps = false;
        uint8_t disable_qstar = false;
        uint16_t threads = 1;
        uint32_t temporal_layers = 0;
        int32_t screen_strategy = 1;
        int32_t av1_speed = -1;
        KivVideoStrategies strategies{};
    };

    CSendEncoder(const KivSourceSettings& source, IKivEncoderSink& sink) : m_source(source), m_sink(sink) {}
    CSendEncoder(const CSendEncoder&) = delete;
    CSendEncoder& operator=(const CSendEncoder&) = delete;

    CEncoderLock& Lock() { return m_lock; }

    // Any thread
    KivCodecChoice DecideCodecXWareType(bool log = false) const;
    uint32_t GetCurrentCodecType() const { return m_exists ? DecideCodecXWareType().codecType : kNoCodec; }
    bool Exists() const { return m_exists; }
    // The record that pictures are encoded by, or will be with the next one.
    KivGuarded<KivEncodeParam>& Param() { return m_param; }
    KivGuarded<KivSourceInfo>& SourceInfo() { return m_source_info; }
    // True once after an encoder was made or told everything anew.
    void SetCreatedMark() { m_created = true; }
    bool TakeCreatedMark() { return m_created.exchange(false); }

    // With the lock held
    IKivEncoder* Get() const { return m_encoder.Get(); }
    Settings& Kept() { return m_kept; }
    // Tells the encoder what was kept, too. ZEL_E_FAIL: there is none.
    KivResult SetOption(KivEncoderOption option, const void* value);
    KivResult SetStrategy(KivVideoStrategy strategy);
    void SetDataSink(IKivDataSink* sink) { m_data_sink = sink; }  // for every encoder
    void BuildDataFlow();
    KivResult CreateEncoder(bool av1_simulcast);
    // Everything kept, and the record.
    void ReapplyEncoderParams();
    // Tells the encoder how to encode from the next picture on. Gives the streams that serve somebody new: he
    // can't decode their next picture unless it is a key frame.
    CEncoderRequests::Streams GiveParam(const KivEncodeParam& param);
    // It was given AV1 streams and codes H.264 in their place, as no AV1 encoder could be made.
    bool LacksAV1() const;
    // Whether AV1 codes shared screens in RGB: what the encoder was told last. False: no change.
    bool SetAV1RGB(bool on);
    bool IsAV1RGB() const { return m_rgb; }
    const KivEncodeParam& GetGiven() const { return m_given; }  // what it encodes by
    // The host's encoder in place of the present one; null: none.
    void AttachEncoder(IKivEncoder* encoder);
    void ReleaseEncoder();

private:
    const KivSourceSettings& m_source;
    IKivEncoderSink& m_sink;
    CEncoderLock m_lock;
    KivPtr<IKivEncoder> m_encoder;
    KivPtr<IKivEncoder> m_made;  // reports to this channel, also while the host has another one in its place
    std::atomic<bool> m_exists{false};
    std::atomic<bool> m_created{false};
    std::atomic<bool> m_av1_in_record{false};  // that the encoder was last given
    IKivDataSink* m_data_sink = nullptr;
    Settings m_kept;
    uint8_t m_rgb = false;
    KivEncodeParam m_given{};  // the record that the encoder has
    KivGuarded<KivEncodeParam> m_param;
    KivGuarded<KivSourceInfo> m_source_info{KivSourceInfo{KIV_SOURCE_VIDEO, 1280, 720, 0}};
};

}  // namespace torva
