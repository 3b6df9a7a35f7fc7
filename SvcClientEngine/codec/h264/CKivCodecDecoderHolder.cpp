#include "CKivCodecDecoderHolder.h"

namespace torva {

KivResult CKivCodecDecoderHolder::Create() {
    if (m_library.Acquire() != 0) return ZEL_E_OUTOFMEMORY;
    BrovCreateDecoderProc create = nullptr;
    KivResult result = ZEL_S_OK;
    if (!m_library.Find(create, "BrovCreateDecoder") || !m_library.Find(m_destroy, "BrovDestroyDecoder") ||
        create(&m_decoder) != 0) {
        result = ZEL_E_FAIL;
    } else if (!m_decoder) {
        result = ZEL_E_POINTER;
    }
    if (result != ZEL_S_OK) Destroy();
    return result;
}

int32_t CKivCodecDecoderHolder::Destroy() {
    int32_t result = 0;
    if (m_decoder) {
        result = m_decoder->Close();
        m_destroy(std::exchange(m_decoder, nullptr));
    }
    m_destroy = nullptr;
    m_library.Release();
    return result;
}

}  // namespace torva
