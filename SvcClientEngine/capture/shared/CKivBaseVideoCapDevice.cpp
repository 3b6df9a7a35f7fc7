#include "CKivBaseVideoCapDevice.h"

#include <algorithm>
#include <new>
#include <system_error>
#include <utility>

#include "CKivCallGate.h"
#include "CKivLateRelease.h"
#include "KivCatchNoMemory.h"
#include "KivComScope.h"
#include "KivDriverCall.h"
#include "KivLasting.h"
#include "KivLog.h"
#include "KivMediaUtil.h"
#include "KoTimedWait.h"

namespace torva {

namespace {

constexpr uint32_t kSettingsGroup = 5;
constexpr uint32_t kLongestText = 4095;
constexpr uint64_t kAnswerLimit = 1'000'000;  // microseconds
constexpr uint64_t kKeptHours = 30 * 24;
constexpr int32_t kNoShutter = -1;

bool IsFresh(const KivCameraCapabilityRecord& record, uint64_t now) {
    return record.timestamp > now || now - record.timestamp < kKeptHours;
}

struct Cameras {
    std::mutex mutex;
    std::condition_variable last_ended;
    uint32_t count = 0;     // guarded by mutex, like the next
    uint64_t end_time = 0;  // ms: when the last one went
};
Cameras& GetCameras() {
    static KivLasting<Cameras> cameras;
    return *cameras;
}

// The utility library's thread may still be on its way out of the last camera's end. To be asked only right
// behind that: later it may be busy with the host's work, or gone with the process.
bool IsUtilityThreadThrough() {
    AKoThread* const thread = GetThread(0);
    const CKoTimeValue limit = CKoTimeValue::FromMicroseconds(kKivLongestCallMs * 1000);
    return !thread || KivCatchNoMemory(false, [&] {
        return KoGetEventQueue(thread)->SendEvent(new CKoInvokeEvent([] {}), &limit) == ZEL_S_OK;
    });
}

KivResult Pick(const KivCameraCapabilities& capabilities, int32_t index, KivCameraCapability* capability) {
    if (static_cast<size_t>(index) >= capabilities.size()) return ZEL_E_PLATFORM;
    *capability = capabilities[index];
    return ZEL_S_OK;
}

}  // namespace

KivCameraInUse::KivCameraInUse() {
    Cameras& cameras = GetCameras();
    std::lock_guard lock(cameras.mutex);
    ++cameras.count;
}

KivCameraInUse::~KivCameraInUse() {
    Cameras& cameras = GetCameras();
    std::lock_guard lock(cameras.mutex);
    if (--cameras.count != 0) return;
    cameras.end_time = KivNowMs();
    cameras.last_ended.notify_all();
}

CKivBaseVideoCapDevice::CKivBaseVideoCapDevice(const Kind& kind) : m_kind(kind) {
    m_store.SetCallId(0);  // cameras belong to no call
}

void KivAwaitLastCamera() {
    Cameras& cameras = GetCameras();
    std::unique_lock lock(cameras.mutex);
    KoTimedWait(cameras.last_ended, lock, kKivLongestCallMs * 1000, [&] { return cameras.count == 0; });
    const uint32_t left = cameras.count;
    const bool just_ended = KivNowMs() - cameras.end_time < kKivLongestCallMs;
    lock.unlock();
    if (left == 0 && (!just_ended || IsUtilityThreadThrough())) return;
    KivLog(1, "KivAwaitLastCamera(), cameras left: ", left);
    KivStayLoaded();
}

KivResult CKivBaseVideoCapDevice::GetCapCapabilities(int32_t index, KivCameraCapability* capability) {
    if (!capability || index < 0) return ZEL_E_INVALIDARG;
    const KivWString key = GetUniqueNameString();
    if (key.empty()) return ZEL_E_INVALIDARG;
    CCameraCapabilityCache& cache = m_kind.cache();
    KivCameraCapabilities capabilities;
    if (cache.getCapability(key, &capabilities) && !capabilities.empty()) {
        bool kept = false;
        if (cache.getCacheFlag(key, &kept) && !kept)
            cache.setCacheFlag(key, SetCapabilityToClient(capabilities));
        return Pick(capabilities, index, capability);
    }
    KivResult result = ZEL_S_OK;
    if (!PollQuery(key, &result)) return ZEL_E_VIDEO_CAMERA_QUERY;
    if (cache.getCapability(key, &capabilities) && !capabilities.empty())
        return Pick(capabilities, index, capability);
    return result != ZEL_S_OK ? result : ZEL_E_VIDEO_CAMERA;
}

// Starts the reading, once for each camera unless it fails. False: it is under way.
bool CKivBaseVideoCapDevice::PollQuery(const KivWString& key, KivResult* result) {
    std::lock_guard lock(m_query_mutex);
    if (m_may_query && !m_query.valid()) {
        try {
            // The task may never be collected, and then keeps what it was given: so it empties this.
            auto own = std::make_unique<CKivLateRelease>(this);
            m_query = std::async(std::launch::async, [this, key, own = std::move(own)]() mutable {
                const KivResult found = QueryFormats(key);
                own.reset();
                return found;
            });
        } catch (const std::system_error&) {
            *result = ZEL_E_OUTOFMEMORY;
            return true;
        }
        m_may_query = false;
    }
    if (!m_query.valid()) return true;
    if (m_query.wait_for(std::chrono::seconds(0)) != std::future_status::ready) {
        KivLogThis(2, m_kind.name, "::GetCapCapabilities() async");
        return false;
    }
    *result = m_query.get();
    m_may_query = *result != ZEL_S_OK;
    KivLogThis(2, m_kind.name, "::GetCapCapabilities() future ready, ret=", *result);
    return true;
}

void CKivBaseVideoCapDevice::WaitForQuery() {
    std::lock_guard lock(m_query_mutex);
    if (!m_query.valid()) return;
    KivLogThis(2, m_kind.name, "::Uninit() waiting future begin");
    m_query.wait();
    KivLogThis(2, m_kind.name, "::Uninit() waiting future end");
}

// On a thread of its own.
KivResult CKivBaseVideoCapDevice::QueryFormats(const KivWString& key) {
    const KivComScope com(COINIT_MULTITHREADED);
    KivLogThis(2, m_kind.name, "::InitCapCapability() begin.");
    const DWORD begin = GetTickCount();
    KivCameraCapabilities capabilities;
    KivResult result = ZEL_S_OK;
    try {
        if (!m_kind.cache().getCapability(key, &capabilities) || capabilities.empty())
            result = ReadCamera(key, &capabilities);
    } catch (const std::bad_alloc&) {
        result = ZEL_E_OUTOFMEMORY;
    }
    if (result == ZEL_S_OK || m_kind.counts_failures) {
        const DWORD elapsed = GetTickCount() - begin;
        const uint32_t longest = m_query_ms;
        m_query_ms = longest == UINT32_MAX ? elapsed : std::max<uint32_t>(longest, elapsed);
    }
    if (result == ZEL_S_OK) TraceFormats(capabilities);
    NotifyCapQueryResult(result);
    KivLogThis(2, m_kind.name, "::InitCapCapability() end.");
    return result;
}

// From the host, else from the camera itself.
KivResult CKivBaseVideoCapDevice::ReadCamera(const KivWString& key, KivCameraCapabilities* capabilities) {
    CCameraCapabilityCache& cache = m_kind.cache();
    const uint64_t now = KivHoursSince1970();
    KivCameraCapabilityRecord record;
    const KivResult read = GetCapabilityFromClient(&record);
    if (read == ZEL_S_OK && IsFresh(record, now)) {
        *capabilities = record.capabilities;
        cache.setCapability(key, *capabilities, true);
        if (!capabilities->empty()) return ZEL_S_OK;
    } else {
        KivLogThis(1, m_kind.aged, read, ", now=", now, ", record.timestamp=", record.timestamp);
    }
    Formats formats;
    const KivResult result = ReadFormats(&formats);
    *capabilities = formats.capabilities;
    if (result != ZEL_S_OK && !m_kind.counts_failures) return result;
    // The host comes first. From the cache he would be given a list that doesn't last, too.
    const bool kept = SetCapabilityToClient(formats.lasting ? *capabilities : KivCameraCapabilities());
    if (result == ZEL_S_OK) cache.setCapability(key, *capabilities, kept);
    return result;
}

int32_t CKivBaseVideoCapDevice::GetShutter() {
    if (!HasShutter()) return kNoShutter;
    const timer_fact<low_tick_policy> clock;
    const int32_t shutter = ReadShutter();
    const int64_t elapsed = clock.elapsed_mills();
    if (elapsed > 1000) KivLogThis(1, m_kind.name, "::GetShutter cost much time, time=", elapsed);
    return shutter;
}

KivResult CKivBaseVideoCapDevice::SetDeviceSink(IKivVideoCapDeviceSink* sink) {
    m_sink.Set(sink);
    return ZEL_S_OK;
}

KivResult CKivBaseVideoCapDevice::SetCapabilities(const std::string& key, const char* text, int32_t length) {
    KivLogThis(2, "CKivBaseVideoCapDevice::SetCapabilities() key, key=", key, ", iLen=", length);
    if (length < 0 || (!text && length != 0)) return ZEL_E_INVALIDARG;
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
        const std::string own_key = GetUniqueKey();
        const bool own = key == own_key;
        if (!own) {
            KivLogThis(1, "CKivBaseVideoCapDevice::SetCapabilities() uniqueKey changed, uniqueKey=", own_key,
                       ", key=", key);
        }
        std::lock_guard lock(m_mutex);
        if (own) m_answer.assign(text ? text : "", length);
        m_has_answer = true;  // of another camera too: then none will come for this one
        m_answered.notify_all();
        return own ? ZEL_S_OK : ZEL_E_PLATFORM;
    });
}

