#pragma once

#include <chrono>
#include <cstdint>

#include "PictureSource.h"

// Milliseconds since the call began.
class CallClock {
public:
    uint64_t Now() const {
        return static_cast<uint64_t>((std::chrono::steady_clock::now() - m_begin) /
                                     std::chrono::milliseconds(1));
    }
    // Of a picture that is drawn now.
    uint64_t GetNumber() const { return Now() * PictureSource::kFrameRate / 1000; }
    static uint64_t GetTime(uint64_t number) { return number * 1000 / PictureSource::kFrameRate; }

private:
    const std::chrono::steady_clock::time_point m_begin = std::chrono::steady_clock::now();
};
