#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include <x264.h>

#include "CChangeMeter.h"
#include "CPictureScaler.h"
#include "CRateControl.h"
#include "CTrace.h"

// Units back to back, each behind a start code of four bytes.
struct UnitGroup {
    uint8_t* data = nullptr;
    std::span<int32_t> lengths;
};

struct StreamSettings {
    // These need a new instance of the encoder, and so a key picture.
    struct Format {
        int32_t width = 0;
        int32_t height = 0;
        int32_t profile = 0;
        bool cabac = false;
        bool adaptive_quant = false;
        int32_t threads = 1;  // each codes a slice
        bool operator==(const Format&) const = default;
    } format;

    struct Slices {
        int32_t count = 1;
        int32_t size = 0;  // bytes; 0: no limit
        bool operator==(const Slices&) const = default;
    } slices;

    // How many pictures back one may refer to. An encoder that keeps a number in between goes on.
    struct References {
        int32_t needed = 1;   // by the temporal layers
        int32_t wanted = 1;   // by recovery, too; each takes the memory of a picture
        int32_t allowed = 1;  // by the level
    } references;

    int32_t level = 0;
    int32_t stride = 1;           // one of so many pictures is coded
    int32_t key_interval = 0;     // pictures; 0: none
    int32_t fixed_quantiser = 0;  // 0: by rate control
    bool recovery = false;        // long-term references may spare a key picture
    RateTarget rate;

    // Sets references and level: the one that is asked for, or a higher one where the stream needs it.
    void ChooseLevel(int32_t asked);
};

// The picture that all layers are made from.
struct SourceInfo {
    int32_t width;
    int32_t height;
    int64_t time_stamp;  // milliseconds
    PictureChange change;
    std::span<const CodecRect> regions;  // get finer quantisers
};

enum class KeyReason { None, Start, ParameterChange, LayerChange, Periodic, Request, Count };

// Codes one spatial layer: its temporal layers, its rate, its references.
class CStreamCoder {
public:
    enum class Result { Failed, Skipped, Coded };

    struct Picture {
        int32_t frame_type = CODEC_FRAME_INVALID;
        int32_t temporal_id = 0;
        int32_t quantiser = 0;
        int32_t size = 0;
        UnitGroup units;
    };

    CStreamCoder(int32_t layer, const CTrace& trace) : m_layer(layer), m_trace(trace) {}
    CStreamCoder(const CStreamCoder&) = delete;
    CStreamCoder& operator=(const CStreamCoder&) = delete;

    // Opens the encoder when there is none, or when the format changed; everything else changes in place.
    bool Configure(const StreamSettings& settings, KeyReason reason_to_start);
    void Close() { m_encoder.reset(); }
    bool IsOpen() const { return m_encoder != nullptr; }

    void RequestKeyPicture(KeyReason reason);
    bool IsKeyPictureDue() const { return m_keyReason != KeyReason::None; }
    // The receiver has nothing intact after the picture with this number; -1: after the last confirmed one.
    void Recover(uint32_t idr_pic_id, int32_t frame_num);
    void Confirm(uint32_t idr_pic_id, int32_t frame_num);

    // `picture` has this layer's size. The units stay valid until the next call.
    Result Encode(const PictureView& picture, const SourceInfo& source, Picture& output);

    const StreamSettings& Settings() const { return m_settings; }
    // What a key picture needs in front of it.
    UnitGroup ParameterSets() { return {m_parameterSets.data(), m_parameterSetLengths}; }
    uint32_t KeyPictures(KeyReason reason) const { return m_keyPictures[static_cast<size_t>(reason)]; }
    uint32_t Recoveries() const { return m_recoveries; }

private:
    struct CloseEncoder {
        void operator()(x264_t* encoder) const { x264_encoder_close(encoder); }
    };

    bool NeedsEncoder(const StreamSettings& old) const;
    bool Open();
    void ResetRateControl();
    bool ApplyTools();
    bool ReadParameterSets();
    void WriteParameterSets();
    int32_t NextTemporalId() const;
    int64_t FindPicture(uint32_t idr_pic_id, int32_t frame_num) const;
    void LimitReferences(int32_t temporal_id);
    float* RegionOffsets(const SourceInfo& source, int32_t quantiser);
    UnitGroup FinishUnits(std::span<const x264_nal_t> units, bool idr, int32_t temporal_id);
    void RememberPicture(bool idr, int32_t temporal_id);

    const int32_t m_layer;
    const CTrace& m_trace;
    StreamSettings m_settings;
    std::unique_ptr<x264_t, CloseEncoder> m_encoder;
    int32_t m_references = 0;  // that the encoder keeps
    CRateControl m_rateControl;
    int64_t m_lastTimeStamp = 0;
    PictureChange m_change;  // since the last coded picture

    std::vector<uint8_t> m_sps;  // unescaped
    std::vector<uint8_t> m_pps;  // as the encoder wrote it, without start code
    std::vector<uint8_t> m_parameterSets;
    std::array<int32_t, 2> m_parameterSetLengths{};
    int32_t m_maxFrameNum = 0;

    // Pictures are numbered from the start of the encoder; -1: none.
    int64_t m_next = 0;
    int64_t m_lastKey = -1;
    std::array<int64_t, kMaxTemporalLayers> m_lastOfLayer{};
    int64_t m_confirmed = -1;
    uint32_t m_baseHistory = 0;  // bit n: the picture n before the last one belongs to the base layer
    uint32_t m_idrPicId = 0;
    bool m_extraBase = false;  // the next picture belongs to the base layer, whatever its place
    KeyReason m_keyReason = KeyReason::None;

    std::array<uint32_t, static_cast<size_t>(KeyReason::Count)> m_keyPictures{};
    uint32_t m_recoveries = 0;
    std::vector<float> m_regionOffsets;
    std::vector<uint8_t> m_plainUnit;
    std::vector<uint8_t> m_units;
    std::vector<int32_t> m_unitLengths;
};
