#include "D3D11Texture.h"

#include <algorithm>
#include <cstring>

#include "KivFaults.h"

namespace {

constexpr uint32_t kLargestSide = 16384;

uint32_t GetTexelBytes(DXGI_FORMAT format) {  // of its first plane; 0: there are no textures of that format
    switch (format) {
        case DXGI_FORMAT_R8G8B8A8_UNORM:
        case DXGI_FORMAT_B8G8R8A8_UNORM:
        case DXGI_FORMAT_D24_UNORM_S8_UINT:
            return 4;
        case DXGI_FORMAT_R8G8_UNORM:
        case DXGI_FORMAT_YUY2:
            return 2;
        case DXGI_FORMAT_R8_UNORM:
        case DXGI_FORMAT_NV12:
            return 1;
        default:
            return 0;
    }
}

size_t GetPitch(const D3D11_TEXTURE2D_DESC& description) {
    const size_t bytes = size_t{description.Width} * GetTexelBytes(description.Format);
    return description.Format == DXGI_FORMAT_D24_UNORM_S8_UINT ? bytes : (bytes + 127) / 64 * 64;
}

size_t GetRows(const D3D11_TEXTURE2D_DESC& description) {
    return description.Format == DXGI_FORMAT_NV12 ? size_t{description.Height} / 2 * 3 : description.Height;
}

D3D11_BOX GetWhole(const D3D11_TEXTURE2D_DESC& description) {
    return {0, 0, 0, description.Width, description.Height, 1};
}

}  // namespace

HRESULT D3D11Health::TakeFault(const char* call) {
    if (m_removed != S_OK) return DXGI_ERROR_DEVICE_REMOVED;
    const auto fault = static_cast<HRESULT>(KivTakeFault(call));
    if (fault == DXGI_ERROR_DEVICE_REMOVED || fault == DXGI_ERROR_DEVICE_RESET ||
        fault == DXGI_ERROR_DEVICE_HUNG)
        m_removed = fault;
    return fault;
}

bool D3D11Texture::IsPossible(const D3D11_TEXTURE2D_DESC& description) {
    const bool staging = description.Usage == D3D11_USAGE_STAGING;
    const bool depth = (description.BindFlags & D3D11_BIND_DEPTH_STENCIL) != 0;
    const bool even_width = description.Format == DXGI_FORMAT_NV12 || description.Format == DXGI_FORMAT_YUY2;
    const bool even_height = description.Format == DXGI_FORMAT_NV12;
    return GetTexelBytes(description.Format) != 0 && description.Width > 0 && description.Height > 0 &&
           description.Width <= kLargestSide && description.Height <= kLargestSide &&
           (!even_width || description.Width % 2 == 0) && (!even_height || description.Height % 2 == 0) &&
           description.MipLevels == 1 && description.ArraySize == 1 && description.SampleDesc.Count == 1 &&
           staging == (description.CPUAccessFlags != 0) &&
           (!staging || (description.BindFlags == 0 && description.MiscFlags == 0)) &&
           depth == (description.Format == DXGI_FORMAT_D24_UNORM_S8_UINT);
}

D3D11Texture::D3D11Texture(const D3D11_TEXTURE2D_DESC& description)
    : m_description(description), m_pitch(::GetPitch(description)), m_memory(m_pitch * GetRows(description)) {}

void* D3D11Texture::Find(REFIID id) {
    if (id == IID_IDXGIResource) return static_cast<IDXGIResource*>(this);
    return id == IID_IUnknown || id == IID_ID3D11Texture2D ? static_cast<ID3D11Texture2D*>(this) : nullptr;
}

HRESULT D3D11Texture::GetSharedHandle(HANDLE* handle) {
    if (const uint32_t fault = KivTakeFault("IDXGIResource::GetSharedHandle"))
        return static_cast<HRESULT>(fault);
    if ((m_description.MiscFlags & D3D11_RESOURCE_MISC_SHARED) == 0) return E_INVALIDARG;
    *handle = this;
    return S_OK;
}

