#include "CFollowedFace.h"

#include <algorithm>

namespace torva {
namespace {

constexpr uint32_t kPatience = 12;  // answers

}  // namespace

void CFollowedFace::SetPicture(KivPictureSize size) {
    if (size == m_picture || size.width == 0 || size.height == 0) return;
    if (m_face.width > 0) {
        m_face = ScaleRect(m_face, m_picture, size);
        m_face.width = std::max(m_face.width, 1);
        for (Point& center : m_centers) {
            const KivRect scaled = ScaleRect({center.x, center.y, 0, 0}, m_picture, size);
            center = {scaled.x, scaled.y};
        }
    }
    m_picture = size;
}

// -1: nobody, for now.
int32_t CFollowedFace::Select(const FaceList& faces) {
    if (faces.count == 0) return -1;
    if (m_face.width > 0) {
        const int32_t again = FindAgain(m_face, faces);
        if (again < 0 && ++m_answers_without < kPatience) return -1;
        m_answers_without = 0;
        if (again >= 0) return again;
    }
    const auto all = faces.All();
    const auto area = [](const KivRect& face) { return int64_t{face.width} * face.height; };
    return static_cast<int32_t>(std::ranges::max_element(all, {}, area) - all.begin());
}

void CFollowedFace::Follow(const FaceList& faces) {
    const int32_t selected = Select(faces);
    m_index = std::max(selected, 0);
    if (selected < 0) return;
    const bool first = m_face.width == 0;
    m_face = faces.rects[selected];
    const Point center = GetCenter(m_face);
    if (first) m_centers.fill(center);
    m_centers[m_oldest] = center;
    m_oldest = (m_oldest + 1) % m_centers.size();
}

CFollowedFace::Point CFollowedFace::GetMeanCenter() const {
    if (m_face.width == 0) {
        return {static_cast<int32_t>(m_picture.width / 2), static_cast<int32_t>(m_picture.height / 2)};
    }
    int64_t x = 0, y = 0;
    for (const Point& center : m_centers) {
        x += center.x;
        y += center.y;
    }
    constexpr int64_t kCount = std::tuple_size_v<decltype(m_centers)>;
    return {static_cast<int32_t>(x / kCount), static_cast<int32_t>(y / kCount)};
}

KivRect CFollowedFace::GetWindow() const {
    const auto width = static_cast<int32_t>(m_picture.width), height = static_cast<int32_t>(m_picture.height);
    const int32_t half = std::min(width, height) / 2;
    const Point center = GetMeanCenter();
    return {std::clamp(center.x - half, 0, width - 2 * half), std::clamp(center.y - half, 0, height - 2 * half),
            2 * half, 2 * half};
}

}  // namespace torva
