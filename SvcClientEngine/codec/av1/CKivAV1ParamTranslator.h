#pragma once

#include "CKivVideoEncoder.h"
#include "KivEncodeParam.h"
#include "KivSourceInfo.h"
#include "qorenc.h"

namespace torva {

// What a host set on the AV1 encoder.
struct KivAV1Options {
    KivSourceInfo m_SourceInfo{};
    int32_t m_nAv1EncoderSpeed = -1;  // -1: by source and bit rate
    bool m_bEnableAV1RGBEncoding = false;
    bool m_bAV1VideoSimulcast = false;
};

// The pictures that arrive.
struct KivAV1Source {
    uint32_t width = 1280;
    uint32_t height = 720;
    float frame_rate = 30;
};

// Turns the encode parameter record into the parameters of the AV1 library, for the pictures that really
// arrive. It knows neither the library nor a lock.
class CKivAV1ParamTranslator {
public:
    void SetRecord(const KivEncodeParam& record);
    // Leaves those parameters as they are that only some sources set.
    void Translate(const KivAV1Source& source, const KivAV1Options& options,
                   const KivVideoStrategies& strategies, AV1ParamBlock& params);

    const KivEncodeParam& FittedRecord() const { return m_Fitted; }  // turned as the pictures are
    uint32_t Bitrate() const { return static_cast<uint32_t>(m_bitrate); }

private:
    uint32_t GetSpeedSetting(const KivAV1Options& options) const;
    void SetSourceValues(int32_t source_type, bool sharing_strategy, AV1ParamBlock& params) const;

    KivEncodeParam m_Record{};  // as it was set
    KivEncodeParam m_Fitted{};
    int32_t m_bitrate = 0;
};

}  // namespace torva
