#include "ParameterSets.h"

#include <algorithm>

#include "CSyntaxReader.h"

namespace {

constexpr uint32_t kMaxMacroblocks = 1024;  // in one direction
constexpr uint32_t kExtendedAspectRatio = 255;

bool HasChromaFormat(uint32_t profile) {
    constexpr std::array kProfiles = {100, 110, 122, 244, 44, 83, 86, 118, 128, 138, 139, 134, 135};
    return std::ranges::find(kProfiles, static_cast<int>(profile)) != kProfiles.end();
}

void SkipScalingLists(CSyntaxReader& reader, uint32_t chroma_format) {
    const uint32_t count = chroma_format == 3 ? 12 : 8;
    for (uint32_t list = 0; list < count; ++list) {
        if (!reader.Flag()) continue;
        int32_t last = 8;
        int32_t next = 8;
        for (uint32_t i = 0; i < (list < 6 ? 16u : 64u) && next != 0; ++i) {
            next = (last + reader.Signed(128)) & 0xFF;
            if (next != 0) last = next;
        }
    }
}

CodecVideoSignal ReadVideoSignal(CSyntaxReader& reader) {
    constexpr uint32_t kUnspecified = 2;
    CodecVideoSignal signal{};
    if (reader.Flag() && reader.Bits(8) == kExtendedAspectRatio) reader.Bits(32);
    if (reader.Flag()) reader.Flag();  // overscan
    signal.present = reader.Flag();
    if (!signal.present) return signal;
    signal.video_format = reader.Bits(3);
    signal.full_range = reader.Flag();
    signal.colour_description_present = reader.Flag();
    const bool described = signal.colour_description_present;
    signal.colour_primaries = described ? reader.Bits(8) : kUnspecified;
    signal.transfer_characteristics = described ? reader.Bits(8) : kUnspecified;
    signal.matrix_coefficients = described ? reader.Bits(8) : kUnspecified;
    return signal;
}

void ReadPictureOrder(CSyntaxReader& reader, SequenceParameterSet& sps) {
    sps.poc_type = reader.Unsigned(2);
    if (sps.poc_type == 0) {
        sps.poc_bits = reader.Unsigned(12) + 4;
    } else if (sps.poc_type == 1) {
        sps.delta_poc_always_zero = reader.Flag();
        reader.Signed();
        reader.Signed();
        const uint32_t count = reader.Unsigned(255);
        for (uint32_t i = 0; i < count; ++i) reader.Signed();
    }
}

// False when nothing would be left of the picture.
bool ReadSize(CSyntaxReader& reader, SequenceParameterSet& sps) {
    const uint32_t columns = reader.Unsigned(kMaxMacroblocks - 1) + 1;
    const uint32_t rows = reader.Unsigned(kMaxMacroblocks - 1) + 1;
    sps.frames_only = reader.Flag();
    if (!sps.frames_only) reader.Flag();
    reader.Flag();  // direct 8x8 inference
    const uint32_t fields = sps.frames_only ? 1 : 2;
    sps.macroblocks = columns * rows * fields;
    int64_t width = columns * 16;
    int64_t height = rows * 16 * fields;
    if (reader.Flag()) {
        const uint32_t step_x = sps.chroma_format == 1 || sps.chroma_format == 2 ? 2 : 1;
        const uint32_t step_y = (sps.chroma_format == 1 ? 2 : 1) * fields;
        for (int i = 0; i < 2; ++i) width -= int64_t{reader.Unsigned()} * step_x;
        for (int i = 0; i < 2; ++i) height -= int64_t{reader.Unsigned()} * step_y;
    }
    sps.width = static_cast<int32_t>(width);
    sps.height = static_cast<int32_t>(height);
    return width > 0 && height > 0;
}

}  // namespace

std::optional<SequenceParameterSet> ReadSps(std::span<const uint8_t> unit) {
    CSyntaxReader reader(unit);
    SequenceParameterSet sps;
    reader.Bits(8);
    sps.profile = reader.Bits(8);
    reader.Bits(8);
    sps.level = reader.Bits(8);
    sps.id = reader.Unsigned(kMaxSpsId);
    if (HasChromaFormat(sps.profile)) {
        sps.chroma_format = reader.Unsigned(3);
        if (sps.chroma_format == 3) sps.separate_planes = reader.Flag();
        sps.luma_bits = reader.Unsigned(6) + 8;
        sps.chroma_bits = reader.Unsigned(6) + 8;
        reader.Flag();
        if (reader.Flag()) SkipScalingLists(reader, sps.chroma_format);
    }
    sps.frame_num_bits_position = reader.Position();
    sps.frame_num_bits = reader.Unsigned(12) + 4;
    ReadPictureOrder(reader, sps);
    sps.reference_count = reader.Unsigned(kMaxReferences);
    sps.gaps_allowed_position = reader.Position();
    reader.Flag();
    if (!ReadSize(reader, sps) || reader.Failed()) return std::nullopt;
    if (reader.Flag()) sps.signal = ReadVideoSignal(reader);
    return sps;
}

std::optional<PictureParameterSet> ReadPps(std::span<const uint8_t> unit) {
    CSyntaxReader reader(unit);
    PictureParameterSet pps;
    reader.Bits(8);
    pps.id = reader.Unsigned(kMaxPpsId);
    pps.sps_id = reader.Unsigned(kMaxSpsId);
    pps.cabac = reader.Flag();
    pps.poc_in_frames = reader.Flag();
    const bool slice_groups = reader.Unsigned() != 0;
    for (uint32_t& count : pps.default_references) count = reader.Unsigned(2 * kMaxReferences - 1) + 1;
    pps.weighted = reader.Flag();
    pps.weighted_bipredictive = reader.Bits(2);
    pps.quantiser = 26 + reader.Signed(62);
    reader.Signed();
    reader.Signed();
    reader.Flag();
    reader.Flag();
    pps.redundant_pictures = reader.Flag();
    if (reader.Failed() || slice_groups) return std::nullopt;
    return pps;
}
