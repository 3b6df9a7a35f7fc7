#pragma once

#include <map>

#include "Direct3D9Surfaces.h"
#include "KivDirect3D9.h"

namespace Direct3D9 {

// Both kinds of devices: a plain one is never asked for what only the other has.
class CDevice : public CObject<IDirect3DDevice9Ex> {
public:
    CDevice(const KivTesting::Direct3D9Cards& cards, bool is_extended)
        : m_cards(cards), m_is_extended(is_extended) {}

    // Also the end of a reset.
    HRESULT MakeBackBuffer(D3DPRESENT_PARAMETERS* parameters);

    HRESULT TestCooperativeLevel() override;
    HRESULT GetDeviceCaps(D3DCAPS9* caps) override;
    HRESULT Reset(D3DPRESENT_PARAMETERS* parameters) override;
    HRESULT Present(const RECT* source, const RECT* target, HWND window, const RGNDATA* dirty) override;
    HRESULT GetBackBuffer(UINT chain, UINT index, D3DBACKBUFFER_TYPE type,
                          IDirect3DSurface9** surface) override;
    HRESULT CreateTexture(UINT width, UINT height, UINT levels, DWORD usage, D3DFORMAT format, D3DPOOL pool,
                          IDirect3DTexture9** texture, HANDLE* shared) override;
    HRESULT CreateRenderTarget(UINT width, UINT height, D3DFORMAT format, D3DMULTISAMPLE_TYPE samples,
                               DWORD quality, BOOL lockable, IDirect3DSurface9** surface,
                               HANDLE* shared) override;
    HRESULT CreateOffscreenPlainSurface(UINT width, UINT height, D3DFORMAT format, D3DPOOL pool,
                                        IDirect3DSurface9** surface, HANDLE* shared) override;
    HRESULT UpdateTexture(IDirect3DBaseTexture9* source, IDirect3DBaseTexture9* target) override;
    HRESULT StretchRect(IDirect3DSurface9* source, const RECT* source_part, IDirect3DSurface9* target,
                        const RECT* target_part, D3DTEXTUREFILTERTYPE filter) override;
    HRESULT ColorFill(IDirect3DSurface9* surface, const RECT* part, D3DCOLOR color) override;
    HRESULT SetRenderTarget(DWORD index, IDirect3DSurface9* surface) override;
    HRESULT BeginScene() override;
    HRESULT EndScene() override;
    HRESULT SetRenderState(D3DRENDERSTATETYPE state, DWORD value) override;
    HRESULT SetTexture(DWORD stage, IDirect3DBaseTexture9* texture) override;
    HRESULT SetTextureStageState(DWORD stage, D3DTEXTURESTAGESTATETYPE state, DWORD value) override;
    HRESULT SetSamplerState(DWORD sampler, D3DSAMPLERSTATETYPE state, DWORD value) override;
    HRESULT SetFVF(DWORD format) override;
    HRESULT DrawPrimitiveUP(D3DPRIMITIVETYPE type, UINT count, const void* vertices, UINT stride) override;
    HRESULT PresentEx(const RECT* source, const RECT* target, HWND window, const RGNDATA* dirty,
                      DWORD flags) override;
    HRESULT CheckDeviceState(HWND window) override;
    HRESULT ResetEx(D3DPRESENT_PARAMETERS* parameters, D3DDISPLAYMODEEX* full_screen) override;

private:
    void* Find(REFIID) override { return nullptr; }
    HRESULT GetState(const char* call);
    HRESULT Show(const char* call, const RECT* source, const RECT* target);
    HRESULT ResetNow(const char* call, D3DPRESENT_PARAMETERS* parameters);
    // Null, and the result: refused.
    std::shared_ptr<CPixels> MakePixels(const char* call, const D3DSURFACE_DESC& description, bool lockable,
                                        HANDLE* shared, HRESULT* result);
    bool CanMake(const D3DSURFACE_DESC& description) const;

    KivDrawingObject m_counted;
    KivTesting::Direct3D9Cards m_cards;
    const bool m_is_extended;
    HRESULT m_state = S_OK;  // as it was reported; it stays until a reset, or for good
    D3DPRESENT_PARAMETERS m_parameters{};
    std::shared_ptr<CPixels> m_back_buffer;
    std::shared_ptr<CPixels> m_target;
    std::shared_ptr<CPixels> m_texture;
    std::map<DWORD, DWORD> m_render_states, m_sampler_states;
    DWORD m_vertex_format = 0;
    bool m_in_scene = false;
};

}  // namespace Direct3D9
