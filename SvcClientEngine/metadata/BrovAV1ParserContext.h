#pragma once

#include "BrovMetaParserBase.h"
#include "KivResult.h"

namespace torva {

// Finds user data in AV1 metadata units.
class BrovAV1ParserContext : public BrovMetaParserBase {
public:
    enum Result : int32_t {
        Ok = 0,
        Empty = 13,
    };

    // OBUs behind a start code of four bytes. Malformed ones are no failure.
    Result ParseMetadataOBU(std::span<const uint8_t> unit);

private:
    void ParseMetadata(std::span<const uint8_t> payload);
};

struct AV1MetadataHeader {
    uint32_t metadata_type;
    std::span<const uint8_t> payload;  // never empty
};
// An early look at an arriving metadata OBU.
KivResult ParseAV1MetadataOBUHeader(std::span<const uint8_t> obu, AV1MetadataHeader& header);

}  // namespace torva
