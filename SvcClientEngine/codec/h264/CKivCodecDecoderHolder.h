#pragma once

#include "KivResult.h"
#include "cobh264.h"

namespace torva {

// A counted load of the H.264 library for decoding. -1: no memory.
int32_t InitDecodeModule();
int32_t UninitDecodeModule();

// One decoder of the H.264 library, with the use of the library that it needs.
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
    CodecDecoder* m_decoder = nullptr;
    BrovDestroyDecoderProc m_destroy = nullptr;
    bool m_uses_module = false;
};

}  // namespace torva
