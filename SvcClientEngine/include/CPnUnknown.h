#pragma once

#include <atomic>

#include "IPnUnknown.h"

namespace torva {

// Gives a class its reference count and the answers of QueryInterface. The first interface is the object's
// identity. A new object has no reference: its factory takes the caller's.
template <class First, class... Others>
class CPnUnknown : public First, public Others... {
public:
    uint32_t AddRef() override { return ++m_references & ~kEnding; }

    // The object ends once: calls that its end waits for may still take references and give them back.
    uint32_t Release() override {
        uint32_t references = m_references.load(std::memory_order_relaxed);
        while (!m_references.compare_exchange_weak(references, references == 1 ? kEnding : references - 1)) {
        }
        if (references == 1) OnLastRelease();
        return (references - 1) & ~kEnding;
    }

    // A reference only while one is left, for those who find the object without keeping it. They make sure that
    // it isn't destroyed meanwhile.
    bool AddRefIfAlive() {
        uint32_t references = m_references.load();
        while (references != 0 && (references & kEnding) == 0) {
            if (m_references.compare_exchange_weak(references, references + 1)) return true;
        }
        return false;
    }

    KivResult QueryInterface(const KivIid& iid, void** out) override {
        if (!out) return ZEL_E_POINTER;
        *out = nullptr;
        if (iid == IPnUnknown::kIid) {
            *out = static_cast<IPnUnknown*>(static_cast<First*>(this));
        } else if (!(Offer<First>(iid, out) || ... || Offer<Others>(iid, out))) {
            return ZEL_E_NOINTERFACE;
        }
        AddRef();
        return ZEL_S_OK;
    }

protected:
    CPnUnknown() = default;
    CPnUnknown(const CPnUnknown&) = delete;
    CPnUnknown& operator=(const CPnUnknown&) = delete;

    // Pooled classes return to their pool here, and begin anew with the pool's reference.
    virtual void OnLastRelease() { delete this; }
    void BeginAnew() { m_references = 1; }

private:
    static constexpr uint32_t kEnding = 0x80000000;  // beside the count, from the last release on

    template <class Interface>
    bool Offer(const KivIid& iid, void** out) {
        if (!(iid == Interface::kIid)) return false;
        *out = static_cast<Interface*>(this);
        return true;
    }

    std::atomic<uint32_t> m_references{0};
};

}  // namespace torva
