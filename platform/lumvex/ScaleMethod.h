#pragma once

#include <vector>

#include "BilinearScaler.h"
#include "CpuFeatures.h"
#include "VideoMethod.h"
#include "VpBuffer.h"

// Scales I420 and planar RGB to any size.
class ScaleMethod final : public VideoMethod {
public:
    enum Target { IntoGivenPlanes, IntoOwnMemory };

    explicit ScaleMethod(Target target) : m_target(target) {}

    int32_t Process(const VPPictureInfo* source, VPPictureInfo* destination) override;
    int32_t SetOption(uint32_t option, const void* value) override;
    void SetFlag(uint32_t flag) override { m_target = flag ? IntoGivenPlanes : IntoOwnMemory; }

private:
    kivvp::ScalePlane Halved(const kivvp::ScalePlane& plane);
    void ScalePlane(kivvp::BilinearScaler& scaler, kivvp::ScalePlane from, const kivvp::ScalePlane& to);

    Target m_target;
    const kivvp::ScaleKernels& m_kernels = kivvp::ScaleKernelsFor(kivvp::KernelFeatures());
    kivvp::BilinearScaler m_luma{m_kernels, m_kernels.mixTruncated};
    kivvp::BilinearScaler m_chroma{m_kernels, m_kernels.mixTruncated};
    std::vector<uint8_t> m_half;
    kivvp::VpBuffer m_own;
};
