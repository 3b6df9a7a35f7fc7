#pragma once

#include <memory>

#include "CMediaFile.h"
#include "VideoMethod.h"

// Gives the pictures of a media file one by one, and begins again at its end. A single picture is given again
// and again.
class MediaMethod final : public VideoMethod {
public:
    int32_t Init(const void* configuration) override;
    int32_t Process(const VPPictureInfo* source, VPPictureInfo* destination) override;
    int32_t SetOption(uint32_t option, const void* value) override;

private:
    const CMediaFile::Picture* ReadNext();

    std::unique_ptr<CMediaFile> m_file;
    const CMediaFile::Picture* m_picture = nullptr;  // the last one
    uint32_t m_count = 0;                            // of pictures in this round
    bool m_whole_round = true;                       // it began with the first one
    int64_t m_untold = 0;                            // of the durations so far, below a millisecond
};
