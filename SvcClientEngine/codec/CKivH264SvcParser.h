#pragma once

#include <atomic>

#include "CKivCodecDecoderHolder.h"
#include "CPnUnknown.h"
#include "IKivDecoder.h"
#include "IKivVideoSampleAllocator.h"
#include "KoMutex.h"

namespace torva {

// Decodes nothing: hands every NAL unit on, with the size of its pictures, for a stream that is relayed. The
// lock is held while the sink is called.
class CKivH264SvcParser : public CPnUnknown<IKivDecoder> {
public:
    explicit CKivH264SvcParser(IKivVideoSampleAllocator* allocator) : m_pSampleAllocator(allocator) {}

    KivResult Init(uint32_t video_type, uint32_t codec_type, uint32_t hardware,
                   IKivVideoDecoderSink* sink) override;
    KivResult Uninit() override;
    KivResult Reset(uint32_t video_type, uint32_t codec_type, uint32_t hardware) override;
    KivResult SetOption(uint32_t option, const void* value) override;
    KivResult GetOption(uint32_t option, void* value) override;
    KivResult DecodeFrame(uint32_t time_stamp, const uint8_t* data, int32_t length, uint8_t* units_out,
                          uint8_t last_unit) override;
    KivResult SetP2Pmode(uint8_t) override { return ZEL_E_NOTIMPL; }
    KivResult GetCodecType(uint32_t* codec_type) override;
    KivResult IsHWDecoder(uint32_t* hardware) override;
    KivResult SetDecoderFlag(uint8_t) override { return ZEL_E_NOTIMPL; }
    KivResult SetExternalDecoder(uint8_t) override { return ZEL_E_NOTIMPL; }
    KivResult SetHWDecoderParams(uint32_t, uint32_t) override { return ZEL_E_NOTIMPL; }

    // Of the unit behind a start code of any length; 0 when there is none.
    static uint8_t GetNalTypeAfterStartCode(const uint8_t* bytes, int32_t length);

private:
    using Guard = CKoMutexGuardT<CKoMutexThreadRecursive>;

    ~CKivH264SvcParser() override;
    KivResult createParser();
    KivResult InitParser(uint32_t video_type, uint32_t codec_type);
    int32_t UninitParser();
    KivResult HandleParseError(int32_t state, uint32_t time_stamp);
    void ScanForParamSets(const CodecParseInfo& info) const;

    CKoMutexThreadRecursive m_Lock;
    CKivCodecDecoderHolder m_pDecoderParser;
    IKivVideoDecoderSink* m_pSink = nullptr;
    const KivPtr<IKivVideoSampleAllocator> m_pSampleAllocator;
    bool m_bInitialized = false;
    std::atomic<uint32_t> m_eCodecType{1};
    bool m_bInError = false;
};

}  // namespace torva
