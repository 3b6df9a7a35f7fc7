#include "CKivCodecDecoderHolder.h"

#include <utility>

#include "CKivModule.h"
#include "KivLog.h"

namespace torva {

int32_t InitDecodeModule() {
    const int32_t result = g_pDecodeModule.Acquire();
    if (result == 0) {
        KivLog(2, "CKivModule  Init decode Module g_pDecodeModule is",
               static_cast<const void*>(g_pDecodeModule.operator->()));
    }
    return result;
}

int32_t UninitDecodeModule() {
    g_pDecodeModule.Release();
    return 0;
}

KivResult CKivCodecDecoderHolder::Create() {
    if (InitDecodeModule() != 0) return ZEL_E_OUTOFMEMORY;
    m_uses_module = true;
    const auto create =
        reinterpret_cast<BrovCreateDecoderProc>(g_pDecodeModule->GetProcAddress("BrovCreateDecoder"));
    m_destroy = reinterpret_cast<BrovDestroyDecoderProc>(g_pDecodeModule->GetProcAddress("BrovDestroyDecoder"));
    KivResult result = ZEL_S_OK;
    if (!create || !m_destroy || create(&m_decoder) != 0) {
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
    if (std::exchange(m_uses_module, false)) UninitDecodeModule();
    return result;
}

}  // namespace torva
