#pragma once

#include <memory>
#include <mutex>

#include "CPictureMaker.h"
#include "KivGuarded.h"

namespace torva {

class CKivVideoBrightenFilter;
class CKivVideoEnhanceFilter;
class CKivVideoRetouchFilter;

// Makes an upright, enhanced I420 picture of the pipeline's own from whatever a producer delivers. Any thread
// may use it at any time; nobody is called while its lock is held.
class CFrameInput {
public:
    explicit CFrameInput(KivPtr<IKivVideoSampleAllocator> pool);

    // On or off. False: the filter was to be made, and wasn't.
    bool EnableBrighten(bool enabled);
    bool EnableRetouch(bool enabled);
    // Null: off. The filters' settings may be changed at any time.
    std::shared_ptr<CKivVideoBrightenFilter> GetBrighten() const { return m_filters.Get().brighten; }
    std::shared_ptr<CKivVideoRetouchFilter> GetRetouch() const { return m_filters.Get().retouch; }

    bool ChooseConverter(bool library);

    struct Wishes {
        uint32_t angle = 0;       // a quarter turn, clockwise
        bool keeps_type = false;  // the picture is also wanted in the type that it has
        bool i420 = true;
    };
    struct Pictures {
        KivPtr<IKivVideoSample> i420;
        KivPtr<IKivVideoSample> original;  // null: not asked for, or I420
        bool is_shared = false;            // the original is the producer's own, which others read
    };
    KivResult Read(IKivVideoSample* sample, const Wishes& wishes, Pictures* out);
    // The angle includes the pack's own.
    KivResult Read(const VideoRawDataPack& pack, uint32_t angle, KivPtr<IKivVideoSample>* out);

private:
    struct Filters {
        std::shared_ptr<CKivVideoBrightenFilter> brighten;
        std::shared_ptr<CKivVideoRetouchFilter> retouch;  // comes first

        std::shared_ptr<CKivVideoEnhanceFilter> Get() const;
    };
    template <class Filter>
    bool Enable(std::shared_ptr<Filter> Filters::*filter, bool enabled);

    KivResult Turn(const KivPictureView& from, const KivVideoFormat& format, uint32_t angle,
                   KivPtr<IKivVideoSample>* out);

    const KivPtr<IKivVideoSampleAllocator> m_pool;
    KivGuarded<Filters> m_filters;
    std::mutex m_lock;  // guards the maker, and the filters' work
    CPictureMaker m_maker;
};

}  // namespace torva
