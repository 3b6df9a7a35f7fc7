#pragma once

#include <memory>
#include <vector>

#include "CKivIntelHWBase.h"
#include "IKivHWDecoder.h"

namespace torva {

// H.264 on Intel's graphics adapters. An access unit's pictures come within its call, which takes six seconds
// at most. After a failure nothing is decoded until the next Reset.
class CKivIntelHWDecode final : public IKivHWDecoder {
public:
    explicit CKivIntelHWDecode(IKivHWDecoderSink& sink) : m_sink(sink) {}
    ~CKivIntelHWDecode() override;

    KivResult Init();  // first of all
    KivResult Reset(const KivAccessUnit& unit) override;
    KivResult DecodeFrame(const KivAccessUnit& unit) override;

private:
    void Close();
    mfxStatus CheckStep(const char* step, mfxStatus status);
    mfxStatus AllocateSurfaces(const mfxFrameAllocRequest& request);
    bool Append(std::span<const uint8_t> bytes);
    mfxFrameSurface1* GetFreeSurface();
    mfxStatus Decode(uint32_t time_stamp);
    KivResult OnFrameDecoded(const mfxFrameSurface1& surface, uint32_t time_stamp);

    IKivHWDecoderSink& m_sink;
    CKivIntelHWBase m_session;
    mfxVideoParam m_param{};
    std::vector<uint8_t> m_buffer;
    mfxBitstream m_input{};                    // over the buffer: what the runtime hasn't taken yet
    std::vector<mfxFrameSurface1> m_surfaces;  // empty: not ready
    std::unique_ptr<uint8_t[]> m_pixels;       // of all surfaces
};

// Null: there is no runtime.
std::shared_ptr<IKivHWDecoder> CreateKivIntelHWDecode(IKivHWDecoderSink& sink);

}  // namespace torva
