#pragma once

#include "CKivBaseMP4Decoder.h"
#include "KivVideoProcess.h"

namespace torva {

// Pictures, animations and films through the video-processing library.
class CKivMediaDecoderAdapter final : public CKivBaseMP4Decoder {
public:
    explicit CKivMediaDecoderAdapter(uint32_t kind);
    ~CKivMediaDecoderAdapter() override;

    KivResult Process(uint32_t image_type, const void* data, int32_t size, IKivVideoSample* sample) override;
    KivResult SetData(const char* path, uint32_t size, uint32_t strategy) override;
    KivResult Seek(uint32_t position) override;

private:
    KivResult ReadOneSample() override;
    int32_t OpenMedia(const void* data, uint32_t size);

    const KivVideoProcessPtr m_library;  // null where there is none: then nothing opens
};

}  // namespace torva
