#pragma once

#include <memory>

#include "IKivVP.h"

namespace kivvp {

// A processor of the framework: one method, created with the CPU feature word that chooses its kernels. The
// framework has checked both pictures (unless plane 0 is null), hands out its own copies of the descriptors,
// holds its lock around every call and passes 0 as the method.
class IStrategy : public IKivVP {
public:
    int32_t Init(uint8_t, void*) override { return kVpOk; }
    int32_t Uninit(uint8_t) override { return kVpOk; }
    int32_t Reserved3() override { return kVpOk; }
    int32_t GetParam(uint8_t, void*) override { return kVpOk; }
    int32_t SetParam(uint8_t, void*) override { return kVpOk; }
    int32_t Reserved7() override { return kVpOk; }
};

// The processor for a method code, null for codes without one.
std::unique_ptr<IStrategy> CreateStrategy(uint8_t method, uint32_t features);

// One for each processor, defined in the processor's own file.
std::unique_ptr<IStrategy> CreateColorSpaceProcessor(uint32_t features);
std::unique_ptr<IStrategy> CreateDownsamplingProcessor(uint32_t features);
std::unique_ptr<IStrategy> CreateUpsamplingProcessor(uint32_t features);
std::unique_ptr<IStrategy> CreateRotatingProcessor(uint32_t features);
std::unique_ptr<IStrategy> CreateCroppingProcessor(uint32_t features);
std::unique_ptr<IStrategy> CreateGaussBlurProcessor(uint32_t features);
std::unique_ptr<IStrategy> CreateAlphaBlendProcessor(uint32_t features);

}  // namespace kivvp
