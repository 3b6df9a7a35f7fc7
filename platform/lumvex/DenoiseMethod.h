#pragma once

#include <array>
#include <vector>

#include "I420Planes.h"
#include "VideoMethod.h"

// Takes the noise of a camera out of I420 pictures, in place: where nothing moves, each picture is drawn
// towards the last result, the more the less they differ beyond the noise.
class DenoiseMethod final : public VideoMethod {
public:
    int32_t Init(const void* configuration) override;
    int32_t Process(const VPPictureInfo* source, VPPictureInfo* destination) override;
    int32_t SetOption(uint32_t option, const void* value) override;
    int32_t GetOption(uint32_t option, void* value) override;

private:
    // The noise's standard deviation.
    double MeasureNoise(const PicturePlane& plane);
    void Forget() { m_width = m_height = 0; }

    int32_t m_mode = VP_DENOISE_ON_MODE;
    double m_noise = 0;   // of the last picture's luma
    int32_t m_width = 0;  // of the last result; 0: none
    int32_t m_height = 0;
    std::array<std::vector<uint8_t>, 3> m_last;
    std::vector<uint32_t> m_roughness;  // of each measured square
};
