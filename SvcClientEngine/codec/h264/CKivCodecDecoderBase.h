#pragma once

#include <atomic>

#include "CKivCodecDecoderHolder.h"
#include "CPnUnknown.h"
#include "IKivDecoder.h"
#include "IKivVideoSampleAllocator.h"
#include "KoMutex.h"

namespace torva {

// What IKivDecoder::GetOption gives.
enum KivDecoderValue : uint32_t {
    DECODER_VALUE_STATISTICS = 1,  // CodecDecoderStatistics
    DECODER_VALUE_PROFILE = 2,     // uint32_t
};

// What the decoders on the H.264 library share. Their lock is held during each call, the sink's calls included.
// A sink may set options there and give back the last reference, but not reset or end the decoder.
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

    CKoMutexThreadRecursive m_Lock;  // guards everything but the atomics
    CKivCodecDecoderHolder m_pDecoder;
    IKivVideoDecoderSink* m_pSink = nullptr;
    const KivPtr<IKivVideoSampleAllocator> m_pSampleAllocator;
    bool m_bInitialized = false;
    std::atomic<uint32_t> m_eCodecType{1};
    bool m_bInError = false;  // from the first failure to the next sound result
};

}  // namespace torva
