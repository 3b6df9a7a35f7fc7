/*
 * Wraps vertex data, views, layouts, programs and states as counted COM objects that can't change
 * once made. The device builds them, the context holds them while bound, and the pipeline reads
 * them through GetValue().
 */
#pragma once

#include "D3D11Program.h"
#include "D3D11Texture.h"

// What a device makes beside textures: plain values with a count.
template <class Interface, class Value>
class D3D11Object : public CObject<Interface> {
public:
    explicit D3D11Object(Value value) : m_value(std::move(value)) {}
    // The reference lasts as long as the object does, so hold the object while using it.
    const Value& GetValue() const { return m_value; }

protected:
    void* Find(REFIID id) override { return id == IID_IUnknown ? static_cast<Interface*>(this) : nullptr; }

private:
    const KivDrawingObject m_counted;
    const Value m_value;
};

// Holding the texture here keeps its texels alive even after the caller has released its own
// pointer. The view is fixed, but the texels behind it can still be written.
struct D3D11View {
    KivPtr<D3D11Texture> texture;
    TexelPlane plane;
    std::shared_ptr<D3D11Health> device;  // that it was made on
};
// One vertex input: count floats, 2 or 3, found offset bytes after the start of a vertex.
struct D3D11LayoutPart {
    uint32_t place;  // the program's register
    uint32_t offset;
    uint32_t count;  // of floats
};

using D3D11Buffer = D3D11Object<ID3D11Buffer, std::vector<uint8_t>>;
using D3D11ShaderView = D3D11Object<ID3D11ShaderResourceView, D3D11View>;
using D3D11TargetView = D3D11Object<ID3D11RenderTargetView, D3D11View>;
using D3D11DepthView = D3D11Object<ID3D11DepthStencilView, D3D11View>;
using D3D11Layout = D3D11Object<ID3D11InputLayout, std::vector<D3D11LayoutPart>>;
using D3D11VertexProgram = D3D11Object<ID3D11VertexShader, D3D11Program>;
using D3D11PixelProgram = D3D11Object<ID3D11PixelShader, D3D11Program>;
using D3D11Sampler = D3D11Object<ID3D11SamplerState, D3D11_SAMPLER_DESC>;
using D3D11Blend = D3D11Object<ID3D11BlendState, D3D11_RENDER_TARGET_BLEND_DESC>;
