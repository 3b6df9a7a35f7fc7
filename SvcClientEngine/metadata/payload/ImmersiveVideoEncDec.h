#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "MetadataKind.h"
#include "cobh264.h"

namespace immersive {

using torva::PayloadResult;

enum ImmersiveKind : uint32_t {
    IMMERSIVE_END = 16,
    IMMERSIVE_POSITION = 17,
    IMMERSIVE_MASK = 18,
    IMMERSIVE_POSITION_AND_MASK = 19,
};

// Where the camera picture lies on the shared screen, and the mask that cuts it out.
struct ImmersiveRecord {
    uint32_t kind = 0;  // ImmersiveKind
    uint32_t layout = 0;
    uint32_t x = 0;
    uint32_t y = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t share_width = 0;
    uint32_t share_height = 0;
    uint32_t mask_type = 0;
    uint32_t mask_extra = 0;
    uint32_t mask_width = 0;
    uint32_t mask_height = 0;
    bool has_extra_values = false;
    std::array<uint32_t, 4> extra_values{};
    std::span<const uint8_t> mask;
    bool mask_cut = false;  // the record promised more of the mask than it has; `mask` is empty
};

// Reads a record over the one before it, since a record may leave out places and sizes that did not change. The
// mask, which is always the record's own, lies in `data`. When a field is cut off nothing changes.
PayloadResult ReadImmersiveRecord(std::span<const uint8_t> data, ImmersiveRecord& record);

class ImmersiveEncDec {
public:
    virtual ~ImmersiveEncDec() = default;
    // The bytes stay valid until the next call.
    virtual PayloadResult Encode(const CodecImmersiveRecord& record, std::span<const uint8_t>& output) = 0;
    // Fields that a record leaves out keep the values of the record before. The mask stays valid until the next
    // call.
    virtual PayloadResult Decode(std::span<const uint8_t> data, ImmersiveRecord& output) = 0;
};

class ImmersiveVideoEncDec : public ImmersiveEncDec {
public:
    PayloadResult Encode(const CodecImmersiveRecord& record, std::span<const uint8_t>& output) override;
    PayloadResult Decode(std::span<const uint8_t> data, ImmersiveRecord& output) override;

private:
    std::vector<uint8_t> m_encoded;
    std::vector<uint8_t> m_mask;
    ImmersiveRecord m_last;
};

// 0, or 1 when memory is short.
int32_t CreateImmersiveEncDec(ImmersiveEncDec** out);

}  // namespace immersive
