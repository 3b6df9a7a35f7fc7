#include "CKivMediaDecoderAdapter.h"

#include <algorithm>
#include <optional>
#include <string_view>

#include "KivLog.h"
#include "KivPictureLayout.h"
#include "KivVideoTypes.h"

namespace torva {

namespace {

KivVideoProcessPtr CreateLibrary(void* owner) {
    SetZelLoadLibrarySink(&zel_load_library_s);
    return KivCreateVideoProcess(owner);
}

KivVideoFormatEx GetFormat(const VPPictureInfo& picture, uint32_t video_type) {
    KivVideoFormatEx format{};
    format.format.video_type = video_type;
    format.format.width = static_cast<uint32_t>(picture.width);
    format.format.height = static_cast<uint32_t>(picture.height);
    format.format.rotation = picture.rotation;
    format.pitch = picture.pitch;
    return format;
}

// The library's picture, laid out as samples of that format are. Nothing if it is shorter than that.
std::optional<KivPictureView> ViewPicture(const VPPictureInfo& picture, const KivVideoFormatEx& format) {
    const KivPictureLayout layout = KivLayOutPicture(format);
    if (!layout.known || !picture.data || layout.extent == 0 || layout.extent > picture.data_length)
        return std::nullopt;
    KivPictureView view{
        .video_type = format.format.video_type, .width = format.format.width, .height = format.format.height};
    for (uint32_t i = 0; i < std::max(layout.plane_count, 1u); i++) {
        view.planes[i] = picture.data + layout.offsets[i];
        view.strides[i] = layout.strides[i];
    }
    return view;
}

bool HasRoom(IKivVideoSample& sample, const KivVideoFormatEx& format) {
    uint8_t* buffer = nullptr;
    uint8_t* data = nullptr;
    uint32_t size = 0;
    sample.GetBufferPointer(&buffer);
    sample.GetBufferSize(&size);
    sample.GetDataPointer(&data);
    return buffer && data >= buffer && data <= buffer + size &&
           KivCalcVideoFrameSizeEx(format) <= static_cast<uint64_t>(buffer + size - data);
}

}  // namespace

CKivMediaDecoderAdapter::CKivMediaDecoderAdapter(uint32_t kind)
    : CKivBaseMP4Decoder(kind), m_library(CreateLibrary(this)) {
    if (!m_library)
        KivLogThis(0, "CKivMediaDecoderAdapter::CKivMediaDecoderAdapter() create video process failed");
    KivLogThis(2, "CKivMediaDecoderAdapter::CKivMediaDecoderAdapter()");
}

CKivMediaDecoderAdapter::~CKivMediaDecoderAdapter() {
    KivLogThis(2, "CKivMediaDecoderAdapter::~CKivMediaDecoderAdapter()");
    if (m_library) m_library->Uninit(VP_METHOD_MEDIA_READER);
}

int32_t CKivMediaDecoderAdapter::OpenMedia(const void* data, uint32_t size) {
    const VPMediaConfiguration media{
        .data = data, .size = size, .kind = GetDecoderKind(), .format = 6, .reserved20 = 1};
    return m_library->Init(VP_METHOD_MEDIA_READER, &media, 0);
}

KivResult CKivMediaDecoderAdapter::SetData(const char* path, uint32_t size, uint32_t) {
    if (!path || size == 0) return ZEL_E_INVALIDARG;
    KivLogThis(2, "CKivMediaDecoderAdapter::SetData() url =", std::string_view(path, size));
    UnInit();
    if (!m_library) return ZEL_E_FAIL;
    if (const int32_t result = OpenMedia(path, size); result != VP_RET_SUCCESS) {
        KivLogThis(0, "CKivMediaDecoderAdapter::SetData() failed, ret=", result);
        return ZEL_E_FAIL;
    }
    m_running = true;
    return ZEL_S_OK;
}

KivResult CKivMediaDecoderAdapter::ReadOneSample() {
    if (!m_library) return ZEL_E_FAIL;
    VPPictureInfo picture{};
    if (m_library->Process(VP_METHOD_MEDIA_READER, nullptr, &picture, 0) != VP_RET_SUCCESS) return ZEL_E_FAIL;
    m_pending.Reset();
    SetDuration(static_cast<int32_t>(picture.elapsed));

    const KivVideoFormatEx format = GetFormat(picture, KivPixelFormatToVideoTypeEx(picture.format));
    const auto view = ViewPicture(picture, format);
    if (!view) return ZEL_E_FAIL;
    // Samples outlast the library's picture, which is gone with the next one.
    if (m_allocator->GetSampleEx(&format, m_pending.Out(), true) == ZEL_S_OK)
        KivCopyPicture(*view, KivViewSample(m_pending.Get()));
    return ZEL_S_OK;
}

KivResult CKivMediaDecoderAdapter::Process(uint32_t, const void* data, int32_t size, IKivVideoSample* sample) {
    if (!sample || !data || size <= 0) return ZEL_E_INVALIDARG;
    // Still images come as their bytes, which are no text.
    const std::string_view text(static_cast<const char*>(data), static_cast<size_t>(size));
    KivLogThis(2, "CKivMediaDecoderAdapter::Process() url =",
               GetDecoderKind() == kKivStillImage ? std::string_view() : text, " size=", size);
    UnInit();
    if (!m_library) return ZEL_E_FAIL;
    VPPictureInfo picture{};
    int32_t result = OpenMedia(data, static_cast<uint32_t>(size));
    if (result == VP_RET_SUCCESS) result = m_library->Process(VP_METHOD_MEDIA_READER, nullptr, &picture, 0);
    const KivVideoFormatEx format = GetFormat(picture, zel::ZelBGRA32);
    const auto view = ViewPicture(picture, format);
    if (result != VP_RET_SUCCESS || !view) {
        KivLogThis(0, "CKivMediaDecoderAdapter::Process() failed, ret=", result);
        return ZEL_E_FAIL;
    }
    // The caller made the sample before anybody knew the picture's size.
    const bool copies = HasRoom(*sample, format);
    if (!copies) {
        sample->SetDataPointerRaw(picture.data);
        sample->SetDataLengthRaw(picture.data_length);
    }
    sample->ResetVideoFormatEx(&format);
    if (copies) KivCopyPicture(*view, KivViewSample(sample));
    return ZEL_S_OK;
}

KivResult CKivMediaDecoderAdapter::Seek(uint32_t position) {
    if (!m_running) return ZEL_S_OK;
    KivLogThis(2, "CKivMediaDecoderAdapter::Seek()");
    m_library->SetOption(VP_METHOD_MEDIA_READER, VP_OPTION_MEDIA_POSITION, &position);
    return CKivBaseMP4Decoder::Seek(position);
}

}  // namespace torva
