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

    std::mutex lock;
    std::vector<std::string> notes;
    std::function<void(const std::string&)> on_note;  // in the call itself

protected:
    KivResult Note(std::string note) {
        if (on_note) on_note(note);
        const std::lock_guard guard(lock);
        notes.push_back(std::move(note));
        return ZEL_S_OK;
    }
};

}  // namespace kivtest
