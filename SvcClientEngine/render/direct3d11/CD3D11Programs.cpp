#include "CD3D11Programs.h"

#include <cstddef>

#include "DrawGeometry.h"
#include "VideoPrograms.h"

namespace torva {

namespace {

struct Vertex {
    float x, y, z;
    float unused;
    float u, v;
};
static_assert(sizeof(Vertex) == 24 && offsetof(Vertex, u) == 16);

constexpr D3D11_INPUT_ELEMENT_DESC kVertexParts[]{
    {"POSITION", 0, DXGI_FORMAT_R32G32B32_FLOAT, 0, 0, D3D11_INPUT_PER_VERTEX_DATA, 0},
    {"TEXCOORD", 0, DXGI_FORMAT_R32G32_FLOAT, 0, offsetof(Vertex, u), D3D11_INPUT_PER_VERTEX_DATA, 0},
};

struct PixelProgram {
    const char* name;
    std::span<const uint32_t> code;
};
constexpr PixelProgram kPixelCode[CD3D11Programs::kPixelPrograms]{// in the order of their numbers
                                                                  {"d3d11_PS_I420", kShowI420},
                                                                  {"d3d11_PS_RGB", kShowRGB},
                                                                  {"d3d11_PS_NV12", kShowNV12},
                                                                  {"d3d11_PS_YUY2", kShowYUY2}};

}  // namespace

bool CD3D11Programs::InitEffect(ID3D11Device& device) {
    if (!m_log.Check(
            device.CreateVertexShader(kPlaceCorner, sizeof(kPlaceCorner), nullptr, m_placeCorner.Out()),
            "CDirect3D11Draw::InitEffect CreateVertexShader failed, ") ||
        !m_log.Check(device.CreateInputLayout(kVertexParts, std::size(kVertexParts), kPlaceCorner,
                                              sizeof(kPlaceCorner), m_layout.Out()),
                     "CDirect3D11Draw::InitEffect CreateInputLayout failed, "))
        return false;
    for (uint32_t i = 0; i < kPixelPrograms; ++i) {
        const auto& [name, code] = kPixelCode[i];
        const HRESULT result =
            device.CreatePixelShader(code.data(), code.size_bytes(), nullptr, m_pixelPrograms[i].Out());
        if (SUCCEEDED(result)) continue;
        m_log.Write(1, "CDirect3D11Draw::InitEffect CreatePixelShader for ", name,
                    " failed,  hr = ", KivShownResult{result});
        return false;
    }
    return true;
}

bool CD3D11Programs::InitResource(ID3D11Device& device, ID3D11DeviceContext& context) {
    HRESULT result = S_OK;
    m_wholeQuad = CreateQuad(device, {}, result);
    if (!m_log.Check(result, "CDirect3D11Draw::InitResource CreateBuffer for picture vertex failed, "))
        return false;
    D3D11_SAMPLER_DESC description{};
    description.Filter = D3D11_FILTER_MIN_MAG_MIP_LINEAR;
    // Else the outermost pixels take colour from the opposite edge.
    description.AddressU = description.AddressV = description.AddressW = D3D11_TEXTURE_ADDRESS_CLAMP;
    description.ComparisonFunc = D3D11_COMPARISON_NEVER;
    description.MaxLOD = D3D11_FLOAT32_MAX;
    if (!m_log.Check(device.CreateSamplerState(&description, m_sampler.Out()),
                     "CDirect3D11Draw::InitResource CreateSamplerState failed, "))
        return false;
    context.IASetPrimitiveTopology(D3D11_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
    context.IASetInputLayout(m_layout.Get());
    ID3D11SamplerState* const sampler = m_sampler.Get();
    context.PSSetSamplers(0, 1, &sampler);
    return true;
}

void CD3D11Programs::Drop() {
    m_placeCorner.Reset();
    m_layout.Reset();
    for (auto& program : m_pixelPrograms) program.Reset();
    m_wholeQuad.Reset();
    m_sampler.Reset();
}

KivPtr<ID3D11Buffer> CD3D11Programs::CreateQuad(ID3D11Device& device, const KivTextureEdges& edges,
                                                HRESULT& result) {
    const Vertex upper_left{-1, 1, 0, 1, edges.left, edges.top},
        upper_right{1, 1, 0, 1, edges.right, edges.top};
    const Vertex lower_left{-1, -1, 0, 1, edges.left, edges.bottom},
        lower_right{1, -1, 0, 1, edges.right, edges.bottom};
    const Vertex corners[]{upper_left, upper_right, lower_right, upper_left, lower_right, lower_left};
    D3D11_BUFFER_DESC description{};
    description.ByteWidth = sizeof(corners);
    description.Usage = D3D11_USAGE_IMMUTABLE;
    description.BindFlags = D3D11_BIND_VERTEX_BUFFER;
    const D3D11_SUBRESOURCE_DATA data{corners, 0, 0};
    KivPtr<ID3D11Buffer> quad;
    result = device.CreateBuffer(&description, &data, quad.Out());
    return SUCCEEDED(result) ? quad : nullptr;
}

void CD3D11Programs::Draw(ID3D11DeviceContext& context, const RECT& place, ID3D11Buffer* quad, Pixel program,
                          std::span<ID3D11ShaderResourceView* const> textures) const {
    const D3D11_VIEWPORT viewport{static_cast<float>(place.left),
                                  static_cast<float>(place.top),
                                  static_cast<float>(KivWidth(place)),
                                  static_cast<float>(KivHeight(place)),
                                  0,
                                  1};
    context.RSSetViewports(1, &viewport);
    const UINT stride = sizeof(Vertex), offset = 0;
    context.IASetVertexBuffers(0, 1, &quad, &stride, &offset);
    context.VSSetShader(m_placeCorner.Get(), nullptr, 0);
    context.PSSetShader(m_pixelPrograms[program].Get(), nullptr, 0);
    context.PSSetShaderResources(0, static_cast<UINT>(textures.size()), textures.data());
    context.Draw(6, 0);
}

}  // namespace torva
