#pragma once

#include <cstdint>
#include <mutex>

namespace torva {

// How many hardware decoders the process may have at a time.
class CKivHWDecoderPlaces {
public:
    static constexpr uint32_t kPlaces = 25;

    // Belongs to one decoder as long as it lives.
    class Place {
    public:
        Place();
        Place(const Place&) = delete;
        Place& operator=(const Place&) = delete;
        ~Place();
        explicit operator bool() const { return m_taken; }  // false: none was free

    private:
        bool m_taken = false;
    };

private:
    static inline std::mutex s_mutex;
    static inline uint32_t s_free = kPlaces;  // guarded by it
};

inline CKivHWDecoderPlaces::Place::Place() {
    const std::lock_guard lock(s_mutex);
    m_taken = s_free != 0;
    s_free -= m_taken;
}

inline CKivHWDecoderPlaces::Place::~Place() {
    const std::lock_guard lock(s_mutex);
    s_free += m_taken;
}

}  // namespace torva
