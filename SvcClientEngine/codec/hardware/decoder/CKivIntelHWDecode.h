#pragma once

#include <memory>
#include <vector>

#include "CKivIntelHWBase.h"
#include "IKivHWDecoder.h"

namespace torva {

// H.264 on Intel's graphics adapters. An access unit's pictures come within its call, which takes six seconds
// at most. After a failure nothing is decoded until the next Reset. A driver that hangs is left alone, and each
// time another session tried, but not for ever.
class CKivIntelHWDecode final : public IKivHWDecoder {
public:
    explicit CKivIntelHWDecode(IKivHWDecoderSink& sink) : m_sink(sink) {}
    ~CKivIntelHWDecode() override;

    KivResult Init();  // first of all
    KivResult Reset(const KivAccessUnit& unit) override;
    KivResult DecodeFrame(const KivAccessUnit& unit) override;

private:
    void Close();
    void LeaveAlone();
    mfxStatus CheckStep(const char* step, mfxStatus status);
    mfxStatus AllocateSurfaces(const mfxFrameAllocRequest& request);
    bool Append(std::span<const uint8_t> bytes);
    mfxFrameSurface1* GetFreeSurface();
    mfxStatus Decode(uint32_t time_stamp);
    KivResult OnFrameDecoded(const mfxFrameSurface1& surface, uint32_t time_stamp);

    IKivHWDecoderSink& m_sink;
    CKivIntelHWBase m_session;
    uint32_t m_hangs = 0;
    mfxVideoParam m_param{};
    mfxBitstream m_input{};  // over the work's: what the runtime hasn't taken yet
    // What the driver reads and writes until it is closed.
    struct Work {
        std::vector<uint8_t> input;
        std::vector<mfxFrameSurface1> surfaces;  // empty: not ready
        std::unique_ptr<uint8_t[]> pixels;       // of all surfaces
    } m_work;
};

// Null: there is no runtime.
std::shared_ptr<IKivHWDecoder> CreateKivIntelHWDecode(IKivHWDecoderSink& sink);

}  // namespace torva
