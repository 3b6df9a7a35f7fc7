#include "CKivEngineImp.h"

#include <algorithm>

#include "KivCatchNoMemory.h"
#include "KivLog.h"
#include "KivStartup.h"
#include "KivUplinkStat.h"

namespace torva {

CKivEngineImp::CKivEngineImp() {
    KivLogThis(2, "CKivEngineImp::CKivEngineImp(),begin.");
    KivLog(2, "CKivEngineImp::Initialize");
    KivLogThis(2, "CKivEngineImp::CKivEngineImp(),end.");
}

// The references that Create... gave to hosts who destroyed nothing go here.
CKivEngineImp::~CKivEngineImp() {
    KivLog(2, "CKivEngineImp::Uninitialize begin.");
    for (const auto& channel : m_sources.RemoveAll()) channel->Release();
    for (const auto& channel : m_listeners.RemoveAll()) channel->Release();
    KivLog(2, "CKivEngineImp::Uninitialize end");
}

KivResult CKivEngineImp::GetVersion(uint32_t* major, uint32_t* minor) {
    if (!major || !minor) return ZEL_E_INVALIDARG;
    *major = 3;
    *minor = 0;
    return ZEL_S_OK;
}

KivResult CKivEngineImp::SetEngineSink(void* sink) {
    if (!sink) return ZEL_E_INVALIDARG;
    m_sink = sink;
    return ZEL_S_OK;
}

KivResult CKivEngineImp::SetEngineFlag(bool flag) {
    m_flag = flag;
    return ZEL_S_OK;
}

KivResult CKivEngineImp::SetEngineContext(void* context) {
    m_context = context;
    return ZEL_S_OK;
}

KivResult CKivEngineImp::CreateVideoListenChannel(uint32_t source_id, uint32_t thread_mode, uint32_t video_type,
                                                  uint32_t codec_type, uint32_t,
                                                  IKivVideoSampleAllocator* allocator,
                                                  IKivVideoListenChannel** out) {
    if (!out) return ZEL_E_POINTER;
    if (KivPtr<CKivVideoListenChannel> existing = m_listeners.Find(source_id)) {
        KivLogThis(2, "CKivEngineImp::CreateVideoListenChannel, channel existed already,dwSSRC=", source_id,
                   ",lctm=", thread_mode, ",type=", video_type);
        *out = existing.Detach();
        return ZEL_S_OK;
    }
    *out = nullptr;
    return KivCatchNoMemory(ZEL_E_FAIL, [&] {
        KivPtr<IKivVideoSampleAllocator> pool = KivChooseSamplePool(allocator);
        if (!pool) return ZEL_E_FAIL;
        const KivPtr channel(new CKivVideoListenChannel(source_id, std::move(pool)));
        const KivResult result = channel->Initialize(video_type, codec_type, thread_mode);
        if (result != ZEL_S_OK) {
            KivLogThis(
                0, "CKivEngineImp::CreateVideoListenChannel,pListenChannel->Initialize failed,lret=", result);
            return ZEL_E_FAIL;
        }
        *out = m_listeners.Add(source_id, channel).Detach();
        KivLog(2, "CKivEngineImp::CreateVideoListenChannel end,ssrc_id=", source_id);
        return ZEL_S_OK;
    });
}

KivResult CKivEngineImp::DestroyVideoListenChannel(uint32_t source_id) {
    KivLogThis(2, "DestroyVideoListenChannel begins,dwSSRC=", source_id);
    if (const KivPtr<CKivVideoListenChannel> channel = m_listeners.Remove(source_id)) {
        channel->Release();
    } else {
        KivLogThis(2, "CKivEngineImp::DestroyVideoListenChannel,no listen channel exist,dwSSRC=", source_id);
    }
    return ZEL_S_OK;
}

KivResult CKivEngineImp::CreateVideoSourceChannel(uint32_t source_id, uint32_t app_type, uint32_t type,
                                                  IKivVideoTransport* transport, IKivVideoSourceChannel** out) {
    if (!out) return ZEL_E_POINTER;
    if (KivPtr<CKivVideoSourceChannel> existing = m_sources.Find(source_id)) {
        KivLog(2, "CKivEngineImp::CreateVideoSourceChannel,AddRef, ssrc_id=", source_id);
        *out = existing.Detach();
        return ZEL_S_OK;
    }
    return KivCatchNoMemory(ZEL_E_FAIL, [&] {
        const KivPtr channel(new CKivVideoSourceChannel(source_id));
        if (channel->Initialize(app_type, type) != ZEL_S_OK) return ZEL_E_FAIL;
        channel->SetTransport(transport);
        KivLog(2, "CKivVideoSourceChannel::SetVideoTransport,pTransport=", static_cast<const void*>(transport),
               " [this=", static_cast<const void*>(channel.Get()), "]");
        *out = m_sources.Add(source_id, channel).Detach();
        KivLog(2, "CKivEngineImp::AddSourceChannel end, ssrc_id=", source_id,
               ",pTransport=", static_cast<const void*>(transport));
        return ZEL_S_OK;
    });
}

KivResult CKivEngineImp::DestroyVideoSourceChannel(uint32_t source_id) {
    const KivPtr<CKivVideoSourceChannel> channel = m_sources.Remove(source_id);
    if (!channel) return ZEL_E_FAIL;
    channel->Release();
    return ZEL_S_OK;
}

// Nothing when the number has no channel.
template <class Function>
std::optional<KivResult> CKivEngineImp::CallSource(uint32_t source_id, Function function) {
    std::optional<KivResult> result;
    m_sources.Call(source_id, [&](CKivVideoSourceChannel& channel) { result = function(channel); });
    return result;
}

KivResult CKivEngineImp::UpdateUpLinkStat(uint32_t source_id, const uint32_t words[4]) {
    if (!words) return ZEL_E_INVALIDARG;
    KivUplinkStat statistics{};
    std::copy_n(words, std::size(statistics.host_words), statistics.host_words);
    return CallSource(source_id, [&](auto& channel) { return channel.UpdateUpLinkStat(&statistics, 1); })
        .value_or(ZEL_E_FAIL);
}

KivResult CKivEngineImp::HandleKeyFrameLost(uint32_t source_id) {
    const auto result = CallSource(source_id, [](auto& channel) { return channel.HandleKeyFrameLost(); });
    if (!result) {
        KivLogEvery(30, 1, "CKivEngineImp::HandleKeyFrameLost(ssrc=", source_id,
                    "), received key frame reqest, but no source channel.");
        return ZEL_E_FAIL;
    }
    if (*result == ZEL_S_OK) {
        KivLog(2, "CKivEngineImp::HandleKeyFrameLost SUCCEEDED.");
    } else {
        KivLogEvery(30, 0, "CKivEngineImp::HandleKeyFrameLost Fail, lret=", *result);
    }
    return *result;
}

KivResult CKivEngineImp::RequestIndication(uint32_t source_id, uint32_t type, const void* data) {
    const auto result = CallSource(source_id, [&](auto& channel) {
        return type == KIV_REQUEST_LTR_RECOVERY
                   ? channel.HandleLTRrecoveryRequest(static_cast<const uint8_t*>(data))
                   : ZEL_S_OK;
    });
    if (!result) {
        KivLogEvery(30, 1, "CKivEngineImp::RequestIndication(ssrc=", source_id,
                    "), received request, but no source channel.");
        return ZEL_E_FAIL;
    }
    if (*result != ZEL_S_OK) {
        KivLogEvery(30, 0, "CKivEngineImp::RequestIndication Fail, type=", type, "lret=", *result);
    }
    return *result;
}

KivResult CKivEngineImp::FeedbackIndication(uint32_t source_id, uint32_t type, const void* data) {
    const auto result = CallSource(source_id, [&](auto& channel) {
        switch (type) {
            case KIV_FEEDBACK_LTR_MARKING:
                return channel.HandleLTRMarkingFeedback(static_cast<const uint8_t*>(data));
            case KIV_FEEDBACK_TO_ENCODER:
                return channel.HandleEncoderFeedback(data);
            default:
                return ZEL_S_OK;
        }
    });
    if (!result) {
        KivLogEvery(30, 1, "CKivEngineImp::FeedbackIndication(ssrc=", source_id,
                    "), received feedback, but no source channel.");
        return ZEL_E_FAIL;
    }
    if (*result != ZEL_S_OK) {
        KivLogEvery(30, 0, "CKivEngineImp::FeedbackIndication Fail, type=", type, "lret=", *result);
    }
    return *result;
}

KivResult CKivEngineImp::InitZelConfig(uint32_t call_id, int32_t session_type, int32_t direction) {
    KivLogThis(2, "torva::CKivEngineImp::InitZelConfig, callId=", call_id, ", sessionType=", session_type,
               ", dir=", direction);
    return m_store.InitZelConfig(call_id, static_cast<zel::ZelSessionType>(session_type)) == 0 ? ZEL_S_OK
                                                                                               : ZEL_E_FAIL;
}

}  // namespace torva
