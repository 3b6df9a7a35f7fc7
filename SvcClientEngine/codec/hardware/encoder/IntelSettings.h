#pragma once

#include <array>

#include <mfxvideo.h>

#include "CKivHWDriver.h"

namespace torva {

// What the Intel runtime's encoder is told, with the records that extend it. The runtime corrects in place what
// an adapter can't do.
class IntelSettings {
public:
    IntelSettings();  // what a driver starts with: 1280 x 720 in two temporal layers
    IntelSettings(const IntelSettings&) = delete;
    IntelSettings& operator=(const IntelSettings&) = delete;

    void Set(const KivHWSettings& settings, uint16_t version);  // the runtime's minor one
    mfxVideoParam* Get() { return &m_param; }

    void Trace(const char* event, float frame_rate, uint32_t temporal_layers, uint16_t version,
               const void* speaker) const;

private:
    void SetTemporalLayers(uint32_t count);
    void SetQuantisers(const KivHWSettings& settings);
    void Extend(mfxExtBuffer& record);  // once each; it stays

    mfxVideoParam m_param{};
    mfxExtCodingOption m_option{};
    mfxExtCodingOption2 m_option2{};
    mfxExtCodingOption3 m_option3{};
    mfxExtAvcTemporalLayers m_layers{};
    std::array<mfxExtBuffer*, 4> m_extensions{};
};

// The regions of a delivered picture that get finer quantisers, in the coded picture's blocks of 16.
void SetIntelRegions(mfxExtEncoderROI& regions, IKivVideoSample* source, uint32_t source_width,
                     const mfxFrameInfo& coded);

}  // namespace torva
