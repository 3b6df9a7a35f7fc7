#include "CKivH264SvcParser.h"

#include "KivLog.h"
#include "KivNalHeader.h"
#include "KivOptionValue.h"

namespace torva {

CKivH264SvcParser::~CKivH264SvcParser() {
    KivLog(3, "CKivH264SvcParser::~CKivH264SvcParser begin");
    CKivH264SvcParser::Uninit();
    KivLog(2, "CKivH264SvcParser::~CKivH264SvcParser end");
}

KivResult CKivH264SvcParser::Init(uint32_t video_type, uint32_t codec_type, uint32_t hardware,
                                  IKivVideoDecoderSink* sink) {
    KivLog(2, "CKivH264SvcParser::Init, codecType:", codec_type);
    if (hardware == 1) return ZEL_E_INVALIDARG;
    Guard guard(m_Lock);
    if (m_bInitialized) return ZEL_S_OK;
    m_pSink = sink;
    KivResult result = createParser();
    if (result == ZEL_S_OK) result = InitParser(video_type, codec_type);
    if (result != ZEL_S_OK) UninitParser();
    m_bInitialized = result == ZEL_S_OK;
    return result;
}

KivResult CKivH264SvcParser::Uninit() {
    Guard guard(m_Lock);
    UninitParser();
    m_pSink = nullptr;
    m_bInitialized = false;
    KivLog(2, "CKivH264SvcParser::Unint end");
    return ZEL_S_OK;
}

KivResult CKivH264SvcParser::Reset(uint32_t video_type, uint32_t codec_type, uint32_t hardware) {
    if (hardware == 1) return ZEL_E_INVALIDARG;
    Guard guard(m_Lock);
    const int32_t closed = UninitParser();
    KivLog(2, "CKivH264SvcParser::Reset UninitParser, ret=", closed);
    const KivResult created = createParser();
    KivLog(2, "CKivH264SvcParser::Reset createParser, ret=", created);
    const KivResult result = InitParser(video_type, codec_type);
    KivLog(2, "CKivH264SvcParser::Reset InitParser, ret=", result);
    if (result != ZEL_S_OK) m_pDecoder.Destroy();
    m_bInitialized = result == ZEL_S_OK;
    return result;
}

KivResult CKivH264SvcParser::SetOption(uint32_t option, const void* value) {
    struct Translation {
        uint32_t option;
        int32_t codec_option;
    };
    static constexpr Translation kTranslations[] = {
        {DECODER_CONFIG_FRAME_NUM, DECODER_OPTION_FRAME_NUM},
        {DECODER_CONFIG_ERROR_CON_IDC, DECODER_OPTION_ERROR_CON_IDC},
        {DECODER_CONFIG_PARSER_FIRST, DECODER_OPTION_PARSER_FIRST},
        {DECODER_CONFIG_PARSER_FIRST + 1, DECODER_OPTION_PARSER_FIRST + 1},
        {DECODER_CONFIG_PARSER_LAST, DECODER_OPTION_PARSER_LAST}};
    Guard guard(m_Lock);
    if (!m_pDecoder) return ZEL_E_POINTER;
    if (!value) return ZEL_E_INVALIDARG;
    KivLog(3, "CKivH264SvcParser::SetOption,id=", option, ",option=", As<uint32_t>(value));
    for (const Translation& translation : kTranslations) {
        if (translation.option == option) {
            return static_cast<KivResult>(m_pDecoder->SetParam(translation.codec_option, value));
        }
    }
    return ZEL_S_OK;
}

KivResult CKivH264SvcParser::DecodeFrame(uint32_t time_stamp, const uint8_t* data, int32_t length,
                                         uint8_t* units_out, uint8_t) {
    const KivPtr<IKivDecoder> self(this);  // until the lock is free
    Guard guard(m_Lock);
    if (const KivResult result = CheckInput(data, length); result != ZEL_S_OK) return result;
    const CKivCodecDecoderHolder::Use use(m_pDecoder);

    CodecParseInfo info;
    if (const int32_t state = Parse(time_stamp, data, length, info); state != 0) {
        return HandleParseError(state, time_stamp);
    }
    if (info.nal_count <= 0) return ZEL_S_OK;
    if (std::exchange(m_bInError, false)) {
        KivLog(2, "CKivH264SvcParser::DecodeFrame DecodeParser recovered, ts=", time_stamp);
    }
    ScanForParamSets(info);

    const auto output_time = static_cast<uint32_t>(info.output_time_stamp);
    const KivVideoFormat format{kKivParseOnly,
                                static_cast<uint32_t>(info.iSpsWidthInPixel),
                                static_cast<uint32_t>(info.iSpsHeightInPixel),
                                0,
                                output_time,
                                0,
                                0};
    const uint8_t* unit = info.nal_units;
    for (int32_t i = 0; i < info.nal_count; ++i) {
        const auto unit_length = static_cast<uint32_t>(info.nal_lengths[i]);
        KivLog(4, "CKivH264SvcParser::DecodeFrame, OnDecoded timestamp=", output_time, ", len=", unit_length);
        if (!Tell(&IKivVideoDecoderSink::OnParsedNalUnit, &format, unit, unit_length, i == info.nal_count - 1))
            break;
        unit += unit_length;
    }
    if (units_out) *units_out = 1;
    return ZEL_S_OK;
}

// A picture that is only not complete yet is no failure.
KivResult CKivH264SvcParser::HandleParseError(int32_t state, uint32_t time_stamp) {
    if (state & CODEC_STATE_FRAME_PENDING) return ZEL_S_OK;
    if (!std::exchange(m_bInError, true)) {
        KivLog(2, "CKivH264SvcParser::DecodeFrame DecodeParser return error hr=", state, ", ts=", time_stamp);
    }
    KivLogEvery(30, 0, "CKivH264SvcParser::HandleParseError, ", state);
    return ZEL_E_FAIL;
}

void CKivH264SvcParser::ScanForParamSets(const CodecParseInfo& info) const {
    if (get_external_trace_mask() < 2) return;
    const uint8_t* unit = info.nal_units;
    uint32_t seen = 0;
    for (int32_t i = 0; i < info.nal_count; unit += info.nal_lengths[i++]) {
        seen |= 1u << GetNalTypeAfterStartCode(unit, info.nal_lengths[i]);
    }
    constexpr uint32_t sps_and_pps = 1u << 7 | 1u << 8;
    if ((seen & sps_and_pps) == sps_and_pps) {
        KivLog(2, "CKivH264SvcParser::ScanForParamSets, will reset decoder, width=", info.iSpsWidthInPixel,
               ", height=", info.iSpsHeightInPixel);
    }
}

uint8_t CKivH264SvcParser::GetNalTypeAfterStartCode(const uint8_t* bytes, int32_t length) {
    int32_t position = 0;
    while (position < length && bytes[position] == 0) ++position;
    if (length - position < 3 || bytes[position] != 1) return 0;
    return GetNalUnitType(bytes + position + 1);
}

}  // namespace torva
