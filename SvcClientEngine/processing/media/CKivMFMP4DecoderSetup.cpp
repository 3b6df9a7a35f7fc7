#include <algorithm>

#include "CKivMFMP4Decoder.h"
#include "KivGuidText.h"
#include "KivLog.h"
#include "KivMediaUtil.h"
#include "KivSystemObject.h"
#include "MFFailure.h"
#include "d3d10.h"
#include "d3d11.h"

namespace torva {

namespace {

constexpr int32_t kHasHardwareDecoding = 13;  // the first version of the system
constexpr uint32_t kMostFrames = 30;          // a second; from there on fewer are asked for
constexpr uint32_t kFewerFrames = 24;

UINT32 GetNumber(IMFAttributes& attributes, REFGUID key) {
    UINT32 number = 0;
    return SUCCEEDED(attributes.GetUINT32(key, &number)) ? number : 0;
}

HRESULT CreateVideoDevice(KivPtr<ID3D11Device>& device) {
    constexpr D3D_FEATURE_LEVEL levels[]{D3D_FEATURE_LEVEL_11_1, D3D_FEATURE_LEVEL_11_0, D3D_FEATURE_LEVEL_10_1,
                                         D3D_FEATURE_LEVEL_10_0, D3D_FEATURE_LEVEL_9_3,  D3D_FEATURE_LEVEL_9_2,
                                         D3D_FEATURE_LEVEL_9_1};
    const auto create = [&](size_t first) {
        return D3D11CreateDevice(nullptr, D3D_DRIVER_TYPE_HARDWARE, nullptr, D3D11_CREATE_DEVICE_VIDEO_SUPPORT,
                                 levels + first, static_cast<UINT>(std::size(levels) - first),
                                 D3D11_SDK_VERSION, device.Out(), nullptr, nullptr);
    };
    const HRESULT result = create(0);
    if (result != E_INVALIDARG) return result;
    KivLog(1, "CKivMFMP4Decoder::InitHWParams() create d3d11.1 fail, try d3d11.0");
    return create(1);
}

}  // namespace

KivResult CKivMFMP4Decoder::CheckDecoderType() {
    KivPtr<IMFSourceReader> reader;
    KivPtr<IMFMediaType> current, native;
    if (MFFailed(m_mf->CreateSourceReaderFromURL(m_path.c_str(), nullptr, reader.Out()),
                 "CKivMFMP4Decoder::checkDecoderType() KivMFCreateSourceReaderFromUrl failed") ||
        MFFailed(reader->GetCurrentMediaType(MF_SOURCE_READER_FIRST_VIDEO_STREAM, current.Out()),
                 "CKivMFMP4Decoder::checkDecoderType() GetCurrentMediaType failed"))
        return ZEL_E_FAIL;
    GUID subtype{};
    if (SUCCEEDED(reader->GetNativeMediaType(MF_SOURCE_READER_FIRST_VIDEO_STREAM, 0, native.Out()))) {
        native->GetGUID(MF_MT_SUBTYPE, &subtype);
        KivLogThis(2, "CKivMFMP4Decoder::checkDecoderType(), input stream subType=", KivGuidText(subtype));
    }
    m_film = {};
    UINT32 width = 0, height = 0, numerator = 0, denominator = 0;
    if (MFFailed(MFGetAttributeSize(current.Get(), MF_MT_FRAME_SIZE, &width, &height),
                 "CKivMFMP4Decoder::checkDecoderType() MFGetAttributeSize(MF_MT_FRAME_SIZE) failed"))
        return ZEL_E_FAIL;
    m_film.width = width;
    m_film.height = height;
    if (SUCCEEDED(MFGetAttributeRatio(current.Get(), MF_MT_FRAME_RATE, &numerator, &denominator)))
        m_film.frame_rate = denominator == 0 ? 0 : numerator / denominator;
    m_film.rotation = GetNumber(*current, MF_MT_VIDEO_ROTATION);

    const UINT32 bit_rate = GetNumber(*current, MF_MT_AVG_BITRATE);
    const UINT32 profile = GetNumber(*current, MF_MT_MPEG2_PROFILE);
    const UINT32 level = GetNumber(*current, MF_MT_MPEG2_LEVEL);
    constexpr UINT32 kHigh = 100, kHigh10 = 110;
    m_film.is_demanding = subtype == MFVideoFormat_H264 &&
                          ((level >= 30 && (profile == kHigh || profile == kHigh10)) || bit_rate >= 4'000'000);
    if (m_film.is_demanding) {
        KivLogThis(2, "CKivMFMP4Decoder::checkDecoderType() choose hardware decoder due to the encode params");
    }
    KivLogThis(2, "CKivMFMP4Decoder::checkDecoderType() success, width*height=", width, "*", height,
               " fps=", m_film.frame_rate, " videoLevel=", level, " videoProfile=", profile,
               " bitrate=", bit_rate, " rotate=", m_film.rotation);
    return ZEL_S_OK;
}

// ZEL_E_PLATFORM: there is no such strategy.
KivResult CKivMFMP4Decoder::InitParams(uint32_t strategy) {
    KivResult result = ZEL_S_OK;
    switch (strategy) {
        case kKivDecoderByFile:
            result = m_film.is_demanding ? InitHWParams() : ZEL_E_FAIL;
            if (result != ZEL_S_OK) result = InitSWParams();
            break;
        case kKivDecoderSoftwareFirst:
            result = InitSWParams();
            if (result != ZEL_S_OK) result = InitHWParams();
            break;
        case kKivDecoderHardwareFirst:
            result = InitHWParams();
            if (result != ZEL_S_OK) result = InitSWParams();
            break;
        default:
            KivLogThis(0, "CKivMFMP4Decoder::SetData() unknow decoder strategy =", strategy);
            return ZEL_E_PLATFORM;
    }
    if (result == ZEL_S_OK) return ZEL_S_OK;
    KivLog(0, "CKivMFMP4Decoder::SetData() init decoder params failed,hr=", result);
    return ZEL_E_FAIL;
}

KivResult CKivMFMP4Decoder::InitHWParams() {
    if (const int32_t version = VmrGetOSVersion(); version < kHasHardwareDecoding) {
        KivLogThis(1, "CKivMFMP4Decoder::InitHWParams() OS version not support hw, os=", version);
        return ZEL_E_PLATFORM;
    }
    KivPtr<ID3D11Device> device;
    KivPtr<ID3D10Multithread> threads;
    KivPtr<IMFDXGIDeviceManager> manager;
    UINT token = 0;
    if (MFFailed(m_mf->CreateAttributes(m_attributes.Out(), 4),
                 "CKivMFMP4Decoder::InitHWParams() MFCreateAttributes failed") ||
        MFFailed(CreateVideoDevice(device), "CKivMFMP4Decoder::InitHWParams() D3D11CreateDevice failed") ||
        MFFailed(device->QueryInterface(IID_ID3D10Multithread, KivOut(threads)),
                 "CKivMFMP4Decoder::InitHWParams() QueryInterface ID3D10Multithread failed"))
        return ZEL_E_FAIL;
    threads->SetMultithreadProtected(TRUE);
    if (MFFailed(m_mf->CreateDXGIDeviceManager(&token, manager.Out()),
                 "CKivMFMP4Decoder::InitHWParams() MFCreateDXGIDeviceManager failed") ||
        MFFailed(manager->ResetDevice(device.Get(), token),
                 "CKivMFMP4Decoder::InitHWParams() ResetDevice failed") ||
        MFFailed(m_attributes->SetUINT32(MF_READWRITE_ENABLE_HARDWARE_TRANSFORMS, 1),
                 "CKivMFMP4Decoder::InitHWParams() SetUINT32(MF_READWRITE_ENABLE_HARDWARE_TRANSFORMS) "
                 "failed") ||
        MFFailed(m_attributes->SetUINT32(MF_SOURCE_READER_ENABLE_ADVANCED_VIDEO_PROCESSING, 1),
                 "CKivMFMP4Decoder::InitHWParams() "
                 "SetUINT32(MF_SOURCE_READER_ENABLE_ADVANCED_VIDEO_PROCESSING) failed") ||
        MFFailed(m_attributes->SetUINT32(MF_SOURCE_READER_DISABLE_DXVA, 0),
                 "CKivMFMP4Decoder::InitHWParams() SetUINT32(MF_SOURCE_READER_DISABLE_DXVA) failed") ||
        MFFailed(m_attributes->SetUnknown(MF_SOURCE_READER_D3D_MANAGER, manager.Get()),
                 "CKivMFMP4Decoder::InitHWParams() SetUnknown(MF_SOURCE_READER_D3D_MANAGER) failed"))
        return ZEL_E_FAIL;
    m_hardware = true;
    KivLogThis(2, "CKivMFMP4Decoder::InitHWParams() success");
    return ZEL_S_OK;
}

KivResult CKivMFMP4Decoder::InitSWParams() {
    if (MFFailed(m_mf->CreateAttributes(m_attributes.Out(), 2),
                 "CKivMFMP4Decoder::InitSWParams() MFCreateAttributes failed") ||
        MFFailed(m_attributes->SetUINT32(MF_READWRITE_ENABLE_HARDWARE_TRANSFORMS, 1),
                 "CKivMFMP4Decoder::InitSWParams() SetUINT32(MF_READWRITE_ENABLE_HARDWARE_TRANSFORMS) "
                 "failed") ||
        MFFailed(m_attributes->SetUINT32(MF_SOURCE_READER_ENABLE_ADVANCED_VIDEO_PROCESSING, 1),
                 "CKivMFMP4Decoder::InitSWParams() "
                 "SetUINT32(MF_SOURCE_READER_ENABLE_ADVANCED_VIDEO_PROCESSING) failed"))
        return ZEL_E_FAIL;
    m_hardware = false;
    KivLogThis(2, "CKivMFMP4Decoder::InitSWParams() success");
    return ZEL_S_OK;
}

KivResult CKivMFMP4Decoder::OpenReader() {
    KivPtr<IMFMediaType> current;
    if (MFFailed(m_mf->CreateSourceReaderFromURL(m_path.c_str(), m_attributes.Get(), m_reader.Out()),
                 "CKivMFMP4Decoder::SetData() KivMFCreateSourceReaderFromUrl failed") ||
        MFFailed(m_reader->GetCurrentMediaType(MF_SOURCE_READER_FIRST_VIDEO_STREAM, current.Out()),
                 "CKivMFMP4Decoder::SetData() GetCurrentMediaType failed"))
        return ZEL_E_FAIL;
    m_reader->SetStreamSelection(MF_SOURCE_READER_ALL_STREAMS, FALSE);
    m_reader->SetStreamSelection(MF_SOURCE_READER_FIRST_VIDEO_STREAM, TRUE);
    return ZEL_S_OK;
}

KivResult CKivMFMP4Decoder::SetOutputType() {
    KivPtr<IMFMediaType> output;
    if (MFFailed(m_mf->CreateMediaType(output.Out()), "CKivMFMP4Decoder::SetData() MFCreateMediaType failed") ||
        MFFailed(output->SetGUID(MF_MT_MAJOR_TYPE, MFMediaType_Video),
                 "CKivMFMP4Decoder::SetData() SetGUID(MF_MT_MAJOR_TYPE Video) failed"))
        return ZEL_E_FAIL;
    if (m_film.frame_rate >= kMostFrames &&
        SUCCEEDED(MFSetAttributeRatio(output.Get(), MF_MT_FRAME_RATE, kFewerFrames, 1)))
        m_film.frame_rate = kFewerFrames;
    if (m_film.rotation % 360 != 0) output->SetUINT32(MF_MT_VIDEO_ROTATION, 360 - m_film.rotation % 360);
    if (MFFailed(output->SetGUID(MF_MT_SUBTYPE, MFVideoFormat_NV12),
                 "CKivMFMP4Decoder::SetData() SetGUID(MF_MT_SUBTYPE NV12) failed"))
        return ZEL_E_FAIL;

    m_video_type = zel::ZelNV12;
    HRESULT hr = m_reader->SetCurrentMediaType(MF_SOURCE_READER_FIRST_VIDEO_STREAM, nullptr, output.Get());
    if (SUCCEEDED(hr)) return ZEL_S_OK;
    KivLog(1, "CKivMFMP4Decoder::SetData() SetCurrentMediaType NV12 failed, hr=", hr);
    m_video_type = zel::ZelI420;
    output->SetGUID(MF_MT_SUBTYPE, MFVideoFormat_I420);
    hr = m_reader->SetCurrentMediaType(MF_SOURCE_READER_FIRST_VIDEO_STREAM, nullptr, output.Get());
    return MFFailed(hr, "CKivMFMP4Decoder::SetData() SetCurrentMediaType(MF_MT_SUBTYPE I420) failed")
               ? ZEL_E_FAIL
               : ZEL_S_OK;
}

}  // namespace torva
