/*
 * Keeps what the next draw needs and works on textures directly. The setters only store what they
 * are given in m_pipeline, and Draw runs with whatever was stored last. Copies, updates and clears
 * bypass that state and act on the texture or view they are handed. Together with Draw they ask
 * KivIsDrawing() first and change nothing when it says no, while setters, Map and Unmap don't ask.
 * Shared state is touched only after Enter(), whose result stays alive until the method returns.
 */
#include "D3D11Context.h"

#include <algorithm>
#include <cmath>

namespace {

// The cast is unchecked, so the interface pointer must really belong to an Object. Null stays
// null, which is how a caller empties a slot.
template <class Object, class Interface>
KivPtr<Object> Hold(Interface* object) {
    return KivPtr(static_cast<Object*>(object));
}

}  // namespace

// Both bases carry their own IUnknown. IUnknown is answered through the context interface alone,
// so that COM identity comparisons see one pointer.
void* D3D11Context::Find(REFIID id) {
    if (id == IID_ID3D10Multithread) return static_cast<ID3D10Multithread*>(this);
    return id == IID_IUnknown || id == IID_ID3D11DeviceContext1 ? static_cast<ID3D11DeviceContext1*>(this)
                                                                : nullptr;
}

void D3D11Context::PSSetShaderResources(UINT first, UINT count, ID3D11ShaderResourceView* const* views) {
    const auto turn = Enter();
    // Slots past the end are dropped without an error: with first = kSlots - 1 and count = 3, only
    // views[0] is taken.
    for (UINT i = 0; i < count && first + i < D3D11Pipeline::kSlots; i++) {
        auto view = Hold<D3D11ShaderView>(views[i]);
        // The health pointer serves as the device's identity. A foreign view leaves the slot empty
        // rather than keeping the old binding, and an empty slot samples as zeros.
        if (view && view->GetValue().device != m_health) view.Reset();  // devices know their own alone
        m_pipeline.textures[first + i] = std::move(view);
    }
}

void D3D11Context::PSSetShader(ID3D11PixelShader* shader, ID3D11ClassInstance* const*, UINT) {
    const auto turn = Enter();
    m_pipeline.pixel_program = Hold<D3D11PixelProgram>(shader);
}

void D3D11Context::PSSetSamplers(UINT first, UINT count, ID3D11SamplerState* const* samplers) {
    const auto turn = Enter();
    for (UINT i = 0; i < count && first + i < D3D11Pipeline::kSlots; i++)
        m_pipeline.samplers[first + i] = Hold<D3D11Sampler>(samplers[i]);
}

void D3D11Context::VSSetShader(ID3D11VertexShader* shader, ID3D11ClassInstance* const*, UINT) {
    const auto turn = Enter();
    m_pipeline.vertex_program = Hold<D3D11VertexProgram>(shader);
}

void D3D11Context::IASetInputLayout(ID3D11InputLayout* layout) {
    const auto turn = Enter();
    m_pipeline.layout = Hold<D3D11Layout>(layout);
}

void D3D11Context::IASetVertexBuffers(UINT first, UINT count, ID3D11Buffer* const* buffers, const UINT* strides,
                                      const UINT* offsets) {
    // Just slot 0 exists here. A call that starts at a later slot or brings no buffers leaves the
    // earlier binding in place.
    if (first != 0 || count == 0) return;
    const auto turn = Enter();
    m_pipeline.corners = Hold<D3D11Buffer>(buffers[0]);
    m_pipeline.stride = strides[0];
    m_pipeline.offset = offsets[0];
}

void D3D11Context::IASetPrimitiveTopology(D3D11_PRIMITIVE_TOPOLOGY topology) {
    const auto turn = Enter();
    // Other topologies are remembered only as false, and the pipeline then draws nothing.
    m_pipeline.triangles = topology == D3D11_PRIMITIVE_TOPOLOGY_TRIANGLELIST;
}

void D3D11Context::OMSetRenderTargets(UINT count, ID3D11RenderTargetView* const* views,
                                      ID3D11DepthStencilView* depth) {
    const auto turn = Enter();
    // Later targets are ignored. A count of 0 unbinds the target, which turns draws into no-ops;
    // the depth view is replaced in either case, so null ends depth testing.
    m_pipeline.target = count != 0 ? Hold<D3D11TargetView>(views[0]) : nullptr;
    m_pipeline.depth = Hold<D3D11DepthView>(depth);
}

void D3D11Context::OMSetBlendState(ID3D11BlendState* state, const FLOAT*, UINT) {
    const auto turn = Enter();
    m_pipeline.blend = Hold<D3D11Blend>(state);
}

