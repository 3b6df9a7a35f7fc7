#pragma once

#include <array>
#include <atomic>
#include <optional>

#include "IKivVideoSampleAllocator.h"
#include "KivPictureView.h"
#include "KivPtr.h"
#include "lumvex.h"

namespace torva {

// Tells how much changes from one picture to the next: 0 nothing, 1 a little, 2 more, 3 all, as after a cut.
// GetChanges may be called from any thread; all other calls must not overlap.
class CSceneWatch {
public:
    CSceneWatch(KivPtr<IKivVideoSampleAllocator> pool, const void* pipeline);

    // Only reads the picture. No answer for the first one of its size, and where the library fails.
    std::optional<int32_t> Compare(IVideoProcess& library, IKivVideoSample* picture);
    // Forgets everything. -1 if anything was known.
    std::optional<int32_t> Reset();

    bool HasCut() const { return m_class == 3; }
    int32_t GetChanges() const { return m_changes.load(std::memory_order_relaxed); }

private:
    static constexpr int32_t kUnknown = -1;

    void Begin(const KivPictureView& picture, const KivVideoFormat& format);
    std::optional<int32_t> Classify(IVideoProcess& library, const KivPictureView& picture,
                                    const KivPictureView& last);
    void Report(uint32_t timestamp);

    const KivPtr<IKivVideoSampleAllocator> m_pool;
    const void* const m_pipeline;
    KivPtr<IKivVideoSample> m_last;  // a copy: the picture itself is changed after it was compared
    bool m_clean = true;             // nothing to forget
    int32_t m_class = kUnknown;      // of the last comparison
    std::array<int32_t, 4> m_counts{};
    uint32_t m_reported_at = 0;          // by the pictures' time; 0: not yet
    std::atomic<int32_t> m_changes{-1};  // scenes begun since the first one
};

}  // namespace torva
