#pragma once

#include <cstdint>
#include <optional>

#include "KivCompositeParam.h"
#include "KivPictureSize.h"
#include "KivSampleSideData.h"

namespace torva {

// A place in the composed picture. What a host's numbers lead to may lie outside of it.
struct CompositeRect {
    int64_t x = 0;
    int64_t y = 0;
    int64_t width = 0;
    int64_t height = 0;

    bool operator==(const CompositeRect&) const = default;
};

// The largest place in the middle that has the picture's aspect.
CompositeRect FitIntoOutput(KivPictureSize picture, KivPictureSize output);

// The `index`th of `count` thumbnails, from 0. It lies at the left of its slot, which is 16:9.
CompositeRect PlaceThumbnail(KivPictureSize picture, const KivCompositeParam& param, uint32_t index,
                             uint32_t count);

// The main picture, in the middle of its band.
CompositeRect PlaceMainPicture(KivPictureSize picture, const KivCompositeParam& param);

// Shared content over a main picture that fills the output. Nothing: it doesn't lie inside.
std::optional<CompositeRect> PlaceOverlay(const KivSharedRegionRecord& region, KivPictureSize output);

}  // namespace torva
