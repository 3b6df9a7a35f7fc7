/*
 * Plays a media file without an end, one picture for each Process. Init opens the file from a path
 * or from bytes in memory. Process gets the next picture through ReadNext, which goes back to the
 * start when the file runs out, and describes it with a duration in whole milliseconds. SetOption
 * moves the position and resets the counts that ReadNext and Process keep.
 */
#include "MediaMethod.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "LocalFiles.h"

namespace {

constexpr uint32_t kBgra32 = 6;
constexpr int64_t kMillisecond = 10'000;
constexpr size_t kLongestPath = 4096;
constexpr uint32_t kStill = 1;
constexpr int64_t kMostPixels = 35'651'584;  // of moving pictures, as in the largest films

int64_t CountPixels(const CMediaFile::Stream& stream) {
    return int64_t{stream.width} * stream.height;
}

}  // namespace

int32_t MediaMethod::Init(const void* configuration) {
    const auto* const media = static_cast<const VPMediaConfiguration*>(configuration);
    if (!media || !media->data || media->size == 0) return VP_RET_INVALID_PARAM;
    if (media->format != kBgra32) return VP_RET_INVALID_FORMAT;
    const std::string content(static_cast<const char*>(media->data), media->size);
    // The same field holds a path or a whole file. Short content without a zero byte is tried as a
    // path first, and as bytes if that opens nothing.
    if (content.size() < kLongestPath && content.find('\0') == std::string::npos)
        m_file = CMediaFile::OpenPath(KivLocalPath(content));
    if (!m_file) m_file = CMediaFile::OpenBytes({content.begin(), content.end()});
    // A few bytes may tell any size, and each picture would take seconds.
    if (m_file && media->kind != kStill && CountPixels(m_file->GetStream()) > kMostPixels) m_file.reset();
    return m_file ? VP_RET_SUCCESS : VP_RET_FAILED;
}

const CMediaFile::Picture* MediaMethod::ReadNext() {
    const auto* next = m_file->Read(CMediaFile::Pixels::kBgra);
    if (next) {
        m_count++;
        return next;
    }
    // A single picture in a round that began at the start is all the file has, so it is given
    // again without a seek. After a seek into the middle the same count proves nothing.
    if (m_count == 1 && m_whole_round) return m_picture;
    m_count = 0;
    m_whole_round = true;
    if (!m_file->Seek(0)) return nullptr;
    next = m_file->Read(CMediaFile::Pixels::kBgra);
    m_count = next ? 1 : 0;
    return next;
}

int32_t MediaMethod::Process(const VPPictureInfo*, VPPictureInfo* destination) {
    if (!destination) return VP_RET_INVALID_PARAM;
    if (!m_file) return VP_RET_NOT_INITIALIZED;
    m_picture = ReadNext();
    if (!m_picture) return VP_RET_FAILED;
    // Whole milliseconds whose sum stays right: 33, 33, 34.
    const int64_t duration = m_picture->duration + m_untold;
    // At 333,334 units a picture, the rests are 3,334, then 6,668, then 2. A picture shorter than
    // a millisecond is told as 1, and the excess is dropped, not carried over as a debt.
    const int64_t milliseconds = std::max<int64_t>(duration / kMillisecond, 1);
    m_untold = std::max<int64_t>(duration - milliseconds * kMillisecond, 0);
    const auto pitch = static_cast<uint32_t>(m_picture->strides[0]);
    *destination = {};
    destination->width = m_picture->width;
    destination->height = m_picture->height;
    destination->data_length = pitch * static_cast<uint32_t>(m_picture->height);
    destination->format = kBgra32;
    destination->rotation = m_file->GetStream().rotation;
    destination->data = m_picture->planes[0];
    destination->pitch = pitch;
    destination->elapsed = static_cast<uint32_t>(milliseconds);
    return VP_RET_SUCCESS;
}

int32_t MediaMethod::SetOption(uint32_t option, const void* value) {
    if (option != VP_OPTION_MEDIA_POSITION) return VP_RET_NOT_SUPPORTED;
    if (!value) return VP_RET_INVALID_PARAM;
    if (!m_file) return VP_RET_NOT_INITIALIZED;
    uint32_t milliseconds;
    std::memcpy(&milliseconds, value, sizeof(milliseconds));
    m_count = 0;
    m_whole_round = milliseconds == 0;
    m_untold = 0;
    // kMillisecond has 64 bits, so the product does not wrap at 32.
    return m_file->Seek(milliseconds * kMillisecond) ? VP_RET_SUCCESS : VP_RET_FAILED;
}
