#pragma once

#include <memory>
#include <span>

#include "CCamera.h"

// The bytes from one row to the next where nothing is padded but the rows of RGB, which end at four bytes. 0:
// compressed.
uint32_t GetCameraPitch(uint32_t subtype, int32_t width);
// The room that a picture takes. `height` may be negative: RGB with the topmost row first.
size_t GetCameraPictureSize(uint32_t subtype, int32_t width, int32_t height, uint32_t pitch);

// One camera's pictures in one format, while somebody takes them. They come at their times, whether somebody
// waits or not; those who come late miss some. For one thread at a time.
class CCameraStream {
public:
    enum class Outcome { kPicture, kNothing, kGone };  // kNothing: it is silent, covered or not yet due

    // Null: somebody else has the camera. `interval` is from one picture to the next, in 100 ns.
    static std::unique_ptr<CCameraStream> Open(std::shared_ptr<CCamera> camera, uint32_t subtype, int32_t width,
                                               int32_t height, int64_t interval);
    ~CCameraStream();

    uint64_t GetWait() const;  // microseconds until the next picture
    // Paints the picture that is due, in rows of that pitch. `length` is how much of the room it took. Without
    // any room the picture is lost.
    Outcome Take(std::span<uint8_t> room, uint32_t pitch, size_t& length);
    int64_t GetTime() const;  // of the last picture since the first one's beginning, in 100 ns
    int64_t GetInterval() const { return m_interval; }

private:
    CCameraStream(std::shared_ptr<CCamera> camera, KivTesting::CameraPicture picture, int64_t interval);
    uint64_t GetDue(uint64_t index) const { return m_start + (index + 1) * m_interval / 10; }

    const std::shared_ptr<CCamera> m_camera;
    const int64_t m_interval;
    const uint64_t m_start;
    KivTesting::CameraPicture m_picture;
    uint64_t m_next = 0;
};
