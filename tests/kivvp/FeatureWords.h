#pragma once

#include <vector>

#include "CpuFeatures.h"

// From a processor without vector instructions up to this machine's, as far as kernels differ.
inline std::vector<uint32_t> FeatureWords() {
    const uint32_t machine = kivvp::KernelFeatures();
    std::vector<uint32_t> words{0};
    for (const uint32_t added : {kCpuMMX | kCpuMMXExt | kCpuSSE | kCpuSSE2, kCpuSSE3 | kCpuSSSE3,
                                 kCpuSSE41 | kCpuSSE42, kCpuAVX, kCpuAVX2 | kCpuFMA, kCpuAVX512}) {
        if ((machine & added) == added) words.push_back(words.back() | added);
    }
    return words;
}
