#include "SliceHeader.h"

#include "CSyntaxReader.h"
#include "NalUnits.h"

namespace {

constexpr uint32_t kListEnd = 3;
constexpr uint32_t kMarksEnd = 0;

// Operations up to the one that ends them; `value_count` tells how many values each has.
template <class ValueCount>
void ReadOperations(CSyntaxReader& reader, ReferenceOperations& operations, uint32_t last_code, uint32_t end,
                    ValueCount value_count) {
    operations.count = 0;
    while (true) {
        ReferenceOperation operation;
        operation.code = reader.Unsigned(last_code);
        if (operation.code == end || reader.Failed()) return;
        const int values = value_count(operation.code);
        if (values > 0) operation.value = reader.Unsigned();
        if (values > 1) operation.index = reader.Unsigned();
        if (operations.count == operations.entries.size()) {
            reader.Fail();
            return;
        }
        operations.entries[operations.count++] = operation;
    }
}

void ReadModifications(CSyntaxReader& reader, ReferenceOperations& modifications) {
    modifications.count = 0;
    if (reader.Flag()) ReadOperations(reader, modifications, kListEnd, kListEnd, [](uint32_t) { return 1; });
}

void SkipWeights(CSyntaxReader& reader, bool has_chroma, std::span<const uint32_t> counts) {
    reader.Unsigned();
    if (has_chroma) reader.Unsigned();
    for (const uint32_t count : counts) {
        for (uint32_t i = 0; i < count; ++i) {
            for (int values = reader.Flag() ? 2 : 0; values > 0; --values) reader.Signed();
            if (!has_chroma) continue;
            for (int values = reader.Flag() ? 4 : 0; values > 0; --values) reader.Signed();
        }
    }
}

void ReadMarking(CSyntaxReader& reader, SliceHeader& slice) {
    slice.marks.count = 0;
    if (slice.idr) {
        reader.Flag();
        slice.long_term = reader.Flag();
        return;
    }
    slice.sliding = !reader.Flag();
    if (slice.sliding) return;
    ReadOperations(reader, slice.marks, 6, kMarksEnd, [](uint32_t code) {
        return code == 5 ? 0 : code == 3 ? 2 : 1;
    });
}

void SkipPictureOrder(CSyntaxReader& reader, const SequenceParameterSet& sps, bool both_fields) {
    if (sps.poc_type == 0) {
        reader.Bits(sps.poc_bits);
        if (both_fields) reader.Signed();
    } else if (sps.poc_type == 1 && !sps.delta_poc_always_zero) {
        reader.Signed();
        if (both_fields) reader.Signed();
    }
}

}  // namespace

uint32_t ReadPpsId(std::span<const uint8_t> unit) {
    CSyntaxReader reader(unit);
    reader.Bits(8);
    reader.Unsigned();
    reader.Unsigned();
    return reader.Unsigned();
}

bool ReadSliceHeader(std::span<const uint8_t> unit, const SequenceParameterSet& sps,
                     const PictureParameterSet& pps, SliceHeader& slice) {
    CSyntaxReader reader(unit);
    reader.Bits(8);
    slice.idr = GetNalType(unit) == kNalIdr;
    slice.ref_idc = GetNalRefIdc(unit);
    slice.first_macroblock = reader.Unsigned();
    slice.type = static_cast<SliceType>(reader.Unsigned(9) % 5);
    reader.Unsigned();
    if (sps.separate_planes) reader.Bits(2);
    slice.frame_num = reader.Bits(sps.frame_num_bits);
    slice.field = !sps.frames_only && reader.Flag();
    if (slice.field) reader.Flag();
    slice.idr_pic_id = slice.idr ? reader.Unsigned(0xFFFF) : 0;
    SkipPictureOrder(reader, sps, pps.poc_in_frames && !slice.field);
    if (pps.redundant_pictures) reader.Unsigned();

    const bool b = slice.type == SliceType::B;
    const bool p = slice.type == SliceType::P || slice.type == SliceType::SP;
    if (b) reader.Flag();
    std::array<uint32_t, 2> counts = pps.default_references;
    if ((p || b) && reader.Flag()) {
        counts[0] = reader.Unsigned(kMaxListEntries - 1) + 1;
        if (b) counts[1] = reader.Unsigned(kMaxListEntries - 1) + 1;
    }
    slice.reference_count = counts[0];
    slice.modifications.count = 0;
    if (p || b) ReadModifications(reader, slice.modifications);
    if (b) {
        ReferenceOperations second_list;
        ReadModifications(reader, second_list);
    }
    if ((pps.weighted && p) || (pps.weighted_bipredictive == 1 && b)) {
        SkipWeights(reader, sps.chroma_format != 0 && !sps.separate_planes, std::span(counts).first(b ? 2 : 1));
    }
    if (slice.ref_idc) ReadMarking(reader, slice);
    if (pps.cabac && (p || b)) reader.Unsigned(2);
    slice.quantiser = pps.quantiser + reader.Signed(127);
    return !reader.Failed();
}
