#pragma once

#include <atomic>
#include <cstdint>

class IKoReferenceControl {
public:
    virtual uint32_t AddReference() = 0;
    virtual uint32_t ReleaseReference() = 0;
    virtual ~IKoReferenceControl() = default;
};

// Counts the references to the object that derives from it. The count is atomic whatever the lock type.
template <class Mutex>
class CKoReferenceControlT {
public:
    CKoReferenceControlT() = default;
    // A copy takes the count along.
    CKoReferenceControlT(const CKoReferenceControlT& other) : m_count(other.GetReference()) {}
    CKoReferenceControlT& operator=(const CKoReferenceControlT& other) {
        m_count.store(other.GetReference(), std::memory_order_relaxed);
        return *this;
    }
    virtual ~CKoReferenceControlT() = default;
    // The last reference is gone.
    virtual void OnReferenceDestory() { delete this; }

    uint32_t AddReference() { return m_count.fetch_add(1, std::memory_order_relaxed) + 1; }
    uint32_t ReleaseReference() {
        const uint32_t left = m_count.fetch_sub(1, std::memory_order_acq_rel) - 1;
        if (left == 0) OnReferenceDestory();
        return left;
    }
    uint32_t GetReference() const { return m_count.load(std::memory_order_relaxed); }

private:
    std::atomic<uint32_t> m_count{0};
};
