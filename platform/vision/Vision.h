#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

// What the model stand-ins see in a picture, from the picture alone. All sizes are in its pixels.
namespace vision {

// Somebody else's picture, the top row first. Pixels of one byte are luma; longer ones begin with blue, green
// and red.
struct Picture {
    const uint8_t* data;
    int width;
    int height;
    int stride;      // bytes from row to row
    int pixel_size;  // bytes

    const uint8_t* At(int x, int y) const { return data + static_cast<int64_t>(y) * stride + x * pixel_size; }
};

struct Box {
    int x;
    int y;
    int width;
    int height;
};

bool IsSkin(const uint8_t* blue_green_red);
int GetLuma(const Picture& picture, int x, int y);
float GetBrightness(const Picture& picture);  // the mean luma, 0 to 1

// The round patches of skin colour, the largest first.
std::vector<Box> FindFaces(const Picture& picture, size_t most);

// Who belongs to the largest face: one byte for each pixel, 255 where he is, 0 elsewhere and soft between them.
// All zeros without a face.
void FindPerson(const Picture& picture, uint8_t* mask);

}  // namespace vision
