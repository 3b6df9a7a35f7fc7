/*
 * Makes the objects that a context later binds, and the device and context themselves. A creation
 * call first asks the shared health record for a fault, then checks its arguments, then wraps
 * plain data in a counted object and hands it out. Failures are returned before the out pointer is
 * written. Views carry the health record along, which lets the context recognise its own device's
 * views. D3D11CreateDevice ties it together by giving one record to both device and context.
 */
#include "D3D11Device.h"

#include <algorithm>

#include "D3D11Context.h"
#include "DxgiObjects.h"
#include "KivFaults.h"

namespace {

// Can't report failure, so callers must finish their checks before they get here. The new object
// belongs to whoever receives the pointer.
template <class Object, class Interface, class Value>
HRESULT Give(Interface** out, Value value) {
    *out = new Object(std::move(value));
    return S_OK;
}

// A view of a whole texture that was made to be bound so.
template <class Object, class Interface>
HRESULT GiveView(const std::shared_ptr<D3D11Health>& device, ID3D11Resource* resource, UINT bind,
                 DXGI_FORMAT format, Interface** out) {
    // Null and buffers fail the cast, so both end as E_INVALIDARG along with textures that lack
    // the bind flag.
    auto* const texture = dynamic_cast<D3D11Texture*>(resource);
    if (!texture || (texture->GetDescription().BindFlags & bind) == 0) return E_INVALIDARG;
    // An unknown format means the texture's own.
    const TexelPlane plane =
        texture->GetPlane(format == DXGI_FORMAT_UNKNOWN ? texture->GetDescription().Format : format);
    // A plane without bytes has no colours to read or write. Depth views are let through because
    // drawing and clearing reach depths through the texture, not through the plane.
    if (plane.bytes == 0 && bind != D3D11_BIND_DEPTH_STENCIL) return E_INVALIDARG;
    return Give<Object>(out, D3D11View{KivPtr(texture), plane, device});
}

// Code that can't be read as a program of the wanted kind is an invalid argument, and nothing is
// allocated for it.
template <class Object, class Interface>
HRESULT GiveProgram(const void* code, SIZE_T size, D3D11Program::Kind kind, Interface** out) {
    auto program = D3D11Program::Read(code, size, kind);
    return program ? Give<Object>(out, std::move(*program)) : E_INVALIDARG;
}

}  // namespace

void* D3D11Device::Find(REFIID id) {
    if (id == IID_IDXGIDevice) return static_cast<IDXGIDevice*>(this);
    if (id == IID_ID3D10Multithread) return static_cast<ID3D10Multithread*>(this);
    // The identifier is tested first, so the fault is used up only by a query for this interface.
    // The caller then sees a device that lacks it, while IUnknown still answers.
    if (id == IID_ID3D11Device1 && KivTakeFault("ID3D11Device1")) return nullptr;
    return id == IID_IUnknown || id == IID_ID3D11Device1 ? static_cast<ID3D11Device1*>(this) : nullptr;
}

// Two calls give two objects for the same adapter index, so adapters shouldn't be compared by
// pointer.
HRESULT D3D11Device::GetAdapter(IDXGIAdapter** adapter) {
    *adapter = new DxgiAdapter(m_adapter);
    return S_OK;
}

HRESULT D3D11Device::CreateBuffer(const D3D11_BUFFER_DESC* description, const D3D11_SUBRESOURCE_DATA* data,
                                  ID3D11Buffer** buffer) {
    if (const HRESULT fault = m_health->TakeFault("ID3D11Device::CreateBuffer")) return fault;
    // Contents are required here because a buffer can't be filled later: its value is const, and
    // Map and UpdateSubresource take textures only.
    if (description->ByteWidth == 0 || !data || !data->pSysMem) return E_INVALIDARG;
    const auto* const bytes = static_cast<const uint8_t*>(data->pSysMem);
    // The bytes are copied, so the caller may free its memory afterwards. It must hold at least
    // ByteWidth bytes.
    return Give<D3D11Buffer>(buffer, std::vector<uint8_t>(bytes, bytes + description->ByteWidth));
}

HRESULT D3D11Device::CreateTexture2D(const D3D11_TEXTURE2D_DESC* description,
                                     const D3D11_SUBRESOURCE_DATA* data, ID3D11Texture2D** texture) {
    if (const HRESULT fault = m_health->TakeFault("ID3D11Device::CreateTexture2D")) return fault;
    // An immutable texture without data would stay unfilled, since the context refuses to copy
    // into it or update it.
    if (!D3D11Texture::IsPossible(*description) || (description->Usage == D3D11_USAGE_IMMUTABLE && !data))
        return E_INVALIDARG;
    // Adopting takes over the reference that came with new; Detach then passes that same reference
    // to the caller, so the count is neither raised nor lost.
    KivPtr<D3D11Texture> made = KivAdopt(new D3D11Texture(*description));
    if (data) made->Write(nullptr, static_cast<const uint8_t*>(data->pSysMem), data->SysMemPitch);
    *texture = made.Detach();
    return S_OK;
}

HRESULT D3D11Device::CreateShaderResourceView(ID3D11Resource* resource,
                                              const D3D11_SHADER_RESOURCE_VIEW_DESC* description,
                                              ID3D11ShaderResourceView** view) {
    if (const HRESULT fault = m_health->TakeFault("ID3D11Device::CreateShaderResourceView")) return fault;
    // Of the description only the format is used. No description means the texture's own format.
    return GiveView<D3D11ShaderView>(m_health, resource, D3D11_BIND_SHADER_RESOURCE,
                                     description ? description->Format : DXGI_FORMAT_UNKNOWN, view);
}

