#pragma once

#include "CD3D11Chain.h"
#include "CD3D11Frame.h"
#include "CD3D11Pictures.h"
#include "CDraw2.h"

namespace torva {

// Draws through Direct3D 11. Device and swap chain are made on the window's own thread only; when the device is
// lost, or the window moves to another adapter's monitor, they are made anew and frames are skipped meanwhile.
class CDirect3D11Draw final : public CDraw2<CD3D11Picture> {
public:
    CDirect3D11Draw();
    ~CDirect3D11Draw() override;

    bool Init(HWND window, IDrawHelper* helper) override;
    void UnInit() override { UnInitD3D11DeviceChain(); }
    bool IsFourCCSupported(uint32_t) override { return true; }
    bool WantsAlpha() const override { return true; }
    int32_t Draw(const uint8_t* frame, const BITMAPINFOHEADER* description, HDC dc, const RECT* source,
                 const RECT* target) override;
    bool DrawBkgnd(HDC dc, const RECT* target) override;
    void ReleaseFrameResources() override { m_frame.Release(); }
    bool UpdateDrawTargetRectangle(const RECT* target) override;
    void WindowThreadAction() override;
    void SetFramePitch(uint32_t pitch) override { m_framePitch = pitch; }

private:
    enum State : int32_t {  // the numbers appear in log lines
        kActive = 0,
        kCreated = 2,      // nothing is prepared yet
        kNeedRebuild = 3,  // the device is lost, or the wrong one
        kRebuilding = 4,   // the window's thread was asked
        kOccluded = 5,     // nobody sees the window
        kFailed = 6,       // for good
    };
    enum class Turn { kDraw, kSkip, kFail };

    bool IsWindowThread() const { return GetCurrentThreadId() == m_windowThread; }
    Turn BeginDrawing();
    void CheckDeviceState();
    bool PrepareD3D11Objects();
    void UnInitD3D11DeviceChain();
    bool OnResize();
    template <class Call>
    auto DrawEvenIfLost(Call draw);
    int32_t DrawFrame(const uint8_t* frame, const BITMAPINFOHEADER* description, const RECT& source,
                      const RECT& target);
    int32_t FailToDraw();
    bool DrawBackground(const RECT& target);
    void DrawPictures(const RECT& target);
    bool Present();

    const CD3D11Log m_log{this};
    HWND m_window = nullptr;
    DWORD m_windowThread = 0;
    IDrawHelper* m_helper = nullptr;
    State m_state = kCreated;
    RECT m_area{};  // the window's client area: all of it is presented, also beside a smaller target
    uint32_t m_framePitch = 0;
    CD3D11Chain m_chain{m_log};
    CD3D11Programs m_programs{m_log};
    CD3D11Frame m_frame{m_log, m_programs};
    CD3D11Pictures m_overlays{m_log, m_programs};
};

}  // namespace torva
