#include "KivMFPlatform.h"

#include <utility>

#include "KivGuarded.h"
#include "KivLasting.h"
#include "KivLog.h"
#include "KivVideoFormat.h"
#include "mferror.h"

namespace torva {

namespace {

constexpr uint32_t kSystemLibrary = 2;

class CSystemLibrary {
public:
    // The names as the system and the log have them.
    CSystemLibrary(const char* file, const char* loading, const char* failure)
        : m_file(file), m_loading(loading), m_failure(failure) {}
    CSystemLibrary(const CSystemLibrary&) = delete;
    CSystemLibrary& operator=(const CSystemLibrary&) = delete;
    ~CSystemLibrary() {
        if (m_module) zel_free_library_s(m_module);
    }

    bool Load() {
        KivLog(2, "Load library ", m_loading, "!");
        m_module = zel_load_library_s(m_file, kSystemLibrary, true);
        if (!m_module) KivLog(0, "Load library ", m_failure, " failed!");
        return m_module != nullptr;
    }
    template <class Function>
    void Find(Function*& function, const char* name) const {
        function = reinterpret_cast<Function*>(GetProcAddress(m_module, name));
    }

private:
    const char* const m_file;
    const char* const m_loading;
    const char* const m_failure;
    HMODULE m_module = nullptr;
};

// From its start to the last user.
class CMediaFoundation final : public KivMFFunctions {
public:
    ~CMediaFoundation() {
        if (!m_shutdown) return;
        KivLog(2, "KivMFUnitInit() MFShutdown!");
        m_shutdown();
    }

    bool Load() {
        if (!m_mf.Load() || !m_platform.Load() || !m_read_write.Load()) return false;
        m_mf.Find(EnumDeviceSources, "MFEnumDeviceSources");
        m_platform.Find(CreateAttributes, "MFCreateAttributes");
        m_platform.Find(CreateMediaType, "MFCreateMediaType");
        m_platform.Find(CreateDXGIDeviceManager, "MFCreateDXGIDeviceManager");
        m_platform.Find(m_startup, "MFStartup");
        m_platform.Find(m_shutdown, "MFShutdown");
        m_read_write.Find(CreateSourceReaderFromMediaSource, "MFCreateSourceReaderFromMediaSource");
        m_read_write.Find(CreateSourceReaderFromURL, "MFCreateSourceReaderFromURL");
        return true;
    }
    bool CanStart() const { return m_startup != nullptr; }
    HRESULT Start() const { return m_startup(MF_VERSION, 0); }

private:
    CSystemLibrary m_mf{"Mf.dll", "Mf.dl", "Mf.dll"};
    CSystemLibrary m_platform{"Mfplat.dll", "Mfplat.dl", "Mfplat.dll"};
    CSystemLibrary m_read_write{"mfreadwrite.dll", "Mfreadwrite.dll", "Mfreadwrite.dll"};
    decltype(&::MFStartup) m_startup = nullptr;
    decltype(&::MFShutdown) m_shutdown = nullptr;
};

// Never destroyed: a process that forgets to end Media Foundation must not do so while its libraries go.
KivGuarded<KivMFPlatform>& Running() {
    static KivLasting<KivGuarded<KivMFPlatform>> running;
    return *running;
}

// Windows 7 is the first that will do.
bool IsSystemNewEnough() {
    OSVERSIONINFOEXW version{};
    auto* const plain = reinterpret_cast<OSVERSIONINFOW*>(&version);
    version.dwOSVersionInfoSize = sizeof(version);
    if (!GetVersionExW(plain)) {
        version.dwOSVersionInfoSize = sizeof(*plain);
        if (!GetVersionExW(plain)) return false;
    }
    return version.dwPlatformId == VER_PLATFORM_WIN32_NT &&
           (version.dwMajorVersion > 6 || (version.dwMajorVersion == 6 && version.dwMinorVersion != 0));
}

}  // namespace

KivMFPlatform KivGetMF() {
    static const auto none = std::make_shared<const KivMFFunctions>();
    KivMFPlatform running = Running().Get();
    return running ? running : none;
}

KivResult KivMFInit() {
    if (!IsSystemNewEnough()) return ZEL_E_PLATFORM;
    KivLog(2, "KivMFInit()");
    auto platform = std::make_shared<CMediaFoundation>();
    if (!platform->Load()) {
        KivLog(2, "KivMFInit() Failed! Uninit all!");
        KivMFUninit();
        return ZEL_E_PLATFORM;
    }
    KivLog(2, "KivMFInit() Load Media Foundation module!");
    if (!platform->CanStart()) {
        KivLog(0, "KivMFInit() Load Media Foundation failed!");
        KivMFUninit();
        return ZEL_E_PLATFORM;
    }
    if (FAILED(platform->Start())) {
        KivLog(2, "KivMFInit() Failed!");
        KivMFUninit();
        return ZEL_E_PLATFORM;
    }
    Running().Set(std::move(platform));
    KivLog(2, "KivMFInit() MFStartup!");
    return ZEL_S_OK;
}

KivResult KivMFUninit() {
    KivLog(2, "KivMFUninit()");
    Running().Use([](KivMFPlatform& running) { return std::exchange(running, nullptr); });
    return ZEL_S_OK;
}

KivResult KivMFResultToCode(HRESULT result) {
    if (SUCCEEDED(result)) return ZEL_S_OK;
    constexpr auto kStartFailed = static_cast<HRESULT>(0xC00D7167);
    switch (result) {
        case MF_E_HW_MFT_FAILED_START_STREAMING:
            return ZEL_E_VIDEO_CAMERA_BUSY;
        case E_ACCESSDENIED:
            return ZEL_E_VIDEO_CAMERA_DENIED;
        case MF_E_VIDEO_RECORDING_DEVICE_INVALIDATED:
            return ZEL_E_VIDEO_MF_CAMERA_LOST;
        case kStartFailed:
            return ZEL_E_VIDEO_MF_CAMERA_START;
        default:
            return ZEL_E_VIDEO_CAMERA;
    }
}

uint32_t KivMFSubtypeToVideoType(const GUID& subtype) {
    const struct {
        const GUID& subtype;
        uint32_t video_type;
    } types[] = {
        {MFVideoFormat_RGB24, zel::ZelBGR24},   {MFVideoFormat_I420, zel::ZelI420},
        {MFVideoFormat_YUY2, zel::ZelYUY2},     {MFVideoFormat_YV12, zel::ZelYV12},
        {MFVideoFormat_NV12, zel::ZelNV12},     {MFVideoFormat_RGB32, zel::ZelBGRA32},
        {MFVideoFormat_ARGB32, zel::ZelBGRA32}, {MFVideoFormat_AI44, zel::ZelABGR32},
        {MFVideoFormat_MJPG, zel::ZelMJPG},     {MFVideoFormat_UYVY, zel::ZelUYVY},
    };
    for (const auto& type : types) {
        if (type.subtype == subtype) return type.video_type;
    }
    return zel::ZelVideoTypeNone;
}

}  // namespace torva
