#include "MetaInfoCodec.h"

#include <algorithm>
#include <cmath>

#include "KivBitReader.h"
#include "KivBitWriter.h"

namespace torva {

namespace {

constexpr uint32_t kTag = 6;
constexpr uint32_t kHeaderSize = 4;
constexpr uint32_t kFixedBodySize = 8;  // of all three kinds
constexpr uint32_t kEntrySize = 12;     // of kinds 1 and 2, without texts
constexpr uint32_t kIdentifierSize = 16;
constexpr uint32_t kTextAlignment = 4;

enum RecordKind : uint32_t { KIND_REGION_LIST = 1, KIND_TRACKED_REGIONS = 2, KIND_REMOVAL = 3 };

uint32_t Padding(uint32_t length) {
    return -length % kTextAlignment;
}

// Thousandths, moved so that -1.001 is 0.
constexpr float kCoordinateLimit = 30.0f;
constexpr int32_t kCoordinateOffset = 1001;

template <class Region>
bool IsInside(const Region& region) {
    const auto& [center_x, center_y, width, height] = region.place;
    return std::ranges::all_of(std::array{center_x, center_y, width, height},
                               [](float value) { return std::fabs(value) <= kCoordinateLimit; });
}

void WritePlace(KivBitWriter& writer, const RegionPlace& place) {
    for (const float value : {place.center_x, place.center_y, place.width, place.height}) {
        writer.Put(16, static_cast<uint32_t>(std::lround(1000.0f * value) + kCoordinateOffset));
    }
}

void ReadPlace(KivBitReader& reader, RegionPlace& place) {
    for (float* value : {&place.center_x, &place.center_y, &place.width, &place.height}) {
        *value = static_cast<float>(static_cast<int16_t>(reader.Read(16)) - kCoordinateOffset) / 1000.0f;
    }
}

int32_t HexDigit(char character) {
    if (character >= '0' && character <= '9') return character - '0';
    if (character >= 'a' && character <= 'f') return character - 'a' + 10;
    if (character >= 'A' && character <= 'F') return character - 'A' + 10;
    return -1;
}

bool WriteIdentifier(KivBitWriter& writer, const std::array<char, 36>& text) {
    uint32_t digits = 0;
    for (const char character : text) {
        if (character == '\0') break;
        if (character == '-') continue;
        const int32_t digit = HexDigit(character);
        if (digit < 0) return false;
        writer.Put(4, static_cast<uint32_t>(digit));
        ++digits;
    }
    return digits == 2 * kIdentifierSize;
}

void ReadIdentifier(KivBitReader& reader, std::array<char, 36>& text) {
    char* out = text.data();
    for (uint32_t i = 0; i < kIdentifierSize; ++i) {
        if (i == 4 || i == 6 || i == 8 || i == 10) *out++ = '-';
        for (int nibble = 0; nibble < 2; ++nibble) *out++ = "0123456789abcdef"[reader.Read(4)];
    }
}

void WriteHeader(KivBitWriter& writer, RecordKind kind, size_t body_size) {
    writer.Put(8, kTag);
    writer.Put(8, kind);
    writer.Put(16, static_cast<uint32_t>(body_size));
}

MetaInfoEncodeStatus Write(const RegionList& list, size_t space, KivBitWriter& writer) {
    if (list.count > RegionList::kMaxEntries) return MetaInfoEncodeStatus::TooManyRegions;
    const size_t body_size = kFixedBodySize + kEntrySize * list.count;
    if (space < kHeaderSize + body_size) return MetaInfoEncodeStatus::NoSpaceForRegionList;
    const std::span entries(list.entries.data(), list.count);
    if (!std::ranges::all_of(entries, IsInside<ReferenceRegion>)) return MetaInfoEncodeStatus::RegionOutside;

    WriteHeader(writer, KIND_REGION_LIST, body_size);
    writer.Put(32, list.sequence);
    writer.Put(16, list.count);
    writer.Put(1, !list.flag_a);
    writer.Put(1, list.flag_b);
    writer.Put(14, 0);
    for (const ReferenceRegion& entry : entries) {
        writer.Put(8, entry.a);
        writer.Put(8, entry.b);
        writer.Put(8, entry.c);
        writer.Put(8, static_cast<uint32_t>(std::lround(10.0f * entry.angle)));
        WritePlace(writer, entry.place);
    }
    return MetaInfoEncodeStatus::Ok;
}

MetaInfoEncodeStatus Write(const TrackedRegions& regions, size_t space, KivBitWriter& writer) {
    if (regions.count > TrackedRegions::kMaxEntries) return MetaInfoEncodeStatus::TooManyTrackedRegions;
    const std::span entries(regions.entries.data(), regions.count);
    size_t body_size = kFixedBodySize;
    for (const TrackedRegion& entry : entries) {
        body_size += kEntrySize + (entry.HasIdentifier() ? kIdentifierSize : 0) + entry.text_length +
                     Padding(entry.text_length);
    }
    if (space < kHeaderSize + body_size) return MetaInfoEncodeStatus::NoSpaceForTrackedRegions;
    if (!std::ranges::all_of(entries, IsInside<TrackedRegion>))
        return MetaInfoEncodeStatus::TrackedRegionOutside;

    WriteHeader(writer, KIND_TRACKED_REGIONS, body_size);
    writer.Put(32, regions.sequence);
    writer.Put(8, regions.refresh ? 0x80 : 0);
    writer.Put(8, regions.count);
    writer.Put(16, regions.flag_c ? 0x8000 : 0);
    for (const TrackedRegion& entry : entries) {
        writer.Put(1, entry.keep);
        writer.Put(1, entry.flag_e);
        writer.Put(1, entry.HasIdentifier());
        writer.Put(1, entry.text_fixed);
        writer.Put(1, entry.drop);
        writer.Put(11, static_cast<uint32_t>(100.0f * entry.score));
        writer.Put(8, entry.index);
        writer.Put(8, entry.text_length + (entry.HasIdentifier() ? kIdentifierSize : 0));
        WritePlace(writer, entry.place);
        if (entry.HasIdentifier() && !WriteIdentifier(writer, entry.identifier)) {
            return MetaInfoEncodeStatus::BadIdentifier;
        }
        for (uint32_t i = 0; i < entry.text_length; ++i) writer.Put(8, static_cast<uint8_t>(entry.text[i]));
        for (uint32_t i = 0; i < Padding(entry.text_length); ++i) writer.Put(8, 0);
    }
    return MetaInfoEncodeStatus::Ok;
}

MetaInfoEncodeStatus Write(const RegionRemoval& removal, size_t space, KivBitWriter& writer) {
    if (space < kHeaderSize + kFixedBodySize) return MetaInfoEncodeStatus::NoSpaceForRemoval;
    WriteHeader(writer, KIND_REMOVAL, kFixedBodySize);
    writer.Put(32, removal.sequence);
    writer.Put(8, removal.index);
    writer.Put(24, 0);
    return MetaInfoEncodeStatus::Ok;
}

// `left` counts the bytes from the body's start to the end of the payload.
MetaInfoDecodeStatus Read(std::span<const uint8_t> body, size_t left, RegionList& list) {
    KivBitReader reader(body);
    list.sequence = reader.Read(32);
    list.count = reader.Read(16);
    list.flag_a = !reader.Read(1);
    list.flag_b = reader.Read(1);
    reader.Skip(14);
    if (list.count > RegionList::kMaxEntries) return MetaInfoDecodeStatus::TooManyRegions;
    const size_t expected = kFixedBodySize + kEntrySize * list.count;
    if (left < expected) return MetaInfoDecodeStatus::RegionListCut;
    if (body.size() != expected) return MetaInfoDecodeStatus::RegionListLength;
    for (ReferenceRegion& entry : std::span(list.entries.data(), list.count)) {
        entry.a = reader.Read(8);
        entry.b = reader.Read(8);
        entry.c = reader.Read(8);
        entry.angle = static_cast<float>(reader.Read(8)) / 10.0f;
        ReadPlace(reader, entry.place);
    }
    return MetaInfoDecodeStatus::Ok;
}

MetaInfoDecodeStatus ReadEntry(KivBitReader& reader, TrackedRegion& entry) {
    entry.keep = reader.Read(1);
    entry.flag_e = reader.Read(1);
    const bool has_identifier = reader.Read(1);
    entry.text_fixed = reader.Read(1);
    entry.drop = reader.Read(1);
    entry.score = static_cast<float>(reader.Read(11)) / 100.0f;
    entry.index = static_cast<uint8_t>(reader.Read(8));
    uint32_t length = reader.Read(8);
    if (has_identifier) {
        if (length < kIdentifierSize) return MetaInfoDecodeStatus::NoRoomForIdentifier;
        length -= kIdentifierSize;
    }
    if (length > entry.text.size()) return MetaInfoDecodeStatus::TextTooLong;
    ReadPlace(reader, entry.place);
    if (has_identifier) ReadIdentifier(reader, entry.identifier);
    entry.text_length = static_cast<uint8_t>(length);
    std::ranges::copy(reader.ReadBytes(length), entry.text.begin());
    reader.ReadBytes(Padding(length));
    return reader.Failed() ? MetaInfoDecodeStatus::TrackedRegionsCut : MetaInfoDecodeStatus::Ok;
}

MetaInfoDecodeStatus Read(std::span<const uint8_t> body, size_t left, TrackedRegions& regions) {
    KivBitReader reader(body);
    regions.sequence = reader.Read(32);
    regions.refresh = reader.Read(8) != 0;
    regions.count = reader.Read(8);
    regions.flag_c = reader.Read(16) & 0x8000;
    if (regions.count > TrackedRegions::kMaxEntries) return MetaInfoDecodeStatus::TooManyTrackedRegions;
    const size_t least = kFixedBodySize + kEntrySize * regions.count;
    if (left < least) return MetaInfoDecodeStatus::TrackedRegionsCut;
    if (body.size() < least) return MetaInfoDecodeStatus::TrackedRegionsLength;
    for (TrackedRegion& entry : std::span(regions.entries.data(), regions.count)) {
        const MetaInfoDecodeStatus status = ReadEntry(reader, entry);
        if (status != MetaInfoDecodeStatus::Ok) return status;
    }
    return MetaInfoDecodeStatus::Ok;
}

MetaInfoDecodeStatus Read(std::span<const uint8_t> body, size_t, RegionRemoval& removal) {
    KivBitReader reader(body);
    removal.sequence = reader.Read(32);
    removal.index = static_cast<uint8_t>(reader.Read(8));
    return MetaInfoDecodeStatus::Ok;
}

template <class Record>
MetaInfoDecodeStatus ReadRecord(std::span<const uint8_t> body, size_t left,
                                std::vector<MetaInfoRecord>& records) {
    if (body.size() < kFixedBodySize) return MetaInfoDecodeStatus::BadLength;
    MetaInfoRecord& record = records.emplace_back(std::in_place_type<Record>);
    const MetaInfoDecodeStatus status = Read(body, left, std::get<Record>(record));
    if (status != MetaInfoDecodeStatus::Ok) records.pop_back();
    return status;
}

}  // namespace

MetaInfoEncodeStatus metainfo_encode(std::span<const MetaInfoRecord> records, std::vector<uint8_t>& payload) {
    const size_t start = payload.size();
    KivBitWriter writer(payload);
    for (const MetaInfoRecord& record : records) {
        const size_t space = start + kMaxMetaInfoSize - payload.size();
        const MetaInfoEncodeStatus status =
            std::visit([&](const auto& body) { return Write(body, space, writer); }, record);
        if (status != MetaInfoEncodeStatus::Ok) {
            payload.resize(start);
            return status;
        }
    }
    return MetaInfoEncodeStatus::Ok;
}

MetaInfoDecodeStatus metainfo_decode(std::span<const uint8_t> payload, std::vector<MetaInfoRecord>& records) {
    records.clear();
    while (!payload.empty() && records.size() < kMaxMetaInfoRecords) {
        if (payload.size() < kHeaderSize) return MetaInfoDecodeStatus::NoHeader;
        KivBitReader header(payload);
        if (header.Read(8) != kTag) return MetaInfoDecodeStatus::BadTag;
        const uint32_t kind = header.Read(8);
        const uint32_t length = header.Read(16);
        const size_t left = payload.size() - kHeaderSize;
        if (length == 0 || length > left) return MetaInfoDecodeStatus::BadLength;

        const auto body = payload.subspan(kHeaderSize, length);
        MetaInfoDecodeStatus status = MetaInfoDecodeStatus::Ok;
        if (kind == KIND_REGION_LIST) status = ReadRecord<RegionList>(body, left, records);
        if (kind == KIND_TRACKED_REGIONS) status = ReadRecord<TrackedRegions>(body, left, records);
        if (kind == KIND_REMOVAL) status = ReadRecord<RegionRemoval>(body, left, records);
        if (status != MetaInfoDecodeStatus::Ok) return status;
        payload = payload.subspan(kHeaderSize + length);
    }
    return MetaInfoDecodeStatus::Ok;
}

}  // namespace torva
