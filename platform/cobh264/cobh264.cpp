#include "cobh264.h"

#include "CSvcDecoder.h"
#include "CSvcEncoder.h"
#include "Guard.h"

extern "C" {

int32_t BrovCreateSVCEncoder(CodecEncoder** encoder) {
    return GuardCall("BrovCreateSVCEncoder", [&]() -> int32_t {
        if (!encoder) return CODEC_E_INVALID;
        *encoder = new CSvcEncoder;
        return CODEC_OK;
    });
}

void BrovDestroySVCEncoder(CodecEncoder* encoder) {
    delete static_cast<CSvcEncoder*>(encoder);
}

int32_t BrovCreateDecoder(CodecDecoder** decoder) {
    return GuardCall("BrovCreateDecoder", [&]() -> int32_t {
        if (!decoder) return CODEC_E_INVALID;
        *decoder = new CSvcDecoder;
        return CODEC_OK;
    });
}

void BrovDestroyDecoder(CodecDecoder* decoder) {
    if (decoder) decoder->Dispose(1);
}
}
