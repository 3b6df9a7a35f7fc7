/*
 * Tests the drawing that the picture tests rest on, and the rules of the system calls about
 * monitors and bitmaps. Random pictures are drawn by KivDraw and compared, channel by channel,
 * with a slow formula in double precision written out here. The desktop tests set up two monitors,
 * or pass one bitmap between device contexts, and check which calls succeed and what they return.
 */
#include <cmath>
#include <random>

#include "DrawerTest.h"
#include "KivCanvas.h"

namespace kivtest {
namespace {

struct Pixels {
    Pixels(int width, int height, uint32_t bits)
        : memory(static_cast<size_t>(width * height) * 4),
          canvas{memory.data(), ptrdiff_t{width} * (bits / 8), width, height, bits} {}

    std::vector<uint8_t> memory;
    // Points into the memory above, which must therefore be declared first. A copy of this struct
    // would still draw into the memory of the original.
    KivCanvas canvas;
};

// One channel at a place between pixels' centres.
double Sample(const KivCanvas& source, double x, double y, int shift, KivFilter filter, KivEdge edge) {
    const auto at = [&](double column, double row) {
        // Brings a place outside the picture back in. With 4 columns, -1 becomes 3 when repeating,
        // as -1 + 4, and 0 when clamping.
        const auto inside = [&](double position, int size) {
            if (edge == KivEdge::kRepeat)
                return static_cast<int>(position - std::floor(position / size) * size);
            return std::clamp(static_cast<int>(position), 0, size - 1);
        };
        return double(source.Load(inside(column, source.width), inside(row, source.height)) >> shift & 255);
    };
    // A pixel covers the whole range from its number to the next, so rounding down finds it.
    if (filter == KivFilter::kPoint) return at(std::floor(x), std::floor(y));
    // Centres lie at halves. For x = 1.25 the left neighbour is pixel 0 and u is 0.75, so pixel 1
    // counts three times as much.
    const double left = std::floor(x - 0.5), top = std::floor(y - 0.5), u = x - 0.5 - left, v = y - 0.5 - top;
    return (at(left, top) * (1 - u) + at(left + 1, top) * u) * (1 - v) +
           (at(left, top + 1) * (1 - u) + at(left + 1, top + 1) * u) * v;
}

TEST(Screen, DrawsPicturesLikeTheirFormula) {
    // A fixed seed, so a round that fails comes back with the same number on the next run.
    std::mt19937 random(5);
    const auto roll = [&](int limit) { return static_cast<int>(random() % static_cast<uint32_t>(limit)); };
    for (int i = 0; i < 300; ++i) {
        // Over six rounds this gives each pairing of 24 and 32 bits for source and target.
        Pixels source(1 + roll(9), 1 + roll(9), i % 2 == 0 ? 24 : 32), target(12, 12, i % 3 == 0 ? 24 : 32);
        for (uint8_t& byte : source.memory) byte = static_cast<uint8_t>(random());
        const double width = source.canvas.width, height = source.canvas.height;
        // Half pixels, so that no centre lies on an edge.
        const KivArea place{roll(8) - 2 + 0.25f, roll(8) - 2 + 0.25f, 7 + roll(8) + 0.25f, 7 + roll(8) + 0.25f};
        KivArea part{0, 0, static_cast<float>(width), static_cast<float>(height)};
        // Swapped edges draw the picture mirrored; the formula below follows, since its steps then
        // become negative.
        if (roll(2) == 0) std::swap(part.left, part.right);
        if (roll(2) == 0) std::swap(part.top, part.bottom);
        const KivDrawing drawing{roll(2) == 0 ? KivFilter::kPoint : KivFilter::kLinear,
                                 roll(2) == 0 ? KivEdge::kClamp : KivEdge::kRepeat};
        // The place may begin at -1.75 and end at 14.25, beyond the 12 pixels of the target, so
        // cutting off is tested as well.
        KivDraw(target.canvas, place, source.canvas, part, drawing);
        for (int y = 0; y < 12; ++y) {
            for (int x = 0; x < 12; ++x) {
                // How far the pixel's centre lies across the place: from 1.25 to 8.25, pixel 3
                // gives 2.25 / 7, about 0.32.
                const double u = (x + 0.5 - place.left) / (double{place.right} - place.left);
                const double v = (y + 0.5 - place.top) / (double{place.bottom} - place.top);
                // Pixels outside the place must keep the zeros the target began with.
                const bool covered = u > 0 && u < 1 && v > 0 && v < 1;
                for (int shift = 0; shift < 24; shift += 8) {
                    const double expected =
                        covered ? Sample(source.canvas, part.left + u * (part.right - part.left),
                                         part.top + v * (part.bottom - part.top), shift, drawing.filter,
                                         drawing.edge)
                                : 0;
                    // Leaves room for the rounding of a faster calculation; the fourth byte isn't
                    // compared.
                    ASSERT_NEAR(target.canvas.Load(x, y) >> shift & 255, expected, 3)
                        << "round " << i << " at " << x << "," << y;
                }
            }
        }
    }
}

class Desktop : public DrawerTest {};

TEST_F(Desktop, HasAMonitorForEveryPlace) {
    // The first monitor ends at 100 and the second at 100 + 200 = 300, so the right edge is enough
    // to tell them apart.
    KivTesting::SetMonitors({{0, 0, 100, 100, 1}, {100, -50, 200, 200, 0}}, {"one", "two"});
    const auto find = [](const RECT& place, DWORD otherwise) {
        MONITORINFO info{};
        // GetMonitorInfoW needs the size filled in beforehand, or it fails.
        info.cbSize = sizeof(info);
        const HMONITOR monitor = MonitorFromRect(&place, otherwise);
        return monitor && GetMonitorInfoW(monitor, &info) ? info.rcMonitor.right : 0;
    };
    // 20 columns lie on the first monitor and 50 on the second; in the next line it is 40 against
    // 10.
    EXPECT_EQ(find({80, 10, 150, 50}, MONITOR_DEFAULTTONULL), 300) << "the larger part";
    EXPECT_EQ(find({60, 10, 110, 50}, MONITOR_DEFAULTTONULL), 100);
    EXPECT_EQ(find({600, 10, 610, 50}, MONITOR_DEFAULTTONULL), 0);
    EXPECT_EQ(find({600, 10, 610, 50}, MONITOR_DEFAULTTOPRIMARY), 100);
    EXPECT_EQ(find({600, 10, 610, 50}, MONITOR_DEFAULTTONEAREST), 300);
    EXPECT_EQ(find({-90, 10, -80, 50}, MONITOR_DEFAULTTONEAREST), 100);
}

TEST_F(Desktop, BitmapsKeepTheSystemsRules) {
    const HDC first = CreateCompatibleDC(nullptr), second = CreateCompatibleDC(nullptr);
    const HBITMAP bitmap = CreateCompatibleBitmap(nullptr, 4, 1);
    const HGDIOBJ before = SelectObject(first, bitmap);
    EXPECT_TRUE(before);
    EXPECT_FALSE(SelectObject(second, bitmap)) << "it lies in another one";
    EXPECT_FALSE(DeleteObject(bitmap)) << "it lies in one";
    for (int x = 0; x < 4; ++x) SetPixel(first, x, 0, static_cast<COLORREF>(x));

    const HDC window = GetDC(m_window);
    // A negative source width reads leftwards from column 3, so the row arrives reversed.
    StretchBlt(window, 0, 0, 4, 1, first, 3, 0, -4, 1, SRCCOPY);
    // The colons lead to the system's GetPixel, which takes a device context, rather than to the
    // tests' own helper.
    for (int x = 0; x < 4; ++x) EXPECT_EQ(::GetPixel(window, x, 0), static_cast<COLORREF>(3 - x));
    const BLENDFUNCTION blend{AC_SRC_OVER, 0, 255, AC_SRC_ALPHA};
    // Unlike StretchBlt, AlphaBlend doesn't mirror: a negative width makes it fail, while the same
    // call with a positive one succeeds.
    EXPECT_FALSE(AlphaBlend(window, 4, 0, -4, 1, first, 0, 0, 4, 1, blend));
    EXPECT_TRUE(AlphaBlend(window, 0, 0, 4, 1, first, 0, 0, 4, 1, blend));

    ReleaseDC(m_window, window);
    EXPECT_EQ(SelectObject(first, before), bitmap);
    // Possible only now that the first context has let the bitmap go. Both contexts began with the
    // same default bitmap, so that is what comes back.
    EXPECT_EQ(SelectObject(second, bitmap), before);
    DeleteDC(first);
    // Ends the second context with the bitmap still selected, which sets it free to be deleted.
    DeleteDC(second);
    EXPECT_TRUE(DeleteObject(bitmap)) << "its last one has gone";
}

}  // namespace
}  // namespace kivtest
