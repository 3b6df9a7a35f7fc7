#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <tuple>

#include "KivLasting.h"
#include "KoMutex.h"
#include "windows.h"

class AKoThread;

// Knows the threads that run.
class CKoThreadManager {
public:
    struct CListenElement {
        std::string address;
        uint16_t port = 0;
        uint32_t value = 0;

        // An address counts as equal to its own beginnings: only as much is compared as this one has.
        bool operator<(const CListenElement& other) const {
            const int order = other.address.compare(0, address.size(), address);
            return order != 0 ? order > 0 : std::tie(port, value) < std::tie(other.port, other.value);
        }
    };
    struct CLinkSummary {
        uint32_t LinkNum() const { return count; }
        uint32_t count = 0;
    };
    using LinkSummaries = std::map<CListenElement, CLinkSummary>;

    static CKoThreadManager& Instance();

    // To be held while an object is made that exists once in the process.
    void GetSingletonMutex(CKoMutexThreadRecursive** out) { *out = &m_singleton_lock; }
    // No thread begins or ends while this lock is held.
    void GetReferenceControlMutex(CKoMutexThread** out) { *out = &m_reference_lock; }
    void GetLinkSummaryInfo(LinkSummaries& out) {
        CKoMutexGuardT guard(m_links_lock);
        if (&out != &m_links) out = m_links;
    }

    static uint32_t GetThreadSelfId() { return GetCurrentThreadId(); }
    static bool IsThreadEqual(uint32_t a, uint32_t b) { return a == b; }
    static bool IsEqualCurrentThread(uint32_t id) { return id == GetThreadSelfId(); }

    void AddThread(uint32_t id, AKoThread* thread);
    void RemoveThread(uint32_t id);
    AKoThread* FindThread(uint32_t id);

private:
    friend class KivLasting<CKoThreadManager>;
    CKoThreadManager() = default;

    CKoMutexThreadRecursive m_singleton_lock;
    CKoMutexThread m_reference_lock;
    std::map<uint32_t, AKoThread*> m_threads;  // guarded by m_reference_lock
    LinkSummaries m_links;                     // guarded by m_links_lock
    CKoMutexThread m_links_lock;
};
