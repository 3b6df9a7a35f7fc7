#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "cobh264.h"

constexpr uint32_t kMaxSpsId = 31;
constexpr uint32_t kMaxPpsId = 255;
constexpr uint32_t kMaxReferences = 16;

struct SequenceParameterSet {
    uint32_t id = 0;
    uint32_t profile = 0;
    uint32_t level = 0;
    uint32_t chroma_format = 1;
    uint32_t luma_bits = 8;
    uint32_t chroma_bits = 8;
    bool separate_planes = false;
    size_t frame_num_bits_position = 0;  // of the field that tells them, in bits
    uint32_t frame_num_bits = 4;
    uint32_t poc_type = 0;
    uint32_t poc_bits = 4;
    bool delta_poc_always_zero = false;
    uint32_t reference_count = 0;
    size_t gaps_allowed_position = 0;  // of the flag, in bits
    bool frames_only = true;
    int32_t width = 0;  // what is shown
    int32_t height = 0;
    uint32_t macroblocks = 0;  // of a coded picture
    CodecVideoSignal signal{};

    bool IsSupported() const {
        constexpr uint32_t kMostKept = 696'320;  // macroblocks of references, in the highest level
        return chroma_format == 1 && luma_bits == 8 && chroma_bits == 8 &&
               macroblocks * reference_count <= kMostKept;
    }
};

struct PictureParameterSet {
    uint32_t id = 0;
    uint32_t sps_id = 0;
    bool cabac = false;
    bool poc_in_frames = false;
    std::array<uint32_t, 2> default_references = {1, 1};
    bool weighted = false;
    uint32_t weighted_bipredictive = 0;
    int32_t quantiser = 26;
    bool redundant_pictures = false;
};

// They read unescaped units and answer nothing for those that are damaged or beyond the format's limits.
std::optional<SequenceParameterSet> ReadSps(std::span<const uint8_t> unit);
std::optional<PictureParameterSet> ReadPps(std::span<const uint8_t> unit);
