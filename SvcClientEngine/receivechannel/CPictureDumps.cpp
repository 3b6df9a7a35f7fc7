#include "CPictureDumps.h"

#include <algorithm>
#include <array>
#include <string>

#include "KivPictureView.h"

namespace torva {
namespace {

constexpr int64_t kFrame = 8;  // pixels

std::string NameWithSize(const char* name, const KivVideoFormat& format) {
    return name + std::to_string(format.width) + "x" + std::to_string(format.height);
}

// The picture's luma without gaps between its rows.
void TakeLuma(IKivVideoSample* picture, const KivVideoFormat& format, std::vector<uint8_t>& luma) {
    const KivPictureView view = KivViewSample(picture);
    luma.resize(size_t{format.width} * format.height);
    for (uint32_t y = 0; y < format.height; ++y) {
        std::copy_n(view.planes[0] + size_t{y} * view.strides[0], format.width,
                    luma.data() + size_t{y} * format.width);
    }
}

void DrawFrame(std::vector<uint8_t>& luma, const KivVideoFormat& format, const KivRect& region) {
    const int64_t right = int64_t{region.x} + region.width;
    const int64_t bottom = int64_t{region.y} + region.height;
    for (int64_t y = std::max(region.y, 0); y < std::min(bottom, int64_t{format.height}); ++y) {
        for (int64_t x = std::max(region.x, 0); x < std::min(right, int64_t{format.width}); ++x) {
            const int64_t to_edge = std::min({x - region.x, right - 1 - x, y - region.y, bottom - 1 - y});
            if (to_edge < kFrame) luma[static_cast<size_t>(y * format.width + x)] = 255;
        }
    }
}

}  // namespace

void CPictureDumps::DumpPicture(IKivVideoSample* picture) {
    const std::lock_guard lock(m_mutex);
    if (!m_pictures.IsWanted()) return;
    KivVideoFormat format;
    picture->GetVideoFormat(&format);
    uint8_t* data = nullptr;
    uint32_t length = 0;
    picture->GetDataPointer(&data);
    picture->GetDataLength(&length);
    const uint32_t info[]{format.video_type, format.timestamp, format.width, format.height};
    const KivDumpBlob blob{sizeof(info), info};
    CKivDataDumpManager::WriteDataDump(m_pictures.Open("rawAfterDecodeToRender"), data, length, {&blob, 1});
    m_pictures.EndPicture();
}

void CPictureDumps::DumpRegions(IKivVideoSample* picture) {
    const std::lock_guard lock(m_mutex);
    if (!m_regions.IsWanted()) return;
    std::array<KivRect, 256> regions;
    uint32_t count = static_cast<uint32_t>(regions.size());
    if (picture->GetRecords(regions.data(), &count) != ZEL_S_OK || count == 0) return;
    KivVideoFormat format;
    picture->GetVideoFormat(&format);
    if (!KivGetVideoType(format.video_type).IsPlanar()) return;
    TakeLuma(picture, format, m_luma);
    std::for_each_n(regions.begin(), count, [&](const KivRect& region) { DrawFrame(m_luma, format, region); });
    const uint32_t info[]{format.width, format.height};
    const KivDumpBlob blob{sizeof(info), info};
    CKivDataDumpManager::WriteDataDump(m_regions.Open(NameWithSize("AfterDecodeVideoROI_", format)),
                                       m_luma.data(), static_cast<uint32_t>(m_luma.size()), {&blob, 1});
    m_regions.EndPicture();
}

// I420 without colour
void CPictureDumps::DumpMask(IKivVideoSample* picture) {
    const std::lock_guard lock(m_mutex);
    if (!m_masks.IsWanted()) return;
    KivVideoFormat format;
    picture->GetVideoFormat(&format);
    if (!KivGetVideoType(format.video_type).IsPlanar()) return;
    TakeLuma(picture, format, m_luma);
    m_mask.resize(m_luma.size());
    if (picture->GetScaledMask(m_mask.data(), static_cast<int32_t>(format.width),
                               static_cast<int32_t>(format.height)) != ZEL_S_OK) {
        return;
    }
    std::ranges::transform(m_luma, m_mask, m_luma.begin(),
                           [](uint8_t luma, uint8_t mask) { return mask != 0 ? luma : uint8_t{0}; });
    m_luma.resize(m_luma.size() + size_t{format.width / 2} * (format.height / 2) * 2, 128);
    CKivDataDumpManager::WriteDataDump(m_masks.Open(NameWithSize("AfterDecodeVideoMask_", format)),
                                       m_luma.data(), static_cast<uint32_t>(m_luma.size()));
    m_masks.EndPicture();
}

}  // namespace torva
