// Shows one scene through every drawer that a renderer may choose, as a contact sheet: a row for each type of
// pictures, rotation, aspect mode, effect and anchor of an overlay, a column for each drawer. Along a row all
// pictures must look alike, but that the two drawers without a window leave background, native size, effects
// and overlays to their host. To run it:
//
//     cmake --preset release && cmake --build --preset release --target Rendering
//     build/release/bin/Rendering rendering.png

#include <cstdio>

#include "ContactSheet.h"
#include "ScreenHost.h"

using namespace kivtest;

namespace {

constexpr int kFrameWidth = 160, kFrameHeight = 96;
constexpr int kWidth = 150, kHeight = 110;  // of a window

struct Row {
    const char* label;
    uint32_t type = zel::ZelI420;
    uint32_t rotation = 0;
    uint32_t aspect = KIV_ASPECT_FIT;
    bool mirror = false, flip = false;
    std::vector<RenderOverlay> overlays{};
};

std::vector<Row> ListRows() {
    constexpr const char* kTypes[]{
        "i420", "yv12", "nv12", "yuy2", "bgr24", "bgr24, bottom up", "bgra32", "bgra32, bottom up"};
    std::vector<Row> rows;
    for (size_t i = 0; i < std::size(kTypes); ++i) rows.push_back({kTypes[i], kAcceptedTypes[i]});
    rows.insert(rows.end(), {{.label = "turned by 90", .rotation = 90},
                             {.label = "turned by 180", .rotation = 180},
                             {.label = "turned by 270", .rotation = 270},
                             {.label = "stretched", .aspect = KIV_ASPECT_STRETCH},
                             {.label = "fills the window", .aspect = KIV_ASPECT_FILL},
                             {.label = "native size", .aspect = KIV_ASPECT_NATIVE_SIZE},
                             {.label = "a part in a part", .aspect = KIV_ASPECT_USER},
                             {.label = "mirrored", .mirror = true},
                             {.label = "upside down", .flip = true},
                             {.label = "both", .mirror = true, .flip = true}});
    // Left, across, right; top, down, bottom.
    Row anchors{.label = "every anchor"};
    for (const int down : {0, 1, 2}) {
        for (const int across : {0, 1, 2}) {
            const bool right = across == 2, bottom = down == 2;
            anchors.overlays.push_back({right ? 24.0 : across * 30 + 6, bottom ? 18.0 : down * 24 + 6,
                                        across == 0 ? 24.0
                                        : right     ? 6.0
                                                    : 36.0,
                                        down == 0 ? 18.0
                                        : bottom  ? 6.0
                                                  : 30.0,
                                        right, across != 0, bottom, down != 0,
                                        0xFF8000u + static_cast<uint32_t>(across * 80 + down * 8000)});
        }
    }
    rows.push_back(anchors);
    return rows;
}

void Arrange(IKivVideoRenderer& renderer, const Row& row) {
    const auto effect = KivQuery<IKivVideoRendererEffect>(&renderer);
    const uint32_t mirror = row.mirror, flip = row.flip;
    const KivRenderRect part{40, 24, 80, 48}, place{10, 10, 100, 60};
    renderer.SetBKColor(0x604020);
    renderer.SetAspectRatioMode(row.aspect);
    renderer.SetRectForUserScalingMode(&part, &place);
    effect->SetEffect(KIV_EFFECT_MIRROR, &mirror);
    effect->SetEffect(KIV_EFFECT_FLIP, &flip);
}

// What the window shows in the end, as red, green and blue bytes.
std::vector<uint8_t> Show(const Row& row, const DrawnBy& drawer, bool has_window,
                          IKivVideoSampleAllocator& pool) {
    HostWindow window(kWidth, kHeight);
    KivPtr<IKivVideoRenderer> renderer;
    if (has_window) {
        renderer = MakeRenderer(window, drawer.wanted);
    } else {
        TorvaKivCreateWindowLessVideoRenderer(renderer.Out());
        KivQuery<IKivVideoRendererWinProfile>(renderer.Get())->SetRendererMode(drawer.wanted);
    }
    Arrange(*renderer, row);
    HostPictures().AddTo(*renderer, row.overlays);
    const auto frame = MakeRenderFrame(row.type, kFrameWidth, kFrameHeight);
    renderer->DeliverImage(MakeSample(pool, frame, row.rotation).Get());
    if (const auto painter = KivQuery<IKivVideoRenderWindowLess>(renderer.Get())) {
        const HDC dc = GetDC(window.Get());
        const KivRenderRect whole{0, 0, kWidth, kHeight};
        painter->Draw(dc, &whole);
        ReleaseDC(window.Get(), dc);
    }
    std::vector<uint8_t> rgb;
    for (const uint32_t pixel : window.TakePicture())
        for (const int shift : {16, 8, 0}) rgb.push_back(static_cast<uint8_t>(pixel >> shift));
    window.SetRenderer(nullptr);
    return rgb;
}

}  // namespace

int main(int count, char** texts) {
    const char* const path = count > 1 ? texts[1] : "rendering.png";
    KivPtr<IKivVideoSampleAllocator> pool;
    CreateVideoSampleAllocator(64, pool.Out());
    const int columns = 1 + static_cast<int>(std::size(kWindowed) + std::size(kWindowLess));
    ContactSheet sheet(columns, kWidth + 16, kHeight + 24);
    for (const Row& row : ListRows()) {
        sheet.Add(row.label, nullptr, 0, 0, 0);
        const auto add = [&](const DrawnBy& drawer, bool has_window) {
            SetLacking(drawer.lacks, true);
            const std::vector<uint8_t> picture = Show(row, drawer, has_window, *pool);
            SetLacking(drawer.lacks, false);
            sheet.Add(drawer.name, picture.data(), ptrdiff_t{3} * kWidth, kWidth, kHeight);
        };
        for (const DrawnBy& drawer : kWindowed) add(drawer, true);
        for (const DrawnBy& drawer : kWindowLess) add(drawer, false);
    }
    sheet.Write(path);
    std::printf("see %s\n", path);
}
