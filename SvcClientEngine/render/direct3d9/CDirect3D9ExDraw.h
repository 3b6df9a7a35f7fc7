#pragma once

#include "CD3D9Device.h"
#include "CD3D9Surfaces.h"
#include "CDraw2.h"
#include "SharedSurfaceDesc.h"

namespace torva {

// The usual way to a window. The device may only be made and reset on the window's thread: a call on another
// one asks for that and skips its picture.
class CDirect3D9ExDraw final : public CDraw2<D3D9Texture> {
public:
    CDirect3D9ExDraw();
    ~CDirect3D9ExDraw() override;

    bool Init(HWND window, IDrawHelper* helper) override;
    void UnInit() override;
    bool IsFourCCSupported(uint32_t fourcc) override;
    int32_t Draw(const uint8_t* frame, const BITMAPINFOHEADER* description, HDC dc, const RECT* source,
                 const RECT* target) override;
    bool DrawBkgnd(HDC dc, const RECT* target) override;
    void ReleaseFrameResources() override;
    bool UpdateDrawTargetRectangle(const RECT* target) override;
    void WindowThreadAction() override;
    bool NeedReleaseInWindowThread() override { return true; }
    bool IsBusy() const override { return m_is_busy; }

    bool AddPicture(uint32_t id, const KivDrawPicture& picture) override;
    void RemovePicture(uint32_t id) override;
    void SetBkgnd(const KivBackground& background) override;

    bool IsSharedSurfaceSupported() override { return m_device.CanShareResources(); }
    bool VADraw(const SharedSurfaceDesc* surface, const RECT* source, const RECT* target) override;

private:
    enum class Answer { kGoOn, kSkip, kFailed };

    bool IsWindowThread() const { return GetCurrentThreadId() == m_window_thread; }
    HMONITOR FindMonitor(DWORD flags) const;
    // How every call begins that draws.
    Answer Enter(const RECT& target);
    // And how it ends. False: another drawer must do it.
    bool Leave(bool is_shown);
    HMONITOR TakeTarget(const RECT& target);  // null: there is nothing to draw on
    Answer CheckAndRecoverD3D9ExObjects(HMONITOR monitor);
    void PrepareD3D9ExObjects(HMONITOR monitor);
    void ReleaseD3D9ExObjects();

    CD3D9Painter GetPainter() const { return {m_device.GetDevice(), m_device.NeedsSquareTextures(), this}; }
    RECT GetClient() const { return {0, 0, KivWidth(m_target), KivHeight(m_target)}; }
    int32_t TakeFrame(const uint8_t* frame, const BITMAPINFOHEADER& description, const RECT& part);
    bool ShowBackground();
    bool ShowPicture(const KivDrawRects& rects);

    void PrepareTextures();
    HRESULT Do_Effect(IDirect3DSurface9* surface, const RECT& area, bool on_frame);
    HRESULT FillBkgnd(IDirect3DSurface9* surface, const RECT& area);
    void KeepWhileBusy(const D3D9Texture& texture);

    bool PrepareSharedSurface(const SharedSurfaceDesc& surface);

    IDrawHelper* m_helper = nullptr;
    HWND m_window = nullptr;
    DWORD m_window_thread = 0;
    RECT m_target{0, 0, 1, 1};  // in the window, as it was asked for last
    uint32_t m_last_fourcc = 0;
    uint32_t m_losses = 0;  // of devices, since one has shown something

    CD3D9Device m_device{this};
    CD3D9Formats m_formats{this};
    CD3D9Surfaces m_surfaces{this};
    SharedSurfaceDesc m_shared_description{};
    KivPtr<IDirect3DSurface9> m_shared_surface;

    bool m_is_busy = false;  // see CDraw::IsBusy; what came meanwhile:
    bool m_missed_call = false;
    bool m_release_frame = false;
    std::vector<D3D9Texture> m_old_textures;
};

}  // namespace torva