std::string CKivBaseVideoCapDevice::GetUniqueKey() {
    return m_kind.key_prefix + KivWStringToString(GetUniqueNameString());
}

// "0X" and the four characters behind the first "vid_" of the name.
std::string CKivBaseVideoCapDevice::GetVendorId() {
    const std::string name = KivWStringToString(GetUniqueNameString());
    std::lock_guard lock(m_mutex);
    if (!m_vendor_id.empty()) return m_vendor_id;
    const size_t found = name.find("vid_");
    if (found == std::string::npos || found + 8 >= name.size()) return "";
    m_vendor_id = "0x" + name.substr(found + 4, 4);
    for (char& letter : m_vendor_id) {
        if (letter >= 'a' && letter <= 'z') letter -= 'a' - 'A';
    }
    KivLogThis(2, "CKivBaseVideoCapDevice::GetVendorId(), m_vendorId=", m_vendor_id);
    return m_vendor_id;
}

bool CKivBaseVideoCapDevice::SetCapabilityToClient(const KivCameraCapabilities& capabilities) {
    const std::string key = GetUniqueKey();
    return m_sink.Call([&](IKivVideoCapDeviceSink& sink) {
        KivLogThis(2, "CKivBaseVideoCapDevice::SetCapabilityToClient() begin.");
        const std::string text = KivWriteCapabilities({KivHoursSince1970(), capabilities});
        sink.SetCapability(key.data(), static_cast<uint32_t>(key.size()), text.data(),
                           static_cast<uint32_t>(text.size()));
        KivLogThis(2, "CKivBaseVideoCapDevice::SetCapabilityToClient() end key=", key);
    });
}

