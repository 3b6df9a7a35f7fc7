#pragma once

#include <cstdint>

namespace torva {

// A growable block of bytes whose start is aligned. Its owner serialises the calls.
class CKivHeapMem {
public:
    explicit CKivHeapMem(uint64_t alignment = 0) : m_alignment(alignment) {}
    CKivHeapMem(const CKivHeapMem&) = delete;
    CKivHeapMem& operator=(const CKivHeapMem&) = delete;
    virtual ~CKivHeapMem() { Free(); }

    // Keeps the block and its contents when the size fits; a new one doesn't have the old one's.
    bool Reserve(uint64_t size);
    void Free();

    uint8_t* GetData() const { return m_data; }
    uint64_t GetSize() const { return m_size; }  // as asked for last
    uint64_t GetCapacity() const { return m_capacity; }

protected:
    // From the process's heap. Tests grant more than there is.
    virtual uint8_t* AllocMemory(uint64_t size);

private:
    bool Alloc(uint64_t size);
    bool GetNeed(uint64_t size, uint64_t* need) const;
    void Use(uint64_t size);

    const uint64_t m_alignment;  // 0 or 1: none
    uint8_t* m_data = nullptr;
    uint64_t m_size = 0;
    uint8_t* m_block = nullptr;
    uint64_t m_capacity = 0;  // of the block
};

}  // namespace torva
