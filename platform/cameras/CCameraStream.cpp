#include "CCameraStream.h"

#include <algorithm>
#include <cstdlib>
#include <vector>

#include "CameraScene.h"
#include "KivFaults.h"
#include "KoTime.h"
#include "PictureKind.h"

namespace {

uint64_t Now() {
    return timer_fact<tick_policy>::now();
}

}  // namespace

uint32_t GetCameraPitch(uint32_t subtype, int32_t width) {
    switch (GetPictureKind(subtype)) {
        case PictureKind::kRgb:
            return (width * 3 + 3) & ~3;
        case PictureKind::kPacked:
            return width * 2;
        case PictureKind::kCompressed:
            return 0;
        default:
            return width;
    }
}

size_t GetCameraPictureSize(uint32_t subtype, int32_t width, int32_t height, uint32_t pitch) {
    const size_t rows = std::abs(height);
    switch (GetPictureKind(subtype)) {
        case PictureKind::kCompressed:
            return width * rows * 2 + 4096;  // more than the noisiest one takes
        case PictureKind::kPlanar:
            return pitch * rows + (pitch + 1) / 2 * ((rows + 1) / 2) * 2;
        case PictureKind::kSemiPlanar:
            return pitch * (rows + (rows + 1) / 2);
        default:
            return pitch * rows;
    }
}

std::unique_ptr<CCameraStream> CCameraStream::Open(std::shared_ptr<CCamera> camera, uint32_t subtype,
                                                   int32_t width, int32_t height, int64_t interval) {
    if (!camera->Take()) return nullptr;
    if (interval <= 0) interval = 333333;
    return std::unique_ptr<CCameraStream>(new CCameraStream(std::move(camera), {0, subtype, width, height, 0},
                                                            std::max<int64_t>(interval, 10000)));
}

CCameraStream::CCameraStream(std::shared_ptr<CCamera> camera, KivTesting::CameraPicture picture,
                             int64_t interval)
    : m_camera(std::move(camera)), m_interval(interval), m_start(Now()), m_picture(picture) {}

CCameraStream::~CCameraStream() {
    m_camera->GiveBack();
}

uint64_t CCameraStream::GetWait() const {
    const uint64_t now = Now(), due = GetDue(m_next);
    return due > now ? due - now : 0;
}

CCameraStream::Outcome CCameraStream::Take(std::span<uint8_t> room, uint32_t pitch, size_t& length) {
    length = 0;
    if (!m_camera->IsPlugged()) return Outcome::kGone;
    const uint64_t now = Now();
    if (now < GetDue(m_next)) return Outcome::kNothing;
    while (GetDue(m_next + 1) <= now) ++m_next;
    m_picture.index = static_cast<uint32_t>(m_next++);
    m_picture.pitch = pitch;
    if (!m_camera->SendsPictures() || room.empty()) return Outcome::kNothing;
    const size_t size = GetCameraPictureSize(m_picture.subtype, m_picture.width, m_picture.height, pitch);
    if (size > room.size() && GetPictureKind(m_picture.subtype) != PictureKind::kCompressed)
        return Outcome::kNothing;
    room = room.first(std::min(size, room.size()));
    const auto& paint = m_camera->GetDescription().paint;
    length = room.size();
    if (GetPictureKind(m_picture.subtype) != PictureKind::kCompressed) {
        const bool is_cut = KivTakeFault("CameraPicture") != 0;
        std::vector<uint8_t> whole(is_cut ? length : 0);
        const std::span<uint8_t> painted = is_cut ? whole : room;
        paint ? paint(m_picture, painted) : PaintMovingPicture(m_picture, painted);
        if (is_cut) {
            length /= 2;
            std::ranges::copy(painted.first(length), room.begin());
        }
        return Outcome::kPicture;
    }
    ClearRoom(room);
    paint ? paint(m_picture, room) : PaintMovingPicture(m_picture, room);
    length = GetCompressedLength(room);
    return Outcome::kPicture;
}

int64_t CCameraStream::GetTime() const {
    return m_picture.index * m_interval;
}
