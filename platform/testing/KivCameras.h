#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

// The cameras of this machine, as tests set them. Both capture systems show the same ones. At the start there
// is one with a few formats, after a KivTestScope a default `Camera`.
namespace KivTesting {

struct CameraFormat {
    uint32_t subtype = 0;  // four letters as the system packs them; 0: RGB of 24 bits
    int32_t width = 640, height = 480;
    int32_t largest_width = 0, largest_height = 0,
            step = 0;                    // a range that begins with width x height; 0: none
    float min_rate = 30, max_rate = 30;  // 0: it tells none, and has thirty
};

struct CameraPicture {
    uint32_t index, subtype;
    int32_t width, height;
    uint32_t pitch;
};

// How Media Foundation hands out pictures. Bottom-up ones are of RGB alone; of plain ones the type tells it.
enum class CameraBuffers { kPlain, kPlainBottomUp, kTwoDimensional, kPadded, kBottomUp };

enum class CameraObedience { kTakes, kRefuses, kKeepsOwnSize };  // when asked for a format

struct Camera {
    std::string instance =
        "usb#vid_046d&pid_0825&mi_00#6&2ab3f2c&0&0000";  // both systems' paths are made of it
    std::optional<std::string> name = "Camera";          // none: it can't be read
    std::string software_name{};                         // of one without a path
    std::vector<CameraFormat> formats{{}};
    std::function<void(const CameraPicture&, std::span<uint8_t>)> paint{};  // none: a moving picture
    CameraObedience obedience = CameraObedience::kTakes;
    bool any_rate = false;  // takes rates that it doesn't list, and delivers the nearest that it does
    CameraBuffers buffers = CameraBuffers::kPlain;
    bool own_buffers = false, analog = false, tape = false;
};

void SetCameras(std::vector<Camera> cameras);
// While a camera runs. Windows that asked for it hear of the first two inside the call, those of other threads
// as soon as these look for messages. Failing calls are for FailNext, "IMediaControl::Run" for example; of a
// "CameraPicture" only the first half arrives.
void PlugCamera(const Camera& camera);
void UnplugCamera(const std::string& instance);
void SilenceCamera(const std::string& instance, bool silent);
void CoverCamera(const std::string& instance, int32_t shutter);  // as IAMCameraControl tells it
// Its driver doesn't return from any call, nor send pictures, until this ends or the camera is unplugged.
void HangCamera(const std::string& instance, bool hangs);

}  // namespace KivTesting
