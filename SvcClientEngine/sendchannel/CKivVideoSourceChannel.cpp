#include "CKivVideoSourceChannel.h"

#include <cstdio>

#include "KivLog.h"
#include "KivSourceTag.h"

namespace torva {

CKivVideoSourceChannel::CKivVideoSourceChannel(uint32_t source_id)
    : m_link(std::make_shared<CKivWeakLink<CKivVideoSourceChannel>>(this)),
      m_source(source_id),
      m_statistics(m_source),
      m_content(m_source),
      m_ai(m_source, m_store,
           [link = m_link](uint32_t type) {
               link->Call([=](CKivVideoSourceChannel& channel) { channel.m_content.OnModelsDetected(type); });
           }),
      m_encoder(m_source, *this),
      m_preparation(m_source, m_notifier),
      m_mask(m_source),
      m_switch(*this, m_own_work) {}

CKivVideoSourceChannel::~CKivVideoSourceChannel() {
    KivLog(3, "CKivVideoSourceChannel::~CKivVideoSourceChannel,begin [cid=", m_source.Identity().GetCallID());
    Uninitialize();
    KivLog(2, "CKivVideoSourceChannel::~CKivVideoSourceChannel [cid=", m_source.Identity().GetCallID());
}

KivResult CKivVideoSourceChannel::Initialize(uint32_t dwAppType, uint32_t eType) {
    if (m_initialized) return ZEL_E_PLATFORM;
    KivLogThis(3, "CKivVideoSourceChannel::Initialize begin, dwAppType=", dwAppType,
               ", sourceId=", GetSourceId(), ", eType=", eType);
    m_initialized = true;
    m_source.app_type = dwAppType;
    m_encoder.SetDataSink(dwAppType == 0 ? static_cast<IKivDataSink*>(&m_packer) : this);
    SetSourceType(static_cast<int32_t>(eType));
    KivLogThis(2, "CKivVideoSourceChannel::Initialize, m_pEncodeController = ",
               static_cast<const void*>(m_controller.Get()));
    m_preparation.Open(this);
    m_mask.Open();
    if (dwAppType == 0) {
        char name[64];
        std::snprintf(name, sizeof(name), m_source.IsSharing() ? "kivenc_s_%p" : "kivenc_%p",
                      static_cast<const void*>(this));
        if (const KivResult result = m_switch.Create(name); result != ZEL_S_OK) {
            KivLogThis(1, "CKivVideoSourceChannel::Initialize, create thread fails, result=", result);
            return result;
        }
    }
    const KivResult result = m_timer.ScheduleInThread(0, this, CKoTimeValue(0, 30000), 0);
    if (result != ZEL_S_OK) {
        KivLogThis(1, "CKivVideoSourceChannel::Initialize, Schedule Timer fails, ret=", result);
        return result;
    }
    KivLogThis(2, "CKivVideoSourceChannel::Initialize,dwAppType=", dwAppType, ", eType=", eType);
    return ZEL_S_OK;
}

// Whoever may still call is ended before what he uses.
void CKivVideoSourceChannel::Uninitialize() {
    KivLogThis(2, "CKivVideoSourceChannel::Uninitialize,begin");
    m_source.started = false;
    m_timer.Cancel(true);
    m_switch.Stop();
    if (m_controller) m_controller->SetEncodeControllerSink(nullptr);
    const std::lock_guard lock(m_encoder.Lock());
    m_packer.SetRecordSink(nullptr);
    m_encoder.ReleaseEncoder();
    m_preparation.Close();
    m_statistics.ReleaseEntity();
    KivLogThis(2, "CKivVideoSourceChannel::Uninitialize");
}

// The last reference can go anywhere: on the worker or the timer's thread, which the destructor waits for, and
// under a lock of the host's or of its RTP stack that one of them is waiting for.
void CKivVideoSourceChannel::OnLastRelease() {
    m_link->Cut();
    m_source.started = false;
    m_notifier.DropSink();
    m_transport.Drop();
    m_av_sync.Drop();
    if (m_own_work.Close(kKivLongestCallMs) == CKivCallGate::End::kIdle) {
        delete this;
    } else {
        m_left_to_timer = true;  // the last access: the timer may be faster
    }
}

KivResult CKivVideoSourceChannel::QueryInterface(const KivIid& iid, void** out) {
    return CPnUnknown::QueryInterface(iid == IKivVideoDeliverer::kIid ? IKivVideoSourceChannel::kIid : iid,
                                      out);
}

KivResult CKivVideoSourceChannel::SetSourceId(uint32_t source_id) {
    m_source.source_id = source_id;
    return ZEL_S_OK;
}

KivResult CKivVideoSourceChannel::DeliverImage(IKivVideoSample* sample) {
    if (sample) m_people.UpdatePeopleFocusRegions(sample);
    if (!m_source.started) return ZEL_S_OK;
    if (!sample) return ZEL_E_POINTER;
    if (!KivHasPlanes(sample)) return ZEL_E_INVALIDARG;
    if (m_source.app_type != 0 || !m_switch.HasWorker()) {
        const KivPtr<CKivVideoSourceChannel> self(this);  // the host may give back the last reference meanwhile
        return Try([&] { return InputMediaFrame(sample); });
    }
    const uint32_t count = m_statistics.OnDelivered();
    if (count % 900 == 1) KivLogThis(2, "CKivVideoSourceChannel::DeliverImage capture data delivered");
    const KivResult result = m_switch.Deliver(sample);
    if (count == 1) {
        KivLogThis(2, "[CheckPoint]", KivSourceTag(m_source.source_type),
                   "CKivVideoSourceChannel::DeliverImage first captured frame in the queue");
    }
    return result;
}

KivResult CKivVideoSourceChannel::StartSend() {
    return Answer([&] {
        const std::lock_guard lock(m_encoder.Lock());
        m_content.Start(m_preparation.GetLibrary());
        m_source.started = true;
        m_ai.Begin();
        m_source.av1_missing = false;
        m_preparation.ForgetSmallSource();
        m_requests.SetReasons(m_encoder.Param().Get().mode_num, KIV_KEY_FRAME_UNKNOWN);
        m_requests.ExpectKeyFrames();
        if (m_encoder.Get()) {
            m_encoder.Get()->EncodeKeyFrame(1, -1);
        } else if (const KivResult result = CreateEncoder(); result != ZEL_S_OK) {
            return result;
        }
        KivLogThis(2, "[CheckPoint]", KivSourceTag(m_source.source_type),
                   "CKivVideoSourceChannel::StartSend , m_bStartSend=", m_source.started.load(),
                   ", m_pEncoder=", static_cast<const void*>(m_encoder.Get()));
        return ZEL_S_OK;
    });
}

KivResult CKivVideoSourceChannel::StopSend() {
    return Answer([&] {
        {
            const std::lock_guard lock(m_encoder.Lock());
            m_source.started = false;
            m_encoder.ReleaseEncoder();
            m_time_stamps.Clear();
            m_statistics_time_stamp = m_share_time_stamp = 0;
        }
        m_switch.Flush();
        m_switch.ClearDropped();
        m_sending_buffer.Clear();
        m_statistics.Reset();
        m_top_stream.Set({});
        m_told.Use([](Told& told) {
            told.resolution.Forget();
            told.input_fps.Forget();
            told.max_fps.Forget();
        });
        m_ai.End();
        KivLogThis(2, "CKivVideoSourceChannel::StopSend m_bStartSend = ", m_source.started.load());
        return ZEL_S_OK;
    });
}

KivResult CKivVideoSourceChannel::SetNotifySink(IKivVideoSourceChannelNotifySink* sink) {
    if (!sink) return ZEL_E_POINTER;
    KivLogThis(2, "CKivVideoSourceChannel::SetNotifySink,pSink=", static_cast<const void*>(sink));
    return Try([&] {
        m_notifier.SetSink(sink);
        return ZEL_S_OK;
    });
}

KivResult CKivVideoSourceChannel::AttachInterface(uint32_t kind, void* object) {
    return Answer([&] {
        if (kind == KIV_INTERFACE_ENCODER) {
            const std::lock_guard lock(m_encoder.Lock());
            m_encoder.AttachEncoder(static_cast<IKivEncoder*>(object));
        } else if (kind == KIV_INTERFACE_ENCRYPTION) {
            KivLogThis(
                2, "CKivVideoSourceChannel::SetExternalEncrypt, pEncrypt=", static_cast<const void*>(object));
        }
        return ZEL_S_OK;
    });
}

KivResult CKivVideoSourceChannel::DetachInterface(uint32_t kind, void* object) {
    return Answer([&] {
        const std::lock_guard lock(m_encoder.Lock());
        if (kind == KIV_INTERFACE_ENCODER && object && object == m_encoder.Get()) {
            m_encoder.AttachEncoder(nullptr);
        }
        return ZEL_S_OK;
    });
}

KivResult CKivVideoSourceChannel::GetInterface(uint32_t kind, void** object) {
    if (!object) return ZEL_E_POINTER;
    const std::lock_guard lock(m_encoder.Lock());
    if (kind == KIV_INTERFACE_ENCODER) *object = m_encoder.Get();
    return ZEL_S_OK;
}

KivResult CKivVideoSourceChannel::EnableInterface(uint32_t kind) {
    if (kind == KIV_INTERFACE_ENCRYPTION) KivLogThis(2, "CKivVideoSourceChannel::EnableEncrypt,bEnable=", 1);
    return ZEL_S_OK;
}

KivResult CKivVideoSourceChannel::SetAVSyncSourceController(IKivAVSyncSourceController* controller) {
    KivLogThis(
        2, "CKivVideoSourceChannel::SetAVSyncSourceController,pSink=", static_cast<const void*>(controller));
    return Try([&] {
        m_av_sync.Set(controller);
        return ZEL_S_OK;
    });
}

KivResult CKivVideoSourceChannel::SetRTPChannel(IKivRtpChannel* channel) {
    KivPtr<IKivRtpChannel> before;  // goes after the lock
    const std::lock_guard lock(m_encoder.Lock());
    if (m_rtp_channel == channel) return ZEL_S_OK;
    before = std::exchange(m_rtp_channel, KivPtr(channel));
    m_packer.SetRecordSink(channel);
    m_new_param = true;  // the new one hears of the codecs before its first picture
    m_requests.ExpectKeyFrames();
    return ZEL_S_OK;
}

KivResult CKivVideoSourceChannel::InitZelConfig(uint32_t call_id, uint32_t session_type, uint32_t direction) {
    KivLogThis(2, "torva::CKivVideoSourceChannel::InitZelConfig, callId=", call_id,
               ", sessionType=", session_type, ", dir=", direction, " [cid=", m_source.Identity().GetCallID());
    return Try([&] {
        if (m_store.InitZelConfig(call_id, static_cast<zel::ZelSessionType>(session_type)) != 0)
            return ZEL_E_FAIL;
        return m_controller ? m_controller->InitZelConfig(call_id, session_type, direction) : ZEL_S_OK;
    });
}

KivResult CKivVideoSourceChannel::AppendVideoDeliverer(IKivVideoDeliverer* deliverer) {
    return m_consumers.AppendVideoDeliverer(deliverer);
}

KivResult CKivVideoSourceChannel::RemoveVideoDeliverer(IKivVideoDeliverer* deliverer) {
    return m_consumers.RemoveVideoDeliverer(deliverer);
}

KivResult CKivVideoSourceChannel::ForEachVideoDeliverer(KivDelivererCallback callback, void* context) {
    return m_consumers.ForEachVideoDeliverer(callback, context);
}

KivResult CKivVideoSourceChannel::ConfigVideoDeliverInterval(IKivVideoDeliverer* deliverer,
                                                             uint32_t interval_ms) {
    return m_consumers.ConfigVideoDeliverInterval(deliverer, interval_ms);
}

}  // namespace torva
