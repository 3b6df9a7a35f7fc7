#pragma once

#include <array>
#include <cstdint>
#include <mutex>
#include <span>

#include "IKivVideoSample.h"
#include "KivPictureSize.h"

namespace torva {

// The people of a video as its metadata names them.
struct KivFocusRegions {
    std::array<KivRect, 1 + kKivMaxSampleRects> rects{};  // what frames all people, then each of them
    uint32_t count = 0;                                   // 0, or 2 to 5
    int32_t background_type = 0;                          // the detector's tag
    KivPictureSize picture{};                             // in which they lie
};

// Keeps the people of a video in view: from the regions that a detector attached to the pictures it makes a
// frame around all of them, and holds on to it until they have moved enough, so that who follows it sees no
// jitter.
//
// All calls but UpdatePeopleFocusRegions belong to the thread that processes the pictures.
class CKivVideoProcessPeopleFocus {
public:
    enum class Change {
        None,
        Replaced,  // tell Regions()
        Cleared,   // the people are gone for long: tell the empty Regions()
    };

    // Traced: found and accepted regions are logged.
    explicit CKivVideoProcessPeopleFocus(bool traced = false) : m_traced(traced) {}

    // Keeps what a picture says when it is delivered, on any thread. It serves until the first regions are
    // accepted, while processed pictures bring none.
    void UpdatePeopleFocusRegions(IKivVideoSample* delivered);

    Change PFProcessRoi(IKivVideoSample* picture);

    // What holds, in the size of the last picture.
    const KivFocusRegions& Regions() const { return m_regions; }

    // For viewers who know nothing yet: the next picture answers Replaced if any regions hold.
    void ResendRegions() { m_resend = true; }

private:
    struct People {
        std::array<KivRect, kKivMaxSampleRects> rects{};
        uint32_t count = 0;
        int32_t background_type = 0;
        KivPictureSize picture{};

        std::span<const KivRect> All() const { return {rects.data(), count}; }
        void ScaleTo(KivPictureSize size);
    };

    static People PeopleOf(IKivVideoSample* picture);
    People TakeDelivered(KivPictureSize picture, uint64_t now);
    bool ShouldUpdate(const People& people, uint64_t now);
    void Accept(const People& people, uint64_t now);

    const bool m_traced;
    bool m_resend = false;
    KivFocusRegions m_regions;
    uint64_t m_accepted_at = 0;  // 0: never
    KivRect m_reference{};       // what the next people are compared with: the only person, or the frame
    int32_t m_hold = 0;          // so many times more, a single person within the reference hasn't moved

    int32_t m_last_background_type = -1;
    uint32_t m_last_people = 0;
    uint64_t m_people_logged_at = 0;

    std::mutex m_lock;  // guards the rest
    People m_delivered;
    uint64_t m_delivered_at = 0;
};

}  // namespace torva
