/*
 * Declares surfaces and the clippers that tell a primary surface its window. Each surface shares
 * its Display with the others made by the same object, and the Display's loss count decides
 * whether it is lost. What a caller writes into locked memory reaches the real pixels at Unlock,
 * so until then the two can differ.
 */
#pragma once

#include <memory>
#include <vector>

#include "CObject.h"
#include "Display.h"
#include "KivPtr.h"

// Clips to a window.
class CClipper final : public CObject<IDirectDrawClipper> {
public:
    HRESULT SetHWnd(DWORD, HWND window) override {
        // Stored before the check, so a failing call replaces the earlier window too.
        m_window = window;
        return IsWindow(window) ? DD_OK : DDERR_INVALIDPARAMS;
    }
    HWND GetWindow() const { return m_window; }

private:
    void* Find(REFIID id) override { return id == IID_IUnknown ? this : nullptr; }

    KivDrawingObject m_counted;
    HWND m_window = nullptr;
};

// Pixels are kept with 32 bits, and go through the surface's own format where somebody locks it.
class CSurface final : public CObject<IDirectDrawSurface7> {
public:
    CSurface(std::shared_ptr<Display> display, const DDSURFACEDESC2& description);

    HRESULT Blt(RECT* target, IDirectDrawSurface7* source, RECT* part, DWORD flags, DDBLTFX* effects) override;
    HRESULT GetDC(HDC* dc) override;
    HRESULT ReleaseDC(HDC dc) override;
    HRESULT GetSurfaceDesc(DDSURFACEDESC2* description) override;
    HRESULT IsLost() override;
    HRESULT Restore() override;
    HRESULT Lock(RECT* part, DDSURFACEDESC2* description, DWORD flags, HANDLE event) override;
    HRESULT Unlock(RECT* part) override;
    HRESULT SetClipper(IDirectDrawClipper* clipper) override;

    const KivCanvas& GetCanvas() const { return m_canvas; }
    // Goes by the format's flag and not by its alpha mask.
    bool HasAlpha() const { return (m_description.ddpfPixelFormat.dwFlags & DDPF_ALPHAPIXELS) != 0; }
    // True if all the bits are set, so DDSCAPS_3DDEVICE | DDSCAPS_VIDEOMEMORY asks for both
    // together.
    bool Is(DWORD caps) const { return (m_description.ddsCaps.dwCaps & caps) == caps; }
    // Compares the shared object and not the monitor, so surfaces of two CDirectDraw objects don't
    // mix even on the same screen.
    bool IsOfSameDisplay(const CSurface& other) const { return m_display == other.m_display; }
    // What a call on this surface gives before it does anything.
    HRESULT Begin(const char* call) const;

private:
    void* Find(REFIID id) override { return id == IID_IUnknown ? this : nullptr; }
    bool CanBeLost() const;
    bool Contains(const RECT& rect) const;
    HRESULT BltToWindow(const RECT& target, const KivCanvas& source, const KivArea& part) const;

    KivDrawingObject m_counted;
    const std::shared_ptr<Display> m_display;
    DDSURFACEDESC2 m_description;
    // With 2 here and 3 in the display, the surface is lost until Restore sets this to 3.
    uint32_t m_losses;  // that it has been restored from
    // Must be declared before m_canvas, which is built from its address, and must not be resized
    // later, as the canvas would keep pointing to the old memory.
    std::vector<uint32_t> m_pixels;
    KivCanvas m_canvas;
    std::vector<uint8_t> m_locked;  // in its own format
    bool m_is_locked = false;
    KivPtr<CClipper> m_clipper;
};
