#include "CKivHWMetadata.h"

#include <algorithm>

#include "KivOptionValue.h"
#include "KivSetOverlapPosition.h"
#include "KivSpeaker.h"

namespace torva {

KivResult CKivHWMetadata::SetOption(uint32_t option, const void* value) {
    switch (option) {
        case ENCODER_CONFIG_OVERLAP_POS:
            return value ? SetPosition(As<KivOverlapPosition>(value)) : ZEL_E_INVALIDARG;
        case ENCODER_CONFIG_IMMERSIVE_SWITCH:
            if (!value) return ZEL_E_INVALIDARG;
            if (!GetCodec()) return ZEL_E_FAIL;
            GetCodec()->SetParam(ENCODER_OPTION_IMMERSIVE_SWITCH, value);
            return ZEL_S_OK;
        case ENCODER_CONFIG_SEI_RECT_INFO:
            if (!value) return ZEL_E_INVALIDARG;
            if (GetCodec()) SetMask(As<CodecImmersiveRecord>(value));
            return ZEL_S_OK;
        case ENCODER_CONFIG_SEI_META_INFO:
            if (GetCodec()) SetRegions(value ? As<CodecROIRecord>(value) : CodecROIRecord{});
            return ZEL_S_OK;
        case ENCODER_CONFIG_VIEW_INFO:
            if (GetCodec()) GetCodec()->SetParam(ENCODER_OPTION_VIEW_INFO, value);
            return ZEL_S_OK;
        default:
            return ZEL_S_OK;
    }
}

KivResult CKivHWMetadata::SetPosition(const KivOverlapPosition& value) {
    if (!GetCodec()) return ZEL_E_FAIL;
    const int32_t result = KivSetOverlapPosition(*GetCodec(), value);
    KivLog(3, m_name, "::SetOption() [SEI_RECT_INFO] x=", value.x, " y=", value.y, " w=", value.width,
           " h=", value.height, " shareW=", value.share_width, " shareH=", value.share_height,
           " m_pEncodeSEI= ", static_cast<const void*>(GetCodec()), " res=", result, KivThis{m_owner});
    return result == 0 ? ZEL_S_OK : ZEL_E_FAIL;
}

void CKivHWMetadata::SetMask(const CodecImmersiveRecord& value) {
    const CodecImmersivePosition no_position{};
    const CodecImmersiveMask no_mask{};
    const CodecImmersiveRecord record{value.kind, value.position ? value.position : &no_position,
                                      value.mask ? value.mask : &no_mask};
    GetCodec()->SetParam(ENCODER_OPTION_IMMERSIVE_RECORD, &record);
    KivLog(3, m_name, "::SetOption() [SEI_RECT_INFO] ESeiMsgType =", record.kind,
           " iMaskWidth =", record.mask->width, " iMaskHeight =", record.mask->height, KivThis{m_owner});
}

void CKivHWMetadata::SetRegions(CodecROIRecord value) {
    constexpr uint32_t kMaxRegions = 9;
    value.count = value.rects ? std::min(value.count, kMaxRegions) : 0;
    GetCodec()->SetParam(ENCODER_OPTION_REGIONS, &value);
}

std::span<const KivSeiUnit> CKivHWMetadata::TakeUnits(bool view_info, const char* encode_frame) {
    m_units = {};
    if (!GetCodec()) return {};
    const auto take = [&](size_t place, CodecEncoderOption option) {
        CodecSeiUnit unit{};
        GetCodec()->GetParam(option, &unit);
        m_units[place] = CKivVideoSEIEncoder::CopySEIPayload(unit, m_buffers[place]);
    };
    take(0, ENCODER_OPTION_META_INFO_UNIT);
    take(1, ENCODER_OPTION_RECT_INFO_UNIT);
    KivLog(3, encode_frame, " [SEI_RECT_INFO]  pSeiNal.iNalSize = ", m_units[1].length, KivThis{m_owner});
    if (view_info) take(2, ENCODER_OPTION_VIEW_INFO_UNIT);
    return m_units;
}

}  // namespace torva
