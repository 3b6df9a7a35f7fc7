#pragma once

#include <deque>
#include <memory>

#include "CAmfBuffer.h"
#include "CNv12Coder.h"

// The component that codes H.264 with temporal layers. A picture is coded as it comes in, with the values that
// are set then, and waits to be asked for. When four wait, no further one is taken.
//
// Tests make pictures come out late by failing "AMFComponent::QueryOutput" with 24, and set the number of
// temporal layers that it is capable of as the system value "AMFCaps::MaxTemporalLayers".
class CAmfEncoder final : public CAmfStorage<amf::AMFComponent> {
public:
    CAmfEncoder();

    amf::AMF_RESULT SetProperty(const WCHAR* name, amf::AMFVariantStruct value) override;
    amf::AMF_RESULT Init(amf::AMF_SURFACE_FORMAT format, int32_t width, int32_t height) override;
    amf::AMF_RESULT ReInit(int32_t width, int32_t height) override;
    amf::AMF_RESULT Terminate() override;
    amf::AMF_RESULT Flush() override;
    amf::AMF_RESULT SubmitInput(amf::AMFData* data) override;
    amf::AMF_RESULT QueryOutput(amf::AMFData** out) override;
    amf::AMF_RESULT GetCaps(amf::AMFCaps** out) override;

private:
    struct ReleaseBuffer {
        void operator()(CAmfBuffer* buffer) const { buffer->Release(); }
    };

    Nv12CoderSettings GetSettings() const;

    int32_t m_width = 0;
    int32_t m_height = 0;
    std::unique_ptr<CNv12Coder> m_coder;  // from Init to Terminate
    bool m_keyPicture = false;            // the next one has to be
    std::deque<std::unique_ptr<CAmfBuffer, ReleaseBuffer>> m_ready;
};