HRESULT D3D11Device::CreateRenderTargetView(ID3D11Resource* resource, const D3D11_RENDER_TARGET_VIEW_DESC*,
                                            ID3D11RenderTargetView** view) {
    if (const HRESULT fault = m_health->TakeFault("ID3D11Device::CreateRenderTargetView")) return fault;
    // The description is ignored, so the view has the format of the texture.
    return GiveView<D3D11TargetView>(m_health, resource, D3D11_BIND_RENDER_TARGET, DXGI_FORMAT_UNKNOWN, view);
}

HRESULT D3D11Device::CreateDepthStencilView(ID3D11Resource* resource, const D3D11_DEPTH_STENCIL_VIEW_DESC*,
                                            ID3D11DepthStencilView** view) {
    if (const HRESULT fault = m_health->TakeFault("ID3D11Device::CreateDepthStencilView")) return fault;
    return GiveView<D3D11DepthView>(m_health, resource, D3D11_BIND_DEPTH_STENCIL, DXGI_FORMAT_UNKNOWN, view);
}

HRESULT D3D11Device::CreateInputLayout(const D3D11_INPUT_ELEMENT_DESC* elements, UINT count, const void* code,
                                       SIZE_T size, ID3D11InputLayout** layout) {
    if (const HRESULT fault = m_health->TakeFault("ID3D11Device::CreateInputLayout")) return fault;
    // The vertex program decides which elements matter. Elements it doesn't read are skipped
    // without a check of their format.
    const auto program = D3D11Program::Read(code, size, D3D11Program::Kind::kVertex);
    if (!program) return E_INVALIDARG;
    std::vector<D3D11LayoutPart> parts;
    for (const D3D11Program::Input& input : program->GetInputs()) {
        const auto* const element = std::find_if(elements, elements + count, [&](const auto& one) {
            return one.SemanticName == input.semantic && one.SemanticIndex == input.index;
        });
        if (element == elements + count) return E_INVALIDARG;  // the program would read nothing
        const bool three = element->Format == DXGI_FORMAT_R32G32B32_FLOAT;
        // Vertices are fetched as floats, two or three at a time, so no other format has a meaning
        // here.
        if (!three && element->Format != DXGI_FORMAT_R32G32_FLOAT) return E_INVALIDARG;
        // For a program with a position in register 0 and a texture coordinate in register 1,
        // three floats at byte 0 and two at byte 12 become {0, 0, 3} and {1, 12, 2}.
        parts.push_back({input.place, element->AlignedByteOffset, three ? 3u : 2u});
    }
    return Give<D3D11Layout>(layout, std::move(parts));
}

HRESULT D3D11Device::CreateVertexShader(const void* code, SIZE_T size, ID3D11ClassLinkage*,
                                        ID3D11VertexShader** shader) {
    if (const HRESULT fault = m_health->TakeFault("ID3D11Device::CreateVertexShader")) return fault;
    return GiveProgram<D3D11VertexProgram>(code, size, D3D11Program::Kind::kVertex, shader);
}

HRESULT D3D11Device::CreatePixelShader(const void* code, SIZE_T size, ID3D11ClassLinkage*,
                                       ID3D11PixelShader** shader) {
    if (const HRESULT fault = m_health->TakeFault("ID3D11Device::CreatePixelShader")) return fault;
    return GiveProgram<D3D11PixelProgram>(code, size, D3D11Program::Kind::kPixel, shader);
}

HRESULT D3D11Device::CreateBlendState(const D3D11_BLEND_DESC* description, ID3D11BlendState** state) {
    if (const HRESULT fault = m_health->TakeFault("ID3D11Device::CreateBlendState")) return fault;
    // Keeps the settings of target 0 alone, which matches the single target the context binds.
    return Give<D3D11Blend>(state, description->RenderTarget[0]);
}

HRESULT D3D11Device::CreateSamplerState(const D3D11_SAMPLER_DESC* description, ID3D11SamplerState** state) {
    if (const HRESULT fault = m_health->TakeFault("ID3D11Device::CreateSamplerState")) return fault;
    // The description is kept whole, though sampling reads just its filter and the address modes
    // for U and V.
    return Give<D3D11Sampler>(state, *description);
}

HRESULT D3D11CreateDevice(IDXGIAdapter* adapter, D3D_DRIVER_TYPE type, HMODULE software, UINT,
                          const D3D_FEATURE_LEVEL* levels, UINT level_count, UINT version,
                          ID3D11Device** device, D3D_FEATURE_LEVEL* level, ID3D11DeviceContext** context) {
    // Made before all else, because even the creation of the device may be told to fail through
    // it.
    const auto health = std::make_shared<D3D11Health>();
    if (const HRESULT fault = health->TakeFault("D3D11CreateDevice")) return fault;
    // A given adapter demands the unknown driver type, and no adapter demands hardware; other
    // pairings are refused, as is a software module. At least one feature level must be listed,
    // since there is no default list.
    if (type != (adapter ? D3D_DRIVER_TYPE_UNKNOWN : D3D_DRIVER_TYPE_HARDWARE) || software ||
        level_count == 0 || version != D3D11_SDK_VERSION)
        return E_INVALIDARG;
    const uint32_t index = adapter ? static_cast<DxgiAdapter*>(adapter)->GetIndex() : 0;
    // Without an adapter the index is 0, so this also catches a system that lists no adapters: 0
    // >= 0.
    if (index >= KivGetAdapters().size()) return DXGI_ERROR_UNSUPPORTED;
    *device = new D3D11Device(index, health);
    // The first level asked for is granted as it stands. Both this and the context are optional
    // for the caller; the device pointer isn't.
    if (level) *level = levels[0];
    if (context) *context = new D3D11Context(health);
    return S_OK;
}
