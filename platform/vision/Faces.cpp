#include <algorithm>
#include <cstdlib>

#include "Vision.h"

namespace vision {

namespace {

// Skin that hangs together and changes its colour only slowly.
struct Patch {
    int top, bottom;  // which lies outside
    int pixels;
    int united_with;  // another patch, or its own number
};

// A part of a row.
struct Run {
    int y, begin, end;
    int patch;
};

class Skin {
public:
    explicit Skin(const Picture& picture) : m_most_change(8 + 1440 / std::max(picture.height, 1)) {
        size_t above = 0;
        for (int y = 0; y < picture.height; ++y) {
            const size_t first = m_runs.size();
            FindRuns(picture, y);
            size_t upper = above;
            for (size_t i = first; i < m_runs.size(); ++i) {
                Run& run = m_runs[i];
                while (upper < first && m_runs[upper].end <= run.begin) ++upper;
                run.patch = static_cast<int>(m_patches.size());
                m_patches.push_back({y, y + 1, run.end - run.begin, run.patch});
                for (size_t other = upper; other < first && m_runs[other].begin < run.end; ++other) {
                    if (Touch(picture, m_runs[other], run)) Unite(m_runs[other].patch, run.patch);
                }
            }
            above = first;
        }
    }

    // The largest first.
    std::vector<int> GetPatches(int least_pixels) const {
        std::vector<int> found;
        for (int i = 0; i < static_cast<int>(m_patches.size()); ++i) {
            if (m_patches[i].united_with == i && m_patches[i].pixels >= least_pixels) found.push_back(i);
        }
        std::sort(found.begin(), found.end(),
                  [&](int a, int b) { return m_patches[a].pixels > m_patches[b].pixels; });
        return found;
    }

    // The upper part of a patch, down to where it is much narrower than above. Faces have a chin, shirts and
    // boxes have none. Width 0: neither has this.
    Box FindHead(int patch) {
        const Patch& whole = m_patches[patch];
        std::vector<Run> rows;  // from their first to their last pixel
        for (const Run& run : m_runs) {
            if (run.y < whole.top || run.y >= whole.bottom || FindUnited(run.patch) != patch) continue;
            if (rows.empty() || rows.back().y != run.y) rows.push_back(run);
            rows.back().end = run.end;
        }
        int widest = 0, left = rows[0].begin, right = rows[0].end, pixels = 0, height = 0;
        for (const Run& row : rows) {
            const int width = row.end - row.begin;
            if (width * 5 < widest * 3) break;
            widest = std::max(widest, width);
            left = std::min(left, row.begin);
            right = std::max(right, row.end);
            pixels += width;
            ++height;
        }
        const int width = right - left;
        const bool has_chin = height < static_cast<int>(rows.size());
        const bool is_round = height * 3 > width && height * 2 < width * 3 && pixels * 5 > width * height * 3 &&
                              pixels * 20 < width * height * 19;
        if (!has_chin || !is_round) return {};
        // The chin's tip is as narrow as the neck.
        return {left, whole.top, width, std::min(height * 9 / 8, whole.bottom - whole.top)};
    }

private:
    bool IsAlike(const uint8_t* a, const uint8_t* b) const {
        return std::abs(a[0] - b[0]) < m_most_change && std::abs(a[1] - b[1]) < m_most_change &&
               std::abs(a[2] - b[2]) < m_most_change;
    }

    // At one of three places, as there may be a mouth between the rows.
    bool Touch(const Picture& picture, const Run& above, const Run& run) const {
        const int begin = std::max(above.begin, run.begin), end = std::min(above.end, run.end);
        return std::ranges::any_of(std::initializer_list<int>{1, 3, 5}, [&](int sixth) {
            const int x = begin + (end - begin) * sixth / 6;
            return IsAlike(picture.At(x, run.y), picture.At(x, run.y - 1));
        });
    }

    void FindRuns(const Picture& picture, int y) {
        const uint8_t* pixel = picture.At(0, y);
        bool inside = false;
        for (int x = 0; x < picture.width; ++x, pixel += picture.pixel_size) {
            const bool is_skin = IsSkin(pixel);
            if (is_skin && !(inside && IsAlike(pixel, pixel - picture.pixel_size)))
                m_runs.push_back({y, x, x, -1});
            if (is_skin) m_runs.back().end = x + 1;
            inside = is_skin;
        }
    }

    int FindUnited(int patch) {
        while (m_patches[patch].united_with != patch) {
            patch = m_patches[patch].united_with = m_patches[m_patches[patch].united_with].united_with;
        }
        return patch;
    }

    void Unite(int first, int second) {
        first = FindUnited(first);
        second = FindUnited(second);
        if (first == second) return;
        Patch& into = m_patches[first];
        Patch& from = m_patches[second];
        into.top = std::min(into.top, from.top);
        into.bottom = std::max(into.bottom, from.bottom);
        into.pixels += from.pixels;
        from.united_with = first;
    }

    const int m_most_change;  // from pixel to pixel, more in smaller pictures
    std::vector<Patch> m_patches;
    std::vector<Run> m_runs;  // row by row
};

}  // namespace

bool IsSkin(const uint8_t* pixel) {
    const int blue = pixel[0], green = pixel[1], red = pixel[2];
    return red > 95 && green > 40 && blue > 20 && red > green + 10 && green > blue - 5 && red - blue > 15 &&
           red * 5 < green * 9;  // else it is orange
}

std::vector<Box> FindFaces(const Picture& picture, size_t most) {
    std::vector<Box> faces;
    if (picture.pixel_size < 3) return faces;
    Skin skin(picture);
    for (const int patch : skin.GetPatches(picture.width * picture.height / 400)) {
        const Box face = skin.FindHead(patch);
        if (face.width != 0) faces.push_back(face);
    }
    const auto is_larger = [](const Box& a, const Box& b) { return a.width * a.height > b.width * b.height; };
    std::sort(faces.begin(), faces.end(), is_larger);
    faces.resize(std::min(faces.size(), most));
    return faces;
}

}  // namespace vision
