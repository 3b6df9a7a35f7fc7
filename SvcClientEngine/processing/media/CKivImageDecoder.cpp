#include "CKivImageDecoder.h"

#include <string_view>

#include "CAnimatedImage.h"
#include "IKivVideoSample.h"
#include "IKivVideoSampleAllocator.h"
#include "KivLog.h"
#include "KivString.h"
#include "KoTime.h"

namespace torva {

CKivImageDecoder::CKivImageDecoder(uint32_t kind) : m_kind(kind) {}
CKivImageDecoder::~CKivImageDecoder() = default;

KivResult CKivImageDecoder::Process(uint32_t image_type, const void* data, int32_t size,
                                    IKivVideoSample* sample) {
    if (!sample) return ZEL_E_INVALIDARG;
    return ProcessInto(image_type, data, size, [=](KivPictureSize) { return sample; });
}

KivResult CKivImageDecoder::ProcessInto(uint32_t image_type, const void* data, int32_t size,
                                        const StillImageRoom& get_room) {
    if (!data || size <= 0) return ZEL_E_INVALIDARG;
    KivLogThis(2, "CKivImageDecoder::Process begin, type=", image_type);
    const KivResult result = DecodeStillImage(data, static_cast<uint32_t>(size), get_room);
    KivLogThis(2, "CKivImageDecoder::Process end");
    return result;
}

KivResult CKivImageDecoder::SetData(const char* path, uint32_t size, uint32_t) {
    if (!path || size == 0) return ZEL_E_INVALIDARG;
    const std::string_view text(path, size);
    KivLogThis(2, "CKivImageDecoder::SetData(), url=", text);
    m_frame = 0;
    m_image.reset();
    m_image = CAnimatedImage::Open(KivStringToWString(std::string(text)).c_str());
    return m_image ? ZEL_S_OK : ZEL_E_FAIL;
}

IKivVideoSample* CKivImageDecoder::GetSample(IKivVideoSampleAllocator* allocator) {
    if (!allocator || !m_image) return nullptr;
    const uint64_t now = KivNowMs();
    const auto go_on = [&] { m_frame = (m_frame + 1) % m_image->CountFrames(); };
    if (m_image->GetDelay() != 0) {
        if (now - m_shown_since < m_image->GetDelay()) return nullptr;
        go_on();
    }
    m_shown_since = now;

    KivPtr<IKivVideoSample> sample;
    KivVideoFormatEx format{};
    format.format.video_type = zel::ZelBGRA32;
    format.format.width = ToEven(m_image->GetWidth());
    format.format.height = ToEven(m_image->GetHeight());
    format.format.frame_rate = 30;
    format.pitch = 4 * format.format.width;
    if (m_image->DrawFrame(m_frame) && allocator->GetSampleEx(&format, sample.Out(), true) == ZEL_S_OK) {
        uint8_t* pixels = nullptr;
        sample->GetDataPointer(&pixels);
        if (FAILED(CopyToEvenSize(m_image->GetCanvas(), pixels, format.pitch * format.format.height)))
            sample.Reset();
    }
    // A frame without a delay stays for this one call.
    if (m_image->GetDelay() == 0) go_on();
    return sample.Detach();
}

}  // namespace torva