void D3D11Context::RSSetViewports(UINT count, const D3D11_VIEWPORT* viewports) {
    // A negative size keeps the old viewport. A count of 0 stores an empty one, in which triangles
    // shrink to a point and are skipped.
    if (count != 0 && (viewports[0].Width < 0 || viewports[0].Height < 0)) return;
    const auto turn = Enter();
    m_pipeline.viewport = count != 0 ? viewports[0] : D3D11_VIEWPORT{};
}

void D3D11Context::ClearState() {
    const auto turn = Enter();
    m_pipeline = {};
}

void D3D11Context::Draw(UINT vertices, UINT first) {
    const auto turn = Enter();
    if (KivIsDrawing()) m_pipeline.Draw(vertices, first);
}

HRESULT D3D11Context::Map(ID3D11Resource* resource, UINT, D3D11_MAP access, UINT,
                          D3D11_MAPPED_SUBRESOURCE* mapped) {
    const auto turn = Enter();
    // A fault comes back before the resource is looked at, with mapped left unwritten.
    if (const HRESULT fault = m_health->TakeFault("ID3D11DeviceContext::Map")) return fault;
    // Buffers and null both fail this cast, so only textures can be mapped. The lock ends with
    // this call and doesn't last until Unmap.
    auto* const texture = dynamic_cast<D3D11Texture*>(resource);
    return texture ? texture->Map(access, mapped) : E_INVALIDARG;
}

void D3D11Context::Unmap(ID3D11Resource* resource, UINT) {
    const auto turn = Enter();
    if (auto* const texture = dynamic_cast<D3D11Texture*>(resource)) texture->Unmap();
}

// The calls that answer nothing do nothing where they can't.
void D3D11Context::CopySubresourceRegion(ID3D11Resource* target, UINT, UINT x, UINT y, UINT,
                                         ID3D11Resource* source, UINT, const D3D11_BOX* box) {
    const auto turn = Enter();
    auto *const to = dynamic_cast<D3D11Texture*>(target), *const from = dynamic_cast<D3D11Texture*>(source);
    // Only the target's usage matters; an immutable texture may still be the source.
    if (to && from && to->GetDescription().Usage != D3D11_USAGE_IMMUTABLE && KivIsDrawing())
        to->CopyFrom(*from, box, x, y);
}

void D3D11Context::UpdateSubresource(ID3D11Resource* target, UINT, const D3D11_BOX* box, const void* data,
                                     UINT row_pitch, UINT) {
    const auto turn = Enter();
    auto* const texture = dynamic_cast<D3D11Texture*>(target);
    // Stricter than a copy: dynamic and staging textures are refused too, and are filled through
    // Map.
    if (texture && texture->GetDescription().Usage == D3D11_USAGE_DEFAULT && KivIsDrawing())
        texture->Write(box, static_cast<const uint8_t*>(data), row_pitch);
}

void D3D11Context::ClearRenderTargetView(ID3D11RenderTargetView* view, const FLOAT* color) {
    const auto turn = Enter();
    if (!view || !KivIsDrawing()) return;
    const TexelPlane& plane = static_cast<D3D11TargetView*>(view)->GetValue().plane;
    std::array<uint8_t, 4> texel{};
    // Clamping comes first so the result fits a byte: 0.5 gives 127.5, which rounds to 128, and
    // 1.7 gives 255. Planes with fewer than four bytes take only the leading channels.
    for (size_t i = 0; i < plane.bytes; i++)
        texel[i] = static_cast<uint8_t>(std::lround(std::clamp(color[i], 0.0f, 1.0f) * 255));
    if (plane.blue_first) std::swap(texel[0], texel[2]);
    for (int32_t y = 0; y < plane.height; y++)
        for (int32_t x = 0; x < plane.width; x++) std::copy_n(texel.data(), plane.bytes, plane.GetTexel(x, y));
}

void D3D11Context::ClearDepthStencilView(ID3D11DepthStencilView* view, UINT flags, FLOAT depth, UINT8) {
    const auto turn = Enter();
    // Stencil values are ignored, so a call that asks for stencil alone does nothing.
    if (!view || (flags & D3D11_CLEAR_DEPTH) == 0 || !KivIsDrawing()) return;
    D3D11Texture& texture = *static_cast<D3D11DepthView*>(view)->GetValue().texture;
    // Widening before the product keeps large textures from overflowing 32 bits.
    std::fill_n(texture.GetDepths(), size_t{texture.GetDescription().Width} * texture.GetDescription().Height,
                depth);
}
