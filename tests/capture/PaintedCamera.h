#pragma once

#include <cstdlib>
#include <memory>

#include "CameraHost.h"

namespace kivtest {

using KivTesting::CameraPicture;

inline constexpr int32_t kHeight = 18;  // with an odd number of chroma rows

// What a camera made, as consumers shall get it.
class Painter {
public:
    void operator()(const CameraPicture& picture, std::span<uint8_t> room) {
        uint32_t state = picture.index * 2654435761u + 1;
        for (uint8_t& byte : room) {
            state = state * 1664525 + 1013904223;
            byte = static_cast<uint8_t>(state >> 24);
        }
        KivVideoFormat format;
        format.video_type = GetType(picture.subtype);
        format.width = picture.width;
        format.height = std::abs(picture.height);
        std::vector<uint8_t> plain;
        const uint8_t* plane = room.data();
        for (const PlaneShape& shape : GetPlanes(format)) {
            const uint32_t stride =
                plain.empty() || format.video_type == zel::ZelNV12 ? picture.pitch : picture.pitch / 2;
            AddPlane(plain, plane, stride, shape);
            plane += size_t{stride} * shape.rows;
        }
        painted->push_back(std::move(plain));
    }

    static uint32_t GetType(uint32_t subtype) {
        switch (subtype) {
            case Letters("I420"):
                return zel::ZelI420;
            case Letters("YV12"):
                return zel::ZelYV12;
            case Letters("NV12"):
                return zel::ZelNV12;
            case Letters("YUY2"):
                return zel::ZelYUY2;
            case Letters("UYVY"):
                return zel::ZelUYVY;
            default:
                return zel::ZelBGR24Flip;
        }
    }

    // Read once the camera has stopped.
    std::shared_ptr<std::vector<std::vector<uint8_t>>> painted =
        std::make_shared<std::vector<std::vector<uint8_t>>>();
};

}  // namespace kivtest
