#include "KivMFPlatform.h"

#include <utility>

#include "KivLog.h"
#include "KivVideoFormat.h"
#include "mferror.h"

namespace torva {

namespace {

constexpr uint32_t kSystemLibrary = 2;

class CSystemLibrary {
public:
    CSystemLibrary(const char* file, const char* name) : m_file(file), m_name(name) {}

    bool Load() {
        KivLog(2, "Load library ", m_name, "!");
        m_module = zel_load_library_s(m_file, kSystemLibrary, true);
        if (!m_module) KivLog(0, "Load library ", m_file, " failed!");
        return m_module != nullptr;
    }
    void Unload() {
        if (HMODULE module = std::exchange(m_module, nullptr)) zel_free_library_s(module);
    }
    template <class Function>
    void Find(Function*& function, const char* name) const {
        function = reinterpret_cast<Function*>(GetProcAddress(m_module, name));
    }

private:
    const char* const m_file;
    const char* const m_name;  // in the log
    HMODULE m_module = nullptr;
};

CSystemLibrary g_mf("Mf.dll", "Mf.dl");
CSystemLibrary g_platform("Mfplat.dll", "Mfplat.dl");
CSystemLibrary g_read_write("mfreadwrite.dll", "Mfreadwrite.dll");

KivMFFunctions g_functions;
decltype(&::MFStartup) g_startup = nullptr;
decltype(&::MFShutdown) g_shutdown = nullptr;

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

bool LoadLibraries() {
    if (!g_mf.Load()) return false;
    g_mf.Find(g_functions.EnumDeviceSources, "MFEnumDeviceSources");
    if (!g_platform.Load()) return false;
    g_platform.Find(g_functions.CreateAttributes, "MFCreateAttributes");
    g_platform.Find(g_startup, "MFStartup");
    g_platform.Find(g_shutdown, "MFShutdown");
    if (!g_read_write.Load()) return false;
    g_read_write.Find(g_functions.CreateSourceReaderFromMediaSource, "MFCreateSourceReaderFromMediaSource");
    return true;
}

void UnloadLibraries() {
    g_functions = {};
    g_startup = nullptr;
    g_shutdown = nullptr;
    g_mf.Unload();
    g_platform.Unload();
    g_read_write.Unload();
}

}  // namespace

const KivMFFunctions& KivGetMF() {
    return g_functions;
}

KivResult KivMFInit() {
    if (!IsSystemNewEnough()) return ZEL_E_PLATFORM;
    KivLog(2, "KivMFInit()");
    if (!LoadLibraries()) {
        KivLog(2, "KivMFInit() Failed! Uninit all!");
        UnloadLibraries();
        KivMFUninit();
        return ZEL_E_PLATFORM;
    }
    KivLog(2, "KivMFInit() Load Media Foundation module!");
    if (!g_startup) {
        KivLog(0, "KivMFInit() Load Media Foundation failed!");
        KivMFUninit();
        return ZEL_E_PLATFORM;
    }
    if (FAILED(g_startup(MF_VERSION, 0))) {
        KivLog(2, "KivMFInit() Failed!");
        KivMFUninit();
        return ZEL_E_PLATFORM;
    }
    KivLog(2, "KivMFInit() MFStartup!");
    return ZEL_S_OK;
}

KivResult KivMFUninit() {
    KivLog(2, "KivMFUninit()");
    if (g_shutdown) {
        KivLog(2, "KivMFUnitInit() MFShutdown!");
        g_shutdown();
    }
    UnloadLibraries();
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
        {MFVideoFormat_NV12, zel::ZelNV12},     {MFVideoFormat_RGB32, zel::ZelRGBA32},
        {MFVideoFormat_ARGB32, zel::ZelARGB32}, {MFVideoFormat_AI44, zel::ZelABGR32},
        {MFVideoFormat_MJPG, zel::ZelMJPG},     {MFVideoFormat_UYVY, zel::ZelUYVY},
    };
    for (const auto& type : types) {
        if (type.subtype == subtype) return type.video_type;
    }
    return zel::ZelVideoTypeNone;
}

}  // namespace torva
