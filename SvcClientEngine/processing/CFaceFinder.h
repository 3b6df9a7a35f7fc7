#pragma once

#include <atomic>
#include <memory>

#include "CPictureMaker.h"
#include "FaceList.h"
#include "IFaceModel.h"
#include "IKivVideoReframing.h"
#include "IKivVideoSampleAllocator.h"
#include "KivPtr.h"

namespace torva {

// What the host wants found.
struct FaceWishes {
    bool faces = false;
    bool talk = false;
    uint32_t changes = 0;  // of the two; each begins anew
};

// Knows when to look for faces, and which ones the pictures between get.
//
// Calls must not overlap, but for the statistics.
class CFaceFinder {
public:
    // Log lines name the pipeline.
    CFaceFinder(KivPtr<IKivVideoSampleAllocator> pool, const void* pipeline,
                std::shared_ptr<IFaceModel> model = KivGetHostFaceModel());

    // False: what is wanted can't be done. It isn't tried again until the wishes change.
    bool Prepare(const FaceWishes& wishes);

    // The picture's faces, in its size; none for one that brings regions or the flag for them. It waits for the
    // model when detection is due.
    FaceList DetectFace(IKivVideoSample* picture);

    // For the host.
    int32_t GetMeanMilliseconds() const { return m_mean_cost; }
    int32_t GetFaces() const { return m_found; }
    float GetSuccessRate() const { return m_success_rate; }

private:
    bool Detect(IKivVideoSample* picture, KivPictureSize size, bool talk);
    void Keep(const FaceList& seen, KivPictureSize size);
    void Count(uint32_t cost);
    void UpdateFaceDetectStatistics();

    const KivPtr<IKivVideoSampleAllocator> m_pool;
    CPictureMaker m_maker{m_pool};
    const void* const m_pipeline;
    const std::shared_ptr<IFaceModel> m_model;
    FaceWishes m_wishes;
    std::unique_ptr<IKivVideoReframing> m_reframing;  // null: nothing is looked for

    FaceList m_seen;             // in the last answer
    FaceList m_faces;            // for the pictures
    KivPictureSize m_size{};     // in which they lie
    uint64_t m_answered_at = 0;  // ms, as are the next two; 0: never
    uint64_t m_faces_at = 0;
    uint64_t m_talk_at = 0;

    int32_t m_cost_sum = 0, m_costs = 0;
    int32_t m_attempts = 0, m_successes = 0;
    bool m_measured = false;
    std::atomic<int32_t> m_mean_cost{0};
    std::atomic<int32_t> m_found{-1};
    std::atomic<float> m_success_rate{-1};
};

}  // namespace torva
