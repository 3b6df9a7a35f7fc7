#pragma once

#include "IHWMediaCodec.h"

namespace kivtest {

// A host's hardware decoder that takes everything and gives no picture: the base of those that care for little.
class SilentMediaCodec : public zel::IHWMediaCodec {
public:
    virtual ~SilentMediaCodec() = default;

    KivResult Reserved0() override { return ZEL_E_NOTIMPL; }
    KivResult SetSink(zel::IHWMediaCodecSink*) override { return ZEL_S_OK; }
    KivResult SetParamSets(const zel::HWMediaCodecParamSets*) override { return ZEL_S_OK; }
    KivResult SetFrameInfo(uint32_t, uint32_t, uint32_t, const torva::KivViewInfo*) override {
        return ZEL_S_OK;
    }
    KivResult DecodeFrame(const uint8_t*, uint32_t, uint32_t) override { return ZEL_S_OK; }
    KivResult Reserved5() override { return ZEL_E_NOTIMPL; }
    KivResult Destroy() override {
        delete this;
        return ZEL_S_OK;
    }
};

}  // namespace kivtest
