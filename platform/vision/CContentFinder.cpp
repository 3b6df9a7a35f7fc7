#include "CContentFinder.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace vision {

namespace {

constexpr int kSquare = 16;  // pixels

// What a square shows.
enum : uint8_t { kStill, kText, kMoves };

}  // namespace

std::vector<Content> CContentFinder::Find(const Picture& picture, size_t most) {
    TakePicture(picture);
    JudgeSquares();
    std::vector<Content> contents = FindFilms();
    AddText(contents);
    const auto is_larger = [](const Content& a, const Content& b) {
        return a.place.width * a.place.height > b.place.width * b.place.height;
    };
    std::stable_sort(contents.begin(), contents.end(), is_larger);
    contents.resize(std::min(contents.size(), most));
    return contents;
}

void CContentFinder::TakePicture(const Picture& picture) {
    m_now.swap(m_before);
    if (picture.width != m_width || picture.height != m_height) m_before.clear();
    m_width = picture.width;
    m_height = picture.height;
    m_columns = (m_width + kSquare - 1) / kSquare;
    m_rows = (m_height + kSquare - 1) / kSquare;
    m_now.resize(size_t{1} * m_width * m_height);
    uint8_t* luma = m_now.data();
    for (int y = 0; y < m_height; ++y) {
        for (int x = 0; x < m_width; ++x) *luma++ = static_cast<uint8_t>(GetLuma(picture, x, y));
    }
}

// Letters have many sharp edges.
void CContentFinder::JudgeSquares() {
    m_squares.assign(size_t{1} * m_columns * m_rows, kStill);
    for (int row = 0; row < m_rows; ++row) {
        for (int column = 0; column < m_columns; ++column) {
            const int width = std::min(kSquare, m_width - column * kSquare);
            const int height = std::min(kSquare, m_height - row * kSquare);
            int steps = 0, change = 0;
            for (int y = 0; y < height; ++y) {
                const size_t first = size_t{1} * (row * kSquare + y) * m_width + column * kSquare;
                const uint8_t* const now = &m_now[first];
                for (int x = 1; x < width; ++x) steps += std::abs(now[x] - now[x - 1]) >= 24;
                if (m_before.empty()) continue;
                const uint8_t* const before = &m_before[first];
                for (int x = 0; x < width; ++x) change += std::abs(now[x] - before[x]);
            }
            if (steps >= 12) {
                At(column, row) = kText;
            } else if (change * 2 > width * height * 3) {
                At(column, row) = kMoves;
            }
        }
    }
}

// Moving squares that are near each other and fill enough of their common box. What looks like text in there is
// part of the film.
std::vector<Content> CContentFinder::FindFilms() {
    constexpr int kNear = 2, kLeast = 6;
    std::vector<Content> films;
    std::vector<uint8_t> seen(m_squares.size());
    std::vector<int> group;
    for (int start = 0; start < static_cast<int>(m_squares.size()); ++start) {
        if (m_squares[start] != kMoves || seen[start]) continue;
        group.assign(1, start);
        seen[start] = 1;
        int left = m_columns, right = 0, top = m_rows, bottom = 0;
        for (size_t i = 0; i < group.size(); ++i) {
            const int column = group[i] % m_columns, row = group[i] / m_columns;
            left = std::min(left, column);
            right = std::max(right, column + 1);
            top = std::min(top, row);
            bottom = std::max(bottom, row + 1);
            for (int y = std::max(row - kNear, 0); y <= std::min(row + kNear, m_rows - 1); ++y) {
                for (int x = std::max(column - kNear, 0); x <= std::min(column + kNear, m_columns - 1); ++x) {
                    const int other = y * m_columns + x;
                    if (m_squares[other] == kMoves && !std::exchange(seen[other], 1)) group.push_back(other);
                }
            }
        }
        const int size = static_cast<int>(group.size());
        if (size < kLeast || size * 4 < (right - left) * (bottom - top)) continue;
        films.push_back({{left, top, right - left, bottom - top}, true});
    }
    for (Content& film : films) {
        Box& place = film.place;
        for (int y = place.y; y < place.y + place.height; ++y) {
            std::fill_n(&At(place.x, y), place.width, kMoves);
        }
        place = {place.x * kSquare, place.y * kSquare,
                 std::min(place.width * kSquare, m_width - place.x * kSquare),
                 std::min(place.height * kSquare, m_height - place.y * kSquare)};
    }
    return films;
}

// Neighbours in a row, and rows that are alike.
void CContentFinder::AddText(std::vector<Content>& contents) const {
    const size_t first = contents.size();
    for (int row = 0; row < m_rows; ++row) {
        const uint8_t* const squares = &m_squares[row * m_columns];
        const int y = row * kSquare, height = std::min(kSquare, m_height - y);
        for (int column = 0; column < m_columns; ++column) {
            if (squares[column] != kText) continue;
            const int x = column * kSquare;
            while (column < m_columns && squares[column] == kText) ++column;
            const int width = std::min(column * kSquare, m_width) - x;
            const auto above =
                std::find_if(contents.begin() + first, contents.end(), [&](const Content& other) {
                    return other.place.x == x && other.place.width == width &&
                           other.place.y + other.place.height == y;
                });
            if (above != contents.end()) {
                above->place.height += height;
            } else {
                contents.push_back({{x, y, width, height}, false});
            }
        }
    }
}

}  // namespace vision
