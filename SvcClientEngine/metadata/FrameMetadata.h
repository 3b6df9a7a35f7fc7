#pragma once

#include <array>
#include <span>

#include "ContentInfo.h"
#include "ImmersiveVideoEncDec.h"
#include "KivSampleSideData.h"
#include "KivViewInfo.h"
#include "MediaSourceInfo.h"

namespace torva {

// What the stream said about a frame. A flag tells that the last parse found its kind; the values behind it
// last until the next of that kind.
struct FrameMetadata {
    static constexpr uint32_t kMaxRegions = 256;

    bool has_rect_info = false;
    immersive::ImmersiveRecord rect_info;

    bool has_meta_info = false;
    bool bDeliverROI = false;  // the regions may be used
    uint32_t region_count = 0;
    std::array<KivRect, kMaxRegions> regions{};  // in pixels of the picture; the first is the main region

    bool has_content_info = false;
    ContentInfo content_info{};

    bool has_view_info = false;
    KivViewInfo view_info{};

    bool has_media_source_info = false;
    MediaSourceInfo media_source_info{};
};

struct KivBoundingBox {
    int32_t min_x = 0;
    int32_t min_y = 0;
    int32_t max_x = 0;
    int32_t max_y = 0;

    bool operator==(const KivBoundingBox&) const = default;
};
// Around the tracked regions: the first, the main region, does not count.
KivBoundingBox CalcRectsBoundingBox(std::span<const KivRect> rects);

}  // namespace torva
