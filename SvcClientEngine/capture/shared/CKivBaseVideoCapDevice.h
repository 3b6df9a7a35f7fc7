#pragma once

#include <atomic>
#include <condition_variable>
#include <future>
#include <optional>

#include "CCameraCapabilityCache.h"
#include "CKivHostLink.h"
#include "CPnUnknown.h"
#include "IKivVideoCapDevice.h"
#include "ZelConfigHelper.h"

namespace torva {

// The cameras of one vendor have a privacy shutter that they tell of; the setting names it, as "0X046D".
bool KivIsShutterVendor(const std::string& vendor_id);

// A camera, or who may still be called for one: the engine's end waits for them, as a host may unload it then.
struct KivCameraInUse {
    KivCameraInUse();
    ~KivCameraInUse();
    KivCameraInUse(const KivCameraInUse&) = delete;
};

// What the cameras of both systems have in common. Their lists of formats are slow to get, so they are read
// once for the process, on a thread of their own, and kept by the host for thirty days.
//
// The reading holds a reference and gives it back on the utility library's own thread; so no camera ends while
// it is read, nor on the thread that reads.
class CKivBaseVideoCapDevice : public CPnUnknown<IKivVideoCapDevice> {
public:
    KivResult GetCapCapabilities(int32_t index, KivCameraCapability* capability) override;
    KivResult Reserved13() override { return ZEL_E_NOTIMPL; }
    KivResult Reserved14() override { return ZEL_E_NOTIMPL; }
    int32_t GetShutter() override;  // waits for the driver
    bool HasShutter() { return KivIsShutterVendor(GetVendorId()); }
    uint32_t GetCapQueryTime() override { return m_query_ms; }
    KivResult QueryCapDevice(uint32_t, IKivVideoCapDevice**) override { return ZEL_E_PLATFORM; }
    void AddCapDevice(uint32_t, IKivVideoCapDevice*) override {}
    uint32_t GetVideoCapFramework() override { return 0; }
    void SetVideoCapFramework(uint32_t) override {}
    KivResult SelectCaptureFormat(uint32_t, const KivVideoFormat*, KivVideoFormat*) override {
        return ZEL_E_PLATFORM;
    }
    KivResult SetDeviceSink(IKivVideoCapDeviceSink* sink) override;
    KivResult SetCapabilities(const std::string& key, const char* text, int32_t length) override;

protected:
    struct Kind {
        const char* name;        // the class, which begins the log lines
        const char* aged;        // the log line about a list that is too old, up to the result
        const char* key_prefix;  // of the host's settings
        CCameraCapabilityCache& (*cache)();
        bool counts_failures;  // also a failed reading leaves a list, an empty one, and its time
    };
    struct Formats {
        KivCameraCapabilities capabilities;
        bool lasting = true;  // false: the next run asks the camera again
    };

    explicit CKivBaseVideoCapDevice(const Kind& kind);
    ~CKivBaseVideoCapDevice() override = default;  // waits for a reading's last steps
    void WaitForQuery();                           // the same, told in the log

    // Any thread may call these; the names stay the same as long as the camera is known.
    virtual KivWString GetUniqueNameString() = 0;  // whole; empty: it has none
    virtual KivResult ReadFormats(Formats* formats) = 0;
    virtual void TraceFormats(const KivCameraCapabilities&) {}
    virtual int32_t ReadShutter() = 0;  // as GetShutter; only asked of those cameras that can tell

private:
    KivResult QueryFormats(const KivWString& key);
    KivResult ReadCamera(const KivWString& key, KivCameraCapabilities* capabilities);
    bool PollQuery(const KivWString& key, KivResult* result);

    std::string GetUniqueKey();
    std::string GetVendorId();
    bool SetCapabilityToClient(const KivCameraCapabilities& capabilities);  // false: nobody is there
    KivResult GetCapabilityFromClient(KivCameraCapabilityRecord* record);
    void NotifyCapQueryResult(KivResult result);

    const KivCameraInUse m_in_use;  // goes last
    const Kind m_kind;
    CKivHostLink<IKivVideoCapDeviceSink> m_sink;
    std::atomic<uint32_t> m_query_ms{UINT32_MAX};

    std::mutex m_mutex;  // guards what follows
    std::condition_variable m_answered;
    bool m_has_answer = false;
    std::string m_answer;  // the last one, which also serves when none comes
    std::string m_vendor_id;

    std::mutex m_query_mutex;  // guards what follows
    bool m_may_query = true;
    std::future<KivResult> m_query;

    zelStore::ZelConfigHelper m_store;  // goes first: it calls back
};

// For the engine's end, after which its host may unload it. Cameras that the host has released may still be
// asked for their formats, or close on the utility library's thread. Waits for them, 1.2 s at most; then this
// code stays loaded.
void KivAwaitLastCamera();

}  // namespace torva
