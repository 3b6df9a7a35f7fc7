#include "KivCanvas.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

namespace {

// Where the target's columns or rows take their pixels from, along one direction.
struct Step {
    int32_t first, second;  // neighbours in the source
    uint32_t share;         // of the second, in 256ths
};

int32_t AtEdge(int32_t position, int32_t size, KivEdge edge) {
    if (edge == KivEdge::kClamp) return std::clamp(position, 0, size - 1);
    return ((position % size) + size) % size;
}

// Of the pixels from..to of the target, which lies between the edges `place_begin` and `place_end`.
std::vector<Step> Measure(int32_t from, int32_t to, float place_begin, float place_end, float part_begin,
                          float part_end, int32_t size, const KivDrawing& drawing) {
    std::vector<Step> steps;
    steps.reserve(static_cast<size_t>(std::max(to - from, 0)));
    const double scale = (double{part_end} - part_begin) / (double{place_end} - place_begin);
    for (int32_t i = from; i < to; i++) {
        const double position = part_begin + (i + 0.5 - place_begin) * scale;
        if (drawing.filter == KivFilter::kPoint) {
            const int32_t nearest = AtEdge(static_cast<int32_t>(std::floor(position)), size, drawing.edge);
            steps.push_back({nearest, nearest, 0});
            continue;
        }
        const double begin = std::floor(position - 0.5);
        const auto first = static_cast<int32_t>(begin);
        steps.push_back({AtEdge(first, size, drawing.edge), AtEdge(first + 1, size, drawing.edge),
                         static_cast<uint32_t>((position - 0.5 - begin) * 256)});
    }
    return steps;
}

// Pixels that lie side by side in the source, too, and are taken whole.
bool IsOneToOne(const std::vector<Step>& steps) {
    for (size_t i = 0; i < steps.size(); i++)
        if (steps[i].share != 0 || steps[i].first != steps[0].first + static_cast<int32_t>(i)) return false;
    return !steps.empty();
}

// Two channels at a time.
uint32_t Mix(uint32_t a, uint32_t b, uint32_t share) {
    constexpr uint32_t kChannels = 0x00FF00FF, kHalf = 0x00800080;
    const uint32_t low = (a & kChannels) * (256 - share) + (b & kChannels) * share + kHalf;
    const uint32_t high = (a >> 8 & kChannels) * (256 - share) + (b >> 8 & kChannels) * share + kHalf;
    return (low >> 8 & kChannels) | (high & ~kChannels);
}

uint32_t Blend(uint32_t below, uint32_t above, KivBlend blend) {
    const uint32_t alpha = above >> 24;
    uint32_t blended = 0;
    for (uint32_t shift = 0; shift < 32; shift += 8) {
        const uint32_t source =
            ((above >> shift) & 255) * (blend == KivBlend::kStraight && shift < 24 ? alpha : 255);
        const uint32_t sum = (source + ((below >> shift) & 255) * (255 - alpha) + 127) / 255;
        blended |= std::min<uint32_t>(sum, 255) << shift;
    }
    return blended;
}

}  // namespace

uint32_t KivCanvas::Load(int32_t x, int32_t y) const {
    const uint8_t* pixel = At(x, y);
    return pixel[0] | pixel[1] << 8 | pixel[2] << 16 | (bits == 32 ? uint32_t{pixel[3]} : 255u) << 24;
}

void KivCanvas::Store(int32_t x, int32_t y, uint32_t pixel) const {
    std::memcpy(At(x, y), &pixel, bits / 8);
}

KivCanvas KivCanvas::Cut(RECT part) const {
    const int32_t left = std::clamp<int32_t>(part.left, 0, width),
                  right = std::clamp<int32_t>(part.right, left, width);
    const int32_t upper = std::clamp<int32_t>(part.top, 0, height);
    const int32_t lower = std::clamp<int32_t>(part.bottom, upper, height);
    return {At(left, upper), pitch, right - left, lower - upper, bits};
}

void KivDraw(const KivCanvas& target, KivArea place, const KivCanvas& source, KivArea part,
             const KivDrawing& drawing) {
    if (place.left > place.right) {
        std::swap(place.left, place.right);
        std::swap(part.left, part.right);
    }
    if (place.top > place.bottom) {
        std::swap(place.top, place.bottom);
        std::swap(part.top, part.bottom);
    }
    if (place.left == place.right || place.top == place.bottom || source.width <= 0 || source.height <= 0)
        return;
    // The pixels whose centres lie inside.
    const auto edge = [](float position, int32_t size) {
        return static_cast<int32_t>(std::clamp<double>(std::ceil(position - 0.5), 0, size));
    };
    const int32_t left = edge(place.left, target.width), upper = edge(place.top, target.height);
    const auto columns = Measure(left, edge(place.right, target.width), place.left, place.right, part.left,
                                 part.right, source.width, drawing);
    const auto rows = Measure(upper, edge(place.bottom, target.height), place.top, place.bottom, part.top,
                              part.bottom, source.height, drawing);
    const bool copies =
        !drawing.key && drawing.blend == KivBlend::kNone && target.bits == source.bits && IsOneToOne(columns);
    for (size_t y = 0; y < rows.size(); y++) {
        if (copies && rows[y].share == 0) {
            const int32_t target_y = upper + static_cast<int32_t>(y);
            std::memcpy(target.At(left, target_y), source.At(columns[0].first, rows[y].first),
                        columns.size() * (target.bits / 8));
            continue;
        }
        for (size_t x = 0; x < columns.size(); x++) {
            const Step &column = columns[x], &row = rows[y];
            uint32_t pixel = source.Load(column.first, row.first);
            if (column.share != 0) pixel = Mix(pixel, source.Load(column.second, row.first), column.share);
            if (row.share != 0) {
                const uint32_t below = Mix(source.Load(column.first, row.second),
                                           source.Load(column.second, row.second), column.share);
                pixel = Mix(pixel, below, row.share);
            }
            if (drawing.key && (pixel & 0xFFFFFF) == *drawing.key) continue;
            const int32_t target_x = left + static_cast<int32_t>(x), target_y = upper + static_cast<int32_t>(y);
            if (drawing.blend != KivBlend::kNone)
                pixel = Blend(target.Load(target_x, target_y), pixel, drawing.blend);
            target.Store(target_x, target_y, pixel);
        }
    }
}

void KivFill(const KivCanvas& target, uint32_t pixel) {
    for (int32_t x = 0; target.height > 0 && x < target.width; x++) target.Store(x, 0, pixel);
    const size_t row = size_t{target.bits / 8} * static_cast<size_t>(target.width);
    for (int32_t y = 1; y < target.height; y++) std::memcpy(target.top + y * target.pitch, target.top, row);
}

void KivCopy(const KivCanvas& target, const KivCanvas& source) {
    const int32_t width = std::min(target.width, source.width), height = std::min(target.height, source.height);
    for (int32_t y = 0; y < height; y++) {
        if (target.bits == source.bits) {
            std::memcpy(target.top + y * target.pitch, source.top + y * source.pitch,
                        size_t(width) * (target.bits / 8));
            continue;
        }
        for (int32_t x = 0; x < width; x++) target.Store(x, y, source.Load(x, y));
    }
}
