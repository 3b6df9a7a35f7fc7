#pragma once

#include "BrovMetaParserBase.h"

namespace torva {

// Finds user data in the SEI units of H.264 access units.
class BrovH264ParserContext : public BrovMetaParserBase {
public:
    enum Result : int32_t {
        Ok = 0,
        TooLong = 12,
        Malformed = 13,
    };

    // An access unit in Annex-B form. Malformed SEI messages are no failure.
    Result ParseSEI(std::span<const uint8_t> access_unit);

private:
    // Copies one unit without its emulation-prevention bytes, and moves `stream` behind it and the next start
    // code. False when the bytes can be no unit.
    bool ExtractUnit(std::span<const uint8_t>& stream, std::span<const uint8_t>& unit);
    void ParseSeiRbsp(std::span<const uint8_t> rbsp);
    bool ParseSeiMessage(std::span<const uint8_t>& rbsp);

    BrovParserBuffer m_unit;
};

}  // namespace torva
