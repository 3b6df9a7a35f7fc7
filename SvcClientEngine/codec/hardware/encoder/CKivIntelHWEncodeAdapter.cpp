#include "CKivIntelHWEncodeAdapter.h"

#include <algorithm>
#include <new>
#include <utility>

#include "CKivHwProtectionGuard.h"
#include "KivHardwareWait.h"
#include "KivSpeaker.h"

namespace torva {
namespace {

constexpr uint32_t kTicksPerMs = 90;

// A device that answers so is lost to this encoder, also when it is only busy.
bool IsFatal(mfxStatus status) {
    constexpr mfxStatus kFatal[] = {MFX_ERR_GPU_HANG,          MFX_ERR_DEVICE_FAILED, MFX_ERR_DEVICE_LOST,
                                    MFX_ERR_NOT_ENOUGH_BUFFER, MFX_ERR_NULL_PTR,      MFX_WRN_DEVICE_BUSY};
    return std::ranges::find(kFatal, status) != std::end(kFatal);
}

// A busy device hasn't done what it was told; other warnings tell how it was done.
bool HasFailed(mfxStatus status) {
    return status < MFX_ERR_NONE || status == MFX_WRN_DEVICE_BUSY;
}

uint32_t GetFrameType(const mfxBitstream& coded) {
    if (coded.FrameType & MFX_FRAMETYPE_IDR) return KIV_FRAME_IDR;
    return coded.FrameType & MFX_FRAMETYPE_I ? KIV_FRAME_I : KIV_FRAME_P;
}

}  // namespace

const CKivHWDriver::Traits CKivIntelHWEncodeAdapter::kTraits{
    .name = "CKivIntelHWEncodeAdapter",
    .encode_frame = "CKivIntelHWEncodeAdapter::EncodeFrame",
    .protection = "CKivIntelHwProtection",
    .make = []() -> std::unique_ptr<CKivHWDriver> { return std::make_unique<CKivIntelHWEncodeAdapter>(); },
    .max_temporal_layers = 3,
    .block = {16, 16},
    .view_info_always = false,
    .has_strategies = true};

CKivIntelHWEncodeAdapter::~CKivIntelHWEncodeAdapter() {
    m_session.EncoderClose();
    m_session.UninitSession();
    // Only a driver that hangs still has a picture.
    if (m_sync_point) CKivIntelHWBase::KeepForGood(std::move(m_work));
}

KivResult CKivIntelHWEncodeAdapter::Open(const KivEncodeParam&) {
    m_work = std::make_unique<Work>();
    const mfxStatus status = m_session.InitSession();
    return static_cast<KivResult>(status == MFX_ERR_NONE ? StartEncoder() : status);
}

// A call that threw has failed, whatever its status.
mfxStatus CKivIntelHWEncodeAdapter::Check(mfxStatus status) {
    return m_session.TakeFailure() ? MFX_ERR_UNKNOWN : status;
}

// Until the first picture tells what to code.
mfxStatus CKivIntelHWEncodeAdapter::StartEncoder() {
    mfxVideoParam* const param = m_settings.Get();
    m_session.EncoderQuery(param, param);
    mfxFrameAllocRequest request{};
    mfxStatus status = Check(m_session.EncoderQueryIOSurf(param, &request));
    KivLogThis(2, "CKivIntelHWEncodeAdapter::Init EncoderQuery, lRet = ", static_cast<int32_t>(status),
               ", size = ", uint64_t{request.Info.BufferSize});
    if (status != MFX_ERR_NONE) {
        KivLogThis(0, "CKivIntelHWEncode::Init EncoderQuery Failed ret = ", static_cast<int32_t>(status));
        return status;
    }
    if (!ReserveOutput(request.Info.BufferSize)) {
        KivLogThis(0, "CKivIntelHWEncode::Init memory alloc failed");
        return MFX_ERR_MEMORY_ALLOC;
    }
    status = Check(m_session.EncoderInit(param));
    if (status == MFX_WRN_PARTIAL_ACCELERATION) {
        KivLogThis(1, "CKivIntelHWEncode::Init encoder partial hardware support");
        return MFX_ERR_NONE;
    }
    if (status != MFX_ERR_NONE)
        KivLogThis(0, "CKivIntelHWEncode::Init EncoderInit Failed ret = ", static_cast<int32_t>(status));
    return status;
}

// The runtime's size is that of a picture's sides, one above the other: far more than a coded picture takes.
bool CKivIntelHWEncodeAdapter::ReserveOutput(uint64_t size) {
    const auto length = static_cast<mfxU32>(size);
    mfxBitstream& bitstream = m_work->bitstream;
    std::unique_ptr<uint8_t[]>& output = m_work->output;
    if (output && length <= bitstream.MaxLength) return true;
    output.reset(new (std::nothrow) uint8_t[length]);
    bitstream = {};
    bitstream.Data = output.get();
    bitstream.MaxLength = output ? length : 0;
    return output != nullptr;
}

KivResult CKivIntelHWEncodeAdapter::Apply(const KivHWSettings& settings) {
    const uint16_t version = CKivIntelHWBase::GetMinorVersion();
    const auto trace = [&](const char* event) {
        m_settings.Trace(event, settings.frame_rate, settings.temporal_layers, version, this);
    };
    m_settings.Set(settings, version);
    if (settings.source_type == KIV_SOURCE_SHARE)
        KivLogThis(2, "Ko_pmfxEncParam->mfx.RateControlMethod = MFX_RATECONTROL_VBR");
    trace("CKivIntelHWEncodeAdapter::UpdateEncodeParam");
    m_input = settings.input;
    m_regions_outdated = true;

    mfxVideoParam* const param = m_settings.Get();
    const auto log = [&](const char* call, mfxStatus status) {
        if (status != MFX_ERR_NONE)
            KivLogThis(status > 0 ? 1 : 0, "CKivIntelHWEncodeAdapter::UpdateEncodeParam ", call,
                       " lRet = ", static_cast<int32_t>(status));
    };
    log("EncoderQuery", Check(m_session.EncoderQuery(param, param)));
    // A picture that only turns needs no new encoder.
    const KivPictureSize blocks{param->mfx.FrameInfo.Width, param->mfx.FrameInfo.Height};
    const KivPictureSize old = std::exchange(m_blocks, blocks);
    const bool other_size = old.width != 0 && old.width != blocks.width && old.width != blocks.height;
    mfxStatus status = MFX_ERR_INCOMPATIBLE_VIDEO_PARAM;
    if (!other_size) {
        status = Check(m_session.EncoderReset(param));
        if (status != MFX_ERR_INCOMPATIBLE_VIDEO_PARAM) log("EncoderReset", status);
    }
    if (HasFailed(status)) {
        status = Restart();
        log("EncoderInit", status);
    }
    if (HasFailed(status)) {
        m_session.SetFatalStatus(status);
        Fail(static_cast<KivResult>(status));
        return ZEL_E_VIDEO_HW_ENCODE;
    }
    trace("CKivIntelHWEncodeAdapter::UpdateEncodeParam FINAL");
    return ZEL_S_OK;
}

mfxStatus CKivIntelHWEncodeAdapter::Restart() {
    mfxVideoParam* const param = m_settings.Get();
    mfxFrameAllocRequest request{};
    m_session.EncoderQueryIOSurf(param, &request);
    const mfxU32 old_length = m_work->bitstream.MaxLength;
    if (!ReserveOutput(request.Info.BufferSize)) {
        KivLogThis(0, "CKivIntelHWEncodeAdapter::UpdateEncodeParam memory alloc failed");
        return MFX_ERR_MEMORY_ALLOC;
    }
    if (const mfxU32 length = m_work->bitstream.MaxLength; length != old_length) {
        KivLogThis(2,
                   "CKivIntelHWEncodeAdapter::UpdateEncodeParam, bitstream length changed, old = ", old_length,
                   ", new = ", length);
    }
    m_session.EncoderClose();
    KivLogThis(2, "CKivIntelHWEncodeAdapter::ReInitIntelHW");
    m_session.TakeFailure();
    const CKivHwProtectionGuard guard(m_traits.protection);
    return guard.IsAllowed() ? Check(m_session.EncoderInit(param)) : MFX_ERR_ABORTED;
}

bool CKivIntelHWEncodeAdapter::Submit(const KivHWPictureInput& input) {
    DumpInput(input);
    SetPicture(input);
    m_work->picture = input.nv12;
    m_work->bitstream.DataOffset = 0;
    m_work->bitstream.DataLength = 0;
    const mfxStatus status = Check(m_session.EncoderEncodeFrameAsync(&m_work->control, &m_work->surface,
                                                                     &m_work->bitstream, &m_sync_point));
    if (status >= MFX_ERR_NONE && m_sync_point) return true;
    m_sync_point = nullptr;
    if (status == MFX_ERR_MORE_DATA) return true;  // the driver keeps the picture
    m_work->picture.Reset();
    OnFailure(status);
    return false;
}

void CKivIntelHWEncodeAdapter::SetPicture(const KivHWPictureInput& input) {
    mfxFrameInfo& info = m_work->surface.Info;
    info.Width = info.CropW = static_cast<mfxU16>(input.picture.width);
    info.Height = info.CropH = static_cast<mfxU16>(input.picture.height);
    mfxFrameData& data = m_work->surface.Data;
    data.TimeStamp = uint64_t{input.time_stamp} * kTicksPerMs;
    data.Y = input.picture.planes[0];
    data.UV = input.picture.planes[1];
    data.Pitch = static_cast<mfxU16>(input.picture.strides[0]);
    data.MemType = MFX_MEMTYPE_SYSTEM_MEMORY;

    mfxEncodeCtrl& control = m_work->control;
    control.FrameType = input.key ? MFX_FRAMETYPE_I | MFX_FRAMETYPE_REF | MFX_FRAMETYPE_IDR : 0;
    if (CKivIntelHWBase::GetMinorVersion() < 25) return;
    mfxExtEncoderROI& regions = m_work->regions;
    uint8_t new_regions = 0;
    input.source->GetUserFlag(&new_regions);
    if (std::exchange(m_regions_outdated, false) || new_regions)
        SetIntelRegions(regions, input.source.Get(), m_input.width, info);
    control.ExtParam = regions.NumROI > 0 ? &m_work->extension : nullptr;
    control.NumExtParam = regions.NumROI > 0;
}

std::optional<KivHWCodedPicture> CKivIntelHWEncodeAdapter::Collect() {
    if (!m_sync_point) return std::nullopt;
    mfxStatus status = Check(m_session.CoreSyncOperation(m_sync_point, kKivHardwareWaitMs));
    if (status == MFX_WRN_IN_EXECUTION || status == MFX_WRN_DEVICE_BUSY) status = MFX_ERR_GPU_HANG;
    if (status < MFX_ERR_NONE) {
        RequestKeyFrame();
        OnFailure(status);
        if (!m_session.Hangs()) m_sync_point = nullptr;
        return std::nullopt;
    }
    m_sync_point = nullptr;
    m_work->picture.Reset();
    const mfxBitstream& coded = m_work->bitstream;
    return KivHWCodedPicture{{coded.Data + coded.DataOffset, coded.DataLength},
                             static_cast<uint32_t>(coded.TimeStamp / kTicksPerMs),
                             GetFrameType(coded)};
}

void CKivIntelHWEncodeAdapter::OnFailure(mfxStatus status) {
    constexpr const char* kText = "CKivIntelHWEncodeAdapter::Encode error reported by hw status = ";
    const auto code = static_cast<int32_t>(status);
    if (!IsFatal(status)) {  // the next picture may bring it again
        KivLogEveryOf(m_failures, 30, 0, kText, code, KivThis{this});
        return;
    }
    KivLogThis(0, kText, code);
    m_session.SetFatalStatus(status);
    Fail(static_cast<KivResult>(status));
}

void CKivIntelHWEncodeAdapter::DumpInput(const KivHWPictureInput& input) {
    if (!m_input_dump.IsWanted()) return;
    uint8_t* data = nullptr;
    uint32_t length = 0;
    input.nv12->GetDataPointer(&data);
    input.nv12->GetDataLength(&length);
    const KivPictureView& picture = input.picture;
    KivLogThis(4, "CKivIntelHWEncodeAdapter::EncodeFrame, ulDataLength = ", length,
               ", ulDataStride =", picture.strides[0]);
    const uint32_t info[] = {picture.video_type, input.time_stamp, picture.width, picture.height};
    const KivDumpBlob blob{sizeof(info), info};
    const std::string name = "intelHWEncoderInput_" + std::to_string(reinterpret_cast<uintptr_t>(this));
    CKivDataDumpManager::WriteDataDump(m_input_dump.Open(name), data, length, {&blob, 1});
    m_input_dump.EndPicture();
}

}  // namespace torva
