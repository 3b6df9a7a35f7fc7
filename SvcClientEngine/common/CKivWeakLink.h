#pragma once

#include "CKivCallGate.h"
#include "KivPtr.h"

namespace torva {

// Finds an object without keeping it. The object, a CPnUnknown, and all who look for it share one link (by
// shared_ptr). The object cuts it at its last release, before anything else:
//     void OnLastRelease() override {
//         m_link->Cut();
//         delete this;
//     }
template <class Object>
class CKivWeakLink {
public:
    explicit CKivWeakLink(Object* object) : m_object(object) {}

    // Null, once the last reference is gone.
    KivPtr<Object> Lock() {
        const CKivCallGate::Call call(m_gate);
        return call && m_object->AddRefIfAlive() ? KivAdopt(m_object) : nullptr;
    }

    // Calls the object without a reference, so that the last one never goes here; false: it is gone. Whoever
    // gives back the last one waits for the function, which therefore waits for nobody. Nor does it take a
    // reference of its own: that one might be the last.
    template <class Function>
    bool Call(Function function) {
        const CKivCallGate::Call call(m_gate);
        if (call) function(*m_object);
        return static_cast<bool>(call);
    }

    // On return nobody uses the object through this link any more, but for the caller's own calls.
    void Cut() { m_gate.Close(~0u); }

private:
    Object* const m_object;  // used behind the gate only
    CKivCallGate m_gate;
};

}  // namespace torva
