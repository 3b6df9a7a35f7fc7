#pragma once

#include <array>
#include <span>

#include "CD3D11Log.h"
#include "KivPtr.h"
#include "d3d11.h"

namespace torva {

// The part of a texture that shows, in shares of its size. Left and right, or top and bottom, may be exchanged.
struct KivTextureEdges {
    float left = 0, top = 0, right = 1, bottom = 1;

    bool operator==(const KivTextureEdges&) const = default;
};

// What the graphics processor runs for frames and for pictures over them.
class CD3D11Programs {
public:
    enum Pixel : uint32_t { kI420, kRgb, kNv12, kYuy2, kPixelPrograms };

    explicit CD3D11Programs(const CD3D11Log& log) : m_log(log) {}

    bool InitEffect(ID3D11Device& device);
    // Also binds what stays bound for the life of the device.
    bool InitResource(ID3D11Device& device, ID3D11DeviceContext& context);
    void Drop();

    // Null, and `result` says why.
    static KivPtr<ID3D11Buffer> CreateQuad(ID3D11Device& device, const KivTextureEdges& edges, HRESULT& result);
    ID3D11Buffer* GetWholeQuad() const { return m_wholeQuad.Get(); }

    // Fills the place on the target with what the quad shows of the textures.
    void Draw(ID3D11DeviceContext& context, const RECT& place, ID3D11Buffer* quad, Pixel program,
              std::span<ID3D11ShaderResourceView* const> textures) const;

private:
    const CD3D11Log& m_log;
    KivPtr<ID3D11VertexShader> m_placeCorner;
    KivPtr<ID3D11InputLayout> m_layout;
    std::array<KivPtr<ID3D11PixelShader>, kPixelPrograms> m_pixelPrograms;
    KivPtr<ID3D11Buffer> m_wholeQuad;
    KivPtr<ID3D11SamplerState> m_sampler;
};

}  // namespace torva
