/*
 * Tests the outer interface and the detection of processor features. The interface is created
 * either as an object or as a table of functions, chosen by flags that must be given again to
 * destroy it, and it checks the pictures before handing them to a processor. Feature detection is
 * fed with made-up CPUID answers, so the results don't depend on the machine running the test. An
 * instruction set counts only if the processor reports it and, for wide registers, the system
 * saves them.
 */
#include <gtest/gtest.h>

#include <functional>

#include "CpuFeatures.h"
#include "VpTestPicture.h"

namespace {

// CPUID leaf 1, ECX and EDX.
constexpr uint32_t kEdxMmx = 1u << 23, kEdxSse = 1u << 25, kEdxSse2 = 1u << 26;
constexpr uint32_t kEcxSse3 = 1u << 0, kEcxSsse3 = 1u << 9, kEcxFma = 1u << 12, kEcxSse41 = 1u << 19,
                   kEcxSse42 = 1u << 20, kEcxOsXsave = 1u << 27, kEcxAvx = 1u << 28;

// Builds the answers of a processor from its vendor name and leaf 1; everything else stays zero
// until a test fills it in. CPUID spells the name in EBX, EDX, ECX, but answers are stored from
// EAX to EDX, so the words go in as 0, 8, 4. The characters are packed with the lowest byte first:
// "Genu" becomes 0x756E6547. The 7 is the highest basic leaf.
kivvp::CpuidAnswers Cpu(const char* vendor, uint32_t signature, uint32_t misc, uint32_t ecx, uint32_t edx) {
    auto word = [&](int i) {
        return uint32_t(uint8_t(vendor[i])) | uint8_t(vendor[i + 1]) << 8 | uint8_t(vendor[i + 2]) << 16 |
               uint32_t(uint8_t(vendor[i + 3])) << 24;
    };
    kivvp::CpuidAnswers cpu{};
    cpu.vendor = {7, word(0), word(8), word(4)};
    cpu.version = {signature, misc, ecx, edx};
    return cpu;
}

}  // namespace

TEST(VpInterface, ComesAsObjectOrTable) {
    void* handle = nullptr;
    EXPECT_EQ(CreateVpInterface(&handle, 0), -2);
    EXPECT_EQ(handle, nullptr);
    EXPECT_EQ(DestroyVpInterface(nullptr, 0x8101), 0);
    EXPECT_EQ(DestroyVpInterface(nullptr, 0x0101), 0);

    ASSERT_EQ(CreateVpInterface(&handle, 0x0101), 0);
    // Refused for the wrong flags, and the table must survive that, as it is used below.
    EXPECT_EQ(DestroyVpInterface(handle, 0), -2);
    auto* table = static_cast<VpInterfaceTable*>(handle);
    VpTestPicture source(kVpI420, 4, 4);
    VpTestPicture target(kVpI420, 4, 4);
    source.FillPixels(9);
    const VpPicture from = source.Descriptor();
    VpPicture to = target.Descriptor();
    uint32_t angle = 45;  // writes nothing
    EXPECT_EQ(table->SetParam(table->object, kVpConvertColor, &angle), 0);
    EXPECT_EQ(table->Process(table->object, kVpConvertColor, &from, &to), 0);
    EXPECT_EQ(target[0].bytes[0], 0);
    // The same call now copies: the angle held for one Process only. The first call returned 0
    // too, so the result alone doesn't tell whether anything was written.
    EXPECT_EQ(table->Process(table->object, kVpConvertColor, &from, &to), 0);
    EXPECT_EQ(target[0].bytes[0], 9);
    EXPECT_EQ(table->Process(nullptr, kVpConvertColor, &from, &to), -2);
    EXPECT_EQ(DestroyVpInterface(handle, 0x0101), 0);
}

