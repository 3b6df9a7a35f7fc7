#include "Direct3D9Device.h"

#include <algorithm>
#include <mutex>

#include "Direct3D9Rules.h"
#include "KivFaults.h"

namespace Direct3D9 {

namespace {

// What a device of another program, or of another window, may open.
struct SharedSurfaces {
    std::mutex lock;  // guards the list
    std::map<HANDLE, std::weak_ptr<CPixels>> list;
};
SharedSurfaces g_shared;

bool IsInside(const RECT* part, const D3DSURFACE_DESC& description) {
    return !part || (part->left >= 0 && part->top >= 0 && part->left < part->right &&
                     part->top < part->bottom && part->right <= static_cast<LONG>(description.Width) &&
                     part->bottom <= static_cast<LONG>(description.Height));
}

RECT GetPart(const RECT* part, const D3DSURFACE_DESC& description) {
    return part ? *part
                : RECT{0, 0, static_cast<LONG>(description.Width), static_cast<LONG>(description.Height)};
}

KivArea ToArea(const RECT& rect) {
    return {static_cast<float>(rect.left), static_cast<float>(rect.top), static_cast<float>(rect.right),
            static_cast<float>(rect.bottom)};
}

const std::shared_ptr<CPixels>& GetPixels(IDirect3DSurface9* surface) {
    return static_cast<CSurface*>(surface)->GetPixels();
}
const std::shared_ptr<CPixels>& GetPixels(IDirect3DBaseTexture9* texture) {
    return static_cast<CTexture*>(texture)->GetPixels();
}

bool IsTarget(const CPixels& pixels) {
    return (pixels.description.Usage & D3DUSAGE_RENDERTARGET) != 0;
}

bool Contains(const std::vector<std::string>& list, D3DFORMAT format) {
    return std::any_of(list.begin(), list.end(),
                       [&](const std::string& letters) { return ToFormat(letters) == format; });
}

}  // namespace

HRESULT CDevice::MakeBackBuffer(D3DPRESENT_PARAMETERS* parameters) {
    m_parameters = *parameters;
    RECT client{};
    GetClientRect(parameters->hDeviceWindow, &client);
    if (m_parameters.BackBufferWidth == 0) m_parameters.BackBufferWidth = static_cast<UINT>(client.right);
    if (m_parameters.BackBufferHeight == 0) m_parameters.BackBufferHeight = static_cast<UINT>(client.bottom);
    if (m_parameters.BackBufferWidth == 0 || m_parameters.BackBufferHeight == 0 ||
        !IsRgbFormat(parameters->BackBufferFormat))
        return Refuse("back buffer");
    const D3DSURFACE_DESC description{parameters->BackBufferFormat, D3DRTYPE_SURFACE,
                                      D3DUSAGE_RENDERTARGET,        D3DPOOL_DEFAULT,
                                      D3DMULTISAMPLE_NONE,          0,
                                      m_parameters.BackBufferWidth, m_parameters.BackBufferHeight};
    m_back_buffer = m_target = std::make_shared<CPixels>(description, false, this);
    m_texture.reset();
    m_render_states.clear();
    m_sampler_states.clear();
    m_vertex_format = 0;
    m_in_scene = false;
    parameters->BackBufferWidth = parameters->BackBufferHeight = parameters->BackBufferCount = 0;
    return S_OK;
}

// A changed display mode only asks for a reset; the others end the device.
HRESULT CDevice::GetState(const char* call) {
    if (IsResetting(this)) return Refuse(call);
    if (const auto fault = static_cast<HRESULT>(KivTakeFault(call))) {
        if (fault == S_PRESENT_MODE_CHANGED || fault == D3DERR_DEVICELOST || fault == D3DERR_DEVICEREMOVED ||
            fault == D3DERR_DEVICEHUNG || fault == D3DERR_DEVICENOTRESET)
            m_state = fault;
        return fault;
    }
    return m_state;
}

HRESULT CDevice::ResetNow(const char* call, D3DPRESENT_PARAMETERS* parameters) {
    if (GetWindowThreadProcessId(m_parameters.hDeviceWindow, nullptr) != GetCurrentThreadId())
        return Refuse(call);
    const HRESULT state = GetState(call);
    if (FAILED(state)) return state;
    SetResetting(this, true);
    SendMessageW(m_parameters.hDeviceWindow, WM_SIZE, 0,
                 static_cast<LPARAM>(parameters->BackBufferHeight << 16 | parameters->BackBufferWidth));
    SetResetting(this, false);
    m_state = S_OK;
    m_cards = GetCards();
    return MakeBackBuffer(parameters);
}

HRESULT CDevice::Reset(D3DPRESENT_PARAMETERS* parameters) {
    return ResetNow("IDirect3DDevice9::Reset", parameters);
}
HRESULT CDevice::ResetEx(D3DPRESENT_PARAMETERS* parameters, D3DDISPLAYMODEEX* full_screen) {
    return full_screen ? Refuse("ResetEx") : ResetNow("IDirect3DDevice9Ex::ResetEx", parameters);
}

HRESULT CDevice::TestCooperativeLevel() {
    return GetState("IDirect3DDevice9::TestCooperativeLevel");
}
HRESULT CDevice::CheckDeviceState(HWND) {
    return GetState("IDirect3DDevice9Ex::CheckDeviceState");
}

HRESULT CDevice::GetDeviceCaps(D3DCAPS9* caps) {
    if (const uint32_t fault = KivTakeFault("IDirect3DDevice9::GetDeviceCaps"))
        return static_cast<HRESULT>(fault);
    *caps = {};
    if (m_is_extended && m_cards.shares_resources) caps->Caps2 = D3DCAPS2_CANSHARERESOURCE;
    if (m_cards.square_textures) caps->TextureCaps = D3DPTEXTURECAPS_SQUAREONLY;
    return S_OK;
}

HRESULT CDevice::GetBackBuffer(UINT chain, UINT index, D3DBACKBUFFER_TYPE, IDirect3DSurface9** surface) {
    *surface = nullptr;
    const HRESULT state = GetState("IDirect3DDevice9::GetBackBuffer");
    if (FAILED(state)) return state;
    if (chain != 0 || index != 0) return Refuse("GetBackBuffer");
    *surface = new CSurface(KivPtr<IUnknown>(this), m_back_buffer);
    return S_OK;
}

// The parts count only if the back buffer is copied; else all of it is stretched over the whole window.
HRESULT CDevice::Show(const char* call, const RECT* source, const RECT* target) {
    const HRESULT state = GetState(call);
    if (FAILED(state) || state == S_PRESENT_OCCLUDED) return state;
    if (m_in_scene || !IsInside(source, m_back_buffer->description)) return Refuse(call);
    if (!KivIsDrawing()) return state;
    const CArgbPixels picture(*m_back_buffer);
    const bool copies = m_parameters.SwapEffect == D3DSWAPEFFECT_COPY;
    const RECT shown = GetPart(copies ? source : nullptr, m_back_buffer->description);
    KivDrawOnWindow(m_parameters.hDeviceWindow, [&](const KivCanvas& window) {
        const KivArea place = copies && target ? ToArea(*target) : ToArea({0, 0, window.width, window.height});
        KivDraw(window, place, picture.GetCanvas(), ToArea(shown), {});
    });
    return state;
}

HRESULT CDevice::Present(const RECT* source, const RECT* target, HWND, const RGNDATA*) {
    return Show("IDirect3DDevice9::Present", source, target);
}
HRESULT CDevice::PresentEx(const RECT* source, const RECT* target, HWND, const RGNDATA*, DWORD) {
    return Show("IDirect3DDevice9Ex::PresentEx", source, target);
}

bool CDevice::CanMake(const D3DSURFACE_DESC& description) const {
    if (description.Width == 0 || description.Height == 0 || description.Width > 16384 ||
        description.Height > 16384)
        return false;
    if (IsRgbFormat(description.Format)) return true;
    return Contains(m_cards.surfaces, description.Format) && description.Type == D3DRTYPE_SURFACE &&
           description.Usage == 0 && description.Width % 2 == 0;
}

std::shared_ptr<CPixels> CDevice::MakePixels(const char* call, const D3DSURFACE_DESC& description,
                                             bool lockable, HANDLE* shared, HRESULT* result) {
    *result = GetState(call);
    if (FAILED(*result)) return nullptr;
    *result = S_OK;
    if (!CanMake(description) || (shared && !m_is_extended)) {
        *result = Refuse(call);
        return nullptr;
    }
    std::lock_guard lock(g_shared.lock);
    if (shared && *shared) {
        const auto found = g_shared.list.find(*shared);
        const auto opened = found != g_shared.list.end() ? found->second.lock() : nullptr;
        if (opened && opened->description.Width == description.Width &&
            opened->description.Height == description.Height &&
            opened->description.Format == description.Format)
            return opened;
        *result = Refuse(call);
        return nullptr;
    }
    auto pixels = std::make_shared<CPixels>(description, lockable, shared ? nullptr : this);
    if (shared) {
        *shared = pixels.get();
        g_shared.list[*shared] = pixels;
    }
    return pixels;
}

HRESULT CDevice::CreateTexture(UINT width, UINT height, UINT levels, DWORD usage, D3DFORMAT format,
                               D3DPOOL pool, IDirect3DTexture9** texture, HANDLE* shared) {
    *texture = nullptr;
    if (levels != 1 || (m_cards.square_textures && width != height)) return Refuse("CreateTexture");
    HRESULT result;
    const auto pixels =
        MakePixels("IDirect3DDevice9::CreateTexture",
                   {format, D3DRTYPE_TEXTURE, usage, pool, D3DMULTISAMPLE_NONE, 0, width, height},
                   pool == D3DPOOL_SYSTEMMEM, shared, &result);
    if (pixels) *texture = new CTexture(KivPtr<IUnknown>(this), pixels);
    return result;
}

HRESULT CDevice::CreateRenderTarget(UINT width, UINT height, D3DFORMAT format, D3DMULTISAMPLE_TYPE samples,
                                    DWORD quality, BOOL lockable, IDirect3DSurface9** surface, HANDLE* shared) {
    *surface = nullptr;
    HRESULT result;
    const auto pixels = MakePixels(
        "IDirect3DDevice9::CreateRenderTarget",
        {format, D3DRTYPE_SURFACE, D3DUSAGE_RENDERTARGET, D3DPOOL_DEFAULT, samples, quality, width, height},
        lockable, shared, &result);
    if (pixels) *surface = new CSurface(KivPtr<IUnknown>(this), pixels);
    return result;
}

HRESULT CDevice::CreateOffscreenPlainSurface(UINT width, UINT height, D3DFORMAT format, D3DPOOL pool,
                                             IDirect3DSurface9** surface, HANDLE* shared) {
    *surface = nullptr;
    HRESULT result;
    const auto pixels = MakePixels("IDirect3DDevice9::CreateOffscreenPlainSurface",
                                   {format, D3DRTYPE_SURFACE, 0, pool, D3DMULTISAMPLE_NONE, 0, width, height},
                                   true, shared, &result);
    if (pixels) *surface = new CSurface(KivPtr<IUnknown>(this), pixels);
    return result;
}

HRESULT CDevice::UpdateTexture(IDirect3DBaseTexture9* source, IDirect3DBaseTexture9* target) {
    if (const uint32_t fault = KivTakeFault("IDirect3DDevice9::UpdateTexture"))
        return static_cast<HRESULT>(fault);
    const auto &from = GetPixels(source), &to = GetPixels(target);
    if (from->description.Pool != D3DPOOL_SYSTEMMEM || to->description.Pool != D3DPOOL_DEFAULT ||
        from->description.Format != to->description.Format || from->rows.size() != to->rows.size() ||
        from->locked)
        return Refuse("UpdateTexture");
    to->rows = from->rows;
    return S_OK;
}

// Only what can be drawn on can be stretched into.
HRESULT CDevice::StretchRect(IDirect3DSurface9* source, const RECT* source_part, IDirect3DSurface9* target,
                             const RECT* target_part, D3DTEXTUREFILTERTYPE filter) {
    if (const uint32_t fault = KivTakeFault("IDirect3DDevice9::StretchRect"))
        return static_cast<HRESULT>(fault);
    const auto &from = GetPixels(source), &to = GetPixels(target);
    const D3DFORMAT format = from->description.Format;
    if (from == to || !IsTarget(*to) || from->locked || from->description.Pool != D3DPOOL_DEFAULT ||
        (from->device && from->device != this) || to->device != this ||
        (!IsRgbFormat(format) && !Contains(m_cards.conversions, format)) ||
        !IsInside(source_part, from->description) || !IsInside(target_part, to->description))
        return Refuse("StretchRect");
    if (!KivIsDrawing()) return S_OK;
    const CArgbPixels read(*from), drawn(*to);
    const RECT part = GetPart(source_part, from->description);
    const KivCanvas picture = read.GetCanvas().Cut(part);
    KivDraw(drawn.GetCanvas(), ToArea(GetPart(target_part, to->description)), picture,
            ToArea({0, 0, picture.width, picture.height}),
            {.filter = filter == D3DTEXF_LINEAR ? KivFilter::kLinear : KivFilter::kPoint});
    drawn.Keep();
    return S_OK;
}

HRESULT CDevice::ColorFill(IDirect3DSurface9* surface, const RECT* part, D3DCOLOR color) {
    if (const uint32_t fault = KivTakeFault("IDirect3DDevice9::ColorFill")) return static_cast<HRESULT>(fault);
    const auto& pixels = GetPixels(surface);
    if (!IsTarget(*pixels) || !IsInside(part, pixels->description)) return Refuse("ColorFill");
    if (!KivIsDrawing()) return S_OK;
    const CArgbPixels drawn(*pixels);
    KivFill(drawn.GetCanvas().Cut(GetPart(part, pixels->description)), color);
    drawn.Keep();
    return S_OK;
}

HRESULT CDevice::SetRenderTarget(DWORD index, IDirect3DSurface9* surface) {
    if (const uint32_t fault = KivTakeFault("IDirect3DDevice9::SetRenderTarget"))
        return static_cast<HRESULT>(fault);
    if (index != 0 || !surface || !IsTarget(*GetPixels(surface))) return Refuse("SetRenderTarget");
    m_target = GetPixels(surface);
    return S_OK;
}

HRESULT CDevice::BeginScene() {
    if (const uint32_t fault = KivTakeFault("IDirect3DDevice9::BeginScene")) return static_cast<HRESULT>(fault);
    if (m_in_scene) return Refuse("BeginScene");
    m_in_scene = true;
    return S_OK;
}

HRESULT CDevice::EndScene() {
    if (!m_in_scene) return Refuse("EndScene");
    m_in_scene = false;
    return static_cast<HRESULT>(KivTakeFault("IDirect3DDevice9::EndScene"));
}

HRESULT CDevice::SetRenderState(D3DRENDERSTATETYPE state, DWORD value) {
    m_render_states[state] = value;
    return S_OK;
}

HRESULT CDevice::SetTexture(DWORD stage, IDirect3DBaseTexture9* texture) {
    if (stage != 0) return Refuse("SetTexture");
    m_texture = texture ? GetPixels(texture) : nullptr;
    return S_OK;
}

HRESULT CDevice::SetTextureStageState(DWORD, D3DTEXTURESTAGESTATETYPE, DWORD) {
    return S_OK;
}

HRESULT CDevice::SetSamplerState(DWORD sampler, D3DSAMPLERSTATETYPE state, DWORD value) {
    if (sampler != 0) return Refuse("SetSamplerState");
    m_sampler_states[state] = value;
    return S_OK;
}

HRESULT CDevice::SetFVF(DWORD format) {
    if (const uint32_t fault = KivTakeFault("IDirect3DDevice9::SetFVF")) return static_cast<HRESULT>(fault);
    m_vertex_format = format;
    return S_OK;
}

// Two triangles that are a rectangle, with the texture's part between its corners.
HRESULT CDevice::DrawPrimitiveUP(D3DPRIMITIVETYPE type, UINT count, const void* vertices, UINT stride) {
    if (const uint32_t fault = KivTakeFault("IDirect3DDevice9::DrawPrimitiveUP"))
        return static_cast<HRESULT>(fault);
    struct Vertex {
        float x, y, z, rhw, u, v;
    };
    const auto* const corners = static_cast<const Vertex*>(vertices);
    if (!m_in_scene || !m_texture || m_texture == m_target || type != D3DPT_TRIANGLESTRIP || count != 2 ||
        stride != sizeof(Vertex) || m_vertex_format != (D3DFVF_XYZRHW | D3DFVF_TEX1) ||
        m_texture->description.Pool != D3DPOOL_DEFAULT || m_render_states[D3DRS_CULLMODE] != D3DCULL_NONE)
        return Refuse("DrawPrimitiveUP");
    if (!KivIsDrawing()) return S_OK;
    const CArgbPixels read(*m_texture), drawn(*m_target);
    const auto width = static_cast<float>(m_texture->description.Width),
               height = static_cast<float>(m_texture->description.Height);
    const Vertex &first = corners[0], &last = corners[3];
    const bool blends = m_render_states[D3DRS_ALPHABLENDENABLE] != 0;
    const bool is_linear = m_sampler_states[D3DSAMP_MAGFILTER] == D3DTEXF_LINEAR;
    const bool clamps = m_sampler_states[D3DSAMP_ADDRESSU] == D3DTADDRESS_CLAMP &&
                        m_sampler_states[D3DSAMP_ADDRESSV] == D3DTADDRESS_CLAMP;
    // Pixels have their centres at whole numbers here.
    KivDraw(drawn.GetCanvas(), {first.x + 0.5f, first.y + 0.5f, last.x + 0.5f, last.y + 0.5f}, read.GetCanvas(),
            {first.u * width, first.v * height, last.u * width, last.v * height},
            {.filter = is_linear ? KivFilter::kLinear : KivFilter::kPoint,
             .edge = clamps ? KivEdge::kClamp : KivEdge::kRepeat,
             .blend = blends ? KivBlend::kPremultiplied : KivBlend::kNone});
    drawn.Keep();
    return S_OK;
}

}  // namespace Direct3D9
