#pragma once

#include "CKivAlignedMem.h"

namespace torva {

class CKivHeapMem : public CKivAlignedMem {
public:
    explicit CKivHeapMem(uint64_t alignment = 0) : CKivAlignedMem(alignment) {}
    ~CKivHeapMem() override;

    bool Reserve(uint64_t size) override;
    void Free() override;
    bool Alloc(uint64_t size) override;
    virtual uint8_t* AllocMemory(uint64_t size, uint64_t* out_size);
    virtual void FreeMemory(uint8_t* block);

private:
    bool GetNeed(uint64_t size, uint64_t* need) const;
    void Use(uint64_t size);
};

}  // namespace torva