TexelPlane D3D11Texture::GetPlane(DXGI_FORMAT format) {
    const auto width = static_cast<int32_t>(m_description.Width),
               height = static_cast<int32_t>(m_description.Height);
    const auto pitch = static_cast<ptrdiff_t>(m_pitch);
    uint8_t* const top = m_memory.data();
    const DXGI_FORMAT own = m_description.Format;
    if (own == DXGI_FORMAT_NV12) {
        if (format == DXGI_FORMAT_R8_UNORM) return {top, pitch, width, height, 1};
        if (format == DXGI_FORMAT_R8G8_UNORM) return {top + pitch * height, pitch, width / 2, height / 2, 2};
        return {};
    }
    if (own == DXGI_FORMAT_YUY2)
        return format == DXGI_FORMAT_R8G8B8A8_UNORM ? TexelPlane{top, pitch, width / 2, height, 4}
                                                    : TexelPlane{};
    if (format != own || own == DXGI_FORMAT_D24_UNORM_S8_UINT) return {};
    return {top, pitch, width, height, GetTexelBytes(own), own == DXGI_FORMAT_B8G8R8A8_UNORM};
}

std::vector<D3D11Texture::Part> D3D11Texture::GetParts(const D3D11_BOX& box) {
    const uint32_t bytes = GetTexelBytes(m_description.Format), rows = box.bottom - box.top;
    const size_t left = size_t{box.left} * bytes, row_bytes = size_t{box.right - box.left} * bytes;
    std::vector<Part> parts{{m_memory.data() + box.top * m_pitch + left, row_bytes, rows}};
    if (m_description.Format == DXGI_FORMAT_NV12) {
        uint8_t* const chroma = m_memory.data() + m_description.Height * m_pitch;
        parts.push_back({chroma + box.top / 2 * m_pitch + left, row_bytes, rows / 2});
    }
    return parts;
}

void D3D11Texture::Write(const D3D11_BOX* box, const uint8_t* rows, size_t pitch) {
    for (const Part& part : GetParts(box ? *box : GetWhole(m_description))) {
        for (uint32_t y = 0; y < part.rows; y++, rows += pitch)
            std::memcpy(part.top + y * m_pitch, rows, part.bytes);
    }
}

bool D3D11Texture::CopyFrom(D3D11Texture& source, const D3D11_BOX* box, uint32_t x, uint32_t y) {
    const D3D11_BOX from = box ? *box : GetWhole(source.m_description);
    const D3D11_BOX to{x, y, 0, x + from.right - from.left, y + from.bottom - from.top, 1};
    const bool halves = m_description.Format == DXGI_FORMAT_NV12;
    const auto fits = [&](const D3D11_BOX& part, const D3D11Texture& texture) {
        return part.left < part.right && part.top < part.bottom && part.right <= texture.m_description.Width &&
               part.bottom <= texture.m_description.Height &&
               (!halves || (part.left | part.top | part.right | part.bottom) % 2 == 0);
    };
    if (source.m_description.Format != m_description.Format || m_mapped || source.m_mapped ||
        !fits(from, source) || !fits(to, *this))
        return false;
    const std::vector<Part> sources = source.GetParts(from), targets = GetParts(to);
    for (size_t i = 0; i < targets.size(); i++) {
        for (uint32_t row = 0; row < targets[i].rows; row++)
            std::memcpy(targets[i].top + row * m_pitch, sources[i].top + row * source.m_pitch,
                        targets[i].bytes);
    }
    return true;
}

HRESULT D3D11Texture::Map(D3D11_MAP access, D3D11_MAPPED_SUBRESOURCE* mapped) {
    uint32_t needed = 0;
    if (access != D3D11_MAP_WRITE) needed |= D3D11_CPU_ACCESS_READ;
    if (access != D3D11_MAP_READ) needed |= D3D11_CPU_ACCESS_WRITE;
    if (m_mapped || (m_description.CPUAccessFlags & needed) != needed) return E_INVALIDARG;
    m_mapped = true;
    *mapped = {m_memory.data(), static_cast<UINT>(m_pitch), static_cast<UINT>(m_memory.size())};
    return S_OK;
}
