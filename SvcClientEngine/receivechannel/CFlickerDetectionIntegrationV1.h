#pragma once

#include <bitset>

#include "IFlickerDetectionIntegration.h"

namespace torva {

// Pictures vote: eleven of the last fifteen make a stream flicker, and it does so for another four seconds.
class CFlickerDetectionIntegrationV1 final : public IFlickerDetectionIntegration {
public:
    using IFlickerDetectionIntegration::IFlickerDetectionIntegration;
    ~CFlickerDetectionIntegrationV1() override { Uninit(); }

    KivResult Init(uint32_t width, uint32_t height) override;
    KivResult Uninit() override;
    KivResult Reset() override;
    KivResult Process(IKivVideoSample* picture, uint8_t* bIsFlickering, uint8_t* bShouldNotify,
                      uint64_t tickNowMs) override;
    uint32_t GetVersion() const override { return 1; }

private:
    static constexpr uint32_t kVoters = 15;

    struct Parameters {
        uint32_t width;
        uint32_t height;
        int32_t integers[4];
        float floats[3];
        uint32_t format;
    };
    static_assert(sizeof(Parameters) == 40);

    Parameters m_parameters{};
    std::bitset<kVoters> m_votes;
    uint32_t m_pictures = 0;
    uint64_t m_last_flicker = 0;  // ms; 0: none
};

}  // namespace torva
