#pragma once

#include <mutex>
#include <thread>

#include "KivResult.h"

// The operating system's critical section: the thread that holds it may take it again.
class CKoMutexThreadBase {
public:
    CKoMutexThreadBase() = default;
    // A copy is a free lock of its own.
    CKoMutexThreadBase(const CKoMutexThreadBase&) {}
    CKoMutexThreadBase& operator=(const CKoMutexThreadBase&) { return *this; }
    virtual ~CKoMutexThreadBase() = default;

    KivResult Lock() {
        m_section.lock();
        return ZEL_S_OK;
    }
    KivResult UnLock() {
        m_section.unlock();
        return ZEL_S_OK;
    }
    std::recursive_mutex& GetMutexType() { return m_section; }

private:
    std::recursive_mutex m_section;
};

class CKoMutexThread : public CKoMutexThreadBase {};
class CKoMutexThreadRecursive : public CKoMutexThreadBase {};

// Holds a lock for a scope: CKoMutexGuardT guard(m_lock);
template <class Mutex = CKoMutexThreadBase>
class CKoMutexGuardT {
public:
    explicit CKoMutexGuardT(Mutex& mutex) : m_mutex(&mutex), m_locked(mutex.Lock() == ZEL_S_OK) {}
    CKoMutexGuardT(const CKoMutexGuardT&) = delete;
    CKoMutexGuardT& operator=(const CKoMutexGuardT&) = delete;
    ~CKoMutexGuardT() {
        if (m_locked) m_mutex->UnLock();
    }

private:
    Mutex* m_mutex;
    bool m_locked;
};

// For code whose lock is a template parameter and that needs none.
class CKoMutexNull {
public:
    KivResult Lock() { return ZEL_S_OK; }
    KivResult TryLock() { return ZEL_S_OK; }
    KivResult UnLock() { return ZEL_S_OK; }
};

struct CKoFakeMutex {
    uint32_t word = 0;
};

// Reports every use by another thread than the one that made it.
class CKoEnsureSingleThread {
public:
    void EnsureSingleThread() const;

private:
    std::thread::id m_owner = std::this_thread::get_id();
};

class CKoMutexNullSingleThread {
public:
    KivResult Lock() {
        m_owner.EnsureSingleThread();
        return ZEL_S_OK;
    }
    KivResult TryLock() { return ZEL_S_OK; }
    KivResult UnLock() { return ZEL_S_OK; }

private:
    CKoEnsureSingleThread m_owner;
};
