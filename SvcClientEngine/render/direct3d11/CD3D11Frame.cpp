#include "CD3D11Frame.h"

#include <cstdlib>
#include <utility>

#include "DrawGeometry.h"
#include "PixelCopies.h"

namespace torva {

namespace {

struct PlaneFormat {
    DXGI_FORMAT texture;  // unknown: another view of the plane before
    DXGI_FORMAT view;     // unknown: there is no such plane
    bool halved;
};

constexpr PlaneFormat kGray{DXGI_FORMAT_R8_UNORM, DXGI_FORMAT_R8_UNORM, false};
constexpr PlaneFormat kHalvedGray{DXGI_FORMAT_R8_UNORM, DXGI_FORMAT_R8_UNORM, true};
constexpr PlaneFormat kLuma{DXGI_FORMAT_NV12, DXGI_FORMAT_R8_UNORM, false};
constexpr PlaneFormat kChroma{DXGI_FORMAT_UNKNOWN, DXGI_FORMAT_R8G8_UNORM, true};
constexpr PlaneFormat kPairs{DXGI_FORMAT_YUY2, DXGI_FORMAT_R8G8B8A8_UNORM, false};
constexpr PlaneFormat kBgra{DXGI_FORMAT_B8G8R8A8_UNORM, DXGI_FORMAT_B8G8R8A8_UNORM, false};

// The step that makes a type's textures, as log lines name it.
const char* GetStep(CD3D11Programs::Pixel program) {
    if (program == CD3D11Programs::kNv12) return "CreateImageTexture_NV12";
    return program == CD3D11Programs::kYuy2 ? "CreateImageTexture_YUY2" : "CreateImageTexture";
}

}  // namespace

struct CD3D11Frame::Type {
    char name[5];
    CD3D11Programs::Pixel program;
    uint32_t bytes;  // of a pixel in the first plane
    PlaneFormat planes[3];
    bool v_first;

