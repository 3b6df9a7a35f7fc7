#pragma once

#include <atomic>

#include "CKivVideoEnhanceFilter.h"
#include "KivPictureSize.h"

namespace torva {

// Gives every picture a gentle tone curve that never changes by itself.
class CKivVideoRetouchFilter final : public CKivVideoEnhanceFilter {
public:
    explicit CKivVideoRetouchFilter(KivPtr<IKivVideoSampleAllocator> pool);

    void SetRetouchlevel(int32_t level);  // 0 to 9; 3 at first

private:
    const ToneCurve* ChooseCurve(const KivPictureView& picture, uint32_t timestamp) override;
    void PrepareFilter(KivPictureSize size, int32_t level);

    std::atomic<int32_t> m_level{3};
    int32_t m_curve_level = -1;  // that m_curve was made for
    KivPictureSize m_size{};
    ToneCurve m_curve{};
};

}  // namespace torva
