#pragma once

#include <vector>

#include "CKivVideoColorspaceConverter.h"
#include "IKivVideoSampleAllocator.h"
#include "KivPictureSize.h"
#include "KivPictureView.h"

namespace torva {

// Makes the small pictures that models look at. Calls must not overlap.
class CPictureShrinker {
public:
    explicit CPictureShrinker(KivPtr<IKivVideoSampleAllocator> pool);
    bool IsReady() const { return m_ready; }

    // I420 into I420. Null: there is no sample.
    KivPtr<IKivVideoSample> Shrink(IKivVideoSample* picture, KivPictureSize size);

    // B, G and R bytes without gaps, which stay until the next call. Null: it can't be converted.
    const uint8_t* ToBgr(const KivPictureView& picture);

private:
    const KivPtr<IKivVideoSampleAllocator> m_pool;
    CKivVideoColorspaceConverter m_converter;
    const bool m_ready = m_converter.Init(nullptr) != 0;
    std::vector<uint8_t> m_bgr;
};

}  // namespace torva