    uint32_t GetFourCC() const { return KivFourCC(name); }
};

const CD3D11Frame::Type* CD3D11Frame::FindType(uint32_t fourcc) {
    static constexpr Type kTypes[]{
        {"I420", CD3D11Programs::kI420, 1, {kGray, kHalvedGray, kHalvedGray}, false},
        {"YV12", CD3D11Programs::kI420, 1, {kGray, kHalvedGray, kHalvedGray}, true},
        {"NV12", CD3D11Programs::kNv12, 1, {kLuma, kChroma}, false},
        {"YUY2", CD3D11Programs::kYuy2, 2, {kPairs}, false},
        {"BGRA", CD3D11Programs::kRgb, 4, {kBgra}, false},
        {"BGRF", CD3D11Programs::kRgb, 4, {kBgra}, false},  // the bottom row comes first
    };
    for (const Type& type : kTypes)
        if (type.GetFourCC() == fourcc) return &type;
    return nullptr;
}

void CD3D11Frame::Release() {
    m_planes = {};
    m_quad.Reset();
    m_ready = false;
}

void CD3D11Frame::CheckFrame(uint32_t fourcc, uint32_t width, uint32_t height) {
    if (fourcc != m_fourcc) {
        m_fourcc = fourcc;
        Release();
        if (const Type* const type = FindType(fourcc)) {
            m_log.Write(2, "CDirect3D11Draw::CheckFrame(), video format is ", type->name);
        } else {
            m_log.Write(1, "CDirect3D11Draw::CheckFrame(), video format is unknown");
        }
    }
    if (width != m_width || height != m_height) {
        m_log.Write(2, "CDirect3D11Draw::CheckFrame(), frame size changed (", m_width, ", ", m_height, ") -> (",
                    width, ", ", height, ")");
        m_width = width;
        m_height = height;
        m_planes = {};
        m_ready = false;
    }
}

bool CD3D11Frame::Take(ID3D11Device& device, ID3D11DeviceContext& context, const uint8_t* frame,
                       const BITMAPINFOHEADER& description, uint32_t pitch) {
    const auto width = static_cast<uint32_t>(description.biWidth);
    const auto height = static_cast<uint32_t>(std::abs(description.biHeight));
    uint32_t fourcc = description.biCompression;
    if (fourcc == BI_RGB && description.biBitCount == 24) {
        const size_t row = (size_t{3} * width + 3) / 4 * 4;
        pitch = 4 * width;
        m_expanded.resize(size_t{pitch} * height);
        BltBGR(frame, static_cast<ptrdiff_t>(row), m_expanded.data(), pitch, KivRgbRows::kBgra, width, height);
        frame = m_expanded.data();
        fourcc = description.biHeight < 0 ? KivFourCC("BGRA") : KivFourCC("BGRF");
    }
    CheckFrame(fourcc, width, height);
    const Type* const type = FindType(fourcc);
    if (!type || !CreateTextures(device, *type)) return false;
    if (type->program != CD3D11Programs::kRgb) pitch = width * type->bytes;
    for (uint32_t i = 0; i < m_planes.size() && m_planes[i].texture; ++i) {
        const bool halved = type->planes[i].halved;
        const uint32_t row = halved ? pitch / 2 : pitch;
        context.UpdateSubresource(m_planes[i].texture.Get(), 0, nullptr, frame, row, 0);
        frame += size_t{row} * (halved ? height / 2 : height);
    }
    m_ready = true;
    return true;
}

bool CD3D11Frame::CreateTextures(ID3D11Device& device, const Type& type) {
    for (uint32_t i = 0; i < m_planes.size() && type.planes[i].view != DXGI_FORMAT_UNKNOWN; ++i) {
        if (m_planes[i].view || CreateImageTexture(device, type, i)) continue;
        if (type.program == CD3D11Programs::kI420)
            m_log.Write(1, "CDirect3D11Draw::PrepareResourceForI420 CreateImageTexture for texture", i + 1,
                        " failed.");
        return false;
    }
    return true;
}

bool CD3D11Frame::CreateImageTexture(ID3D11Device& device, const Type& type, uint32_t index) {
    const PlaneFormat& format = type.planes[index];
    const auto check = [&](HRESULT result, const char* call, const char* which = "") {
        if (FAILED(result))
            m_log.Write(1, "CDirect3D11Draw::", GetStep(type.program), " ", call, which,
                        " failed,  hr = ", KivShownResult{result});
        return SUCCEEDED(result);
    };
    KivPtr<ID3D11Texture2D> texture;
    if (format.texture != DXGI_FORMAT_UNKNOWN) {
        D3D11_TEXTURE2D_DESC description{};
        description.Width = format.halved ? m_width / 2 : m_width;
        description.Height = format.halved ? m_height / 2 : m_height;
        description.MipLevels = description.ArraySize = description.SampleDesc.Count = 1;
        description.Format = format.texture;
        description.Usage = D3D11_USAGE_DEFAULT;
        description.BindFlags = D3D11_BIND_SHADER_RESOURCE;
        if (!check(device.CreateTexture2D(&description, nullptr, texture.Out()), "CreateTexture2D"))
            return false;
    }
    D3D11_SHADER_RESOURCE_VIEW_DESC description{};
    description.Format = format.view;
    description.ViewDimension = D3D11_SRV_DIMENSION_TEXTURE2D;
    description.Texture2D.MipLevels = 1;
    const char* const which = type.program != CD3D11Programs::kNv12 ? "" : index == 0 ? " for y" : " for uv";
    KivPtr<ID3D11ShaderResourceView> view;
    if (!check(device.CreateShaderResourceView(texture ? texture.Get() : m_planes[index - 1].texture.Get(),
                                               &description, view.Out()),
               "CreateShaderResourceView", which))
        return false;
    m_planes[index] = {std::move(texture), std::move(view)};
    return true;
}

bool CD3D11Frame::Draw(ID3D11Device& device, ID3D11DeviceContext& context, const RECT* part, const RECT& place,
                       uint32_t effects) {
    KivTextureEdges edges;
    if (part) {
        const auto width = static_cast<float>(m_width), height = static_cast<float>(m_height);
        edges = {static_cast<float>(part->left) / width, static_cast<float>(part->top) / height,
                 static_cast<float>(part->right) / width, static_cast<float>(part->bottom) / height};
    }
    if (m_fourcc == KivFourCC("BGRF")) edges = {edges.left, 1 - edges.top, edges.right, 1 - edges.bottom};
    if ((effects & KIV_DRAW_MIRROR) != 0) std::swap(edges.left, edges.right);
    if ((effects & KIV_DRAW_FLIP) != 0) std::swap(edges.top, edges.bottom);
    if (!m_quad || edges != m_quadEdges) {
        HRESULT result = S_OK;
        m_quad = CD3D11Programs::CreateQuad(device, edges, result);
        if (!m_log.Check(result, "CDirect3D11Draw::CreateVertexBuffer CreateBuffer for video vertex failed, "))
            return false;
        m_quadEdges = edges;
    }
    const Type& type = *FindType(m_fourcc);
    std::array views{m_planes[0].view.Get(), m_planes[1].view.Get(), m_planes[2].view.Get()};
    if (type.v_first) std::swap(views[1], views[2]);
    m_programs.Draw(context, place, m_quad.Get(), type.program, views);
    return true;
}

}  // namespace torva
