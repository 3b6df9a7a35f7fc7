#pragma once

#include <memory>

#include "CPnUnknown.h"
#include "IKivImageDecoder.h"
#include "SystemPictures.h"

namespace torva {

class CAnimatedImage;

// Still and animated images by the system's own means.
class CKivImageDecoder final : public CPnUnknown<IKivImageDecoder> {
public:
    explicit CKivImageDecoder(uint32_t kind);
    ~CKivImageDecoder() override;

    // The sample keeps its format: its rows are taken to be as long as the image's, made even.
    KivResult Process(uint32_t image_type, const void* data, int32_t size, IKivVideoSample* sample) override;
    // For those who make the sample once the image's size is known.
    KivResult ProcessInto(uint32_t image_type, const void* data, int32_t size, const StillImageRoom& get_room);
    KivResult SetData(const char* path, uint32_t size, uint32_t strategy) override;
    IKivVideoSample* GetSample(IKivVideoSampleAllocator* allocator) override;
    uint32_t GetDecoderKind() override { return m_kind; }
    KivResult Seek(uint32_t) override { return ZEL_S_OK; }

private:
    const uint32_t m_kind;
    std::unique_ptr<CAnimatedImage> m_image;  // null: closed
    uint32_t m_frame = 0;                     // on show, or the next one if that tells no delay
    uint64_t m_shown_since = 0;               // ms
};

}  // namespace torva
