/*
 * Decides for each picture whether the regions of its people, and the frame around them, are
 * replaced, kept or cleared. PFProcessRoi reads the people from the picture or, before the first
 * acceptance, from the last delivered one, drops those without a person's shape and asks
 * ShouldUpdate whether the rest moved enough. Accept then stores them with their frame, sets the
 * new reference and restarts the clock for both time limits. The lock covers only what
 * UpdatePeopleFocusRegions hands over.
 */
#include "CKivVideoProcessPeopleFocus.h"

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <utility>

#include "KivLog.h"
#include "KoTime.h"
#include "PeopleGroup.h"

namespace torva {
namespace {

// Milliseconds.
constexpr uint64_t kSteady = 10000;  // so long, small movements change nothing
// Must stay above kSteady: people who are still seen are accepted anew by the first picture after
// 10 seconds, which restarts this time, so it runs out only when nobody is found.
constexpr uint64_t kKept = 12000;    // without people
constexpr uint64_t kDeliveredIsFresh = 5000;
constexpr uint64_t kLogInterval = 6000;

}  // namespace

void CKivVideoProcessPeopleFocus::People::ScaleTo(KivPictureSize size) {
    // People without a picture size have count 0, so ScaleRegion is never given an empty old size.
    for (KivRect& rect : std::span(rects.data(), count)) rect = ScaleRegion(rect, picture, size);
    picture = size;
}

// None for pictures without a size.
CKivVideoProcessPeopleFocus::People CKivVideoProcessPeopleFocus::PeopleOf(IKivVideoSample* picture) {
    KivVideoFormat format;
    picture->GetVideoFormat(&format);
    People people;
    people.picture = {format.width, format.height};
    uint32_t count = kKivMaxSampleRects;
    uint32_t tag = 0;
    if (format.width > 0 && format.height > 0 &&
        picture->GetRectListA(people.rects.data(), &count, &tag) == ZEL_S_OK) {
        people.count = count;
        people.background_type = static_cast<int32_t>(tag);
    }
    return people;
}

void CKivVideoProcessPeopleFocus::UpdatePeopleFocusRegions(IKivVideoSample* delivered) {
    if (!delivered) return;
    // Read before locking, so that the lock is held just for the copy.
    const People people = PeopleOf(delivered);
    const uint64_t now = KivNowMs();
    std::lock_guard guard(m_lock);
    m_delivered = people;
    m_delivered_at = now;
}

CKivVideoProcessPeopleFocus::People CKivVideoProcessPeopleFocus::TakeDelivered(KivPictureSize picture,
                                                                               uint64_t now) {
    People people;
    {
        std::lock_guard guard(m_lock);
        if (now - m_delivered_at < kDeliveredIsFresh) people = m_delivered;
    }
    people.ScaleTo(picture);
    if (m_traced && people.count > 0) {
        KivLogThis(2, "CKivVideoProcessPeopleFocus::PFProcessRoi [SEI_META_INFO] m_sPreSelfViewRoiArea.iNumROI",
                   people.count, " iBackgroundType=", people.background_type);
    }
    return people;
}

CKivVideoProcessPeopleFocus::Change CKivVideoProcessPeopleFocus::PFProcessRoi(IKivVideoSample* picture) {
    if (!picture) return Change::None;
    People people = PeopleOf(picture);
    if (people.picture.width == 0 || people.picture.height == 0) return Change::None;
    const uint64_t now = KivNowMs();
    // Taken after the checks above, so a picture without a size doesn't use up the request.
    const bool resend = std::exchange(m_resend, false);

    if (std::exchange(m_last_background_type, people.background_type) != people.background_type && m_traced) {
        KivLogThis(2,
                   "CKivVideoProcessPeopleFocus::PFProcessRoi [SEI_META_INFO] GetMaskROIInfo iBackgroundType=",
                   people.background_type, " roiNum = ", people.count);
    }
    // Clearing the regions doesn't reset m_accepted_at, so delivered people never serve again
    // after the first acceptance.
    if (people.count == 0 && m_accepted_at == 0) people = TakeDelivered(people.picture, now);
    // A full list skips this filter. Otherwise those who remain keep their order.
    if (people.count < kKivMaxSampleRects) {
        const auto end = people.rects.begin() + people.count;
        people.count =
            std::remove_if(people.rects.begin(), end, std::not_fn(HasShapeOfPerson)) - people.rects.begin();
    }

    if (people.count > 0 && ShouldUpdate(people, now)) {
        Accept(people, now);
        return Change::Replaced;
    }
    if (m_regions.count == 0) return Change::None;
    if (m_regions.picture != people.picture) {
        // The first rectangle is the frame, so the people begin at index 1 and number one less.
        // Accept builds a new frame in the new size, and the 12 seconds start again.
        People kept{.count = m_regions.count - 1,
                    .background_type = m_regions.background_type,
                    .picture = m_regions.picture};
        std::copy_n(m_regions.rects.begin() + 1, kept.count, kept.rects.begin());
        kept.ScaleTo(people.picture);
        Accept(kept, now);
        return Change::Replaced;
    }
    if (now - m_accepted_at > kKept) {
        m_regions.count = 0;
        // Against an empty reference a single person counts as moved, so whoever comes back alone
        // is accepted at once.
        m_reference = {};
        return Change::Cleared;
    }
    // Not accepted anew: who has left would stay for as long as viewers join.
    return resend ? Change::Replaced : Change::None;
}

bool CKivVideoProcessPeopleFocus::ShouldUpdate(const People& people, uint64_t now) {
    const KivRect& first = people.rects[0];
    // By how many tenths of the reference a single person moved; how much of a group's frame is in the old one.
    int64_t ratio_x = 5, ratio_y = 5;
    int32_t cover_ratio = 0;
    if (people.count > 1) {
        cover_ratio = GetCoveredPercent(FramePeople(people.All(), people.picture), m_reference);
        // The next three pictures with a single person count as unmoved while that person lies
        // within the reference, so a group that is briefly seen incompletely doesn't make the
        // frame jump.
        m_hold = 3;
    } else {
        const bool held = m_hold > 0 && GetCoveredPercent(first, m_reference) > 95;
        const auto tenths = [&](int64_t moved, int64_t side) {
            // The threshold is 5 tenths: against a width of 200, a move of 99 gives 4 and one of
            // 100 gives 5. A held person gets 4, an empty reference side 5.
            return held ? 4 : side > 0 ? std::abs(moved) * 10 / side : 5;
        };
        ratio_x = tenths(int64_t{first.x} - m_reference.x, m_reference.width);
        ratio_y = tenths(int64_t{first.y} - m_reference.y, m_reference.height);
        m_hold = std::max(m_hold - 1, 0);
    }

    if (m_traced && people.count != m_last_people && now - m_people_logged_at > kLogInterval) {
        m_people_logged_at = now;
        KivLogThis(2, "[SEI_META_INFO] the num of face has change, last = ", m_last_people,
                   " now = ", people.count);
    }
    m_last_people = people.count;

    const uint64_t age = now - m_accepted_at;
    const bool moved = people.count > 1 ? cover_ratio <= 80 : ratio_x >= 5 || ratio_y >= 5;
    // Small shifts are let through after 10 seconds, so the regions don't stay slightly off for
    // good.
    if (!moved && age < kSteady) return false;
    if (m_traced) {
        KivLogThis(3, "[SEI_META_INFO] ROI RATIO(x,y)", first.x, ",", first.y, " iRatioX=", ratio_x,
                   " iRatioY=", ratio_y, " coverRatio=", cover_ratio, " iRoiNum=", people.count,
                   " TimeInter=", age);
    }
    return true;
}

void CKivVideoProcessPeopleFocus::Accept(const People& people, uint64_t now) {
    const KivRect frame = FramePeople(people.All(), people.picture);
    m_regions = {
        .count = people.count + 1, .background_type = people.background_type, .picture = people.picture};
    m_regions.rects[0] = frame;
    std::ranges::copy(people.All(), m_regions.rects.begin() + 1);
    // ShouldUpdate compares a single person's own rectangle but a group's frame, so the reference
    // has to be of the same kind.
    m_reference = people.count == 1 ? people.rects[0] : frame;
    m_accepted_at = now;
    if (m_traced && people.count == 1) {
        KivLogThis(3, "CKivVideoProcessPeopleFocus::PFProcessRoi [SEI_META_INFO][ML_ROI] Group x=", frame.x,
                   " y=", frame.y, " w=", frame.width, " h=", frame.height);
    }
}

}  // namespace torva
