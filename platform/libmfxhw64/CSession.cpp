#include "CSession.h"

#include <algorithm>
#include <mutex>
#include <vector>

namespace {

std::mutex g_lock;
std::vector<std::unique_ptr<_mfxSession>> g_sessions;  // guarded by g_lock

auto Find(mfxSession session) {
    return std::ranges::find(g_sessions, session, &std::unique_ptr<_mfxSession>::get);
}

}  // namespace

mfxSession OpenSession() {
    auto session = std::make_unique<_mfxSession>();
    std::lock_guard lock(g_lock);
    return g_sessions.emplace_back(std::move(session)).get();
}

mfxStatus CloseSession(mfxSession session) {
    std::unique_ptr<_mfxSession> closed;  // ends without the lock
    std::lock_guard lock(g_lock);
    const auto found = Find(session);
    closed = std::move(*found);
    g_sessions.erase(found);
    return MFX_ERR_NONE;
}

bool IsOpen(mfxSession session) {
    std::lock_guard lock(g_lock);
    return Find(session) != g_sessions.end();
}
