#pragma once

#include <array>
#include <vector>

#include "VideoMethod.h"

// Tells whether a shared screen shows text or motion. Text, also scrolled, changes where it has sharp edges
// on a plain ground; films change everywhere.
class ContentMethod final : public VideoMethod {
public:
    int32_t Process(const VPPictureInfo* source, VPPictureInfo* destination) override;
    int32_t SetOption(uint32_t option, const void* value) override;

private:
    enum class Change : uint8_t { Little, Drawn, Moving };

    Change Compare(const VPPictureInfo& picture);

    VPContentSink m_sink{};
    int32_t m_width = 0;  // of the last picture; 0: none
    int32_t m_height = 0;
    std::vector<uint8_t> m_kept;  // every second row of its squares
    std::array<Change, 7> m_changes{};
    size_t m_next = 0;
};
