#include "CContentFinder.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <utility>

namespace vision {

namespace {

constexpr int kSquare = 16;  // pixels

// What a square shows.
enum : uint8_t { kStill, kTrace, kText, kMovingText, kMoves };  // a trace: the edge of a letter, maybe

// How often a line of pixels turns from darker to brighter or back, sharply. Each stroke of a letter does.
int CountTurns(const uint8_t* line, int step, int count) {
    constexpr int kSharp = 24;
    int turns = 0, last = 0;
    for (int i = 1; i < count; ++i) {
        const int change = line[i * step] - line[(i - 1) * step];
        if (std::abs(change) < kSharp) continue;
        turns += last != 0 && (change > 0) != (last > 0);
        last = change;
    }
    return turns;
}

Box Unite(const Box& a, const Box& b) {
    const int x = std::min(a.x, b.x), y = std::min(a.y, b.y);
    return {x, y, std::max(a.x + a.width, b.x + b.width) - x, std::max(a.y + a.height, b.y + b.height) - y};
}

bool LieTogether(const Box& a, const Box& b) {
    return a.x < b.x + b.width && b.x < a.x + a.width && a.y <= b.y + b.height && b.y <= a.y + a.height;
}

}  // namespace

std::vector<Content> CContentFinder::Find(const Picture& picture, size_t most) {
    TakePicture(picture);
    JudgeSquares();
    std::vector<Content> contents;
    for (const Box& film : FindFilms()) contents.push_back({GetPixels(film), true});
    for (const Box& text : FindTexts()) contents.push_back({GetPixels(text), false});
    const auto is_larger = [](const Content& a, const Content& b) {
        return a.place.width * a.place.height > b.place.width * b.place.height;
    };
    std::stable_sort(contents.begin(), contents.end(), is_larger);
    contents.resize(std::min(contents.size(), most));
    return contents;
}

void CContentFinder::TakePicture(const Picture& picture) {
    if (!m_now.empty()) m_earlier.push_front({m_width, m_height, std::move(m_now)});
    if (m_earlier.size() > kKept) m_earlier.pop_back();
    m_width = picture.width;
    m_height = picture.height;
    m_columns = (m_width + kSquare - 1) / kSquare;
    m_rows = (m_height + kSquare - 1) / kSquare;
    m_now.resize(size_t{1} * m_width * m_height);
    uint8_t* luma = m_now.data();
    for (int y = 0; y < m_height; ++y) {
        for (int x = 0; x < m_width; ++x) *luma++ = static_cast<uint8_t>(GetLuma(picture, x, y));
    }
    FindBefore();
    FindGround();
}

// Several screens may be shared at once, and nobody says whose picture this is: the one that is most like it
// was there before.
void CContentFinder::FindBefore() {
    constexpr size_t kStep = 61;
    m_before = {};
    int64_t least = INT64_MAX;
    for (const Earlier& earlier : m_earlier) {
        if (earlier.width != m_width || earlier.height != m_height) continue;
        int64_t change = 0;
        for (size_t i = 0; i < m_now.size(); i += kStep) change += std::abs(m_now[i] - earlier.luma[i]);
        if (change >= least) continue;
        least = change;
        m_before = earlier.luma;
    }
}

// A page's ground has one shade, give or take one.
void CContentFinder::FindGround() {
    std::array<size_t, 256 + 2> shades{};
    for (const uint8_t shade : m_now) ++shades[shade + 1];
    m_ground = -1;
    size_t most = m_now.size() * 2 / 5;
    for (int i = 0; i < 256; ++i) {
        const size_t count = shades[i] + shades[i + 1] + shades[i + 2];
        if (count <= most) continue;
        most = count;
        m_ground = i;
    }
}

Box CContentFinder::GetPixels(const Box& squares) const {
    const int x = squares.x * kSquare, y = squares.y * kSquare;
    return {x, y, std::min(squares.width * kSquare, m_width - x),
            std::min(squares.height * kSquare, m_height - y)};
}

void CContentFinder::JudgeSquares() {
    m_squares.clear();
    for (int row = 0; row < m_rows; ++row) {
        for (int column = 0; column < m_columns; ++column) {
            m_squares.push_back(JudgeSquare(GetPixels({column, row, 1, 1})));
        }
    }
}

// Letters have strokes in all directions, edges and bars in one. Where a page scrolls, its ground shows between
// them.
uint8_t CContentFinder::JudgeSquare(const Box& pixels) const {
    constexpr int kLeast = 2, kLeastTogether = 10;
    const size_t first = size_t{1} * pixels.y * m_width + pixels.x;
    int across = 0, down = 0, change = 0, ground = 0;
    for (int y = 0; y < pixels.height; ++y) {
        const uint8_t* const now = &m_now[first + size_t{1} * y * m_width];
        across += CountTurns(now, 1, pixels.width);
        for (int x = 0; x < pixels.width; ++x) ground += m_ground >= 0 && std::abs(now[x] - m_ground) <= 1;
        if (m_before.empty()) continue;
        const uint8_t* const before = &m_before[first + size_t{1} * y * m_width];
        for (int x = 0; x < pixels.width; ++x) change += std::abs(now[x] - before[x]);
    }
    for (int x = 0; x < pixels.width; ++x) down += CountTurns(&m_now[first + x], m_width, pixels.height);
    const int area = pixels.width * pixels.height;
    const bool moves = change * 2 > area * 3;
    if (moves && ground * 4 >= area) return kMovingText;
    if (std::min(across, down) >= kLeast && across + down >= kLeastTogether) return moves ? kMovingText : kText;
    return moves ? kMoves : std::min(across, down) > 0 ? kTrace : kStill;
}

// Moving squares that are near each other and fill enough of their common box. What looks like text in there is
// part of the film.
std::vector<Box> CContentFinder::FindFilms() {
    constexpr int kNear = 2, kLeast = 6;
    std::vector<Box> films;
    std::vector<uint8_t> seen(m_squares.size());
    std::vector<int> group;
    for (int start = 0; start < static_cast<int>(m_squares.size()); ++start) {
        if (m_squares[start] != kMoves || seen[start]) continue;
        group.assign(1, start);
        seen[start] = 1;
        Box film{start % m_columns, start / m_columns, 1, 1};
        for (size_t i = 0; i < group.size(); ++i) {
            const int column = group[i] % m_columns, row = group[i] / m_columns;
            film = Unite(film, {column, row, 1, 1});
            if (m_squares[group[i]] != kMoves) continue;  // text that scrolls beside a film isn't followed
            for (int y = std::max(row - kNear, 0); y <= std::min(row + kNear, m_rows - 1); ++y) {
                for (int x = std::max(column - kNear, 0); x <= std::min(column + kNear, m_columns - 1); ++x) {
                    const int other = y * m_columns + x;
                    if (m_squares[other] >= kMovingText && !std::exchange(seen[other], 1))
                        group.push_back(other);
                }
            }
        }
        const int size = static_cast<int>(group.size());
        if (size >= kLeast && size * 4 >= film.width * film.height) films.push_back(film);
    }
    for (const Box& film : films) {
        for (int y = film.y; y < film.y + film.height; ++y) {
            std::fill_n(&m_squares[y * m_columns + film.x], film.width, kMoves);
        }
    }
    return films;
}

// Neighbours in a row, and rows that lie together.
std::vector<Box> CContentFinder::FindTexts() const {
    std::vector<Box> texts;
    for (int row = 0; row < m_rows; ++row) {
        for (int column = 0; column < m_columns; ++column) {
            Box text{column, row, 0, 1};
            for (; column < m_columns && At(column, row) != kStill && At(column, row) != kMoves; ++column)
                ++text.width;
            if (CountText(text) == 0) continue;
            for (size_t i = 0; i < texts.size();) {
                const Box both = Unite(texts[i], text);
                if (LieTogether(texts[i], text) && CountText(both) * 5 >= both.width * both.height * 2) {
                    text = both;
                    texts.erase(texts.begin() + i);
                    i = 0;  // it may reach others now
                } else {
                    ++i;
                }
            }
            texts.push_back(text);
        }
    }
    std::erase_if(texts, [this](const Box& text) { return CountText(text) < 2; });
    return texts;
}

// The squares with text. None, if there is something of a film.
int CContentFinder::CountText(const Box& squares) const {
    int count = 0;
    for (int row = squares.y; row < squares.y + squares.height; ++row) {
        for (int column = squares.x; column < squares.x + squares.width; ++column) {
            if (At(column, row) == kMoves) return 0;
            count += At(column, row) >= kText;
        }
    }
    return count;
}

}  // namespace vision
