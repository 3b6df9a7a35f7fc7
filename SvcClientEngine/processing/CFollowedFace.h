#pragma once

#include <array>
#include <cstdint>

#include "FaceList.h"

namespace torva {

// Stays with one of the faces that a detector finds, whatever their order, and keeps a steady window around it.
class CFollowedFace {
public:
    // What is known moves with a new size.
    void SetPicture(KivPictureSize size);
    void Follow(const FaceList& faces);

    // In the last faces; 0 also while it isn't among them.
    int32_t GetIndex() const { return m_index; }
    // As it was seen last; empty before the first.
    const KivRect& GetFace() const { return m_face; }
    // The largest square of the picture around where the face was lately.
    KivRect GetWindow() const;

private:
    struct Point {
        int32_t x;
        int32_t y;
    };
    static Point GetCenter(const KivRect& face) { return {face.x + face.width / 2, face.y + face.height / 2}; }
    int32_t Select(const FaceList& faces);
    Point GetMeanCenter() const;

    KivPictureSize m_picture{};
    KivRect m_face{};
    int32_t m_index = 0;
    uint32_t m_answers_without = 0;  // that showed others only
    std::array<Point, 16> m_centers{};
    uint32_t m_oldest = 0;
};

}  // namespace torva
