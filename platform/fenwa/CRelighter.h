#pragma once

#include <vector>

#include "fenwa.h"

// Adds light by tables and smooths skin.
class CRelighter final : public FenwaRelightingFeature {
public:
    int32_t Initialize(uint32_t kind, const FenwaGPUSettings* settings) override;
    int32_t Process(uint32_t kind, uint64_t timestamp, const FenwaTensors* tensors, const FenwaImageSet* images,
                    const FenwaRelightingParams* params, void*) override;
    int32_t Query(uint32_t kind, uint32_t requirement, uint32_t* value) override;

private:
    bool m_ready = false;
    std::vector<uint8_t> m_room;  // for the picture as it was before it is smoothed
};
