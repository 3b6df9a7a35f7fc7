/*
 * Turns user data found by the codec parsers into the frame's metadata. An identifier in front of
 * each payload picks the reader, which fills its part of m_results and sets a presence flag once
 * the data proves readable. Meta info also feeds a region tracker that lives on from frame to
 * frame, and its regions are converted to pixels of the current picture. The settings must
 * therefore be in place before a parse.
 */
#include "BrovMetaParserBase.h"

#include <algorithm>
#include <bit>
#include <cinttypes>
#include <cmath>
#include <cstdarg>
#include <cstdio>

#include "KivBitReader.h"
#include "MetadataKind.h"

namespace torva {

namespace {

constexpr uint32_t kLevelDebug = 8;
constexpr uint32_t kLevelDetail = 16;

const char* LevelName(uint32_t level) {
    switch (level) {
        case 1:
            return "Error";
        case 2:
            return "Warning";
        case 4:
            return "Info";
        case kLevelDebug:
            return "Debug";
        default:
            return level >= kLevelDetail ? "Detail" : "";
    }
}

KivViewVector ParseViewVector(KivBitReader& reader) {
    const auto read = [&reader] { return std::bit_cast<float>(reader.Read(32)); };
    // Braces fix the order of evaluation, so the three reads arrive as x, y, z; a call with
    // parentheses would not promise that.
    return {read(), read(), read()};
}

}  // namespace

BrovMetaParserBase::BrovMetaParserBase() {
    m_records.reserve(kMaxMetaInfoRecords);
}

// Resets only the flags. The values stay until their kind comes again, so a reader has to look at
// the flag first.
void BrovMetaParserBase::ClearPresence() {
    m_results.has_rect_info = false;
    m_results.has_meta_info = false;
    m_results.bDeliverROI = false;
    m_results.has_content_info = false;
    m_results.has_view_info = false;
    m_results.has_media_source_info = false;
}

void BrovMetaParserBase::Log(uint32_t level, const char* format, ...) const {
    const BrovLogContext& log = m_settings.log;
    const uint32_t shown_level = std::min(level, kLevelDetail);
    // With threshold 8, levels 1, 2 and 4 pass and 8 is left out. Levels above 16 count as 16.
    if (!log.callback || log.threshold <= shown_level) return;
    char line[1024];
    const int32_t start = std::snprintf(line, sizeof(line), "[VideoParserSEI] this = 0x%" PRIxPTR ", %s:",
                                        reinterpret_cast<uintptr_t>(log.owner), LevelName(level));
    va_list arguments;
    va_start(arguments, format);
    // Writes behind the prefix into what remains of the line; longer text is cut.
    std::vsnprintf(line + start, sizeof(line) - start, format, arguments);
    va_end(arguments);
    log.callback(log.owner, shown_level, line);
}

bool BrovMetaParserBase::ParseUserDataUnregistered(std::span<const uint8_t> user_data) {
    if (user_data.size() < kMetadataIdentifierSize) return false;
    const auto payload = user_data.subspan(kMetadataIdentifierSize);
    switch (FindMetadataKind(user_data.first<kMetadataIdentifierSize>())) {
        case SEI_CONTENT_INFO:
            return ParseContentInfo(payload);
        case SEI_META_INFO:
            ParseMetaInfo(payload);
            return true;
        case SEI_RECT_INFO:
            return ParseRectInfo(payload);
        case SEI_VIEW_INFO:
            return ParseViewInfo(payload);
        case SEI_MEDIA_SOURCE_INFO:
            ParseMediaSourceInfo(payload);
            return true;
        // An unknown identifier is no error: the messages behind it are still read.
        default:
            return true;
    }
}

bool BrovMetaParserBase::ParseContentInfo(std::span<const uint8_t> payload) {
    KivBitReader reader(payload);
    const ContentInfo info{static_cast<uint8_t>(reader.Read(4)), static_cast<uint8_t>(reader.Read(8))};
    if (reader.Failed()) return false;
    m_results.content_info = info;
    m_results.has_content_info = true;
    // The values are already stored, so a bad ending stops the unit but does not take them back.
    return reader.ReadStopBits();
}

void BrovMetaParserBase::ParseMetaInfo(std::span<const uint8_t> payload) {
    // Done before any check, so that a refused payload leaves no regions of an earlier frame.
    m_results.region_count = 0;
    if (payload.size() > kMaxMetaInfoSize) return;
    if (metainfo_decode(payload, m_records) != MetaInfoDecodeStatus::Ok) return;
    m_results.has_meta_info = true;
    // Otherwise the tracker stays as it is, and has_meta_info is set with a region count of 0.
    if (m_settings.act) UpdateRegions();
}

void BrovMetaParserBase::UpdateRegions() {
    for (const MetaInfoRecord& record : m_records) {
        std::visit([this](const auto& body) { m_tracker.Update(body); }, record);
    }
    // Comes after all records are applied and before the regions are read.
    m_tracker.TakeSnapshot();

    const auto main_region = m_tracker.MainRegion();
    // Without a main region an empty one takes its place: tracked regions start at index 1, where
    // CalcRectsBoundingBox expects them.
    m_results.regions[0] = main_region ? ToPixels(*main_region) : KivRect{};
    m_results.region_count = 1;
    for (const RegionPlace& region : m_tracker.Regions()) {
        m_results.regions[m_results.region_count++] = ToPixels(region);
    }
    m_results.bDeliverROI = m_tracker.IsReady();
}

// Turns a center and size, given as fractions of the picture, into a start and length. For a width
// of 1280, center 0.5 and size 0.25 give 320 pixels from 640 - 160 = 480. At center 0 the start is
// raised to 0 and the length stays 320; at center 1 the start is 1120 and the length is cut to
// 160.
KivRect BrovMetaParserBase::ToPixels(const RegionPlace& place) const {
    struct Extent {
        int32_t start;
        int32_t length;
    };
    const auto extent = [](uint32_t picture, float center, float size) -> Extent {
        const float limit = static_cast<float>(picture);
        // Clamping before the cast keeps the float within what an int32_t can hold.
        const auto pixels = static_cast<int32_t>(std::clamp(std::round(limit * size), 0.0f, limit));
        const float middle = limit * center - static_cast<float>(pixels / 2);
        const auto start = static_cast<int32_t>(std::clamp(std::round(middle), 0.0f, limit));
        return {start, std::min(pixels, static_cast<int32_t>(picture) - start)};
    };
    const Extent x = extent(m_settings.picture_width, place.center_x, place.width);
    const Extent y = extent(m_settings.picture_height, place.center_y, place.height);
    return {x.start, y.start, x.length, y.length};
}

bool BrovMetaParserBase::ParseRectInfo(std::span<const uint8_t> payload) {
    immersive::ImmersiveRecord& record = m_results.rect_info;
    if (immersive::ReadImmersiveRecord(payload, record) != PAYLOAD_OK) return false;
    m_results.has_rect_info = true;
    // The payload's memory goes with the unit, the record stays.
    if (record.mask.size() > m_mask.capacity) record.mask = {};
    std::ranges::copy(record.mask, m_mask.data.get());
    // The mask now points into m_mask, which the next rect info overwrites.
    record.mask = {m_mask.data.get(), record.mask.size()};
    Log(kLevelDebug, "[SEI_RECT_INFO] Listen Channel: posX: %u  posY: %u  maskLen: %u", record.x, record.y,
        static_cast<uint32_t>(record.mask.size()));
    return true;
}

bool BrovMetaParserBase::ParseViewInfo(std::span<const uint8_t> payload) {
    // Filled apart from m_results, so that a payload cut short leaves the last good view info. It
    // takes 40 bytes, or 76 with a left view; without one the left corners stay zero.
    KivViewInfo info{};
    KivBitReader reader(payload);
    reader.Skip(15);
    info.binocular_output = static_cast<uint8_t>(reader.Read(1));
    info.control_id = static_cast<uint16_t>(reader.Read(16));
    if (info.binocular_output) {
        for (KivViewVector& vector : info.left) vector = ParseViewVector(reader);
    }
    for (KivViewVector& vector : info.right) vector = ParseViewVector(reader);
    if (reader.Failed()) return false;
    m_results.view_info = info;
    m_results.has_view_info = true;
    return true;
}

void BrovMetaParserBase::ParseMediaSourceInfo(std::span<const uint8_t> payload) {
    // A failure only leaves the flag unset; the caller reads on in the unit.
    if (superresmeta_decode(payload, m_results.media_source_info) == PAYLOAD_OK)
        m_results.has_media_source_info = true;
}

}  // namespace torva
