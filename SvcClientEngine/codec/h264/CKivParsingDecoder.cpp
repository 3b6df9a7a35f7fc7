#include "CKivParsingDecoder.h"

#include "KivCodecTrace.h"

namespace torva {

KivResult CKivParsingDecoder::createParser() {
    const KivResult result = m_pDecoder.Create();
    if (result != ZEL_S_OK) {
        if (result == ZEL_E_OUTOFMEMORY) {
            KivLog(0, m_name, "::createParser(),  Init decode module failed.  ");
        }
        return result;
    }
    KivLog(2, m_name, "::createParser, create parser");
    const KivCodecTraceResult trace = KivTraceCodec(*m_pDecoder.Get(), nullptr);
    KivLog(2, m_name, "::createParser, set parser's trace sink, ret=", trace.sink);
    KivLog(2, m_name, "::createParser, set parser's trace level to INFO, ret=", trace.level);
    return ZEL_S_OK;
}

KivResult CKivParsingDecoder::InitParser(uint32_t video_type, uint32_t codec_type) {
    if (!m_pDecoder) return ZEL_E_FAIL;
    KivLog(2, m_name, "::InitParser,video type=", video_type, ",CodeType=", codec_type);
    if (codec_type > 1) return ZEL_E_NOTIMPL;
    m_eCodecType = codec_type;
    const CodecDecoderOpenRecord record{nullptr, 0, 255, 0, 1, 8, codec_type};
    const int32_t result = m_pDecoder->Open(&record);
    KivLog(2, m_name, "::InitParser, parser init, ret=", result);
    return static_cast<KivResult>(result);
}

int32_t CKivParsingDecoder::UninitParser() {
    KivLog(2, m_name, "::UninitParser begin,m_pDecoderParser=", static_cast<const void*>(m_pDecoder.Get()),
           ",spfuncDestroy=", m_pDecoder.DestroyEntry());
    if (!m_pDecoder) {
        KivLog(1, m_name, "::UninitParser() parser is invalid, m_pDecoderParser=",
               static_cast<const void*>(m_pDecoder.Get()));
    }
    const int32_t result = m_pDecoder.Destroy();
    if (result != 0) KivLog(1, m_name, "::UninitParser() parser unintialize failed, lret=", result);
    KivLog(2, m_name, "::UninitParser, release parser");
    return result;
}

int32_t CKivParsingDecoder::Parse(uint32_t time_stamp, const uint8_t* data, int32_t length,
                                  CodecParseInfo& info) {
    info = {};
    info.input_time_stamp = time_stamp;
    const int32_t state = m_pDecoder->DecodeParser(data, length, &info);
    return state != 0 ? state : m_pDecoder->DecodeParser(nullptr, 0, &info);
}

}  // namespace torva
