#pragma once

#include <array>
#include <cstdint>

constexpr uint32_t kCpuMMX = 0x1;
constexpr uint32_t kCpuMMXExt = 0x2;
constexpr uint32_t kCpuSSE = 0x4;
constexpr uint32_t kCpuSSE2 = 0x8;
constexpr uint32_t kCpuSSE3 = 0x10;
constexpr uint32_t kCpuSSE41 = 0x20;
constexpr uint32_t kCpu3DNow = 0x40;
constexpr uint32_t kCpuSSSE3 = 0x200;
constexpr uint32_t kCpuSSE42 = 0x400;
constexpr uint32_t kCpuAVX = 0x800;
constexpr uint32_t kCpuFMA = 0x20000;
constexpr uint32_t kCpuAVX2 = 0x40000;
constexpr uint32_t kCpuCacheLine32 = 0x20000000;
constexpr uint32_t kCpuCacheLine64 = 0x40000000;

constexpr uint32_t kCpuAVX512 = 0x100000;  // for kernels alone: the feature word doesn't tell it

// The feature word of this machine's processor, read once per process.
uint32_t KivCPUFeatureDetect();

namespace kivvp {

// What the processor answers to the CPUID leaves that matter here; each in the order EAX, EBX, ECX, EDX.
struct CpuidAnswers {
    using Registers = std::array<uint32_t, 4>;
    Registers vendor;           // leaf 0
    Registers version;          // leaf 1
    Registers structured;       // leaf 7, sub-leaf 0
    Registers extendedRange;    // leaf 0x80000000
    Registers extendedVersion;  // leaf 0x80000001
    uint32_t enabledState = 0;  // XGETBV(0)
};

uint32_t FeaturesFrom(const CpuidAnswers& cpu);
bool HasAvx512(const CpuidAnswers& cpu);

// The feature word, with what kernels want to know beyond it.
uint32_t KernelFeatures();

}  // namespace kivvp
