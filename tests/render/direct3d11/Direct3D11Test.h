#pragma once

#include "CDraw.h"
#include "DrawerTest.h"
#include "d3d11.h"

namespace kivtest {

constexpr uint32_t Code(HRESULT result) {  // for KivTesting::FailNext
    return static_cast<uint32_t>(result);
}

// How a renderer describes a frame to this drawer.
inline BITMAPINFOHEADER DescribeForDirect3D11(const RenderFrame& frame) {
    BITMAPINFOHEADER description = DescribeFrame(frame);
    const auto set = [&](const char(&name)[5], WORD bits) {
        description.biCompression = torva::KivFourCC(name);
        description.biBitCount = bits;
        description.biHeight = frame.height;
    };
    if (frame.type == zel::ZelI420) set("I420", 12);
    if (frame.type == zel::ZelYV12) set("YV12", 12);
    if (frame.type == zel::ZelNV12) set("NV12", 12);
    if (frame.type == zel::ZelYUY2) set("YUY2", 16);
    if (frame.type == zel::ZelBGRA32) set("BGRA", 32);
    if (frame.type == zel::ZelBGRA32Flip) set("BGRF", 32);
    return description;
}

// The part of such a frame that fills a window begins and ends at multiples of four pixels.
inline double GetBlurOf(uint32_t type, const RenderCase& scene) {
    const bool coarse = type <= zel::ZelUYVY && scene.mode == RenderMode::kFill;
    return GetBlur(scene) + (coarse ? 3 : 0);
}

// The renderer's part in drawing through Direct3D 11.
class Direct3D11Test : public DrawerTest, public torva::IDrawHelper {
protected:
    BOOL PostWindowThreadAction() override {
        ++m_asked;
        return m_postWorks;
    }

    std::unique_ptr<torva::CDraw> MakeDrawer() { return torva::CreateDirect3D11Draw(m_window, this); }

    // What a renderer does when the host changes something, and when the window has another size.
    void Arrange(torva::CDraw& drawer, const RenderCase& scene) {
        SetUp(drawer, scene);
        const RECT client = GetClient();
        EXPECT_TRUE(drawer.UpdateDrawTargetRectangle(&client));
    }
    int32_t Draw(torva::CDraw& drawer, const RenderFrame& frame) {
        const BITMAPINFOHEADER description = DescribeForDirect3D11(frame);
        const RECT source{0, 0, frame.width, frame.height}, client = GetClient();
        drawer.SetFramePitch(description.biBitCount == 32 ? 4 * static_cast<uint32_t>(frame.width) : 0);
        return drawer.Draw(frame.data.data(), &description, nullptr, &source, &client);
    }
    int32_t Redraw(torva::CDraw& drawer, const RenderFrame& frame) {
        const RECT source{0, 0, frame.width, frame.height}, client = GetClient();
        return drawer.Draw(nullptr, nullptr, nullptr, &source, &client);
    }
    void Erase() {  // what the window shows
        const RECT client = GetClient();
        const HDC dc = GetDC(m_window);
        SetBkColor(dc, 0x123456);
        ExtTextOutW(dc, 0, 0, ETO_OPAQUE, &client, nullptr, 0, nullptr);
        ReleaseDC(m_window, dc);
    }

    uint32_t m_asked = 0;  // for the window's thread
    BOOL m_postWorks = TRUE;
};

}  // namespace kivtest
