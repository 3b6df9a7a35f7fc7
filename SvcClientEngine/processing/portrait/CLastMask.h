#pragma once

#include <mutex>
#include <vector>

#include "IKivVideoSample.h"
#include "KivPictureSize.h"

namespace torva {

// The newest mask, for those who ask on other threads.
class CLastMask {
public:
    // Null: nobody is there.
    void Set(const uint8_t* mask, KivPictureSize size) {
        const size_t length = size_t{size.width} * size.height;
        const std::lock_guard lock(m_mutex);
        if (mask) {
            m_newest.assign(mask, mask + length);
        } else {
            m_newest.assign(length, 0);
        }
        m_size = size;
    }
    // The bytes stay as they are until the next call.
    const uint8_t* Get(KivPictureSize* size) {
        const std::lock_guard lock(m_mutex);
        m_given = m_newest;
        *size = m_size;
        return m_given.data();
    }
    void Attach(IKivVideoSample* sample) {
        const std::lock_guard lock(m_mutex);
        sample->SaveMask(m_newest.data(), static_cast<int32_t>(m_size.width),
                         static_cast<int32_t>(m_size.height));
    }

private:
    std::mutex m_mutex;  // guards all below, but not the bytes that were given
    KivPictureSize m_size{640, 360};
    std::vector<uint8_t> m_newest = std::vector<uint8_t>(size_t{640} * 360);
    std::vector<uint8_t> m_given;
};

}  // namespace torva
