#include "CD3D11Pictures.h"

#include "DrawGeometry.h"

namespace torva {

void CD3D11Pictures::Begin(ID3D11Device& device, ID3D11DeviceContext& context) {
    if (!m_blending) {
        D3D11_BLEND_DESC description{};
        D3D11_RENDER_TARGET_BLEND_DESC& target = description.RenderTarget[0];
        target.BlendEnable = TRUE;
        target.SrcBlend = target.SrcBlendAlpha = D3D11_BLEND_SRC_ALPHA;
        target.DestBlend = D3D11_BLEND_INV_SRC_ALPHA;
        target.DestBlendAlpha = D3D11_BLEND_ONE;
        target.BlendOp = target.BlendOpAlpha = D3D11_BLEND_OP_ADD;
        target.RenderTargetWriteMask = D3D11_COLOR_WRITE_ENABLE_ALL;
        if (FAILED(device.CreateBlendState(&description, m_blending.Out())))
            m_log.Write(1, "CDirect3D11Draw::DrawPicture(), CreateBlendState failed!");
    }
    context.OMSetBlendState(m_blending.Get(), nullptr, 0xFFFFFFFF);
}

void CD3D11Pictures::End(ID3D11DeviceContext& context) {
    context.OMSetBlendState(nullptr, nullptr, 0xFFFFFFFF);
}

bool CD3D11Pictures::Draw(ID3D11Device& device, ID3D11DeviceContext& context, const RECT& area,
                          const KivDrawPicture& description, CD3D11Picture& picture) const {
    if (picture.refused) return false;
    if (!picture.view && !CreateTextureFromBitmap(device, description, picture)) {
        m_log.Write(0, "CDirect3D11Draw::DrawPicture(), CreateTextureByDesc failed!");
        return false;
    }
    const RECT place = CalcPictureRect(area, description, picture.width, picture.height);
    if (KivIsEmpty(place)) return false;
    ID3D11ShaderResourceView* const view = picture.view.Get();
    m_programs.Draw(context, place, m_programs.GetWholeQuad(), CD3D11Programs::kRgb, {&view, 1});
    return true;
}

bool CD3D11Pictures::CreateTextureFromBitmap(ID3D11Device& device, const KivDrawPicture& description,
                                             CD3D11Picture& picture) const {
    const KivBitmapBits bits = KivReadPicture(description.picture);
    if (bits.pixels.empty()) {
        m_log.Write(0, "CDirect3D11Draw::CreateTextureFromHBITMAP(),GetBits failed!");
        return false;
    }
    if (description.color_key != kKivNoColorKey) {
        m_log.Write(1, "CDirect3D11Draw::CreateTextureFromHBITMAP  parameter error, ds.dsBm.bmBitsPixel = ",
                    bits.has_alpha ? 32 : 24, ", clrkey = ", description.color_key);
        picture.refused = true;
        return false;
    }
    picture.view = CreateTexture(device, bits);
    if (!picture.view) {
        m_log.Write(0, "CDirect3D11Draw::CreateTextureFromHBITMAP(),CreateTexture failed!");
        return false;
    }
    picture.width = bits.width;
    picture.height = bits.height;
    return true;
}

KivPtr<ID3D11ShaderResourceView> CD3D11Pictures::CreateTexture(ID3D11Device& device,
                                                               const KivBitmapBits& bits) const {
    D3D11_TEXTURE2D_DESC description{};
    description.Width = static_cast<UINT>(bits.width);
    description.Height = static_cast<UINT>(bits.height);
    description.MipLevels = description.ArraySize = description.SampleDesc.Count = 1;
    description.Format = DXGI_FORMAT_B8G8R8A8_UNORM;
    description.Usage = D3D11_USAGE_IMMUTABLE;
    description.BindFlags = D3D11_BIND_SHADER_RESOURCE;
    const D3D11_SUBRESOURCE_DATA data{bits.pixels.data(), 4 * description.Width, 0};
    KivPtr<ID3D11Texture2D> texture;
    KivPtr<ID3D11ShaderResourceView> view;
    if (!m_log.Check(device.CreateTexture2D(&description, &data, texture.Out()),
                     "CDirect3D11Draw::CreateTexture  CreateTexture2D failed, "))
        return nullptr;
    if (FAILED(device.CreateShaderResourceView(texture.Get(), nullptr, view.Out()))) {
        m_log.Write(1, "CDirect3D11Draw::CreateTexture  CreateTexture2D failed");
        return nullptr;
    }
    return view;
}

}  // namespace torva
