/*
 * Serves the host's transcoder interface by keeping settings and passing calls on to the current
 * run. A call takes its own shared reference to the run under the mutex and then works without the
 * lock. So Uninit, from another thread or from inside a sink call, can take the run away while the
 * call still finishes on it. Settings outlive runs: those made before Init go into the next start.
 */
#include "CKivTranscoder.h"

#include <algorithm>
#include <utility>

#include "KivCatchNoMemory.h"
#include "KivLog.h"
#include "KivOptionValue.h"

namespace torva {

uint32_t CKivTranscoder::AddRef() {
    KivLogThis(2, "CKivTranscoder::AddRef");
    return CPnUnknown::AddRef();
}

uint32_t CKivTranscoder::Release() {
    // The log line comes first, as the base call may delete this object.
    KivLogThis(2, "CKivTranscoder::Release");
    return CPnUnknown::Release();
}

CKivTranscoder::Run CKivTranscoder::GetRun() {
    const std::lock_guard lock(m_mutex);
    return m_run;
}

// The former run goes back to the caller, so its destructor, which stops channels, does not run
// under m_mutex.
CKivTranscoder::Run CKivTranscoder::Replace(Run run) {
    const std::lock_guard lock(m_mutex);
    std::swap(m_run, run);
    return run;
}

KivResult CKivTranscoder::Init(const KivTranscoderParam* param, IKivTranscoderSink* sink) {
    if (!param || param->stream_count < 1 || param->stream_count > kMaxSourceOutputs) return ZEL_E_INVALIDARG;
    // The old run ends before the new one starts, so an Init that fails in Start leaves no run.
    // Bad arguments return above and leave the old run alone.
    Uninit();
    KivTranscoderSettings settings;
    {
        const std::lock_guard lock(m_mutex);
        settings = m_settings;
    }
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
        auto run = std::make_shared<CTranscoderRun>(this, *param);
        const KivResult result = run->Start(m_tools, settings, sink);
        // Only a run that has started becomes visible to other calls; one that failed goes with
        // the local pointer.
        if (result == ZEL_S_OK) Replace(std::move(run));
        return result;
    });
}

KivResult CKivTranscoder::Uninit() {
    // End detaches the host now, while the run itself lasts until the last call that shares it
    // returns.
    if (const Run run = Replace(nullptr)) run->End();
    return ZEL_S_OK;
}

KivResult CKivTranscoder::AddInputStream(uint32_t stream_id, uint32_t type) {
    if (const Run run = GetRun()) {
        return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] { return run->AddInputStream(stream_id, type); });
    }
    KivLogThis(
        0, "CKivTranscoder::AddInputStream AddVideoStream to video composite failed streamID = ", stream_id);
    return ZEL_E_FAIL;
}

KivResult CKivTranscoder::RemoveInputStream(uint32_t stream_id) {
    if (const Run run = GetRun()) return run->RemoveInputStream(stream_id);
    KivLogThis(2, "CKivTranscoder::RemoveInputStream,no deliver exist, streamId=", stream_id);
    return ZEL_E_FAIL;
}

KivResult CKivTranscoder::FrameDataIndication(uint32_t stream_id, const KivVideoFormat* format,
                                              const uint8_t* data, uint32_t length, uint32_t flags) {
    if (!format || !data) return ZEL_E_INVALIDARG;
    const KivVideoFormat own = *format;
    const Run run = GetRun();
    // Without a run encoded units fail, while pictures and unknown types are accepted and dropped.
    if (!run) return IsEncodedType(own.video_type) ? ZEL_E_POINTER : ZEL_S_OK;
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
        // The request goes ahead of the input, so it is already in place when the picture reaches
        // the encoder. It counts for unknown types too, though their data is dropped below.
        if ((flags & 1) != 0) run->ForceKeyFrame();
        if (IsEncodedType(own.video_type)) return run->TakeUnit(stream_id, own, data, length, flags);
        return IsPictureType(own.video_type) ? run->TakePicture(stream_id, own, data, length) : ZEL_S_OK;
    });
}

KivResult CKivTranscoder::Process(uint32_t timestamp, const uint32_t* stream_ids, uint32_t count) {
    if (!stream_ids) return ZEL_E_INVALIDARG;
    const Run run = GetRun();
    return run ? run->Process(timestamp, stream_ids, count) : ZEL_E_POINTER;
}

