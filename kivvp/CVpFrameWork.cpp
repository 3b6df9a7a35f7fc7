/*
 * Gives callers one entry point to the processors, with method codes choosing among them. The
 * constructor fills the slots, and later calls look theirs up through Processor while holding
 * m_lock. Process checks and passes on copies of the two pictures, and hands the changed
 * destination back for colour conversion and cropping alone. An empty slot makes Process answer
 * kVpNotSupported, whereas the other calls answer kVpOk.
 */
#include "CVpFrameWork.h"

#include <algorithm>

#include "CpuFeatures.h"

namespace kivvp {
namespace {

constexpr int32_t kMaxSide = 40960;

constexpr bool CanScale(uint32_t format) {
    constexpr uint32_t kScalable =
        1u << kVpRGBPlanar | 1u << kVpI420 | 1u << kVpYV12 | 1u << kVpNV12 | 1u << kVpNV21 | 1u << kVpPlane8;
    // The bound comes first because shifting a 32-bit value by 32 or more is undefined.
    return format < 32 && (kScalable >> format & 1);
}

bool HasSaneSize(const VpPicture& picture) {
    return picture.width >= 1 && picture.width <= kMaxSide && picture.height >= 1 &&
           picture.height <= kMaxSide && picture.top < picture.height && picture.left < picture.width &&
           picture.width <= picture.stride[0];
}

// A picture without pixels is not looked at: processors refuse those that they need.
bool ArePicturesValid(uint8_t method, const VpPicture& source, const VpPicture& destination) {
    // Colour conversion is exempt, since its two formats are meant to differ.
    if (method != kVpConvertColor) {
        const bool scaling = method == kVpDownsample || method == kVpUpsample;
        if (scaling && source.plane[0] && !CanScale(source.format)) {
            return false;
        }
        if (source.plane[0] && destination.plane[0] && source.format != destination.format) {
            return false;
        }
    }
    return (!source.plane[0] || HasSaneSize(source)) && (!destination.plane[0] || HasSaneSize(destination));
}

}  // namespace

CVpFrameWork::CVpFrameWork() {
    const uint32_t features = KernelFeatures();
    for (size_t i = 0; i < m_processors.size(); ++i) {
        // Slot i serves code i + 1; Processor subtracts the 1 again.
        m_processors[i] = CreateStrategy(static_cast<uint8_t>(i + 1), features);
    }
}

int32_t CVpFrameWork::Init(uint8_t method, void* param) {
    // Uninit takes the lock itself and std::mutex is not recursive, so it must run before the
    // guard exists.
    Uninit(method);
    std::lock_guard guard(m_lock);
    IStrategy* processor = Processor(method);
    return processor ? processor->Init(0, param) : kVpOk;
}

int32_t CVpFrameWork::Uninit(uint8_t method) {
    std::lock_guard guard(m_lock);
    IStrategy* processor = Processor(method);
    return processor ? processor->Uninit(0) : kVpOk;
}

int32_t CVpFrameWork::Process(uint8_t method, const VpPicture* source, VpPicture* destination) {
    VpPicture from = source ? *source : VpPicture{};
    VpPicture to = destination ? *destination : VpPicture{};
    // Processor clamps too, but the comparisons with method codes here need the clamped value: 0
    // acts as 1.
    method = std::clamp<uint8_t>(method, 1, m_processors.size());
    if (!ArePicturesValid(method, from, to)) {
        return kVpInvalidArgument;
    }
    std::lock_guard guard(m_lock);
    IStrategy* processor = Processor(method);
    const int32_t result = processor ? processor->Process(0, &from, &to) : kVpNotSupported;
    // Runs whatever the result was. For other methods, changes to the description stay in the
    // copy.
    if (destination && (method == kVpConvertColor || method == kVpCrop)) {
        *destination = to;
    }
    return result;
}

int32_t CVpFrameWork::GetParam(uint8_t method, void* param) {
    if (!param) {
        return kVpInvalidArgument;
    }
    std::lock_guard guard(m_lock);
    IStrategy* processor = Processor(method);
    return processor ? processor->GetParam(0, param) : kVpOk;
}

int32_t CVpFrameWork::SetParam(uint8_t method, void* param) {
    if (!param) {
        return kVpInvalidArgument;
    }
    std::lock_guard guard(m_lock);
    IStrategy* processor = Processor(method);
    return processor ? processor->SetParam(0, param) : kVpOk;
}

// Codes above 18 share the last slot, and 0 shares the first with 1. Callers hold m_lock.
IStrategy* CVpFrameWork::Processor(uint8_t method) const {
    return m_processors[std::clamp<size_t>(method, 1, m_processors.size()) - 1].get();
}

}  // namespace kivvp
