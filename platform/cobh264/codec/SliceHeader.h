#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "ParameterSets.h"

constexpr uint32_t kMaxListEntries = 32;

// A change of a reference list, or of what is kept as a reference: an operation and its one or two values.
struct ReferenceOperation {
    uint32_t code = 0;
    uint32_t value = 0;
    uint32_t index = 0;
};

struct ReferenceOperations {
    std::array<ReferenceOperation, 2 * kMaxListEntries + 2> entries;
    size_t count = 0;

    auto begin() const { return entries.begin(); }
    auto end() const { return entries.begin() + count; }
};

enum class SliceType : uint32_t { P, B, I, SP, SI };

struct SliceHeader {
    bool idr = false;
    uint32_t ref_idc = 0;
    uint32_t first_macroblock = 0;
    SliceType type = SliceType::I;
    uint32_t frame_num = 0;
    bool field = false;
    uint32_t idr_pic_id = 0;
    uint32_t reference_count = 0;  // of the first list
    ReferenceOperations modifications;
    bool long_term = false;     // an IDR picture becomes a long-term reference
    bool sliding = true;        // the oldest reference makes room
    ReferenceOperations marks;  // otherwise
    int32_t quantiser = 0;
};

// The number of a slice's picture parameter set.
uint32_t ReadPpsId(std::span<const uint8_t> unit);
// Reads an unescaped unit. False when the header is damaged.
bool ReadSliceHeader(std::span<const uint8_t> unit, const SequenceParameterSet& sps,
                     const PictureParameterSet& pps, SliceHeader& slice);
