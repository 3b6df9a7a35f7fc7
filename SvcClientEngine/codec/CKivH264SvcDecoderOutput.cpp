#include <cstdio>

#include "CKivDataDumpManager.h"
#include "CKivH264SvcDecoder.h"
#include "IKivVideoSample.h"
#include "KivVideoTypes.h"

// From the library's picture to a sample for the sink.

namespace torva {
namespace {

// The wanted types that pictures are converted to.
bool IsOutputType(uint32_t video_type) {
    switch (video_type) {
        case zel::ZelI420:
        case zel::ZelYV12:
        case zel::ZelNV12:
        case zel::ZelYUY2:
        case zel::ZelRGB24:
        case zel::ZelBGR24:
        case zel::ZelRGB24Flip:
        case zel::ZelBGR24Flip:
            return true;
        default:
            return false;
    }
}

}  // namespace

KivResult CKivH264SvcDecoder::OutputPicture(uint32_t time_stamp, bool with_errors) {
    if (m_Info.status != 1 || !m_Planes[0]) return ZEL_E_FAIL;
    const KivDecodedSize decoded{static_cast<uint32_t>(m_Info.width), static_cast<uint32_t>(m_Info.height)};
    m_pSink->OnDecodedSize(&decoded);
    ReportColor();
    DumpTimes(time_stamp);

    const uint32_t video_type = KivPixelFormatToVideoType(m_iColorSpace);
    if (!IsOutputType(video_type)) {
        KivLogEvery(30, 0, "CKivH264SvcDecoder::DecodeFrame , unknown colorspace type! m_iColorSpace = ",
                    m_iColorSpace);
        return ZEL_E_FAIL;
    }
    KivVideoFormat format{
        video_type, decoded.width, decoded.height, 0, static_cast<uint32_t>(m_Info.output_time_stamp), 0, 0};
    const uint8_t* planes[3] = {m_Planes[0], m_Planes[1], m_Planes[2]};
    uint32_t strides[3] = {static_cast<uint32_t>(m_Info.luma_stride),
                           static_cast<uint32_t>(m_Info.chroma_stride),
                           static_cast<uint32_t>(m_Info.chroma_stride)};
    if (video_type == zel::ZelI420) {
        uint64_t side_data = 0;
        if (m_pDecoder->GetParam(DECODER_OPTION_SIDE_DATA, &side_data) == 0)
            m_pSink->SetSuperResSideData(side_data);
        m_pSink->ApplySuperResolutionStrategy(&m_Info, m_Planes, &format.width, &format.height,
                                              &m_KivSrPictureRecord);
        if (format.width != decoded.width || format.height != decoded.height) {
            const VPPictureInfo& larger = m_KivSrPictureRecord;
            std::copy(std::begin(larger.planes), std::end(larger.planes), planes);
            strides[0] = static_cast<uint32_t>(larger.strides[0]);
            strides[1] = strides[2] = static_cast<uint32_t>(larger.strides[1]);
            format.width = static_cast<uint32_t>(larger.width);
            format.height = static_cast<uint32_t>(larger.height);
        }
    }

    KivPtr<IKivVideoSample> sample;
    if (m_pSampleAllocator->GetSample(&format, sample.Out(), true) != ZEL_S_OK) return ZEL_E_OUTOFMEMORY;
    uint8_t* sample_planes[3] = {};
    uint32_t sample_strides[3] = {};
    uint32_t plane_count = 0;
    sample->GetPlaneCount(&plane_count);
    for (uint32_t i = 0; i < plane_count; ++i) {
        sample->GetPlanePointer(&sample_planes[i], i);
        sample->GetPlaneStride(&sample_strides[i], i);
    }
    if (plane_count == 0) {
        sample->GetDataPointer(&sample_planes[0]);
        sample->GetPitch(&sample_strides[0]);
    }
    const KivResult result = m_Converter.DoConvert(zel::ZelI420, format.width, format.height, planes, strides,
                                                   video_type, sample_planes, sample_strides);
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
    m_pSink->OnDecoded(sample.Get(), with_errors);
    return ZEL_S_OK;
}

void CKivH264SvcDecoder::ReportColor() {
    constexpr uint8_t unspecified = 2;
    CodecVideoSignal signal{};
    if (m_pDecoder->GetParam(DECODER_OPTION_VIDEO_SIGNAL, &signal) != 0 || !signal.present) return;
    KivColorDescription color{signal.present, signal.full_range, signal.colour_description_present,
                              unspecified,    unspecified,       unspecified};
    if (signal.colour_description_present) {
        color.primaries = static_cast<uint8_t>(signal.colour_primaries);
        color.transfer = static_cast<uint8_t>(signal.transfer_characteristics);
        color.matrix = static_cast<uint8_t>(signal.matrix_coefficients);
    }
    m_pSink->OnDecodeColorInfo(&color);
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
