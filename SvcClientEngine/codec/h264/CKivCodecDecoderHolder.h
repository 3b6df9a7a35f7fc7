#pragma once

#include "CKivModuleUse.h"
#include "KivResult.h"
#include "cobh264.h"

namespace torva {

// One decoder of the H.264 library, with the share of the library that it needs.
class CKivCodecDecoderHolder {
public:
    CKivCodecDecoderHolder() = default;
    CKivCodecDecoderHolder(const CKivCodecDecoderHolder&) = delete;
    CKivCodecDecoderHolder& operator=(const CKivCodecDecoderHolder&) = delete;
    ~CKivCodecDecoderHolder() { Destroy(); }

    KivResult Create();  // ZEL_E_OUTOFMEMORY: the library was not even tried
    int32_t Destroy();   // what the decoder's Close answered
    CodecDecoder* Get() const { return m_decoder; }
    const void* DestroyEntry() const { return reinterpret_cast<const void*>(m_destroy); }  // for log lines
    CodecDecoder* operator->() const { return m_decoder; }
    explicit operator bool() const { return m_decoder != nullptr; }

private:
    CKivModuleUse m_library{KivDecodeModule()};
    CodecDecoder* m_decoder = nullptr;
    BrovDestroyDecoderProc m_destroy = nullptr;
};

}  // namespace torva
