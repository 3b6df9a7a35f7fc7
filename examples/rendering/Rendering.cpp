// Shows one scene through every drawer that a renderer may choose, as a contact sheet: a row for each type of
// pictures, rotation, aspect mode, effect and anchor of an overlay, a column for each drawer. Along a row all
// pictures must look alike, but that the two drawers without a window leave background, native size, effects
// and overlays to their host. To run it:
//
//     cmake --preset release && cmake --build --preset release --target Rendering
//     build/release/bin/Rendering rendering.png

#include <png.h>

#include <cstdio>

#include "Letters.h"
#include "ScreenHost.h"

using namespace kivtest;

namespace {

constexpr int kFrameWidth = 160, kFrameHeight = 96;
constexpr int kWidth = 150, kHeight = 110, kGap = 8;  // of a window, and around it
constexpr int kLeft = 230, kTop = 30;                 // room for labels

class Sheet {
public:
    Sheet(int columns, int rows)
        : m_width(kLeft + columns * (kWidth + kGap)),
          m_height(kTop + rows * (kHeight + kGap)),
          m_pixels(static_cast<size_t>(m_width * m_height), 0xFFFFFFFF) {}

    void Write(int x, int y, std::string_view text) {
        constexpr int kPoint = 2;
        DrawLetters(text, [&](uint32_t column, uint32_t row) {
            for (int i = 0; i < kPoint * kPoint; ++i) {
                At(x + static_cast<int>(column) * kPoint + i % kPoint,
                   y + static_cast<int>(row) * kPoint + i / kPoint) = 0xFF000000;
            }
        });
    }
    void Place(int column, int row, const std::vector<uint32_t>& picture) {
        for (int i = 0; i < static_cast<int>(picture.size()); ++i) {
            At(kLeft + column * (kWidth + kGap) + i % kWidth, kTop + row * (kHeight + kGap) + i / kWidth) =
                picture[static_cast<size_t>(i)] | 0xFF000000;
        }
    }
    bool Save(const char* path) const {
        png_image image{};
        image.version = PNG_IMAGE_VERSION;
        image.format = PNG_FORMAT_BGRA;
        image.width = static_cast<png_uint_32>(m_width);
        image.height = static_cast<png_uint_32>(m_height);
        return png_image_write_to_file(&image, path, 0, m_pixels.data(), 0, nullptr) != 0;
    }

private:
    uint32_t& At(int x, int y) { return m_pixels[static_cast<size_t>(y * m_width + x)]; }

    const int m_width, m_height;
    std::vector<uint32_t> m_pixels;
};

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

}  // namespace

int main(int count, char** texts) {
    const char* const path = count > 1 ? texts[1] : "rendering.png";
    const std::vector<Row> rows = ListRows();
    const int windowed = std::size(kWindowed), all = windowed + static_cast<int>(std::size(kWindowLess));
    Sheet sheet(all, static_cast<int>(rows.size()));
    KivPtr<IKivVideoSampleAllocator> pool;
    CreateVideoSampleAllocator(64, pool.Out());
    for (int column = 0; column < all; ++column) {
        const DrawnBy& drawer = column < windowed ? kWindowed[column] : kWindowLess[column - windowed];
        SetLacking(drawer.lacks, true);
        sheet.Write(kLeft + column * (kWidth + kGap), 8, drawer.name);
        for (int i = 0; i < static_cast<int>(rows.size()); ++i) {
            const Row& row = rows[static_cast<size_t>(i)];
            if (column == 0) sheet.Write(8, kTop + i * (kHeight + kGap) + kHeight / 2, row.label);
            HostWindow window(kWidth, kHeight);
            HostPictures pictures;
            KivPtr<IKivVideoRenderer> renderer;
            if (column < windowed) {
                renderer = MakeRenderer(window, drawer.wanted);
            } else {
                TorvaKivCreateWindowLessVideoRenderer(renderer.Out());
                KivQuery<IKivVideoRendererWinProfile>(renderer.Get())->SetRendererMode(drawer.wanted);
            }
            Arrange(*renderer, row);
            pictures.AddTo(*renderer, row.overlays);
            const auto frame = MakeRenderFrame(row.type, kFrameWidth, kFrameHeight);
            renderer->DeliverImage(MakeSample(*pool, frame, row.rotation).Get());
            if (const auto painter = KivQuery<IKivVideoRenderWindowLess>(renderer.Get())) {
                const HDC dc = GetDC(window.Get());
                const KivRenderRect whole{0, 0, kWidth, kHeight};
                painter->Draw(dc, &whole);
                ReleaseDC(window.Get(), dc);
            }
            sheet.Place(column, i, window.TakePicture());
            window.SetRenderer(nullptr);
        }
        SetLacking(drawer.lacks, false);
    }
    if (!sheet.Save(path)) return 1;
    std::printf("see %s\n", path);
}
