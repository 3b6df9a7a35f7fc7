#pragma once

#include <cstdint>
#include <memory>
#include <new>
#include <span>
#include <vector>

#include "FrameMetadata.h"
#include "MetaInfoCodec.h"
#include "RoiTracker.h"

namespace torva {

struct BrovLogContext {
    void (*callback)(void* context, uint32_t level, const char* text) = nullptr;
    void* owner = nullptr;   // named in every line
    uint32_t threshold = 0;  // a single-bit level; lines from there on are left out
};

// What the parser's user sets before each parse.
struct BrovParserSettings {
    uint32_t picture_width = 0;
    uint32_t picture_height = 0;
    bool act = false;  // the frame is about to be shown: its regions count
    BrovLogContext log;
};

constexpr uint32_t kParserBufferSize = 0x300000;

// Memory for one access unit or mask. Without memory its capacity is 0.
struct BrovParserBuffer {
    std::unique_ptr<uint8_t[]> data{new (std::nothrow) uint8_t[kParserBufferSize]};
    uint32_t capacity = data ? kParserBufferSize : 0;
};

// Reads the user data that peers put into the video stream. What is malformed ends the unit it lies in, and
// leaves the results found so far. Its owner serialises all calls and the use of the results.
class BrovMetaParserBase {
public:
    BrovMetaParserBase();
    BrovMetaParserBase(const BrovMetaParserBase&) = delete;
    BrovMetaParserBase& operator=(const BrovMetaParserBase&) = delete;
    virtual ~BrovMetaParserBase() = default;

    void SetUp(const BrovParserSettings& settings) { m_settings = settings; }
    const FrameMetadata& Results() const { return m_results; }

protected:
    void ClearPresence();
    // Identifier and payload. False when the unit it lies in should not be read on.
    bool ParseUserDataUnregistered(std::span<const uint8_t> user_data);
    [[gnu::format(printf, 3, 4)]] void Log(uint32_t level, const char* format, ...) const;

private:
    bool ParseContentInfo(std::span<const uint8_t> payload);
    void ParseMetaInfo(std::span<const uint8_t> payload);
    bool ParseRectInfo(std::span<const uint8_t> payload);
    bool ParseViewInfo(std::span<const uint8_t> payload);
    void ParseMediaSourceInfo(std::span<const uint8_t> payload);
    void UpdateRegions();
    KivRect ToPixels(const RegionPlace& place) const;

    BrovParserSettings m_settings;
    FrameMetadata m_results;
    BrovParserBuffer m_mask;
    std::vector<MetaInfoRecord> m_records;
    RoiTracker m_tracker;
};

}  // namespace torva
