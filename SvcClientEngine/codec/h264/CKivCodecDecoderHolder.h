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
    int32_t Destroy();   // what the decoder's Close answered; 0 while it is in use
    // Keeps the decoder for a call during which others may destroy it, or make another one in its place.
    class Use {
    public:
        explicit Use(CKivCodecDecoderHolder& holder)
            : m_holder(holder), m_decoder(holder.m_decoder), m_outer(std::exchange(holder.m_use, this)) {}
        Use(const Use&) = delete;
        Use& operator=(const Use&) = delete;
        ~Use();

    private:
        friend class CKivCodecDecoderHolder;

        CKivCodecDecoderHolder& m_holder;
        CodecDecoder* const m_decoder;
        Use* const m_outer;  // the call in which this one is made
        // Once it was destroyed:
        CKivModuleUse m_library{KivDecodeModule()};
        BrovDestroyDecoderProc m_destroy = nullptr;
    };
    // The decoder in use is no longer the one that is held.
    bool IsReplaced() const { return m_use && m_use->m_decoder != m_decoder; }
    CodecDecoder* Get() const { return m_decoder; }
    const void* DestroyEntry() const { return reinterpret_cast<const void*>(m_destroy); }  // for log lines
    CodecDecoder* operator->() const { return m_decoder; }
    explicit operator bool() const { return m_decoder != nullptr; }

private:
    CKivModuleUse m_library{KivDecodeModule()};
    CodecDecoder* m_decoder = nullptr;
    Use* m_use = nullptr;  // the innermost
    BrovDestroyDecoderProc m_destroy = nullptr;
};

}  // namespace torva
