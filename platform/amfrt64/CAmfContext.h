/*
 * Stands for the device context and makes the surfaces. InitDX11 only notes that there is a
 * device, and a second call is refused until Terminate clears the note. AllocSurface hands that
 * state to the new surface, which keeps it: a later InitDX11 or Terminate changes nothing for
 * surfaces already made.
 */
#pragma once

#include "CAmfSurface.h"

class CAmfContext final : public CAmfStorage<amf::AMFContext> {
public:
    amf::AMF_RESULT Terminate() override {
        if (const auto fault = AmfFault("AMFContext::Terminate")) return *fault;
        m_hasDevice = false;
        return amf::AMF_OK;
    }
    amf::AMF_RESULT InitDX11(void*, amf::AMF_DX_VERSION) override {
        if (const auto fault = AmfFault("AMFContext::InitDX11")) return *fault;
        if (m_hasDevice) return amf::AMF_ALREADY_INITIALIZED;
        m_hasDevice = true;
        return amf::AMF_OK;
    }
    amf::AMF_RESULT AllocSurface(amf::AMF_MEMORY_TYPE type, amf::AMF_SURFACE_FORMAT format, int32_t width,
                                 int32_t height, amf::AMFSurface** out) override {
        const CDriverWork work;
        if (const auto fault = AmfFault("AMFContext::AllocSurface")) return *fault;
        if (type != amf::AMF_MEMORY_HOST || format != amf::AMF_SURFACE_NV12 || width <= 0 || height <= 0) {
            return amf::AMF_NOT_SUPPORTED;
        }
        *out = new CAmfSurface(width, height, m_hasDevice);
        return amf::AMF_OK;
    }

private:
    bool m_hasDevice = false;
};
