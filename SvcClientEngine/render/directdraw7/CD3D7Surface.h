#pragma once

#include "CD3D7Device.h"

namespace torva {

enum class D3D7Memory { kSystem, kVideo };
// What a surface shows after it was asked for.
enum class D3D7Content { kKept, kLost, kNone };  // the last one: there is no surface

// Whether a surface may be used, after it was given its memory back if it had lost it.
D3D7Content KivRestoreSurface(IDirectDrawSurface7& surface, const char* name);

// Copies a part onto another, and stretches it there.
HRESULT KivBlit(IDirectDrawSurface7& to, RECT place, IDirectDrawSurface7& from, RECT part,
                uint32_t effects = 0);  // KivDrawEffect

// A surface in the display's own format. Pictures are drawn on it by a Direct3D device, which it has only if
// there are any.
class CD3D7Surface {
public:
    explicit CD3D7Surface(const char* name) : m_name(name) {}

    // Of another size or memory, without a device that it needs, or lost, it is made anew. Video memory may
    // have no room: system memory then does too, and the surface moves back as soon as it can.
    D3D7Content Prepare(const CD3D7Device& device, D3D7Memory wanted, LONG width, LONG height,
                        bool for_pictures);
    void Release();

    IDirectDrawSurface7& Get() const { return *m_surface; }
    IDirect3DDevice7& GetDevice() const { return *m_device; }
    bool IsIn(D3D7Memory memory) const { return m_surface && m_memory == memory; }
    const DDPIXELFORMAT& GetFormat() const { return m_format; }
    RECT GetArea() const { return {0, 0, m_width, m_height}; }
    // What its device wants of the textures that it draws.
    bool NeedsManagedTextures() const { return m_draws_by_hardware; }
    bool NeedsSquareTextures() const { return m_needs_square; }

private:
    bool Create(const CD3D7Device& device, D3D7Memory memory, LONG width, LONG height, bool for_pictures);
    bool CreateDrawer(const CD3D7Device& device, IDirectDrawSurface7& surface, D3D7Memory memory);

    const char* const m_name;
    KivPtr<IDirectDrawSurface7> m_surface;
    KivPtr<IDirect3DDevice7> m_device;
    D3D7Memory m_memory = D3D7Memory::kVideo;
    DDPIXELFORMAT m_format{};
    LONG m_width = 0, m_height = 0;
    bool m_draws_by_hardware = false;
    bool m_needs_square = false;
};

}  // namespace torva
