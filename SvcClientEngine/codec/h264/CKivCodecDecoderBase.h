#pragma once

#include <atomic>

#include "CKivCodecDecoderHolder.h"
#include "CPnUnknown.h"
#include "IKivDecoder.h"
#include "IKivVideoSampleAllocator.h"
#include "KivIsHeldByOthers.h"
#include "KoMutex.h"

namespace torva {

// What the decoders on the H.264 library share. Their lock is held during each call, the sink's calls included.
// A sink may do all with the decoder there, also end or reset it and give back the last reference; of the unit
// in work it hears no more then.
class CKivCodecDecoderBase : public CPnUnknown<IKivDecoder> {
public:
    KivResult GetOption(uint32_t option, void* value) override;
    KivResult SetP2Pmode(uint8_t) override { return ZEL_E_NOTIMPL; }
    KivResult GetCodecType(uint32_t* codec_type) override;
    KivResult IsHWDecoder(uint32_t* hardware) override;
    KivResult SetDecoderFlag(uint8_t) override { return ZEL_E_NOTIMPL; }
    KivResult SetExternalDecoder(uint8_t) override { return ZEL_E_NOTIMPL; }
    KivResult SetHWDecoderParams(uint32_t, uint32_t) override { return ZEL_E_NOTIMPL; }

protected:
    using Guard = CKoMutexGuardT<CKoMutexThreadRecursive>;

    explicit CKivCodecDecoderBase(IKivVideoSampleAllocator* allocator) : m_pSampleAllocator(allocator) {}

    KivResult CheckInput(const uint8_t* data, int32_t length) const;
    // The sink has not ended, reset or given back the decoder while this unit is in work.
    bool IsWanted() { return !m_pDecoder.IsReplaced() && KivIsHeldByOthers(*this); }
    // Calls the sink as long as that is so.
    template <class... Parameters, class... Arguments>
    bool Tell(KivResult (IKivVideoDecoderSink::*call)(Parameters...), Arguments... arguments) {
        if (!IsWanted()) return false;
        (m_pSink->*call)(arguments...);
        return IsWanted();
    }

    // How the stream codes its colours, if it says so. False as above.
    bool ReportColor();

    CKoMutexThreadRecursive m_Lock;  // guards everything but the atomics
    CKivCodecDecoderHolder m_pDecoder;
    IKivVideoDecoderSink* m_pSink = nullptr;
    const KivPtr<IKivVideoSampleAllocator> m_pSampleAllocator;
    bool m_bInitialized = false;
    std::atomic<uint32_t> m_eCodecType{1};
    bool m_bInError = false;  // from the first failure to the next intact result
};

}  // namespace torva
