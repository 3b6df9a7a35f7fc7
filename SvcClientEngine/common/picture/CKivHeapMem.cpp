#include "CKivHeapMem.h"

#include <cstdlib>

namespace torva {

bool CKivHeapMem::Reserve(uint64_t size) {
    uint64_t need;
    if (!GetNeed(size, &need) || m_capacity < need) return Alloc(size);
    Use(size);
    return true;
}

bool CKivHeapMem::Alloc(uint64_t size) {
    Free();
    uint64_t need;
    if (!GetNeed(size, &need)) return false;
    m_block = AllocMemory(need);
    if (!m_block) return false;
    m_capacity = need;
    Use(size);
    return true;
}

void CKivHeapMem::Free() {
    std::free(m_block);
    m_block = nullptr;
    m_capacity = 0;
    m_data = nullptr;
    m_size = 0;
}

uint8_t* CKivHeapMem::AllocMemory(uint64_t size) {
    return static_cast<uint8_t*>(std::malloc(size));
}

// The size rounded up, and room to align the start. False: beyond 64 bits.
bool CKivHeapMem::GetNeed(uint64_t size, uint64_t* need) const {
    *need = size;
    if (m_alignment <= 1) return true;
    const uint64_t slack = (m_alignment - size % m_alignment) % m_alignment + m_alignment;
    *need = size + slack;
    return *need >= size;
}

void CKivHeapMem::Use(uint64_t size) {
    const uint64_t alignment = m_alignment > 1 ? m_alignment : 1;
    const uint64_t beyond = reinterpret_cast<uintptr_t>(m_block) % alignment;
    m_data = beyond ? m_block + (alignment - beyond) : m_block;
    m_size = size;
}

}  // namespace torva
