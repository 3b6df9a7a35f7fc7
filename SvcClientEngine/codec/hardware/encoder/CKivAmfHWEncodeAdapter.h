#pragma once

#include <optional>

#include "AmdSettings.h"
#include "CKivAmfHWBase.h"
#include "CKivHWDriver.h"
#include "KivAmfPtr.h"

namespace torva {

// Codes H.264 on AMD's adapters. Their encoder gives a picture up to three calls late, and takes none while it
// is full. Another size needs a new one, which begins with a key picture.
class CKivAmfHWEncodeAdapter final : public CKivHWDriver {
public:
    static const Traits kTraits;

    CKivAmfHWEncodeAdapter() : CKivHWDriver(kTraits) {}
    ~CKivAmfHWEncodeAdapter() override;

private:
    KivResult Open(const KivEncodeParam& param) override;
    KivResult Apply(const KivHWSettings& settings) override;
    bool Submit(const KivHWPictureInput& input) override;
    std::optional<KivHWCodedPicture> Collect() override;

    // The encoder is made and started with m_settings; what it is capable of is known in between.
    KivResult CreateEncoder(const char* caller);
    KivResult ReadCapabilities();
    KivResult StartEncoder(const char* caller);
    KivResult TerminateAndInit();
    KivResult TerminateEncoder();

    KivResult Change(AmdSettings settings);
    int32_t LimitLayers(const char* caller, int32_t wanted) const;
    KivResult SetNumber(const WCHAR* name, int64_t value);
    KivResult SetFrameRate(const AmdSettings& settings);
    KivResult SetTemporalLayers(const AmdSettings& settings);
    KivResult SetTLBitrate(const AmdSettings& settings);

    CKivAmfHWBase m_runtime;
    AmdSettings m_settings;  // in force
    amf::AMF_MEMORY_TYPE m_memoryType = amf::AMF_MEMORY_HOST;
    int64_t m_maxTemporalLayers = 2;
    int64_t m_isRoiSupported = 0;
    bool m_inputFull = false;  // the next picture isn't offered
    uint32_t m_fullInputs = 0;
    uint32_t m_refusedInputs = 0;
    KivAmfPtr<amf::AMFContext> m_pAmfContext;
    KivAmfPtr<amf::AMFComponent> m_pAmfEncoder;
    KivAmfPtr<amf::AMFBuffer> m_pAmfOutput;  // the last coded picture
};

}  // namespace torva