// The host answers by SetCapabilities or through the configuration store.
KivResult CKivBaseVideoCapDevice::GetCapabilityFromClient(KivCameraCapabilityRecord* record) {
    const std::string key = GetUniqueKey();
    {
        std::lock_guard lock(m_mutex);
        m_has_answer = false;
    }
    // What the store has already comes inside this call.
    m_store.SubscribeConfig(
        key,
        [this, key](const zelStore::ZelConfigEvent& event) {
            const std::string text = event.value.ToString();
            SetCapabilities(key, text.data(), static_cast<int32_t>(text.size()));
        },
        kSettingsGroup, nullptr, true);
    const bool asked = m_sink.Call([&](IKivVideoCapDeviceSink& sink) {
        KivLogThis(2, "CKivBaseVideoCapDevice::GetCapabilityFromClient() begin.");
        sink.GetCapability(key.data(), static_cast<uint32_t>(key.size()), kLongestText);
    });
    if (asked) {
        std::unique_lock lock(m_mutex);
        KoTimedWait(m_answered, lock, kAnswerLimit, [&] { return m_has_answer; });
    }
    m_store.UnsubscribeConfig(key, kSettingsGroup);
    if (!asked) return ZEL_E_PLATFORM;
    KivLogThis(2, "CKivBaseVideoCapDevice::GetCapabilityFromClient() success.");

    std::lock_guard lock(m_mutex);
    if (KivReadCapabilities(m_answer, record)) return ZEL_S_OK;
    KivLogThis(1, "CKivBaseVideoCapDevice::GetCapabilityFromClient() unmarshal failed, key=", key,
               " value=", m_answer);
    return ZEL_E_PLATFORM;
}

void CKivBaseVideoCapDevice::NotifyCapQueryResult(KivResult result) {
    m_sink.Call([&](IKivVideoCapDeviceSink& sink) { sink.OnCapQueryResult(result); });
}

bool KivIsShutterVendor(const std::string& vendor_id) {
    const ConfigData setting =
        zelStore::ZelConfigHelper().GetZelConfig("CameraShutterVendorId", kSettingsGroup);
    return vendor_id == (setting.IsValid() ? setting.ToString() : "0X046D");
}

}  // namespace torva
