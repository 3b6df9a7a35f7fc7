#pragma once

#include <atomic>

#include "CPictureMaker.h"
#include "ToneCurve.h"

namespace torva {

// Makes new, enhanced BGRA32 pictures of those that it is shown, by one curve for all their bytes.
//
// Process calls must not overlap; what the filters add may be called from any thread at any time.
class CKivVideoEnhanceFilter {
public:
    CKivVideoEnhanceFilter(const CKivVideoEnhanceFilter&) = delete;
    CKivVideoEnhanceFilter& operator=(const CKivVideoEnhanceFilter&) = delete;
    virtual ~CKivVideoEnhanceFilter() = default;

    KivResult Init();  // ZEL_E_FAIL: there is no converter, and all pictures stay as they are

    // Null: the picture stays as it is. What travelled with a sample goes on with the new one.
    KivPtr<IKivVideoSample> Process(IKivVideoSample* picture);
    // The new picture is turned as the pack's rotation says.
    KivPtr<IKivVideoSample> Process(const VideoRawDataPack& pack);

protected:
    // By these line numbers log readers tell where a picture was missing.
    struct Places {
        uint32_t sample;
        uint32_t pack;
    };
    CKivVideoEnhanceFilter(KivPtr<IKivVideoSampleAllocator> pool, Places places);

    uint32_t GetSeen() const { return m_seen; }
    uint32_t GetMade() const { return m_made; }

private:
    // Null: the picture is to stay as it is. The curve holds until the next call.
    virtual const ToneCurve* ChooseCurve(const KivPictureView& picture, uint32_t timestamp) = 0;

    KivPtr<IKivVideoSample> Make(KivPictureView source, KivVideoFormat format, const ToneCurve& curve,
                                 uint32_t place);

    CPictureMaker m_maker;
    const Places m_places;
    std::atomic<uint32_t> m_seen{0};  // pictures
    std::atomic<uint32_t> m_made{0};
};

}  // namespace torva
