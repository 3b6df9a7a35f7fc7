#include "CKivIntelHWDecode.h"

#include <algorithm>
#include <new>

#include "KivHardwareWait.h"
#include "KivLog.h"
#include "KivSpeaker.h"
#include "KoTimedWait.h"

namespace torva {
namespace {

constexpr uint32_t kLeastInput = 102400;  // bytes
constexpr uint32_t kSurfaceStep = 32;     // both sides are multiples of it
// For a picture, in ms. It says nothing of a hang: the owner has given up before.
constexpr uint32_t kLongestSync = 2 * kKivHardwareWaitMs;

constexpr uint32_t AlignSide(uint32_t side) {
    return (side + kSurfaceStep - 1) / kSurfaceStep * kSurfaceStep;
}

// For a runtime that is busy. Sleeping alone wouldn't follow the clock.
void WaitAMillisecond() {
    std::mutex mutex;
    std::condition_variable never;
    std::unique_lock lock(mutex);
    KoTimedWait(never, lock, 1000, [] { return false; });
}

}  // namespace

CKivIntelHWDecode::~CKivIntelHWDecode() {
    KivLogThis(2, "CKivIntelHWDecode::Uninit begin");
    Close();
    m_session.UninitSession();
    KivLogThis(2, "CKivIntelHWDecode::Uninit end");
}

void CKivIntelHWDecode::Init() {
    KivLogThis(2, "CKivIntelHWDecode::Init begin");
    m_result = m_session.InitSession() >= MFX_ERR_NONE && m_session.HasSession() ? ZEL_S_OK : ZEL_E_FAIL;
}

void CKivIntelHWDecode::Close() {
    m_input.DataOffset = m_input.DataLength = 0;
    if (m_session.Hangs()) return LeaveAlone();
    m_session.DecoderClose();
    m_work.surfaces.clear();
    m_work.pixels.reset();
}

// The device may still be at work on its memory.
void CKivIntelHWDecode::LeaveAlone() {
    m_session.UninitSession();
    m_session.SetFatalStatus(MFX_ERR_NONE);
    ++m_losses;
    CKivIntelHWBase::KeepForGood(std::make_shared<Work>(std::exchange(m_work, {})));
}

// Warnings are none of a decoder's business.
mfxStatus CKivIntelHWDecode::CheckStep(const char* step, mfxStatus status) {
    if (m_session.TakeFailure()) status = MFX_ERR_UNKNOWN;
    if (status >= MFX_ERR_NONE) return MFX_ERR_NONE;
    m_session.SetFatalStatus(status);
    KivLogEvery(30, 0, "CKivIntelHWDecode::Reset ", step, " failed, lRet", status, KivThis{this});
    return status;
}

void CKivIntelHWDecode::Reset() {
    Close();
    if (!m_session.HasSession()) Init();
    m_session.TakeFailure();
    const mfxStatus status = Open();
    if (status != MFX_ERR_NONE) Close();
    m_result = static_cast<KivResult>(status);
}

mfxStatus CKivIntelHWDecode::Open() {
    m_param = {};
    m_param.AsyncDepth = 1;
    m_param.IOPattern = MFX_IOPATTERN_OUT_SYSTEM_MEMORY;
    m_param.mfx.CodecId = MFX_CODEC_AVC;

    mfxBitstream header{};
    header.Data = first_unit.data();
    header.DataLength = header.MaxLength = static_cast<uint32_t>(first_unit.size());
    mfxFrameAllocRequest request{};
    mfxStatus status = CheckStep("ScanForDecodeParam", m_session.DecoderDecodeHeader(&header, &m_param));
    if (status == MFX_ERR_NONE) status = CheckStep("DecoderQuery", m_session.DecoderQuery(&m_param, &m_param));
    if (status == MFX_ERR_NONE)
        status = CheckStep("DecoderQueryIOSurf", m_session.DecoderQueryIOSurf(&m_param, &request));
    if (status == MFX_ERR_NONE) status = AllocateSurfaces(request);
    if (status == MFX_ERR_NONE) status = CheckStep("DecoderInit", m_session.DecoderInit(&m_param));
    return status;
}

mfxStatus CKivIntelHWDecode::AllocateSurfaces(const mfxFrameAllocRequest& request) {
    const uint32_t pitch = AlignSide(request.Info.Width);
    const uint32_t height = AlignSide(request.Info.Height);
    const size_t luma = size_t{pitch} * height;
    const size_t size = luma * 3 / 2;
    if (size == 0 || pitch > UINT16_MAX) return CheckStep("surfaces", MFX_ERR_UNSUPPORTED);
    m_work.pixels.reset(new (std::nothrow) uint8_t[size * request.NumFrameSuggested]);
    if (!m_work.pixels) return CheckStep("surfaces", MFX_ERR_MEMORY_ALLOC);
    m_work.surfaces.resize(request.NumFrameSuggested);
    for (size_t i = 0; i < m_work.surfaces.size(); ++i) {
        mfxFrameSurface1& surface = m_work.surfaces[i];
        surface.Info = m_param.mfx.FrameInfo;
        surface.Data.Pitch = static_cast<mfxU16>(pitch);
        surface.Data.Y = m_work.pixels.get() + i * size;
        surface.Data.UV = surface.Data.Y + luma;
        surface.Data.V = surface.Data.UV + 1;
    }
    return MFX_ERR_NONE;
}

void CKivIntelHWDecode::Append(const KivAccessUnit& unit) {
    const std::span<const uint8_t> bytes = unit.bytes;
    m_left_ms = kKivHardwareWaitMs;
    m_overflows = m_input.DataLength > kLeastInput;
    if (m_overflows) return;
    m_input.TimeStamp = unit.time_stamp;
    std::copy_n(m_work.input.data() + m_input.DataOffset, m_input.DataLength, m_work.input.data());
    m_work.input.resize(
        std::max<size_t>({m_work.input.size(), m_input.DataLength + bytes.size(), kLeastInput}));
    std::ranges::copy(bytes, m_work.input.data() + m_input.DataLength);
    m_input.Data = m_work.input.data();
    m_input.MaxLength = static_cast<uint32_t>(m_work.input.size());
    m_input.DataOffset = 0;
    m_input.DataLength += static_cast<uint32_t>(bytes.size());
    m_input.DataFlag = MFX_BITSTREAM_COMPLETE_FRAME;  // else the picture waits for the next unit
}

// The runtime locks those that later pictures refer to.
mfxFrameSurface1* CKivIntelHWDecode::GetFreeSurface() {
    const auto free = std::ranges::find_if(m_work.surfaces, [this](const auto& surface) {
        return !surface.Data.Locked && std::ranges::count(m_given, &surface) == 0;
    });
    return free != m_work.surfaces.end() ? &*free : nullptr;
}

void CKivIntelHWDecode::Decode() {
    m_pictures.clear();
    m_given.clear();
    m_has_more = false;
    m_result = ZEL_E_FAIL;
    if (m_work.surfaces.empty()) return;
    const mfxStatus status = m_overflows ? MFX_ERR_NOT_ENOUGH_BUFFER : DecodeAll();
    if (status == MFX_ERR_NONE) {
        m_result = ZEL_S_OK;
        return;
    }
    KivLogEvery(30, 0, "CKivIntelHWDecode::DecodeFrame error reported by hw status = ", status, KivThis{this});
    m_session.SetFatalStatus(status);
    Close();
}

// Goes on until the runtime wants more than there is. Each call in which it takes nothing counts as a
// millisecond: by the clock, a machine that has slept would be taken for a runtime that hangs.
mfxStatus CKivIntelHWDecode::DecodeAll() {
    while (m_left_ms > 0) {
        const uint32_t left = m_input.DataLength;
        mfxFrameSurface1* picture = nullptr;
        mfxSyncPoint sync_point = nullptr;
        mfxStatus status = MFX_WRN_DEVICE_BUSY;
        mfxFrameSurface1* const work = GetFreeSurface();
        m_has_more = !work && !m_given.empty();
        if (m_has_more) return MFX_ERR_NONE;
        if (work) status = m_session.DecoderDecodeFrameAsync(&m_input, work, &picture, &sync_point);
        if (m_session.TakeFailure()) return MFX_ERR_UNKNOWN;

        const bool taken = m_input.DataLength < left;
        if (!taken) --m_left_ms;
        if (status == MFX_ERR_MORE_DATA) {
            if (!taken || m_input.DataLength == 0) return MFX_ERR_NONE;
        } else if (status < MFX_ERR_NONE && status != MFX_ERR_MORE_SURFACE) {
            return status;
        } else if (sync_point) {
            status = m_session.CoreSyncOperation(sync_point, kLongestSync);
            if (m_session.TakeFailure() || !picture) return MFX_ERR_UNKNOWN;
            if (status == MFX_WRN_IN_EXECUTION) return MFX_ERR_DEVICE_FAILED;
            if (status < MFX_ERR_NONE) return status;
            OnFrameDecoded(*picture);
        } else if (status == MFX_ERR_NONE) {
            return MFX_ERR_UNKNOWN;
        } else {
            KivLogThis(3, "CKivIntelHWDecode::DecodeFrame warn reported by hw status = ", status);
            if (!taken) WaitAMillisecond();
        }
    }
    return MFX_ERR_DEVICE_FAILED;
}

void CKivIntelHWDecode::OnFrameDecoded(const mfxFrameSurface1& surface) {
    const mfxFrameInfo& info = surface.Info;
    if (info.FourCC != MFX_FOURCC_NV12) {
        KivLogEvery(30, 1, "CKivIntelHWDecode::OnFrameDecoded DecodeType should be NV12", KivThis{this});
        return;
    }
    const uint32_t pitch = surface.Data.Pitch;
    const KivPictureView whole{
        zel::ZelNV12, pitch, info.Height, {surface.Data.Y, surface.Data.UV}, {pitch, pitch}};
    if (info.CropX + info.CropW > pitch || info.CropY + info.CropH > info.Height) return;
    KivLogThis(3, "CKivIntelHWDecode::OnFrameDecoded success.");
    m_pictures.push_back(KivCutPicture(whole, info.CropX, info.CropY, info.CropW, info.CropH));
    m_given.push_back(&surface);
}

}  // namespace torva
