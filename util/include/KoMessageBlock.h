#pragma once

#include <cstdint>
#include <memory>

#include "KivResult.h"
#include "KoMutex.h"
#include "KoReferenceControl.h"
#include "KoTrace.h"

// A counted buffer. Its maker holds no reference yet.
class CKoDataBlock : public CKoReferenceControlT<CKoMutexThread> {
public:
    explicit CKoDataBlock(uint32_t length) : m_length(length), m_base(std::make_unique<char[]>(length)) {}

    char* GetBasePtr() const { return m_base.get(); }
    uint32_t GetLength() const { return m_length; }
    uint32_t GetCapacity() const { return m_length; }

private:
    const uint32_t m_length;
    const std::unique_ptr<char[]> m_base;
};

// Names a stretch of memory that somebody else owns.
struct CKoAutoBuffer {
    char* data = nullptr;
    size_t length = 0;
};
struct CKoDataBlockNoMalloc {
    char* data = nullptr;
    size_t length = 0;
    void (*release)(void* context) = nullptr;
    void* context = nullptr;
};

// A window into a data block: what was written and not yet read. Blocks may be chained; a chain does not own
// its parts.
class CKoMessageBlock {
public:
    enum : uint32_t { READ_LOCKED = 0x100, WRITE_LOCKED = 0x200 };

    CKoMessageBlock() = default;
    explicit CKoMessageBlock(uint32_t size) { TakeBlock(new CKoDataBlock(size)); }
    // A copy has a window of its own into the same data.
    CKoMessageBlock(const CKoMessageBlock& other) {
        if (other.m_block) TakeBlock(other.m_block);
        m_pReadPtr = other.m_pReadPtr;
        m_pWritePtr = other.m_pWritePtr;
        m_Flag = other.m_Flag;
    }
    CKoMessageBlock& operator=(const CKoMessageBlock&) = delete;
    ~CKoMessageBlock() { Reset_i(nullptr); }

    // Takes over the caller's reference to the block.
    void Reset_i(CKoDataBlock* block) {
        if (m_block && m_block != block) m_block->ReleaseReference();
        m_block = block;
        m_begin = m_pReadPtr = m_pWritePtr = block ? block->GetBasePtr() : nullptr;
        m_pEndPtr = block ? m_begin + block->GetLength() : nullptr;
    }

    void Append(CKoMessageBlock* next) { m_next = next; }
    CKoMessageBlock* GetNext() const { return m_next; }

    uint32_t GetTopLevelLength() const { return static_cast<uint32_t>(m_pWritePtr - m_pReadPtr); }
    uint32_t GetTopLevelSpace() const { return static_cast<uint32_t>(m_pEndPtr - m_pWritePtr); }
    char* GetTopLevelReadPtr() const { return CheckUnlocked(READ_LOCKED, 298) ? m_pReadPtr : nullptr; }
    char* GetTopLevelWritePtr() const { return CheckUnlocked(WRITE_LOCKED, 304) ? m_pWritePtr : nullptr; }

    KivResult AdvanceTopLevelWritePtr(uint32_t step) {
        if (!CheckUnlocked(WRITE_LOCKED, 310)) return ZEL_E_FAIL;
        if (!Check(GetTopLevelSpace() >= step, 311, "(DWORD)(m_pEndPtr - m_pWritePtr) >= aStep")) {
            return ZEL_E_OUT_OF_BLOCK;
        }
        m_pWritePtr += step;
        return ZEL_S_OK;
    }
    KivResult RetreatTopLevelWritePtr(uint32_t step) {
        if (!CheckUnlocked(WRITE_LOCKED, 318)) return ZEL_E_FAIL;
        if (!Check(GetTopLevelLength() >= step, 319, "(DWORD)(m_pWritePtr - m_pReadPtr) >= aStep")) {
            return ZEL_E_OUT_OF_BLOCK;
        }
        m_pWritePtr -= step;
        return ZEL_S_OK;
    }
    KivResult AdvanceTopLevelReadPtr(uint32_t step) {
        if (!CheckUnlocked(READ_LOCKED, 327)) return ZEL_E_FAIL;
        if (!Check(GetTopLevelLength() >= step, 328, "m_pWritePtr >= m_pReadPtr + aStep"))
            return ZEL_E_OUT_OF_BLOCK;
        m_pReadPtr += step;
        return ZEL_S_OK;
    }

    void LockReading() { m_Flag |= READ_LOCKED; }
    void LockWriting() { m_Flag |= WRITE_LOCKED; }

private:
    void TakeBlock(CKoDataBlock* block) {
        block->AddReference();
        Reset_i(block);
    }

    // The line numbers are known to those who read the logs.
    static bool Check(bool holds, uint32_t line, const char* condition) {
        if (!holds) KoReportAssertion("KoMessageBlock", line, condition);
        return holds;
    }
    bool CheckUnlocked(uint32_t lock, uint32_t line) const {
        return Check((m_Flag & lock) == 0, line,
                     lock == READ_LOCKED ? "KO_BIT_DISABLED(m_Flag, READ_LOCKED)"
                                         : "KO_BIT_DISABLED(m_Flag, WRITE_LOCKED)");
    }

    CKoMessageBlock* m_next = nullptr;
    CKoDataBlock* m_block = nullptr;
    char* m_pReadPtr = nullptr;
    char* m_pWritePtr = nullptr;
    char* m_begin = nullptr;
    char* m_pEndPtr = nullptr;
    uint32_t m_Flag = 0;
};
