#pragma once

#include "IFlickerDetectionIntegration.h"
#include "KivPtr.h"

namespace torva {

// The library compares each picture with the one before and decides by itself.
class CFlickerDetectionIntegrationV2 final : public IFlickerDetectionIntegration {
public:
    using IFlickerDetectionIntegration::IFlickerDetectionIntegration;
    ~CFlickerDetectionIntegrationV2() override { Uninit(); }

    KivResult Init(uint32_t width, uint32_t height) override;
    KivResult Uninit() override;
    KivResult Reset() override;
    // Keeps the picture until the next one.
    KivResult Process(IKivVideoSample* picture, uint8_t* bIsFlickering, uint8_t* bShouldNotify,
                      uint64_t tickNowMs) override;
    uint32_t GetVersion() const override { return 2; }

private:
    struct Parameters {
        uint32_t width;
        uint32_t height;
        int32_t integers1[9];
        float floats1[3];
        int32_t integer56;
        float float60;
        int32_t integers2[3];
        float float76;
        uint32_t format;
    };
    static_assert(sizeof(Parameters) == 84);

    Parameters m_parameters{};
    KivPtr<IKivVideoSample> m_previous;
};

}  // namespace torva