KivResult CKivTranscoder::OnEncodedUnit(const KivVideoFormat* format, const uint8_t* data, uint32_t length,
                                        uint32_t flags) {
    const Run run = GetRun();
    if (!run) return ZEL_S_OK;
    const KivResult result = run->Output().OnEncodedUnit(format, data, length, flags);
    // Earlier units may wait even if this one could not be queued, so handing out does not depend
    // on the result. The local reference keeps the run alive if the host ends the transcoder in
    // its sink.
    run->Output().HandOut();
    return result;
}

KivResult CKivTranscoder::GetDefaultConfig(KivTranscoderParam* param) {
    if (!param) return ZEL_E_POINTER;
    param->layout.compose_mode = KIV_COMPOSE_PASS_THROUGH;
    param->layout.single_layout = KIV_SINGLE_LAYOUT_FITTED;
    // The count is the caller's, so it is capped at the size of the array. Streams with a codec
    // type of 2 or more stay as they are: with types 0, 1 and 2 the first two get defaults and the
    // third keeps its values.
    for (uint32_t i = 0; i < std::min(param->stream_count, kMaxSourceOutputs); ++i) {
        KivSourceOutput& stream = param->streams[i];
        if (stream.codec_type >= 2) continue;
        stream.width = 176;
        stream.height = 144;
        stream.frame_rate = 30;
        stream.profile = stream.level = 0;
        stream.key_frame_interval = 0;
        stream.rc_mode = 2;
        stream.bitrate = 64000;
    }
    return ZEL_S_OK;
}

KivResult CKivTranscoder::GetStatistics(KivTranscoderStatistics* statistics) {
    if (!statistics) return ZEL_E_INVALIDARG;
    statistics->stream_count = 0;
    return ZEL_S_OK;
}

KivResult CKivTranscoder::SetOption(uint32_t option, const void* value) {
    if (!value) return ZEL_E_INVALIDARG;
    // The option decides how many bytes are read through the pointer: one for the first, two for
    // the second. Other options succeed without effect.
    switch (option) {
        case TRASCODER_OPTION_HW_ENC:
            return SetHardware(As<uint8_t>(value) != 0);
        case TRASCODER_OPTION_MULTI_THREAD:
            return SetEncoderThreads(As<uint16_t>(value));
        default:
            return ZEL_S_OK;
    }
}

KivResult CKivTranscoder::SetHardware(bool hardware) {
    // Without a hardware encoder the request turns into software and still succeeds.
    hardware = hardware && m_tools.has_hardware_encoder();
    KivLogThis(2, "CKivTranscoder::SetOption(TRASCODER_OPTION_HW_ENC) hw enc = ", hardware);
    KivTranscoderSettings settings;
    {
        const std::lock_guard lock(m_mutex);
        m_settings.hardware = hardware;
        // Copied under the same lock as the change, so both settings are of one moment. The run is
        // called after the lock is gone, since m_mutex is a leaf.
        settings = m_settings;
    }
    const Run run = GetRun();
    if (!run) return ZEL_S_OK;
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] { return run->SetHardware(settings); });
}

KivResult CKivTranscoder::SetEncoderThreads(uint16_t threads) {
    KivLogThis(2, "CKivTranscoder::SetOption(TRASCODER_OPTION_MULTI_THREAD) m_iMultipleThreadIdc = ", threads);
    {
        const std::lock_guard lock(m_mutex);
        m_settings.encoder_threads = threads;
    }
    const Run run = GetRun();
    return run ? run->SetEncoderThreads(threads) : ZEL_S_OK;
}

KivResult CKivTranscoderEngine::GetVersion(uint32_t* major, uint32_t* minor) {
    if (!major || !minor) return ZEL_E_INVALIDARG;
    *major = 1;
    *minor = 0;
    return ZEL_S_OK;
}

KivResult CKivTranscoderEngine::CreateTranscoder(IKivTranscoder** out) {
    if (!out) return ZEL_E_POINTER;
    *out = nullptr;
    // If memory runs out the caller's pointer stays null, as set above. On success Detach leaves
    // the reference to the caller, who has to release it.
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
        *out = KivPtr<IKivTranscoder>(new CKivTranscoder(m_tools)).Detach();
        KivLog(2, "CKivTranscoderEngine::CreateTranscoder end,pTranscoder=", static_cast<const void*>(*out));
        return ZEL_S_OK;
    });
}

}  // namespace torva
