#pragma once

#include <deque>
#include <span>

#include "Vision.h"

namespace vision {

struct Content {
    Box place;
    bool moves;  // else it is text
};

// Tells text from films on a shared screen, by each picture and the one before it.
class CContentFinder {
public:
    // The largest first. Pictures are best 512 pixels long.
    std::vector<Content> Find(const Picture& picture, size_t most);

private:
    static constexpr size_t kKept = 4;
    struct Earlier {
        int width, height;
        std::vector<uint8_t> luma;
    };

    // Finds what each square of the picture shows. From there on boxes are in squares.
    void TakePicture(const Picture& picture);
    void FindBefore();
    void FindGround();
    void JudgeSquares();
    uint8_t JudgeSquare(const Box& pixels) const;
    std::vector<Box> FindFilms();
    std::vector<Box> FindTexts() const;
    int CountText(const Box& squares) const;
    Box GetPixels(const Box& squares) const;
    const uint8_t& At(int column, int row) const { return m_squares[row * m_columns + column]; }

    int m_width = 0, m_height = 0;
    int m_ground = -1;                  // the luma of two fifths of the picture; negative: there is none
    std::vector<uint8_t> m_now;         // luma
    std::deque<Earlier> m_earlier;      // the last pictures, the newest first
    std::span<const uint8_t> m_before;  // one of them
    int m_columns = 0, m_rows = 0;
    std::vector<uint8_t> m_squares;  // what each shows
};

}  // namespace vision
