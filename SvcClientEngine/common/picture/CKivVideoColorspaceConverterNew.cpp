#include "CKivVideoColorspaceConverterNew.h"

#include "KivLog.h"
#include "KivVideoTypes.h"

namespace torva {
namespace {

KivResult CheckType(const KivPictureView& picture) {
    if (KivGetVideoType(picture.video_type).planes[0].bytes != 0) return ZEL_S_OK;
    KivLogEvery(30, 0,
                "CKivVideoColorspaceConverterNew::ConvertSampleToVPPictureInfo, not support format, type = ",
                picture.video_type);
    return ZEL_E_NOTIMPL;
}

}  // namespace

uint32_t CKivVideoColorspaceConverterNew::Init(kivvp::IKivVP** framework) {
    UninitVP();
    if (framework) *framework = nullptr;
    int32_t result = 0;
    m_pVideoProcess = KivCreateVideoProcess(this, &result);
    if (!m_pVideoProcess) {
        KivLog(0, "CKivVideoColorspaceConverterNew::Init() CreateVideoProcess failed. errorcode = ", result);
        return 0;
    }
    m_pVideoProcess->Init(VP_METHOD_COLORSPACE, nullptr, true);
    result = CreateFramework(framework);
    if (m_pBrovVP) return 1;
    KivLog(0, "CKivVideoColorspaceConverterNew::Init CreateVpInterface m_pBrovVP failed. errorcode = ", result);
    return 0;
}

void CKivVideoColorspaceConverterNew::UninitVP() {
    if (m_pVideoProcess) m_pVideoProcess->Uninit(VP_METHOD_COLORSPACE);
    m_pVideoProcess.reset();
    DestroyFramework();
}

KivResult CKivVideoColorspaceConverterNew::ConvertPicture(const KivPictureView& source,
                                                          const KivPictureView& destination, uint32_t offset,
                                                          Origin) {
    const KivResult source_result = CheckType(source);
    const KivResult destination_result = CheckType(destination);
    if (const KivResult result = source_result | destination_result; result != ZEL_S_OK) {
        KivLogEvery(
            30, 0, "CKivVideoColorspaceConverterNew::DoConvert , ConvertSampleToVPPictureInfo failed! ret = ",
            static_cast<int32_t>(result), ",src type = ", source.video_type,
            ",dst type = ", destination.video_type, ",width = ", source.width, ",height = ", source.height);
        return ZEL_E_FAIL;
    }
    const KivPictureView from = KivCutToEven(source);
    KivPictureView to = destination;
    if (const KivResult result = KivPlacePicture(to, from.width, from.height, offset); result != ZEL_S_OK) {
        return result;
    }
    const VPPictureInfo source_record = KivDescribeForVideoProcess(from);
    VPPictureInfo destination_record = KivDescribeForVideoProcess(to);
    const int32_t result =
        m_pVideoProcess->Process(VP_METHOD_COLORSPACE, &source_record, &destination_record, 0);
    if (result == VP_RET_SUCCESS) return ZEL_S_OK;
    KivLogEvery(30, 0,
                "CKivVideoColorspaceConverterNew::DoConvert , vp colorspace process failed! ret = ", result,
                ",src type = ", source.video_type, ",dst type = ", destination.video_type,
                ",width = ", source.width, ",height = ", source.height);
    return ZEL_E_FAIL;
}

KivResult CKivVideoColorspaceConverterNew::OnTurnFailed(int32_t result, const KivPictureView&) {
    KivLogEvery(30, 0, "CKivVideoColorspaceConverterNew::DoConvert , Video Rotate failed! ret = ", result);
    return static_cast<KivResult>(result);
}

}  // namespace torva
