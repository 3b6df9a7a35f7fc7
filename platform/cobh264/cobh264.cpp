#include "cobh264.h"

#include <dlfcn.h>

#include "CSvcDecoder.h"
#include "CSvcEncoder.h"
#include "Guard.h"

namespace {

// What the decoder's libraries allocate while they are loaded they never free, so they stay when this one goes.
[[gnu::constructor]] void KeepDecoderLibraries() {
    dlopen("libavcodec.so." AV_STRINGIFY(LIBAVCODEC_VERSION_MAJOR), RTLD_NOW | RTLD_NODELETE | RTLD_NOLOAD);
    av_log_set_level(AV_LOG_QUIET);  // some of its lines on damaged pictures ignore the decoder's own level
}

}  // namespace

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
