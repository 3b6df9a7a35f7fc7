// What a picture costs on each way to the screen, without what the system does with its pixels, beside a plain
// copy of the picture. Allocations are those of the drawers' own code.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>
#include <string>
#include <utility>
#include <vector>

#include "CDraw.h"
#include "DrawGeometry.h"
#include "KivScreen.h"
#include "KivTesting.h"

using namespace torva;

// The drawers are part of this program, the system's libraries aren't.
extern "C" const char __executable_start, etext;
static uint64_t g_allocations = 0;

void* operator new(size_t size) {
    const auto* const caller = static_cast<const char*>(__builtin_return_address(0));
    if (caller >= &__executable_start && caller < &etext) ++g_allocations;
    if (void* const memory = std::malloc(size)) return memory;
    throw std::bad_alloc();
}
void operator delete(void* memory) noexcept {
    std::free(memory);
}
void operator delete(void* memory, size_t) noexcept {
    std::free(memory);
}

namespace {

constexpr LONG kWidth = 1280, kHeight = 720;

// A row for each drawer, with the type of frame that it takes as it is.
struct Way {
    const char* name;
    std::unique_ptr<CDraw> (*make)(HWND window, IDrawHelper* helper);
    WORD bit_count;
    uint32_t fourcc;
};

constexpr Way kWays[] = {
    {"GDI", CreateGDIDraw, 24, 0},
    {"GDI+", [](HWND, IDrawHelper* helper) { return CreateGDIPlusDrawer(helper); }, 24, 0},
    {"Direct2D", [](HWND, IDrawHelper* helper) { return CreateDirect2DDraw(helper); }, 24, 0},
    {"DirectDraw 7", CreateDirect3D7Draw, 24, 0},
    {"Direct3D 9", CreateDirect3D9ExDraw, 12, KivFourCC("I420")},
    {"Direct3D 11", CreateDirect3D11Draw, 12, KivFourCC("I420")},
};

// Some drawers make their device on the window's thread, which is the only one here.
class Helper final : public IDrawHelper {
public:
    BOOL PostWindowThreadAction() override { return m_is_asked = true; }
    void Serve(CDraw& drawer) {
        if (std::exchange(m_is_asked, false)) drawer.WindowThreadAction();
    }

private:
    bool m_is_asked = false;
};

double Measure(const auto& work) {
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start).count();
}

// The frame covers the window, or is fitted into it with a background beside.
void DrawPicture(benchmark::State& state, const Way& way, KivDrawMode mode) {
    KivTesting::SwitchDrawing(false);
    const LONG window_width = mode == KIV_DRAW_FIT ? kWidth + 200 : kWidth;
    const HWND window =
        CreateWindowExW(0, u"canvas", u"", 0, 0, 0, window_width, kHeight, nullptr, nullptr, nullptr, nullptr);
    Helper helper;
    std::unique_ptr<CDraw> drawer = way.make(window, &helper);
    if (!drawer) return state.SkipWithError("no such drawer here");
    drawer->SetAspectRatioMode(mode);

    BITMAPINFOHEADER description{};
    description.biSize = sizeof(description);
    description.biWidth = kWidth;
    description.biHeight = kHeight;
    description.biPlanes = 1;
    description.biBitCount = way.bit_count;
    description.biCompression = way.fourcc;
    const std::vector<uint8_t> frame(size_t{kWidth} * kHeight * way.bit_count / 8, 1);
    std::vector<uint8_t> copy(frame.size());
    const RECT source{0, 0, kWidth, kHeight}, target{0, 0, window_width, kHeight};
    const HDC dc = GetDC(window);
    int32_t result = KIV_DRAWN;
    const auto draw = [&] { result = drawer->Draw(frame.data(), &description, dc, &source, &target); };
    for (int i = 0; i < 5; ++i) {
        draw();
        helper.Serve(*drawer);
    }

    double drawn = 1e9, copied = 1e9;  // the best time of each
    const uint64_t before = g_allocations;
    for (auto _ : state) {
        drawn = std::min(drawn, Measure(draw));
        copied = std::min(copied, Measure([&] {
                              std::memcpy(copy.data(), frame.data(), frame.size());
                              benchmark::ClobberMemory();
                          }));
        if (result != KIV_DRAWN) state.SkipWithError("it wasn't drawn");
    }
    state.counters["allocations"] =
        static_cast<double>(g_allocations - before) / static_cast<double>(state.iterations());
    state.counters["drawer_us"] = drawn;
    state.counters["memcpy_us"] = copied;
    state.counters["ratio"] = drawn / copied;
    ReleaseDC(window, dc);
    drawer.reset();
    DestroyWindow(window);
}

const bool g_registered = [] {
    WNDCLASSW description{};
    description.lpfnWndProc = DefWindowProcW;
    description.lpszClassName = u"canvas";
    RegisterClassW(&description);
    for (const Way& way : kWays) {
        for (const KivDrawMode mode : {KIV_DRAW_STRETCH, KIV_DRAW_FIT}) {
            const std::string name = std::string(way.name) + (mode == KIV_DRAW_FIT ? ", fitted" : "");
            benchmark::RegisterBenchmark(name.c_str(), DrawPicture, way, mode);
        }
    }
    return true;
}();

}  // namespace
