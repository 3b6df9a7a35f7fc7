#pragma once

#include <atomic>
#include <cstdlib>
#include <new>

#include "KoMutex.h"
#include "KoTrace.h"

// To be held while an object is made that exists once in the process.
CKoMutexThreadBase* KoGetSingletonMutex();

// An object that lives until the process ends or KoCleanUp is called. The youngest goes first, so what it uses
// to its end must have been made before it.
class CKoCleanUpBase {
public:
    virtual ~CKoCleanUpBase();
    virtual void CleanUp() { delete this; }

protected:
    CKoCleanUpBase();
};
void KoCleanUp();

// Holds the one object of a class, which is made at its first use.
template <class T>
class CKoSingletonT final : public CKoCleanUpBase {
public:
    // Null: it could not be made.
    static T* Instance() {
        CKoSingletonT* holder = m_psInstance.load(std::memory_order_acquire);
        if (!holder) holder = Create();
        if (holder) return &holder->m_instance;
        KoReportAssertion("KoSingleton", 59, "m_psInstance");
        return nullptr;
    }

private:
    CKoSingletonT() = default;
    ~CKoSingletonT() override {
        KivLogThis(2, "CKoSingletonT::~CKoSingletonT() instance = ", &m_instance);
        m_psInstance = nullptr;
    }

    static CKoSingletonT* Create() {
        CKoMutexGuardT guard(*KoGetSingletonMutex());
        if (m_psInstance) return m_psInstance;
        CKoSingletonT* holder = new (std::nothrow) CKoSingletonT;
        if (!holder) return nullptr;
#ifdef _WIN32
        // Threads can't be waited for while this code is unloaded, and are gone when the process ends: it stays
        // until then.
        HMODULE self = nullptr;
        GetModuleHandleExW(GET_MODULE_HANDLE_EX_FLAG_FROM_ADDRESS | GET_MODULE_HANDLE_EX_FLAG_PIN,
                           reinterpret_cast<LPCWSTR>(&m_psInstance), &self);
#else
        // Registered here it runs before what the object uses is destroyed, and before this code is unloaded.
        std::atexit(KoCleanUp);
#endif
        m_psInstance = holder;
        return holder;
    }

    static inline std::atomic<CKoSingletonT*> m_psInstance{nullptr};
    T m_instance;
};
