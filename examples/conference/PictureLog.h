#pragma once

#include <algorithm>
#include <cstdint>
#include <deque>
#include <mutex>
#include <optional>

// The numbers of the pictures that a source gave lately. Viewers can't see others.
class PictureLog {
public:
    void Add(uint64_t number) {
        const std::lock_guard lock(m_mutex);
        m_numbers.push_back(number);
        if (m_numbers.size() > kMost) m_numbers.pop_front();
        ++m_count;
    }
    // The source stops. Who missed one of its last pictures waits until it goes on: key frames need new ones.
    void Forget() {
        const std::lock_guard lock(m_mutex);
        m_numbers.clear();
    }
    uint64_t GetCount() {
        const std::lock_guard lock(m_mutex);
        return m_count;
    }
    // The first that isn't older than that; nothing: none came yet.
    std::optional<uint64_t> FindFrom(uint64_t number) {
        const std::lock_guard lock(m_mutex);
        const auto found = std::lower_bound(m_numbers.begin(), m_numbers.end(), number);
        if (found == m_numbers.end()) return std::nullopt;
        return *found;
    }

private:
    static constexpr size_t kMost = 1000;

    std::mutex m_mutex;
    std::deque<uint64_t> m_numbers;
    uint64_t m_count = 0;
};
