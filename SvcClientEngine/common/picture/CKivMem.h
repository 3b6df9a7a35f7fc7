#pragma once

#include <cstdint>

namespace torva {

// A growable block of bytes whose start is aligned. Its owner serialises the calls.
class CKivMem {
public:
    explicit CKivMem(uint64_t alignment) : m_alignment(alignment) {}
    CKivMem(const CKivMem&) = delete;
    CKivMem& operator=(const CKivMem&) = delete;

    // Keeps the block and its contents when the size fits, else as Alloc.
    virtual bool Reserve(uint64_t size) = 0;
    virtual void Free() = 0;
    // A new block; the old contents are lost.
    virtual bool Alloc(uint64_t size) = 0;
    virtual ~CKivMem() = default;

    uint8_t* GetData() const { return m_data; }
    uint64_t GetSize() const { return m_size; }  // as asked for last
    uint64_t GetCapacity() const { return m_capacity; }

protected:
    uint8_t* m_data = nullptr;
    uint64_t m_size = 0;
    uint8_t* m_block = nullptr;
    const uint64_t m_alignment;  // 0 or 1: none
    uint64_t m_capacity = 0;     // of the block
};

}  // namespace torva
