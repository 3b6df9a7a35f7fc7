#pragma once

#include <memory>

#include "CKivDriverThread.h"
#include "CKivIntelHWDecode.h"
#include "IKivHWDecoder.h"

namespace torva {

// H.264 on Intel's graphics adapters. An access unit's pictures come within its call, which takes six seconds
// at most. Once one has lost the device, so have all.
class CKivHWDecoder final : public IKivHWDecoder {
public:
    // Null: there is no runtime, or it is lost.
    static std::shared_ptr<IKivHWDecoder> Create(IKivHWDecoderSink& sink);

    KivResult Reset(const KivAccessUnit& unit) override;
    KivResult DecodeFrame(const KivAccessUnit& unit) override;
    bool IsLost() const override { return m_runtime->IsLost(); }

private:
    CKivHWDecoder(IKivHWDecoderSink& sink, std::shared_ptr<const CKivMfxRuntime> runtime,
                  std::unique_ptr<CKivIntelHWDecode> driver);
    KivResult Run(void (CKivIntelHWDecode::*step)(), uint32_t limit_ms = kKivHardwareWaitMs);

    IKivHWDecoderSink& m_sink;
    const std::shared_ptr<const CKivMfxRuntime> m_runtime;
    CKivIntelHWDecode& m_driver;  // the thread's
    CKivDriverThread m_thread;
};

}  // namespace torva
