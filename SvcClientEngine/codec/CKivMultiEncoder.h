#pragma once

#include <array>

#include "CKivEncoderCreateParam.h"
#include "CKivVideoEncoder.h"
#include "KivEncodeParam.h"
#include "KivEncoderMakers.h"

namespace torva {

// Null when the arguments are.
IKivEncoder* CreateKivMultiEncoder(const KivEncodeParam* param, IKivEncoderSink* sink,
                                   const CKivEncoderCreateParam* create_param);

// One encoder to its owner, several inside: an AV1 encoder for each AV1 stream, an H.264 encoder for each other
// one, a hardware encoder for the top stream where there is one. Each delivers to the sinks for itself.
//
// It takes no lock: its owner serialises all calls.
class CKivMultiEncoder : public CKivVideoEncoder {
public:
    explicit CKivMultiEncoder(const CKivEncoderCreateParam& create_param,
                              const KivEncoderMakers& makers = kKivEncoderMakers);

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
    using Encoders = std::array<KivPtr<IKivEncoder>, kMaxEncodeStreams>;
    using Records = std::array<KivEncodeParam, kMaxEncodeStreams>;

    ~CKivMultiEncoder() override;
    void SplitMultiEncodeParam(const KivEncodeParam& record);
    bool GiveToAV1(const KivEncodeParam& record, int32_t stream, int32_t index);
    void SplitHardware(int32_t* h264_count);
    void SettleAV1(const KivEncodeParam& record, int32_t av1_count);
    void ReleaseAV1Encoders();
    void UpdateBackwardCompat(const KivEncodeParam& record);
    bool MakeBackwardCompat(const KivEncodeParam& record, int32_t stream);
    void FillBackwardCompat(const KivEncodeParam& record, int32_t stream);
    void TraceSplit(const KivEncodeParam& record) const;
    KivPtr<IKivEncoder> Make(KivEncoderMaker maker, const KivEncodeParam& param);
    bool UsesAV1() const { return (m_bEnableAV1 || m_bAV1BackwardCompat) && m_iAV1LayerNum > 0; }

    const KivEncoderMakers m_Makers;
    Encoders m_pH264Encoder;  // all exist from Init on; the first m_iH264LayerNum are in use
    Encoders m_pAV1Encoder;
    KivPtr<IKivEncoder> m_pHardWareEncoder;
    Records m_H264StreamParam{};  // one stream each
    Records m_AV1StreamParam{};
    KivEncodeParam HardWareEncodeParam{};
    bool m_bEnableAV1;
    const bool m_bEnableAV1ForSimul;
    bool m_bAV1BackwardCompat = false;  // one AV1 encoder runs although AV1 is not enabled
    bool m_bHardWareAccelerator;
    bool m_bHardWareEncoderFailed = false;  // never tried again
    int32_t m_iH264LayerNum = 0;
    int32_t m_iAV1LayerNum = 0;
};

}  // namespace torva
