#pragma once

#include "CKivVideoRenderer.h"

namespace torva {

// For hosts that paint themselves: pictures are kept, the host hears of them and has them drawn when it
// paints. Level 3 is Direct2D, level 0 GDI+.
class CKivWindowLessVideoRenderer final : public CKivVideoRenderer, public IKivVideoRenderWindowLess {
public:
    CKivWindowLessVideoRenderer();
    bool Init();

    uint32_t AddRef() override { return CKivVideoRenderer::AddRef(); }
    uint32_t Release() override { return CKivVideoRenderer::Release(); }
    KivResult QueryInterface(const KivIid& iid, void** out) override;

    KivResult DeliverImage(IKivVideoSample* sample) override;
    KivResult SetRendererMode(uint32_t mode) override;

    KivResult Draw(void* dc, const KivRenderRect* target) override;
    KivResult SetSink(IKivRenderWindowLessSink* sink) override;

private:
    KivResult DrawFrame(bool) override { return ZEL_S_OK; }

    CKivHostLink<IKivRenderWindowLessSink> m_host;
};

}  // namespace torva
