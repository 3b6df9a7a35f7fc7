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
    Use* outermost = nullptr;
    for (Use* use = m_use; use && m_decoder; use = use->m_outer) {
        if (use->m_decoder == m_decoder) outermost = use;
    }
    if (outermost) {
        outermost->m_library.Acquire();
        outermost->m_destroy = m_destroy;
        m_decoder = nullptr;
    } else if (m_decoder) {
        result = m_decoder->Close();
        m_destroy(std::exchange(m_decoder, nullptr));
    }
    m_destroy = nullptr;
    m_library.Release();
    return result;
}

CKivCodecDecoderHolder::Use::~Use() {
    m_holder.m_use = m_outer;
    if (!m_destroy) return;
    m_decoder->Close();
    m_destroy(m_decoder);
}

}  // namespace torva
