#pragma once

#include <aom/aom_encoder.h>

#include <cstdint>
#include <span>

#include "CPictureClock.h"
#include "qorenc.h"

// One libaom context in real-time mode. Whatever libaom refuses is thrown; such a coder is of no more use.
class CAV1Coder {
public:
    // What a context keeps for life. Another size in a running one corrupts libaom's memory.
    struct Format {
        uint32_t width;
        uint32_t height;
        bool rgb;
        bool screen;
        uint32_t temporal_layers;  // 1 or 2
        uint32_t threads;
        bool operator==(const Format&) const = default;
    };
    struct Rate {  // kbit/s
        uint32_t base;
        uint32_t total;  // with the upper temporal layer
        bool operator==(const Rate&) const = default;
    };

    struct Speed {  // from 6, thorough, to 10
        int base;
        int upper;  // of the upper temporal layer
    };

    CAV1Coder(const Format& format, const Rate& rate);
    CAV1Coder(const CAV1Coder&) = delete;
    ~CAV1Coder();

    const Format& GetFormat() const { return m_format; }
    void SetRate(const Rate& rate);

    struct Coded {
        std::span<const uint8_t> bytes;  // a temporal unit, until the next call; empty: nothing was coded
        bool key;
        uint32_t number;  // since the last key frame
        uint32_t temporal_id;
        uint32_t quantiser;  // 0 to 63
        uint64_t distance;   // at which pictures come, 90000 a second
    };
    Coded Encode(const AV1Picture& picture, uint64_t time_stamp, bool key, const Speed& speed);

private:
    void Check(aom_codec_err_t result);
    void Control(int id, auto value) { Check(aom_codec_control(&m_codec, id, value)); }
    void SetUp();
    void SetLayerRates();
    void SetSpeed(int speed);
    void ChooseLayer(uint32_t temporal_id);
    aom_image_t Wrap(const AV1Picture& picture) const;

    const Format m_format;
    Rate m_rate;
    double m_ahead = 0;  // kbit that a line of this rate has yet to carry when the next picture comes
    int m_speed = 0;
    aom_codec_enc_cfg_t m_config{};
    aom_codec_ctx_t m_codec{};
    CPictureClock m_clock;
    uint32_t m_next = 0;  // number of the next picture
};
