#pragma once

#include <algorithm>
#include <functional>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "KivResult.h"

namespace kivtest {

// What a host heard: one text a call.
class CallNotes {
public:
    std::vector<std::string> Take() {
        const std::lock_guard guard(lock);
        return std::exchange(notes, {});
    }
    int Count(const std::string& prefix) {
        const std::lock_guard guard(lock);
        return static_cast<int>(
            std::ranges::count_if(notes, [&](const std::string& note) { return note.starts_with(prefix); }));
    }

    // Called in each call, without the lock.
    void OnNote(std::function<void(const std::string&)> function) {
        const std::lock_guard guard(lock);
        m_on_note = std::move(function);
    }

    std::mutex lock;
    std::vector<std::string> notes;

protected:
    KivResult Note(std::string note) {
        std::unique_lock guard(lock);
        const auto on_note = m_on_note;
        guard.unlock();
        if (on_note) on_note(note);
        guard.lock();
        notes.push_back(std::move(note));
        return ZEL_S_OK;
    }

private:
    std::function<void(const std::string&)> m_on_note;
};

}  // namespace kivtest
