#pragma once

#include <cstdint>
#include <vector>

#include "ImmersiveVideoEncDec.h"
#include "cobh264.h"

// SEI units made from the records that the encoder gets. Each is sent once.
class CMetadataUnits {
public:
    enum Kind { kRectInfo, kMetaInfo, kKinds };

    void AllowMasks(bool allow);  // false: a mask that waits for the next picture is left out, too
    void SetImmersive(CodecImmersiveRecord record);
    void SetRegions(const CodecROIRecord& regions);

    // The unit since the last call, or size 0. It stays valid until the next record.
    CodecSeiUnit Take(Kind kind);

private:
    struct Unit {
        std::vector<uint8_t> bytes;
        bool fresh = false;
    };

    void Write(Kind kind);

    immersive::ImmersiveVideoEncDec m_codec;
    std::vector<uint8_t> m_payload;
    std::array<Unit, kKinds> m_units;
    uint32_t m_sequence = 0;
    bool m_masks = false;
};
