#pragma once

// What the libFuzzer targets of the metadata parsers run, and the plain tests with their corpora.

#include <cstdint>
#include <cstdlib>
#include <span>
#include <vector>

#include "BrovAV1ParserContext.h"
#include "BrovH264ParserContext.h"
#include "ImmersiveVideoEncDec.h"
#include "MetaInfoCodec.h"
#include "kiv_libJbig2Dec.h"

namespace KivFuzz {

inline void Require(bool holds) {
    if (!holds) std::abort();
}

// One parser takes all inputs, as a receive channel's does.
template <class Parser, class Parse>
void FeedParser(Parse parse) {
    static Parser parser;
    parser.SetUp({1280, 720, true, {}});
    parse(parser);
    const torva::FrameMetadata& found = parser.Results();
    for (uint32_t i = 0; i < found.region_count; ++i) {
        const torva::KivRect& region = found.regions[i];
        Require(region.x >= 0 && region.y >= 0 && region.width >= 0 && region.height >= 0);
        Require(region.x + region.width <= 1280 && region.y + region.height <= 720);
    }
}

inline void ParseSEI(std::span<const uint8_t> data) {
    FeedParser<torva::BrovH264ParserContext>([=](auto& parser) { parser.ParseSEI(data); });
}

inline void ParseMetadataOBU(std::span<const uint8_t> data) {
    FeedParser<torva::BrovAV1ParserContext>([=](auto& parser) { parser.ParseMetadataOBU(data); });
    torva::AV1MetadataHeader header;
    if (torva::ParseAV1MetadataOBUHeader(data, header) == ZEL_S_OK) {
        Require(!header.payload.empty() &&
                header.payload.data() + header.payload.size() <= data.data() + data.size());
    }
}

// What was read can be written and read again.
inline void DecodeMetaInfo(std::span<const uint8_t> data) {
    using namespace torva;
    std::vector<MetaInfoRecord> records;
    if (metainfo_decode(data, records) != MetaInfoDecodeStatus::Ok) return;
    const size_t count = records.size();
    std::vector<uint8_t> payload;
    if (metainfo_encode(records, payload) != MetaInfoEncodeStatus::Ok) return;
    Require(metainfo_decode(payload, records) == MetaInfoDecodeStatus::Ok && records.size() == count);
}

inline void DecodeImmersiveRecord(std::span<const uint8_t> data) {
    static immersive::ImmersiveVideoEncDec codec;
    immersive::ImmersiveRecord record;
    codec.Decode(data, record);
}

// The first three bytes choose the region's size and the kind of the output.
inline void DecodeJbig2(std::span<const uint8_t> data) {
    if (data.size() < 3) return;
    const uint32_t width = 16 + data[0];
    const uint32_t height = 16 + data[1];
    const int32_t header_type = data[2] & 1;
    const int32_t image_type = data[2] >> 1 & 1;
    static kiv_libJbig2Dec decoder;
    decoder.SetLogCallback([](const char*) {});
    decoder.init(1920, 1088, 1);
    // Exactly as large as the image, so that a sanitizer sees every byte too many.
    std::vector<uint8_t> bytes(width * height);
    std::vector<uint32_t> words((width + 31) / 32 * height);
    kivLjbig2::Bit8Image byte_image{width, height, width, bytes.data()};
    kivLjbig2::BiLevelImage bit_image{(width + 31) / 32, width, height, words.data()};
    void* image = image_type ? static_cast<void*>(&byte_image) : &bit_image;
    const std::vector<uint8_t> stream(data.begin() + 3, data.end());
    decoder.decodeOneGenericRegion(stream.data(), static_cast<uint32_t>(stream.size()), image, image_type,
                                   header_type, 0);
}

}  // namespace KivFuzz
