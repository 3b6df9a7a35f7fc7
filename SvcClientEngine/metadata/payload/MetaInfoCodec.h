#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <variant>
#include <vector>

namespace torva {

// Regions of interest as records on the wire. Places and sizes are relative to the sender's picture: its centre
// is (0, 0) and half its width is 1, so that a whole picture is 2 wide and 2 * height / width high.

struct RegionPlace {
    float center_x = 0;
    float center_y = 0;
    float width = 0;
    float height = 0;
};

struct ReferenceRegion {
    uint32_t a = 0;
    uint32_t b = 0;  // of the reference frame: 0 turns tracked regions off
    uint32_t c = 0;
    RegionPlace place;
    float angle = 0;  // degrees, 0 to 25.5 on the wire
};

// Kind 1. Entry 0 is the reference frame of all other regions, entry 1 the main region, the group.
struct RegionList {
    static constexpr uint32_t kMaxEntries = 10;

    uint32_t sequence = 0;
    uint32_t count = 0;
    bool flag_a = false;
    bool flag_b = false;  // regions may be used when it is set and flag_a is not
    std::array<ReferenceRegion, kMaxEntries> entries{};
};

struct TrackedRegion {
    bool keep = false;  // when more than four regions remain, only those with it are kept
    bool flag_e = false;
    bool drop = false;
    float score = 0;    // 0 to 20.47
    uint8_t index = 0;  // the region's key
    RegionPlace place;
    bool text_fixed = false;  // false: the receiver remembers text and identifier under the index
    uint8_t text_length = 0;
    std::array<char, 80> text{};
    std::array<char, 36> identifier{};  // 8-4-4-4-12 hexadecimal digits; a zero first character: none

    bool HasIdentifier() const { return identifier[0] != '\0'; }
};

// Kind 2.
struct TrackedRegions {
    static constexpr uint32_t kMaxEntries = 20;

    uint32_t sequence = 0;
    bool refresh = false;  // these replace all tracked regions
    uint32_t count = 0;
    bool flag_c = false;
    std::array<TrackedRegion, kMaxEntries> entries{};
};

// Kind 3.
struct RegionRemoval {
    uint32_t sequence = 0;
    uint8_t index = 0;
};

using MetaInfoRecord = std::variant<RegionList, TrackedRegions, RegionRemoval>;

enum class MetaInfoEncodeStatus : uint32_t {
    Ok = 0,
    NoSpaceForTrackedRegions = 1,
    NoSpaceForRemoval = 2,
    NoSpaceForRegionList = 3,
    TooManyTrackedRegions = 4,
    TooManyRegions = 5,
    BadIdentifier = 6,
    TrackedRegionOutside = 7,  // a place or size outside -30 to 30
    RegionOutside = 8,
};

enum class MetaInfoDecodeStatus : uint32_t {
    Ok = 0,
    NoHeader = 1,
    BadTag = 2,
    BadLength = 3,
    TooManyTrackedRegions = 4,
    TooManyRegions = 5,
    TrackedRegionsCut = 6,
    RegionListCut = 7,
    TrackedRegionsLength = 8,
    RegionListLength = 9,
    TextTooLong = 10,
    NoRoomForIdentifier = 11,
};

constexpr size_t kMaxMetaInfoSize = 1000;
constexpr size_t kMaxMetaInfoRecords = 21;

// Appends the records to `payload`, at most 1000 bytes; nothing when one of them fails.
MetaInfoEncodeStatus metainfo_encode(std::span<const MetaInfoRecord> records, std::vector<uint8_t>& payload);
// Reads at most 21 records. Those in front of a fault stay in `records`.
MetaInfoDecodeStatus metainfo_decode(std::span<const uint8_t> payload, std::vector<MetaInfoRecord>& records);

}  // namespace torva
