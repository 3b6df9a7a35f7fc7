#pragma once

#include <cstdint>

#include "KivPtr.h"
#include "d3d11.h"

namespace torva {

// A texture of a sample. All of them in the process count against one limit.
class CKivGpuTexture {
public:
    static constexpr uint32_t kLimit = 100;  // one is 1 MiB of 32-bit pixels
    static uint32_t GetTotal();

    CKivGpuTexture() = default;
    CKivGpuTexture(const CKivGpuTexture&) = delete;
    CKivGpuTexture& operator=(const CKivGpuTexture&) = delete;
    ~CKivGpuTexture();

    HRESULT Create(ID3D11Device& device, const D3D11_TEXTURE2D_DESC& description);  // once
    ID3D11Texture2D* Get() const { return m_texture.Get(); }

private:
    KivPtr<ID3D11Texture2D> m_texture;
    uint32_t m_size = 0;
};

}  // namespace torva
