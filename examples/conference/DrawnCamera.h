/*
 * Stands in for a camera on the machine: it registers a test camera whose paint callback draws the
 * owner's picture for the current moment. Each drawn picture's number goes into a log, which a
 * judge of the stream can be given. Painting happens on the thread of whoever takes the pictures,
 * while plugging and unplugging come from outside, so a mutex keeps Paint and the clearing of the
 * log apart.
 */
#pragma once

#include <cstring>
#include <mutex>
#include <span>
#include <string>

#include "CallClock.h"
#include "Camera.h"
#include "KivCameras.h"
#include "PictureLog.h"

// A camera that can be plugged into this machine, and who sits before it.
class DrawnCamera {
public:
    // The first value is 60, 100, 140 or 180 and repeats from owner 4 on; the owner's number still
    // differs.
    DrawnCamera(const CallClock& clock, uint8_t owner, uint32_t frame_rate)
        : m_clock(clock), m_person(static_cast<uint8_t>(60 + 40 * (owner % 4)), owner) {
        m_camera.instance += std::to_string(owner);
        m_camera.name = "Camera " + std::to_string(owner);
        const auto rate = static_cast<float>(frame_rate);
        // The only format, with equal lowest and highest rate, so the rate can't be negotiated and
        // GetFrameRate may read it from the first entry.
        m_camera.formats = {{.subtype = kNV12,
                             .width = PictureSource::kWidth,
                             .height = PictureSource::kHeight,
                             .min_rate = rate,
                             .max_rate = rate}};
        m_camera.paint = [this](const KivTesting::CameraPicture& picture, std::span<uint8_t> room) {
            Paint(picture.pitch, room);
        };
        // Last, since pictures may be asked for from here on.
        Plug();
    }
    ~DrawnCamera() { Unplug(); }
    // The paint callback holds `this`, so a copy would draw through the wrong object.
    DrawnCamera(const DrawnCamera&) = delete;
    DrawnCamera& operator=(const DrawnCamera&) = delete;

    void Plug() { KivTesting::PlugCamera(m_camera); }
    void Unplug() {
        KivTesting::UnplugCamera(m_camera.instance);
        const std::lock_guard lock(m_mutex);  // its last picture may still be drawn
        m_log.Forget();
    }
    const std::string& GetName() const { return *m_camera.name; }
    float GetFrameRate() const { return m_camera.formats[0].max_rate; }
    PictureLog& GetLog() { return m_log; }

private:
    static constexpr uint32_t kNV12 = 'N' | 'V' << 8 | '1' << 16 | '2' << 24;

    // On the thread of whoever takes its pictures.
    void Paint(uint32_t pitch, std::span<uint8_t> room) {
        const std::lock_guard lock(m_mutex);
        // Comes from the clock, not from a counter, so numbers are skipped when pictures are taken
        // more slowly.
        const uint64_t number = m_clock.GetNumber();
        const KivPtr<torva::IKivVideoSample> picture = m_person.Take(number, 0);
        // Without a picture the number isn't logged either.
        if (!picture) return;
        uint8_t* planes[3]{};
        uint32_t strides[3]{};
        for (uint32_t i = 0; i < 3; ++i) {
            picture->GetPlanePointer(&planes[i], i);
            picture->GetPlaneStride(&strides[i], i);
        }
        // Rows are `pitch` apart in the target but `strides` apart in the source, so they are
        // copied one by one. `to` then stands where the colour rows begin.
        uint8_t* to = room.data();
        for (uint32_t y = 0; y < PictureSource::kHeight; ++y, to += pitch) {
            std::memcpy(to, planes[0] + y * strides[0], PictureSource::kWidth);
        }
        for (uint32_t y = 0; y < PictureSource::kHeight / 2; ++y, to += pitch) {
            const uint8_t *const u = planes[1] + y * strides[1], *const v = planes[2] + y * strides[2];
            for (uint32_t x = 0; x < PictureSource::kWidth / 2; ++x) {
                // NV12 has U and V in turn, at half the size each way: x = 5 fills bytes 10 and
                // 11.
                to[2 * x] = u[x];
                to[2 * x + 1] = v[x];
            }
        }
        m_log.Add(number);
    }

    const CallClock& m_clock;
    KivTesting::Camera m_camera;
    PictureLog m_log;
    std::mutex m_mutex;  // guards the person: a camera that was plugged in again may meet its last picture
    Camera m_person;
};
