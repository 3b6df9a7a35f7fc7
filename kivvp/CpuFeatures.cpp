/*
 * Reads the processor's CPUID answers and turns them into a word of feature bits. AskProcessor
 * alone touches the hardware; FeaturesFrom and HasAvx512 work from the answers they are given.
 * KernelFeatures puts these together once and keeps the result, from which KivCPUFeatureDetect
 * takes out the AVX-512 bit.
 */
#include "CpuFeatures.h"

#include <cpuid.h>
#include <immintrin.h>

#include <cstring>
#include <string_view>

namespace kivvp {
namespace {

// The order of Registers, and also that of the structured binding in FeaturesFrom.
enum { EAX, EBX, ECX, EDX };

constexpr uint32_t kExtendedVersion = 0x80000001;

constexpr bool HasBit(uint32_t word, int bit) {
    return word >> bit & 1;
}

// XGETBV faults unless the system has turned XSAVE on, so bit 27 of leaf 1's ECX must be checked
// first.
__attribute__((target("xsave"))) uint32_t EnabledState() {
    return static_cast<uint32_t>(_xgetbv(0));
}

CpuidAnswers AskProcessor() {
    auto ask = [](uint32_t leaf) {
        CpuidAnswers::Registers r{};
        __cpuid_count(leaf, 0, r[EAX], r[EBX], r[ECX], r[EDX]);
        return r;
    };
    CpuidAnswers cpu{};
    cpu.vendor = ask(0);
    cpu.version = ask(1);
    // Leaf 0 tells the highest leaf there is. Asking beyond it can bring another leaf's data, so
    // missing leaves stay zero and their features read as absent.
    if (cpu.vendor[EAX] >= 7) {
        cpu.structured = ask(7);
    }
    cpu.extendedRange = ask(0x80000000);
    if (cpu.extendedRange[EAX] >= kExtendedVersion) {
        cpu.extendedVersion = ask(kExtendedVersion);
    }
    if (HasBit(cpu.version[ECX], 27)) {
        cpu.enabledState = EnabledState();
    }
    return cpu;
}

}  // namespace

uint32_t FeaturesFrom(const CpuidAnswers& cpu) {
    const auto& [signature, misc, ecx, edx] = cpu.version;
    if (cpu.vendor[EAX] == 0 || !HasBit(edx, 23)) {
        return 0;
    }
    char vendorText[12];
    // The vendor's text lies in EBX, EDX and ECX, in this order.
    std::memcpy(vendorText, &cpu.vendor[EBX], 4);
    std::memcpy(vendorText + 4, &cpu.vendor[EDX], 4);
    std::memcpy(vendorText + 8, &cpu.vendor[ECX], 4);
    const std::string_view vendor(vendorText, sizeof(vendorText));

    uint32_t features = kCpuMMX;
    auto add = [&features](bool present, uint32_t feature) { features |= present ? feature : 0; };
    add(HasBit(edx, 25), kCpuMMXExt | kCpuSSE);
    add(HasBit(edx, 26), kCpuSSE2);
    add(HasBit(ecx, 0), kCpuSSE3);
    add(HasBit(ecx, 9), kCpuSSSE3);
    add(HasBit(ecx, 19), kCpuSSE41);
    add(HasBit(ecx, 20), kCpuSSE42);

    // The system must save the wide registers too.
    const bool avx = HasBit(ecx, 27) && HasBit(ecx, 28) && (cpu.enabledState & 6) == 6;
    add(avx, kCpuAVX);
    add(avx && HasBit(ecx, 12), kCpuFMA);
    add(avx && cpu.vendor[EAX] >= 7 && HasBit(cpu.structured[EBX], 5), kCpuAVX2);

    if (vendor == "AuthenticAMD" && cpu.extendedRange[EAX] >= kExtendedVersion) {
        add(HasBit(cpu.extendedVersion[EDX], 22), kCpuMMXExt);
        add(HasBit(cpu.extendedVersion[EDX], 31), kCpu3DNow);
    }
    if (vendor == "GenuineIntel") {
        // A signature of 0x6D8 gives family 6 and model 13.
        const uint32_t family = (signature >> 8 & 0xF) + (signature >> 20 & 0xFF);
        const uint32_t model = (signature >> 16 & 0xF) * 16 + (signature >> 4 & 0xF);
        if (family == 6 && (model == 9 || model == 13 || model == 14)) {
            features &= ~(kCpuSSE2 | kCpuSSE3);  // present there, but slower than plain code
        }
    }
    if ((vendor == "GenuineIntel" || vendor == "CyrixInstead") && !(features & kCpuSSE42)) {
        // The line size comes in units of 8 bytes, so 8 means 64. It is reported only for
        // processors without SSE4.2.
        const uint32_t lineSize = (misc >> 8 & 0xFF) * 8;
        add(lineSize == 32, kCpuCacheLine32);
        add(lineSize == 64, kCpuCacheLine64);
    }
    return features;
}

// The later extensions count too: without them processors slow down for the widest registers.
bool HasAvx512(const CpuidAnswers& cpu) {
    const uint32_t ebx = cpu.structured[EBX], ecx = cpu.structured[ECX];
    const bool foundation = HasBit(ebx, 16), words = HasBit(ebx, 30), vbmi = HasBit(ecx, 1),
               vnni = HasBit(ecx, 11);
    // Beside the SSE and AVX state, 0xE6 asks for the mask registers and both parts of the 512-bit
    // state. Without leaf 7 all its bits are zero and the answer is false.
    return FeaturesFrom(cpu) & kCpuAVX2 && foundation && words && vbmi && vnni &&
           (cpu.enabledState & 0xE6) == 0xE6;
}

uint32_t KernelFeatures() {
    // A local static is set up once even when several threads come first together.
    static const uint32_t features = [] {
        const CpuidAnswers cpu = AskProcessor();
        return FeaturesFrom(cpu) | (HasAvx512(cpu) ? kCpuAVX512 : 0);
    }();
    return features;
}

}  // namespace kivvp

uint32_t KivCPUFeatureDetect() {
    return kivvp::KernelFeatures() & ~kCpuAVX512;
}
