#include "KivImageDecoders.h"

#include <new>

#include "CKivImageDecoder.h"
#include "CKivMFMP4Decoder.h"
#include "CKivMediaDecoderAdapter.h"
#include "KivMediaUtil.h"

namespace torva {

KivResult CreateImageDecoder(IKivImageDecoder** out, uint32_t image_type, bool media_library) {
    if (!out) return ZEL_E_INVALIDARG;
    *out = nullptr;
    const uint32_t kind = KivImageTypeToDecoderKind(image_type);
    try {
        if (media_library) {
            *out = new CKivMediaDecoderAdapter(kind);
        } else if (kind == kKivVideoFile) {
            *out = new CKivMFMP4Decoder;
        } else {
            *out = new CKivImageDecoder(kind);
        }
    } catch (const std::bad_alloc&) {
        return ZEL_E_FAIL;
    }
    (*out)->AddRef();
    return ZEL_S_OK;
}

}  // namespace torva
