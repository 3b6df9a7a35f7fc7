#include "ResolveContentType.h"

#include <algorithm>

#include "KivLog.h"

namespace torva {
namespace {

constexpr float kLeastScore = 0.25f;
constexpr float kLeastMotion = 0.15f;  // of the picture
constexpr float kMostText = 0.8f;      // of the motion's area
constexpr int32_t kMotion = 2;

bool IsSure(const ContentBox& box) {
    return box.score >= kLeastScore;
}
bool IsText(const ContentBox& box) {
    return box.category == 0 || box.category == 1;
}
bool Overlap(const ContentBox& a, const ContentBox& b) {
    return a.x1 < b.x2 && b.x1 < a.x2 && a.y1 < b.y2 && b.y1 < a.y2;
}

void ClipToPicture(ContentBox& box, KivPictureSize size) {
    if (box.x1 > box.x2) std::swap(box.x1, box.x2);
    if (box.y1 > box.y2) std::swap(box.y1, box.y2);
    for (float* x : {&box.x1, &box.x2}) *x = std::clamp(*x, 0.0f, static_cast<float>(size.width));
    for (float* y : {&box.y1, &box.y2}) *y = std::clamp(*y, 0.0f, static_cast<float>(size.height));
}

// Without what text and other things cover, where it moves.
int64_t GetArea(const ContentBox& box, std::span<const ContentBox> boxes) {
    float area = (box.x2 - box.x1) * (box.y2 - box.y1);
    if (box.category == kMotion) {
        for (const ContentBox& other : boxes) {
            if (!IsSure(other) || other.category == kMotion || !Overlap(box, other)) continue;
            area -= (std::min(box.x2, other.x2) - std::max(box.x1, other.x1)) *
                    (std::min(box.y2, other.y2) - std::max(box.y1, other.y1));
        }
    }
    return static_cast<int64_t>(area);
}

}  // namespace

KivContentType ResolveContentType(std::span<ContentBox> boxes, KivPictureSize picture) {
    for (ContentBox& box : boxes) {
        if (IsSure(box)) ClipToPicture(box, picture);
    }
    bool sure = false;
    int64_t text = 0;
    int64_t motion = 0;
    for (const ContentBox& box : boxes) {
        if (!IsSure(box)) continue;
        sure = true;
        if (IsText(box)) text += GetArea(box, boxes);
        if (box.category == kMotion) motion += GetArea(box, boxes);
    }
    if (!sure) return KIV_CONTENT_UNKNOWN;

    const double size = static_cast<double>(picture.width) * picture.height;
    const auto text_rate = static_cast<float>(static_cast<double>(text) / size);
    const auto motion_rate = static_cast<float>(static_cast<double>(motion) / size);
    const bool moves = motion_rate >= kLeastMotion &&
                       static_cast<float>(static_cast<double>(text) / static_cast<double>(motion)) < kMostText;
    const KivContentType type = moves ? KIV_CONTENT_MOTION : KIV_CONTENT_TEXT;
    KivLog(2, "torva::CKivAIBasedContentDetectionWrapper::ResolveLatestContentType, ftextRate=", text_rate,
           ", fmovieRate=", motion_rate, ", nItemNum=", boxes.size(), ", eContentType=", type);
    return type;
}

}  // namespace torva
