/*
 * Turns rectangles in pixels and immersive records into user data: the identifier of the kind,
 * then the coded record. Both packers empty the payload first and leave it empty on failure, so
 * its emptiness is the caller's only sign of an error. Regions go out as two records under one
 * sequence number, first the list with frame and group, then the tracked regions.
 */
#include "MetadataPayload.h"

#include <algorithm>
#include <array>

#include "MetaInfoCodec.h"
#include "MetadataKind.h"

namespace torva {

namespace {

void BeginPayload(std::vector<uint8_t>& payload, MetadataKind kind) {
    const MetadataIdentifier& identifier = GetMetadataIdentifier(kind);
    payload.assign(identifier.begin(), identifier.end());
}

// From pixels to the space whose centre is the picture's and whose unit is half its width.
RegionPlace PlaceOf(const CodecRect& rect, float width, float height) {
    // A person may stand across the picture's edge: left and top are then below 0.
    const auto center = [](uint32_t start, uint32_t length) {
        // The unsigned sum may wrap and the cast brings the sign back: a left of -100, held as
        // 4294967196, with a length of 50 gives -75.
        return static_cast<float>(static_cast<int32_t>(start + length / 2));
    };
    const float center_x = center(rect.left, rect.width);
    const float center_y = center(rect.top, rect.height);
    // Both axes are divided by the width, so the bottom edge of a 1920 x 1080 picture is at
    // 0.5625, not at 1.
    return {2.0f * (center_x - width / 2.0f) / width, 2.0f * (center_y - height / 2.0f) / width,
            2.0f * static_cast<float>(rect.width) / width, 2.0f * static_cast<float>(rect.height) / width};
}

}  // namespace

void PackImmersiveMetadataPayload(immersive::ImmersiveEncDec& codec, const CodecImmersiveRecord& record,
                                  std::vector<uint8_t>& payload) {
    payload.clear();
    std::span<const uint8_t> encoded;
    if (codec.Encode(record, encoded) != PAYLOAD_OK) return;
    BeginPayload(payload, SEI_RECT_INFO);
    payload.insert(payload.end(), encoded.begin(), encoded.end());
}

void PackRoiMetadataPayload(const CodecROIRecord& regions, uint32_t& sequence, std::vector<uint8_t>& payload) {
    payload.clear();
    const uint32_t number = sequence;
    // The number is used up even if nothing can be sent. 0xFFFFFFFE is followed by 0.
    sequence = (sequence + 1) % 0xFFFFFFFF;
    const uint32_t count = regions.rects ? regions.count : 0;
    const bool has_size = regions.width > 0 && regions.height > 0;
    // Places can't be scaled without a picture size. With no rectangles there is nothing to scale,
    // and the empty refresh still goes out.
    if (!has_size && count > 0) return;
    const float width = static_cast<float>(regions.width);
    const float height = static_cast<float>(regions.height);

    RegionList list;
    list.sequence = number;
    list.flag_b = true;
    list.count = 1;
    list.entries[0].b = count >= 2 ? 8 : 1;
    list.entries[0].place.width = 2.0f;
    list.entries[0].place.height = has_size ? 2.0f * height / width : 0.0f;
    // A first rectangle without area only leaves out the group; the tracked regions behind it are
    // still sent.
    if (count > 0 && regions.rects[0].width > 0 && regions.rects[0].height > 0) {
        list.count = 2;
        list.entries[1].b = 2;
        list.entries[1].c = 1;
        list.entries[1].place = PlaceOf(regions.rects[0], width, height);
    }

    TrackedRegions tracked;
    tracked.sequence = number;
    tracked.refresh = true;
    // The test keeps the unsigned count - 1 from wrapping at 0. Rectangles beyond the group and 20
    // others are dropped.
    if (count > 1) tracked.count = std::min(count - 1, TrackedRegions::kMaxEntries);
    for (uint32_t i = 0; i < tracked.count; ++i) {
        tracked.entries[i].flag_e = true;
        tracked.entries[i].index = static_cast<uint8_t>(i + 1);
        tracked.entries[i].place = PlaceOf(regions.rects[i + 1], width, height);
    }

    BeginPayload(payload, SEI_META_INFO);
    const std::array<MetaInfoRecord, 2> records{list, tracked};
    // The identifier is already in the payload, so a failed encoding must clear it.
    if (metainfo_encode(records, payload) != MetaInfoEncodeStatus::Ok) payload.clear();
}

}  // namespace torva
