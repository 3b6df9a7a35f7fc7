#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "CObject.h"
#include "KivScreenState.h"
#include "d3d11_1.h"

// What a device, its context and its swap chains know of each other.
class D3D11Health {
public:
    // What a call answers in place of doing its work: what a test ordered, or, once the device was lost, that.
    HRESULT TakeFault(const char* call);
    HRESULT GetRemovedReason() const { return m_removed; }

private:
    std::atomic<HRESULT> m_removed{S_OK};
};

// A texture as programs see it, or one plane of it: texels of one to four bytes, a byte for each channel.
struct TexelPlane {
    uint8_t* top = nullptr;
    ptrdiff_t pitch = 0;
    int32_t width = 0;
    int32_t height = 0;
    uint32_t bytes = 0;  // 0: there is no such plane
    bool blue_first = false;

    uint8_t* GetTexel(int32_t x, int32_t y) const { return top + y * pitch + x * ptrdiff_t{bytes}; }
};

// Its rows lie further apart than their bytes need, as those of real ones do.
class D3D11Texture : public CObject<ID3D11Texture2D, IDXGIResource> {
public:
    static bool IsPossible(const D3D11_TEXTURE2D_DESC& description);

    explicit D3D11Texture(const D3D11_TEXTURE2D_DESC& description);

    void GetDesc(D3D11_TEXTURE2D_DESC* description) override { *description = m_description; }
    HRESULT GetParent(REFIID, void**) override { return E_NOINTERFACE; }
    HRESULT GetSharedHandle(HANDLE* handle) override;

    const D3D11_TEXTURE2D_DESC& GetDescription() const { return m_description; }
    // As a view of that format shows it.
    TexelPlane GetPlane(DXGI_FORMAT format);
    float* GetDepths() { return reinterpret_cast<float*>(m_memory.data()); }  // of a depth buffer, without gaps

    // The rows of all planes, each with its pitch.
    void Write(const D3D11_BOX* box, const uint8_t* rows, size_t pitch);
    // False: the two don't fit, and nothing is copied.
    bool CopyFrom(D3D11Texture& source, const D3D11_BOX* box, uint32_t x, uint32_t y);
    // A picture in staging memory, for the processor.
    HRESULT Map(D3D11_MAP access, D3D11_MAPPED_SUBRESOURCE* mapped);
    void Unmap() { m_mapped = false; }

protected:
    void* Find(REFIID id) override;

private:
    struct Part {
        uint8_t* top;
        size_t bytes;  // of a row
        uint32_t rows;
    };
    std::vector<Part> GetParts(const D3D11_BOX& box);

    const KivDrawingObject m_counted;
    const D3D11_TEXTURE2D_DESC m_description;
    const size_t m_pitch;
    std::vector<uint8_t> m_memory;
    bool m_mapped = false;
};
