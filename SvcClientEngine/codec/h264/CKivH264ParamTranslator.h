#pragma once

#include <algorithm>
#include <array>

#include "CKivVideoEncoder.h"
#include "KivEncodeParam.h"
#include "KivSourceInfo.h"
#include "KivSourceTag.h"
#include "KivSpeaker.h"
#include "cobh264.h"

namespace torva {

// What a host set on the H.264 encoder.
struct KivH264Options {
    uint32_t m_dwAppType = 0;  // non-zero: pictures are neither measured nor filtered
    uint8_t entropy_mode = 0;  // only kept: the profiles decide
    bool m_bSimulcastAVC = false;
    bool adaptive_frame_rate = false;
    bool m_bDisableQStar = false;
    bool downsampling = false;
    KivSourceInfo m_SourceInfo{};
    int32_t as_strategy = 1;
    uint32_t m_uTemporalLayerNum = 0;  // 0: chosen by the frame rate
    uint16_t m_iMultipleThreadIdc = 1;
};

// The pictures that arrive.
struct KivH264Input {
    uint32_t width = 0;
    uint32_t height = 0;
    float frame_rate = 30;
};

// Turns the encode parameter record into the parameters of the H.264 codec library, for the pictures that
// really arrive. It knows neither the codec nor a lock; suggestions and some parameters carry over from one
// translation to the next.
class CKivH264ParamTranslator {
public:
    explicit CKivH264ParamTranslator(KivSpeaker speaker) : m_Speaker(speaker) {}

    // The presets of a new encoder.
    void Reset(const KivEncodeParam& record);
    void SetRecord(const KivEncodeParam& record);
    void Translate(const KivH264Input& input, const KivH264Options& options,
                   const KivVideoStrategies& strategies, bool regions_seen);
    // Takes the codec's wish for another frame rate of one layer; true: translate again.
    bool GetSuggestFPS(const CodecFrameRateSuggestion& suggestion, int32_t layer);

    const KivEncodeParam& Record() const { return m_Record; }  // as it was set
    const KivEncodeParam& FittedRecord() const { return m_Fitted; }
    const CodecEncodeParam& CodecParam() const { return m_SvcEncodingParam; }
    void SetImmersiveSwitch(bool on) { m_SvcEncodingParam.immersive_switch = on; }
    void LeaveSvcKind() { m_SvcEncodingParam.svc_kind = 0; }
    uint32_t SuggestedFrameRate(uint32_t layer) const {
        return m_SuggestedFrameRates[layer % kMaxEncodeStreams];
    }
    // Not for screen sharing, whose codec chooses among the pictures itself.
    bool WantsFrameRateFilter() const { return m_bFilter; }

private:
    void RaiseMaxBitrates(int32_t source_type);
    void FillSharingLayers(const KivH264Input& input);
    void FillLayers(const KivH264Input& input, int32_t source_type);
    void FillLayerRates(int32_t stream, int32_t source_type);
    void LeaveOutFrom(int32_t stream, const KivH264Input& input, int32_t source_type);
    void TrimVidArray(int32_t stream);
    void ChooseFrameRates(const KivH264Input& input, const KivH264Options& options);
    float ApplySuggestions(int32_t source_type);
    void ChooseLayerFrameRates();
    void PresetSharing(const KivH264Options& options);
    void PresetVideo(int32_t source_type);
    void ChooseSlices(uint16_t threads);
    void ApplyVideoStrategy(const KivH264Options& options, const KivVideoStrategies& strategies,
                            bool regions_seen);
    void TraceRecord() const;
    void TraceResult(int32_t source_type) const;

    // As many as the codec knows.
    static int32_t ForcedTemporalLayers(const KivH264Options& options) {
        return static_cast<int32_t>(std::min(options.m_uTemporalLayerNum, 4u));
    }
    // Streams that the codec has room for.
    int32_t CodedStreams() const { return std::min(m_Fitted.mode_num, kCodecMaxSpatialLayers); }

    const KivSpeaker m_Speaker;
    KivEncodeParam m_Record{};  // as it was set
    // What a translation makes of it: sizes follow the pictures, receivers of streams that are left out go to
    // the largest one that is coded.
    KivEncodeParam m_Fitted{};
    CodecEncodeParam m_SvcEncodingParam{};
    std::array<int32_t, kMaxEncodeStreams> m_SuggestedFrameRates{};
    bool m_bQStarActive = false;
    int32_t m_iActualFrameRate = 0;
    bool m_bFilter = true;
};

}  // namespace torva
