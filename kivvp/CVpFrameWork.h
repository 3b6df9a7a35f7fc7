#pragma once

#include <array>
#include <memory>
#include <mutex>

#include "IStrategy.h"

namespace kivvp {

// Routes each call by its method code to one processor. One lock guards the processors, so that all pixel work
// on one object is serial; objects share nothing.
class CVpFrameWork final : public IKivVP {
public:
    CVpFrameWork();

    int32_t Init(uint8_t method, void* param) override;
    int32_t Uninit(uint8_t method) override;
    int32_t Reserved3() override { return kVpOk; }
    int32_t Process(uint8_t method, const VpPicture* source, VpPicture* destination) override;
    int32_t GetParam(uint8_t method, void* param) override;
    int32_t SetParam(uint8_t method, void* param) override;
    int32_t Reserved7() override { return kVpOk; }

private:
    IStrategy* Processor(uint8_t method) const;

    std::array<std::unique_ptr<IStrategy>, 18> m_processors;
    std::mutex m_lock;  // guards what the processors hold
};

}  // namespace kivvp
