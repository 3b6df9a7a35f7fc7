#include "CPictureEnlarger.h"

#include <string>

#include "KivLog.h"
#include "KivSideData.h"
#include "KoTime.h"

namespace torva {
namespace {

constexpr float kFullestBuffer = 0.5f;  // a decoder that lags behind has no time to enlarge

}  // namespace

CPictureEnlarger::CPictureEnlarger(KivListenSettings& settings, CReceiveMetrics& metrics,
                                   KivPtr<IKivVideoSampleAllocator> pool)
    : m_settings(settings), m_metrics(metrics), m_pool(std::move(pool)) {}

void CPictureEnlarger::SetRenderSize(KivPictureSize size) {
    m_render_size = uint64_t{size.width} << 32 | size.height;
}

KivPictureSize CPictureEnlarger::GetRenderSize() const {
    const uint64_t size = m_render_size;
    return {static_cast<uint32_t>(size >> 32), static_cast<uint32_t>(size)};
}

bool CPictureEnlarger::CheckSuperResCapabilityByReceivingBuffer() const {
    if (!m_library || (!m_settings.super_resolution && !m_settings.super_resolution_1pt5)) return false;
    if (m_settings.HidesRelayed() || m_settings.hidden) return false;
    return m_buffer_fill < kFullestBuffer;
}

CPictureEnlarger::Type CPictureEnlarger::GetSuperResolutionTypeFromSize(KivPictureSize picture) const {
    const KivPictureSize window = GetRenderSize();
    if (window.width == 0 || window.height == 0 || picture.width == 0 || picture.height == 0) return kNone;
    const bool by_one_and_a_half = m_settings.super_resolution_1pt5;
    const KivPictureSize largest = by_one_and_a_half ? KivPictureSize{1280, 720} : KivPictureSize{640, 360};
    if (picture.width > largest.width || picture.height > largest.height) return kNone;
    const float ratio = static_cast<float>(window.width) * static_cast<float>(window.height) /
                        static_cast<float>(picture.width * picture.height);
    if (by_one_and_a_half && ratio > 1.5f && picture == largest) return kByOneAndAHalf;
    return m_settings.super_resolution && ratio > 2 ? kByTwo : kNone;
}

CPictureEnlarger::Type CPictureEnlarger::Decide(KivPictureSize picture) {
    const Type type =
        CheckSuperResCapabilityByReceivingBuffer() ? GetSuperResolutionTypeFromSize(picture) : kNone;
    if (const uint32_t last = m_superResolutionType.exchange(type); last != type) {
        const KivPictureSize window = GetRenderSize();
        if (last == kNone || type == kNone) {
            KivLogThis(2, "CKivVideoListenChannel::DoSuperResolutionConventionalScale2(): super resolution ",
                       type != kNone                 ? "start!"
                       : m_settings.super_resolution ? "end for size!"
                                                     : "end for disabling!",
                       " Current resolution (", picture.width, " x ", picture.height, "), render size (",
                       window.width, " x ", window.height, "), bufferDepth= ", m_buffer_fill.load());
        }
        KivLogThis(2, "CKivVideoListenChannel::UnifiedSuperResolution(), Super Resolution Type Changed",
                   ", lastSuperResType= ", last, ", CurrentSuperResType= ", uint32_t{type},
                   ", DecoderWidth= ", picture.width, ", DecoderHeight= ", picture.height,
                   ", RenderWidth= ", window.width, ", RenderHeight= ", window.height);
    }
    return type;
}

void CPictureEnlarger::DumpDataSR(CKivDumpStream& stream, const char* name, const KivPictureView& picture) {
    if (!stream.IsWanted()) return;
    CKivDataDumpFile* file =
        stream.Open(name + std::to_string(picture.width) + "x" + std::to_string(picture.height) + "_" +
                    std::to_string(reinterpret_cast<uintptr_t>(this)));
    const uint32_t info[]{picture.video_type, 0, picture.width, picture.height};
    const KivDumpBlob blob{sizeof(info), info};
    for (int plane = 0; plane < 3; ++plane) {
        const uint32_t half = plane > 0;
        CKivDataDumpManager::WriteDataDumpRows(file, picture.planes[plane], picture.height >> half,
                                               picture.width >> half, picture.strides[plane], {&blob, 1});
    }
    stream.EndPicture();
}

// The library's memory holds the result until its next call.
int32_t CPictureEnlarger::Run(const KivPictureView& picture, VPPictureInfo& larger, uint64_t side_data) {
    VPPictureInfo source = KivDescribeForVideoProcess(picture);
    source.side_data = reinterpret_cast<void*>(side_data);
    const uint64_t start = KivNowMs();
    const int32_t result = m_library->Process(VP_METHOD_SUPER_RESOLUTION, &source, &larger, 0);
    if (result == VP_RET_SUCCESS) {
        m_metrics.OnEnlarged(static_cast<uint32_t>(KivNowMs() - start));
        DumpDataSR(m_input_dump, "SrInput_", picture);
        DumpDataSR(m_output_dump, "SrOutput_", KivViewAnswer(zel::ZelI420, larger));
    } else {
        m_superResolutionType = kNone;
        m_settings.super_resolution = false;
        KivLogThis(0, "DoTraditionalSuperRes Process failed!, ret=", result);
    }
    return result;
}

KivPtr<IKivVideoSample> CPictureEnlarger::UnifiedSuperResolution(IKivVideoSample* picture) {
    KivVideoFormat format;
    picture->GetVideoFormat(&format);
    if (format.video_type != zel::ZelI420) return nullptr;
    const Type type = Decide({format.width, format.height});
    if (type == kNone) return nullptr;
    const float factor = type == kByTwo ? 2.0f : 1.5f;
    format.width = static_cast<uint32_t>(static_cast<float>(format.width) * factor);
    format.height = static_cast<uint32_t>(static_cast<float>(format.height) * factor);
    KivPtr<IKivVideoSample> sample;
    m_pool->GetSample(&format, sample.Out(), true);
    if (!sample) {
        KivLogEvery(30, 0, "DoTraditionalSuperRes Failed to GetSample on VideoSampleAllocator! ",
                    " format_dst.width=", format.width, " format_dst.height=", format.height);
        return nullptr;
    }
    VPPictureInfo larger{};
    larger.width = static_cast<int32_t>(format.width);
    larger.height = static_cast<int32_t>(format.height);
    const KivPictureView small = KivViewSample(picture);
    {
        const std::lock_guard lock(m_behind_mutex);
        if (Run(small, larger) != VP_RET_SUCCESS) return nullptr;
        KivCopyPicture(KivViewAnswer(zel::ZelI420, larger), KivViewSample(sample.Get()));
    }
    KivCopySideData(picture, sample.Get());
    return sample;
}

KivResult CPictureEnlarger::ApplySuperResolutionStrategy(const CodecPictureInfo& info, uint8_t* const planes[3],
                                                         uint32_t* width, uint32_t* height,
                                                         VPPictureInfo* larger) {
    const uint64_t side_data = std::exchange(m_side_data, 0);
    if (m_settings.super_resolution_1pt5 || Decide({*width, *height}) != kByTwo) return ZEL_S_OK;
    const auto chroma_stride = static_cast<uint32_t>(info.chroma_stride);
    const uint32_t strides[3]{static_cast<uint32_t>(info.luma_stride), chroma_stride, chroma_stride};
    // Without what the library wrote there for the last picture, which may have had another size.
    *larger = {};
    larger->width = static_cast<int32_t>(*width * 2);
    larger->height = static_cast<int32_t>(*height * 2);
    const KivPictureView picture = KivViewPlanes(zel::ZelI420, *width, *height, planes, strides);
    if (Run(picture, *larger, side_data) != VP_RET_SUCCESS) return ZEL_E_PLATFORM;
    *width = static_cast<uint32_t>(larger->width);
    *height = static_cast<uint32_t>(larger->height);
    return ZEL_S_OK;
}

}  // namespace torva
