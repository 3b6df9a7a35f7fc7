#pragma once

#include <array>
#include <bitset>
#include <optional>

#include "CKivEncoderCreateParam.h"
#include "CKivKeptOptions.h"
#include "CKivVideoEncoder.h"
#include "KivEncodeParam.h"

namespace torva {

// Null when the arguments are.
IKivEncoder* CreateKivMultiEncoder(const KivEncodeParam* param, IKivEncoderSink* sink,
                                   const CKivEncoderCreateParam* create_param);

// Makes an initialised encoder with one reference for the caller, or null.
using KivEncoderMaker = IKivEncoder* (*)(const KivEncodeParam* param, IKivEncoderSink* sink);
struct KivEncoderMakers {
    KivEncoderMaker h264;
    KivEncoderMaker av1;
    KivEncoderMaker hardware;
};

// One encoder to its owner, several inside: an AV1 encoder for each AV1 stream, an H.264 encoder for each other
// one, a hardware encoder for the top stream where there is one. Each delivers to the sinks for itself.
//
// It takes no lock: its owner serialises all calls.
class CKivMultiEncoder : public CKivVideoEncoder {
public:
    CKivMultiEncoder(const CKivEncoderCreateParam& create_param, const KivEncoderMakers& makers);

    KivResult Init(const KivEncodeParam* param, IKivEncoderSink* sink) override;
    KivResult Uninit() override;
    KivResult GetCodecType(uint32_t* codec_type) override;
    KivResult SetDataSink(IKivDataSink* sink) override;
    KivResult SetEncodeParam(const KivEncodeParam* param) override;
    KivResult EncodeFrame(IKivVideoSample* sample) override;
    KivResult EncodeKeyFrame(uint32_t flag, int32_t layer) override;
    KivResult SetOption(uint32_t option, const void* value) override;
    KivResult GetOption(uint32_t option, void* value) override;

private:
    // What tells one stream from another for its receivers.
    struct Stream {
        int32_t index;
        uint32_t resolution;

        bool operator==(const Stream&) const = default;
    };
    // One encoder inside and its part of the record: one stream, or none while it rests.
    struct Coder {
        KivPtr<IKivEncoder> encoder;
        KivEncodeParam param{};
        std::optional<Stream> stream;  // that its last record gave it
        uint32_t failures = 0;         // of the encoder
    };
    using Coders = std::array<Coder, kMaxEncodeStreams>;
    using Streams = std::bitset<kMaxEncodeStreams>;

    ~CKivMultiEncoder() override;
    void SplitMultiEncodeParam(const KivEncodeParam& record);
    Streams SplitAV1(const KivEncodeParam& record);
    bool GiveToAV1(const KivEncodeParam& record, int32_t stream, size_t index);
    bool GiveToBackwardCompat(const KivEncodeParam& record, int32_t stream);
    void GiveToH264(const KivEncodeParam& record, int32_t stream, bool top);
    void SettleHardware(const KivEncodeParam& record);
    void TraceSplit(const KivEncodeParam& record) const;
    bool Make(Coder& coder, KivEncoderMaker maker);
    static std::optional<Stream> GetStream(const KivEncodeParam& part);
    static KivResult Update(Coder& coder);
    bool UsesAV1() const { return (m_bEnableAV1 || m_bAV1BackwardCompat) && m_iAV1LayerNum > 0; }

    const KivEncoderMakers m_Makers;
    Coders m_H264;  // all have encoders from Init on; the first m_iH264LayerNum have streams
    Coders m_AV1;   // the first m_iAV1LayerNum have streams
    Coder m_HardWare;
    CKivKeptOptions m_KeptOptions;
    bool m_bEnableAV1;
    const bool m_bEnableAV1ForSimul;
    bool m_bAV1BackwardCompat = false;  // one AV1 encoder runs although AV1 is not enabled
    bool m_bHardWareAccelerator;
    bool m_bHardWareEncoderFailed = false;  // never tried again
    int32_t m_iH264LayerNum = 0;
    int32_t m_iAV1LayerNum = 0;
    int32_t m_nAV1Speed = 0;
};

}  // namespace torva
