/*
 * Compares the luma of each I420 picture with the one before it in squares of 16 by 16, and sorts
 * the changed squares into drawn and moving. Compare sums them up as one verdict for the picture;
 * Process keeps the last seven verdicts in a ring and reports text or motion to the callback, if
 * one is set. The kept rows, their size and the ring carry over between calls, so pictures must
 * come in order.
 */
#include "ContentMethod.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "PictureFormat.h"

namespace {

constexpr int32_t kSquare = 16;
constexpr int32_t kRowStep = 2;
constexpr int32_t kSharpStep = 32;
// Eight rows with fifteen steps each make the 120.
constexpr int32_t kFlatSteps = 20;  // of 120
constexpr uint32_t kText = 1, kMotion = 2;

// Letters and lines are sharp on a ground of one colour. What a camera took has no such ground.
bool IsDrawn(const uint8_t* square, ptrdiff_t stride) {
    int32_t edges = 0, flat = 0;
    for (int32_t y = 0; y < kSquare; y += kRowStep, square += kRowStep * stride) {
        for (int32_t x = 1; x < kSquare; ++x) {
            const int32_t step = std::abs(square[x] - square[x - 1]);
            edges += step >= kSharpStep;
            flat += step == 0;
        }
    }
    return edges >= 2 && flat >= kFlatSteps;
}

}  // namespace

int32_t ContentMethod::Process(const VPPictureInfo* source, VPPictureInfo*) {
    if (!source || !source->planes[0] || source->width < 1 || source->height < 1 ||
        source->strides[0] < source->width) {
        return VP_RET_INVALID_PARAM;
    }
    if (source->format != kVpI420) return VP_RET_NOT_SUPPORTED;
    m_changes[m_next++ % m_changes.size()] = Compare(*source);
    // The comparison has run by now even without a callback, so one set later finds the history up
    // to date.
    if (!m_sink.callback) return VP_RET_SUCCESS;
    // One moving picture may be a photo that appears. Films have fewer pictures than the screen: between them
    // little changes.
    const auto moving = std::ranges::count(m_changes, Change::Moving);
    // Two moving, one drawn and four little give motion; three moving and three drawn give text.
    const bool motion = moving > 1 && moving > std::ranges::count(m_changes, Change::Drawn);
    m_sink.callback(m_sink.context, motion ? kMotion : kText);
    return VP_RET_SUCCESS;
}

// Keeps the picture for the next comparison.
ContentMethod::Change ContentMethod::Compare(const VPPictureInfo& picture) {
    const int32_t columns = picture.width / kSquare, rows = picture.height / kSquare;
    // Must be taken before the size is overwritten: after a change of size the kept bytes belong
    // to other squares, so this picture only refills them.
    const bool comparable = picture.width == m_width && picture.height == m_height;
    m_width = picture.width;
    m_height = picture.height;
    m_kept.resize(size_t(columns) * rows * kSquare * kSquare / kRowStep);

    int32_t drawn = 0, moving = 0;
    uint8_t* kept = m_kept.data();
    for (int32_t row = 0; row < rows; ++row) {
        const uint8_t* square = picture.planes[0] + ptrdiff_t{row} * kSquare * picture.strides[0];
        for (int32_t column = 0; column < columns; ++column, square += kSquare) {
            bool changed = false;
            for (int32_t y = 0; y < kSquare; y += kRowStep, kept += kSquare) {
                const uint8_t* line = square + ptrdiff_t{y} * picture.strides[0];
                changed |= std::memcmp(kept, line, kSquare) != 0;
                std::memcpy(kept, line, kSquare);
            }
            if (changed && comparable) ++(IsDrawn(square, picture.strides[0]) ? drawn : moving);
        }
    }
    // At 1920 by 1080 there are 120 * 67 = 8040 squares: moving needs 804 of them and more than
    // drawn has, drawn needs only 81.
    if (moving > drawn && moving * 10 >= columns * rows) return Change::Moving;
    return drawn * 100 >= columns * rows ? Change::Drawn : Change::Little;
}

int32_t ContentMethod::SetOption(uint32_t option, const void* value) {
    if (!value) return VP_RET_INVALID_PARAM;
    switch (option) {
        case VP_OPTION_CONTENT_CALLBACK:
            m_sink = *static_cast<const VPContentSink*>(value);
            return VP_RET_SUCCESS;
        case VP_OPTION_CONTENT_STARTED:
            m_width = m_height = 0;
            // An empty ring reads as seven times Little, so m_next may stay where it is.
            m_changes = {};
            return VP_RET_SUCCESS;
        case VP_OPTION_CONTENT_DETECT_MOTION:
            return VP_RET_SUCCESS;
        default:
            return VP_RET_NOT_SUPPORTED;
    }
}
