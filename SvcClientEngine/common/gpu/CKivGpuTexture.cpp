#include "CKivGpuTexture.h"

#include <atomic>

namespace torva {

namespace {

std::atomic<uint32_t> s_ulSize{0};

}  // namespace

uint32_t CKivGpuTexture::GetTotal() {
    return s_ulSize;
}

CKivGpuTexture::~CKivGpuTexture() {
    s_ulSize -= m_size;
}

HRESULT CKivGpuTexture::Create(ID3D11Device& device, const D3D11_TEXTURE2D_DESC& description) {
    const HRESULT result = device.CreateTexture2D(&description, nullptr, m_texture.Out());
    if (FAILED(result)) return result;
    m_size = static_cast<uint32_t>(uint64_t{description.Width} * description.Height / (1024 * 1024 / 4));
    s_ulSize += m_size;
    return result;
}

}  // namespace torva
