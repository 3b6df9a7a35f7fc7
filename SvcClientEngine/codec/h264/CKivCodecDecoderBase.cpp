#include "CKivCodecDecoderBase.h"

namespace torva {

KivResult CKivCodecDecoderBase::GetOption(uint32_t option, void* value) {
    Guard guard(m_Lock);
    if (!m_pDecoder) return ZEL_E_POINTER;
    if (!value) return ZEL_E_INVALIDARG;
    switch (option) {
        case DECODER_VALUE_STATISTICS:
            return static_cast<KivResult>(m_pDecoder->GetParam(DECODER_OPTION_STATISTICS, value));
        case DECODER_VALUE_PROFILE:
            return static_cast<KivResult>(m_pDecoder->GetParam(DECODER_OPTION_PROFILE, value));
        default:
            return ZEL_S_OK;
    }
}

KivResult CKivCodecDecoderBase::GetCodecType(uint32_t* codec_type) {
    if (!codec_type) return ZEL_E_POINTER;
    *codec_type = m_eCodecType;
    return ZEL_S_OK;
}

KivResult CKivCodecDecoderBase::IsHWDecoder(uint32_t* hardware) {
    if (!hardware) return ZEL_E_POINTER;
    *hardware = 0;
    return ZEL_S_OK;
}

KivResult CKivCodecDecoderBase::CheckInput(const uint8_t* data, int32_t length) const {
    if (!m_pSink) return ZEL_E_INVALIDARG;
    if (!m_pDecoder) return ZEL_E_POINTER;
    if (!data || length <= 0) return ZEL_E_INVALIDARG;
    return m_pSampleAllocator ? ZEL_S_OK : ZEL_E_OUTOFMEMORY;
}

bool CKivCodecDecoderBase::ReportColor() {
    constexpr uint8_t unspecified = 2;
    CodecVideoSignal signal{};
    if (m_pDecoder->GetParam(DECODER_OPTION_VIDEO_SIGNAL, &signal) != 0 || !signal.present) return true;
    KivColorDescription color{signal.present, signal.full_range, signal.colour_description_present,
                              unspecified,    unspecified,       unspecified};
    if (signal.colour_description_present) {
        color.primaries = static_cast<uint8_t>(signal.colour_primaries);
        color.transfer = static_cast<uint8_t>(signal.transfer_characteristics);
        color.matrix = static_cast<uint8_t>(signal.matrix_coefficients);
    }
    return Tell(&IKivVideoDecoderSink::OnDecodeColorInfo, &color);
}

}  // namespace torva
