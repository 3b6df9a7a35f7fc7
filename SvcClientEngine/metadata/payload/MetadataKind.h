#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace torva {

// What user data in the video stream is about. The data begins with 16 bytes that stand for its kind.
enum MetadataKind : uint32_t {
    SEI_CONTENT_INFO = 0,       // how sharp the content is
    SEI_META_INFO = 1,          // regions of interest
    SEI_RECT_INFO = 2,          // immersive sharing: the camera picture's place on the shared screen, its mask
    SEI_VIEW_INFO = 3,          // views of a stereo picture
    SEI_MEDIA_SOURCE_INFO = 4,  // the sending client
    SEI_NO_MATCH = 5,
};

constexpr size_t kMetadataIdentifierSize = 16;
using MetadataIdentifier = std::array<uint8_t, kMetadataIdentifierSize>;

const MetadataIdentifier& GetMetadataIdentifier(MetadataKind kind);
MetadataKind FindMetadataKind(std::span<const uint8_t, kMetadataIdentifierSize> identifier);

// What the payload codecs answer.
enum PayloadResult : int32_t {
    PAYLOAD_OK = 0,
    PAYLOAD_TRUNCATED = -1,
    PAYLOAD_INVALIDARG = -1002,
};

}  // namespace torva
