#include "MediaSourceInfo.h"

#include "KivBitReader.h"

namespace torva {

namespace {

struct Field {
    uint32_t MediaSourceInfo::*value;
    uint32_t bits;
};
constexpr Field kFields[] = {
    {&MediaSourceInfo::remoteClientType, 6},
    {&MediaSourceInfo::remoteOsType, 4},
    {&MediaSourceInfo::field3, 4},
    {&MediaSourceInfo::field4, 2},
    {&MediaSourceInfo::remoteDownSampler, 4},
    {&MediaSourceInfo::frame_tag, 4},
};

}  // namespace

std::array<uint8_t, 3> superresmeta_encode(const MediaSourceInfo& info) {
    uint32_t packed = 0;
    for (const Field& field : kFields) {
        packed = packed << field.bits | (info.*field.value & ((1u << field.bits) - 1));
    }
    return {static_cast<uint8_t>(packed >> 16), static_cast<uint8_t>(packed >> 8),
            static_cast<uint8_t>(packed)};
}

PayloadResult superresmeta_decode(std::span<const uint8_t> payload, MediaSourceInfo& info) {
    if (payload.empty()) return PAYLOAD_INVALIDARG;
    if (payload.size() < 3) return PAYLOAD_TRUNCATED;
    KivBitReader reader(payload);
    for (const Field& field : kFields) info.*field.value = reader.Read(field.bits);
    info.not_sent = 0;
    return PAYLOAD_OK;
}

}  // namespace torva
