#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>

#include "KivResult.h"

namespace torva {

// A message about long-term reference pictures between a receiver's decoder and the sender's encoder. Its
// fields travel as 32-bit numbers, big-endian.
template <class Fields>
class CKivFBMsgBase : public Fields {
public:
    static constexpr uint32_t kLength = sizeof(Fields);

    // The bytes stay valid as long as the message.
    KivResult Serialize(const uint8_t** data, uint32_t* length) {
        const auto words = std::bit_cast<Words>(static_cast<const Fields&>(*this));
        for (size_t i = 0; i < kLength; ++i) m_wire[i] = static_cast<uint8_t>(words[i / 4] >> (24 - i % 4 * 8));
        *data = m_wire.data();
        *length = kLength;
        return ZEL_S_OK;
    }

    KivResult Parse(const uint8_t* data, int32_t length) {
        if (length != static_cast<int32_t>(kLength)) return ZEL_E_INVALIDARG;
        if (!data) return ZEL_E_POINTER;
        Words words{};
        for (size_t i = 0; i < kLength; ++i) words[i / 4] = words[i / 4] << 8 | data[i];
        static_cast<Fields&>(*this) = std::bit_cast<Fields>(words);
        return ZEL_S_OK;
    }

private:
    using Words = std::array<uint32_t, kLength / 4>;

    std::array<uint8_t, kLength> m_wire{};
};

struct KivLTRRequestFields {
    uint32_t nFeedback_type = 1;
    uint32_t nIDR_pic_id = 0;
    uint32_t nLast_correct_frame_num = 0;
    uint32_t nCurrent_frame_num = 0;  // of the picture whose loss was found
};

struct KivLTRMarkFields {
    uint32_t nFeedback_type = 4;  // 5 when the picture was decoded with errors
    uint32_t nIDR_pic_id = 0;
    int32_t nLTR_frame_num = 0;
};

// Asks the sender to go on from a picture that the receiver still holds.
using CKivFBMsgLTRRequest = CKivFBMsgBase<KivLTRRequestFields>;
// Tells the sender which picture was marked as a long-term reference.
using CKivFBMsgLTRMark = CKivFBMsgBase<KivLTRMarkFields>;

}  // namespace torva
