#include <vector>

#include "KoSingleton.h"
#include "KoThreadManager.h"

namespace {

// Never destroyed: it is used until the very end. Guarded by the singleton lock.
std::vector<CKoCleanUpBase*>& g_chain = *new std::vector<CKoCleanUpBase*>;

CKoCleanUpBase* TakeYoungest() {
    CKoMutexGuardT guard(*KoGetSingletonMutex());
    if (g_chain.empty()) return nullptr;
    CKoCleanUpBase* youngest = g_chain.back();
    g_chain.pop_back();
    return youngest;
}

}  // namespace

CKoMutexThreadBase* KoGetSingletonMutex() {
    CKoMutexThreadRecursive* mutex;
    CKoThreadManager::Instance().GetSingletonMutex(&mutex);
    return mutex;
}

CKoCleanUpBase::CKoCleanUpBase() {
    CKoMutexGuardT guard(*KoGetSingletonMutex());
    g_chain.push_back(this);
}

CKoCleanUpBase::~CKoCleanUpBase() {
    CKoMutexGuardT guard(*KoGetSingletonMutex());
    std::erase(g_chain, this);  // if it wasn't made after all
}

// Without the lock: an object may have to wait for its threads.
void KoCleanUp() {
    while (CKoCleanUpBase* youngest = TakeYoungest()) youngest->CleanUp();
}
