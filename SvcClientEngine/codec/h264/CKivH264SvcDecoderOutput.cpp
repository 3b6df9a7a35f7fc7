#include <cstdio>

#include "CKivDataDumpManager.h"
#include "CKivH264SvcDecoder.h"
#include "IKivVideoSample.h"
#include "KivVideoTypes.h"

// From the library's picture to a sample for the sink.

namespace torva {
namespace {

constexpr uint32_t kFollowSmoothly = 0x10001;  // a mode of reframing

// The size is that of either library's record.
template <class Record>
KivPictureView ViewI420(uint8_t* const planes[3], int32_t luma_stride, int32_t chroma_stride,
                        const Record& size) {
    const auto luma = static_cast<uint32_t>(luma_stride);
    const auto chroma = static_cast<uint32_t>(chroma_stride);
    return {zel::ZelI420,
            static_cast<uint32_t>(size.width),
            static_cast<uint32_t>(size.height),
            {planes[0], planes[1], planes[2]},
            {luma, chroma, chroma}};
}

}  // namespace

KivResult CKivH264SvcDecoder::OutputPicture(uint32_t time_stamp, bool with_errors) {
    if (m_pDecoder.IsReplaced() || m_Info.status != 1 || !m_Planes[0]) return ZEL_E_FAIL;
    const KivDecodedSize decoded{static_cast<uint32_t>(m_Info.width), static_cast<uint32_t>(m_Info.height)};
    if (!Tell(&IKivVideoDecoderSink::OnDecodedSize, &decoded) || !ReportColor()) return ZEL_E_FAIL;
    DumpTimes(time_stamp);

    const uint32_t video_type = KivPixelFormatToVideoType(m_iColorSpace);
    if (video_type == zel::ZelVideoTypeNone) {
        KivLogEvery(30, 0, "CKivH264SvcDecoder::DecodeFrame , unknown colorspace type! m_iColorSpace = ",
                    m_iColorSpace);
        return ZEL_E_FAIL;
    }
    KivVideoFormat format{
        video_type, decoded.width, decoded.height, 0, static_cast<uint32_t>(m_Info.output_time_stamp), 0, 0};
    KivPictureView picture = ViewI420(m_Planes, m_Info.luma_stride, m_Info.chroma_stride, m_Info);
    if (video_type == zel::ZelI420) {
        uint64_t side_data = 0;
        if (m_pDecoder->GetParam(DECODER_OPTION_SIDE_DATA, &side_data) == 0)
            Tell(&IKivVideoDecoderSink::SetSuperResSideData, side_data);
        if (!Tell(&IKivVideoDecoderSink::ApplySuperResolutionStrategy, &m_Info, m_Planes, &format.width,
                  &format.height, &m_KivSrPictureRecord)) {
            return ZEL_E_FAIL;
        }
        if (format.width != decoded.width || format.height != decoded.height) {
            const VPPictureInfo& larger = m_KivSrPictureRecord;
            picture = ViewI420(larger.planes, larger.strides[0], larger.strides[1], larger);
            format.width = picture.width;
            format.height = picture.height;
        }
    }

    KivPtr<IKivVideoSample> sample;
    if (m_pSampleAllocator->GetSample(&format, sample.Out(), true) != ZEL_S_OK) return ZEL_E_OUTOFMEMORY;
    const KivResult result = m_Converter.DoConvert(picture, KivViewSample(sample.Get()));
    if (result != ZEL_S_OK) {
        KivLogEvery(30, 0,
                    "CKivH264SvcDecoder::DecodeFrame , colorspace convert process failed! m_iColorSpace = ",
                    m_iColorSpace, ",  ret = ", result);
        return ZEL_E_FAIL;
    }
    CodecPictureExtension extension{};
    if (m_pDecoder->GetParam(DECODER_OPTION_PICTURE_EXTENSION, &extension) == 0) {
        const KivSampleExtInfo info{extension.frame_num, extension.idr_pic_id, extension.key_picture, {}};
        sample->SetExtInfo(&info);
    }
    if (m_bReframing) Reframe(sample.Get());
    Tell(&IKivVideoDecoderSink::OnDecoded, sample.Get(), with_errors);
    return ZEL_S_OK;
}

// A picture goes out in any case: the window stays while faces can't be found.
void CKivH264SvcDecoder::Reframe(IKivVideoSample* sample) {
    if (!m_pReframing) {
        if (m_ReframingMaker) m_pReframing = m_ReframingMaker(m_pSampleAllocator.Get());
        if (!m_pReframing) return;
        m_pReframing->SetMode(kFollowSmoothly);
    }
    if (!m_bReframingStarted) {
        const KivResult result = m_pReframing->Start(1, 0, 0, 0);
        m_bReframingStarted = result == ZEL_S_OK;
        if (!m_bReframingStarted) {
            KivLogEvery(30, 0, "CKivH264SvcDecoder::DecodeFrame , face detect init failed!  ret = ", result);
        }
    }
    const KivResult result = m_pReframing->Process(sample, nullptr);
    if (result != ZEL_S_OK && m_bReframingStarted) {
        KivLogEvery(30, 0, "CKivH264SvcDecoder::DecodeFrame , face detect process failed!  res = ", result);
    }
    KivRect window{};
    if (m_pReframing->GetCropWindow(&window) == ZEL_S_OK) sample->SetRectListA(&window, 1, -1);
}

void CKivH264SvcDecoder::DumpTimes(uint32_t time_stamp) {
    if (!CKivDataDumpManager::IsDataDumpFlagSet(KIV_DUMP_RENDER_TIMES)) return;
    if (!m_pTimeDump) {
        char name[64];
        std::snprintf(name, sizeof(name), "DecoderToRenderTimeInfo_%p", static_cast<void*>(this));
        if (CKivDataDumpManager::OpenDataDumpFile(name, &m_pTimeDump) != ZEL_S_OK) return;
    }
    const KivDumpBlob blobs[] = {{sizeof(time_stamp), &time_stamp},
                                 {sizeof(m_Info.input_time_stamp), &m_Info.input_time_stamp},
                                 {sizeof(m_Info.output_time_stamp), &m_Info.output_time_stamp},
                                 {sizeof(m_Info.width), &m_Info.width},
                                 {sizeof(m_Info.height), &m_Info.height}};
    CKivDataDumpManager::WriteDataDumpInfo(m_pTimeDump.get(), blobs);
}

}  // namespace torva
