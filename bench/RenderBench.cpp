// What the renderer does to a picture of 1280x720 before a drawer has it.

#include <benchmark/benchmark.h>

#include "CDraw2.h"
#include "IKivVideoSample.h"
#include "KivVideoRenderers.h"
#include "MakeAllocator.h"

using namespace torva;

namespace {

// Times what the renderer does between receiving a sample and calling a drawer that paints
// nothing. The factories at the end supply that drawer as the Direct3D 9Ex one and null for the
// others, so real drawing never enters the result. This flag tells the drawer whether to accept
// YUV pictures; when it refuses them, the cost of the renderer's RGB route is measured.
bool g_takes_yuv = true;

class NoDrawer final : public CDraw2<int> {
public:
    bool Init(HWND, IDrawHelper*) override { return true; }
    void UnInit() override {}
    int32_t Draw(const uint8_t*, const BITMAPINFOHEADER* description, HDC, const RECT*, const RECT*) override {
        // RGB is accepted in any case, so there is a format left to fall back on when YUV is
        // refused.
        return description->biCompression == BI_RGB || g_takes_yuv ? KIV_DRAWN : KIV_DRAW_TYPE_REFUSED;
    }
    bool DrawBkgnd(HDC, const RECT*) override { return true; }
    void ReleaseFrameResources() override {}
};

void Deliver(benchmark::State& state, uint32_t type, uint32_t rotation, uint32_t gap, bool takes_yuv) {
    // Set before the renderer exists, since the drawer reads it as soon as it is asked to draw.
    g_takes_yuv = takes_yuv;
    WNDCLASSW description{};
    description.lpfnWndProc = DefWindowProcW;
    description.lpszClassName = u"bench";
    RegisterClassW(&description);
    const HWND window =
        CreateWindowExW(0, u"bench", nullptr, 0, 0, 0, 640, 360, nullptr, nullptr, nullptr, nullptr);
    KivVideoFormatEx format{.format = {.video_type = type, .width = 1280, .height = 720, .rotation = rotation}};
    // A gap of 64 makes luma rows 1344 bytes apart, so the picture is no longer one tight block.
    if (gap != 0) format.strides[0] = 1280 + gap;
    const auto pool = kivtest::MakeAllocator();
    KivPtr<IKivVideoSample> sample;
    pool->GetSampleEx(&format, sample.Out(), true);
    KivPtr<IKivVideoRenderer> renderer;
    CreateVideoRenderer(window, renderer.Out());
    for (auto _ : state) renderer->DeliverImage(sample.Get());
    // The renderer was given the window, so it goes first.
    renderer.Reset();
    DestroyWindow(window);
}
BENCHMARK_CAPTURE(Deliver, AsItIs, zel::ZelI420, 0, 0, true);
BENCHMARK_CAPTURE(Deliver, WithGaps, zel::ZelI420, 0, 64, true);
BENCHMARK_CAPTURE(Deliver, Turned, zel::ZelI420, 90, 0, true);
BENCHMARK_CAPTURE(Deliver, WithoutAlpha, zel::ZelBGRA32, 0, 0, true);
BENCHMARK_CAPTURE(Deliver, I420ToBGR24, zel::ZelI420, 0, 0, false);
BENCHMARK_CAPTURE(Deliver, NV12ToBGR24, zel::ZelNV12, 0, 0, false);

}  // namespace

namespace torva {

// The one factory that gives a drawer, a new one on each call.
std::unique_ptr<CDraw> CreateDirect3D9ExDraw(HWND, IDrawHelper*) {
    return std::make_unique<NoDrawer>();
}
std::unique_ptr<CDraw> CreateGDIDraw(HWND, IDrawHelper*) {
    return nullptr;
}
std::unique_ptr<CDraw> CreateDirect3D7Draw(HWND, IDrawHelper*) {
    return nullptr;
}
std::unique_ptr<CDraw> CreateDirect3D11Draw(HWND, IDrawHelper*) {
    return nullptr;
}
std::unique_ptr<CDraw> CreateDirect2DDraw(IDrawHelper*) {
    return nullptr;
}
std::unique_ptr<CDraw> CreateGDIPlusDrawer(IDrawHelper*) {
    return nullptr;
}
std::string KivAdapterNameOfMonitor(HMONITOR) {
    return {};
}

}  // namespace torva