TEST(VpInterface, ChecksPicturesBeforeTheProcessor) {
    void* handle = nullptr;
    ASSERT_EQ(CreateVpInterface(&handle, kVpObjectFlags), 0);
    auto* framework = static_cast<kivvp::IKivVP*>(handle);
    std::vector<uint8_t> pixels(41000);
    struct Case {
        const char* what;
        uint8_t method;
        // Spoils one aspect of a valid pair of pictures.
        std::function<void(VpPicture& from, VpPicture& to)> change;
        int32_t result;
    };
    // Method 2 has no processor: it tells that the pictures passed.
    const Case kCases[] = {
        {"valid", 2, [](auto&, auto&) {}, -4},
        {"widest", 2, [](auto& from, auto&) { from.width = from.stride[0] = 40960; }, -4},
        {"too wide", 2, [](auto& from, auto&) { from.width = from.stride[0] = 40961; }, -2},
        {"too high", 2, [](auto&, auto& to) { to.height = 40961; }, -2},
        {"empty", 2, [](auto&, auto& to) { to.width = 0; }, -2},
        {"wider than its rows", 2, [](auto& from, auto&) { from.width = from.stride[0] + 1; }, -2},
        {"negative stride", 2, [](auto& from, auto&) { from.stride[0] = -8; }, -2},
        {"top below the picture", 2, [](auto& from, auto&) { from.top = 8; }, -2},
        {"left beyond the picture", 2, [](auto&, auto& to) { to.left = 8; }, -2},
        {"top above the picture", 2, [](auto& from, auto&) { from.top = -1; }, -4},
        {"formats differ", 2, [](auto& from, auto&) { from.format = kVpYV12; }, -2},
        {"one is bottom-up", 2, [](auto&, auto& to) { to.format |= kVpBottomUp; }, -2},
        {"no source pixels", 2,
         [](auto& from, auto&) { from.plane[0] = nullptr, from.format = 0, from.width = 0; }, -4},
        {"packed picture scaled", 5, [](auto& from, auto& to) { from.format = to.format = kVpRGB24; }, -2},
        {"bottom-up picture scaled", 6,
         [](auto& from, auto& to) { from.format = to.format = kVpPlane8 | kVpBottomUp; }, -2},
        {"method 0 converts colours", 0, [](auto& from, auto& to) { from.format = to.format = kVpNV12; }, -4},
    };
    // Each case starts again from two equal 8x8 pictures with rows of 16 bytes. A result of -2
    // means that the checks refused them, -4 that they got past. A source without its first plane
    // gets past even with a width and format of 0, and so does a negative top.
    for (const Case& test : kCases) {
        VpPicture from;
        from.plane[0] = from.plane[1] = from.plane[2] = pixels.data();
        from.stride[0] = from.stride[1] = 16;
        from.width = from.height = 8;
        from.format = kVpPlane8;
        VpPicture to = from;
        test.change(from, to);
        EXPECT_EQ(framework->Process(test.method, &from, &to), test.result) << test.what;
    }
    // Missing pictures aren't refused by the checks either, but missing parameters are.
    EXPECT_EQ(framework->Process(2, nullptr, nullptr), -4);
    EXPECT_EQ(framework->SetParam(2, nullptr), -2);
    EXPECT_EQ(framework->GetParam(1, nullptr), -2);
    EXPECT_EQ(DestroyVpInterface(handle, kVpObjectFlags), 0);
}

TEST(CpuFeatures, FollowTheProcessorAndTheSystem) {
    const uint32_t sse2 = kEdxMmx | kEdxSse | kEdxSse2;
    const uint32_t modern = kEcxSse3 | kEcxSsse3 | kEcxSse41 | kEcxSse42 | kEcxFma | kEcxOsXsave | kEcxAvx;
    // Bits 8 to 15 of EBX give the cache line in units of 8 bytes: 8 stands for 64 bytes, 4 for
    // 32. Each size sets a top bit of its own, but only for Intel; the AMD processor below gets
    // neither.
    EXPECT_EQ(FeaturesFrom(Cpu("GenuineIntel", 0, 8 << 8, 0, sse2)), 0x4000000Fu);
    EXPECT_EQ(FeaturesFrom(Cpu("GenuineIntel", 0, 4 << 8, 0, sse2)), 0x2000000Fu);
    EXPECT_EQ(FeaturesFrom(Cpu("AuthenticAMD", 0, 8 << 8, 0, sse2)), 0xFu);
    // Without MMX nothing else counts, whatever the other bits say.
    EXPECT_EQ(FeaturesFrom(Cpu("GenuineIntel", 0, 0, modern, kEdxSse | kEdxSse2)), 0u) << "no MMX";
    // Family 6, model 13.
    EXPECT_EQ(FeaturesFrom(Cpu("GenuineIntel", 0x6D0, 0, kEcxSse3, sse2)), 0x7u);

    kivvp::CpuidAnswers cpu = Cpu("GenuineIntel", 0x906EA, 8 << 8, modern, sse2);
    cpu.structured[1] = 1 << 5;
    EXPECT_EQ(FeaturesFrom(cpu), 0x63Fu) << "wide registers aren't saved";
    // The system saves the x87, SSE and AVX registers, which adds the bits for AVX, FMA and AVX2.
    cpu.enabledState = 7;
    EXPECT_EQ(FeaturesFrom(cpu), 0x60E3Fu);

    // Bits 16 and 30 are AVX-512 F and BW, and 0xE7 adds the mask and 512-bit registers to the
    // saved state. That isn't enough without VBMI and VNNI, set below in ECX.
    cpu.structured[1] |= 1u << 16 | 1u << 30;
    cpu.enabledState = 0xE7;
    EXPECT_FALSE(HasAvx512(cpu)) << "without the later extensions";
    cpu.structured[2] = 1u << 1 | 1u << 11;
    EXPECT_TRUE(HasAvx512(cpu));
    // AVX-512 never shows in this word; HasAvx512 has to be asked.
    EXPECT_EQ(FeaturesFrom(cpu), 0x60E3Fu);
    cpu.enabledState = 7;
    EXPECT_FALSE(HasAvx512(cpu)) << "the widest registers aren't saved";

    cpu = Cpu("AuthenticAMD", 0, 0, 0, kEdxMmx);
    // The highest extended leaf must reach 0x80000001, the one that reports AMD's MMX extensions
    // (bit 22) and 3DNow! (bit 31).
    cpu.extendedRange[0] = 0x80000001;
    cpu.extendedVersion[3] = 1u << 22 | 1u << 31;
    EXPECT_EQ(FeaturesFrom(cpu), 0x43u);
}
