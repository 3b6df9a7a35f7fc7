#include <cstring>
#include <string>
#include <string_view>

#include "CKivDataDumpManager.h"
#include "KivCatchNoMemory.h"
#include "KivClientSettings.h"
#include "KivLog.h"
#include "KivProcessState.h"

using namespace torva;

namespace {

std::string WithSeparator(std::string_view folder) {
    std::string text(folder);
    if (text.back() != '\\') text += '\\';
    return text;
}

std::string WithoutSeparator(std::string_view folder) {
    const bool ends_with_one = folder.back() == '/' || folder.back() == '\\';
    return std::string(folder.substr(0, folder.size() - (ends_with_one && folder.size() > 1)));
}

KivResult SetFolder(KivGuarded<std::string>& setting, const char* what, std::string (*adapt)(std::string_view),
                    const char* folder, uint32_t length) {
    if (!folder || length == 0) return ZEL_E_INVALIDARG;
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
        const std::string adapted = adapt({folder, length});
        KivLog(2, what, " path = ", adapted);
        setting.Set(adapted);
        return ZEL_S_OK;
    });
}

}  // namespace

KivResult TorvaKivSetDataDumpFlag(uint32_t mask) {
    CKivDataDumpManager::SetDataDumpFlag(mask);
    return ZEL_S_OK;
}

KivResult TorvaKivSetDataDumpPath(const char* folder, uint32_t length) {
    if (!folder) return ZEL_E_INVALIDARG;
    return KivCatchNoMemory(ZEL_E_OUTOFMEMORY, [&] {
        return CKivDataDumpManager::SetDataDumpPath({folder, length});
    });
}

KivResult TorvaKivSetClientLogPath(const char* folder, uint32_t length) {
    return SetFolder(KivGetProcessState().client_log_folder, "TorvaKivSetClientLogPath", WithSeparator, folder,
                     length);
}

KivResult TorvaKivSetFenwaLibPath(const char* folder, uint32_t length) {
    return SetFolder(KivGetProcessState().fenwa_folder, "TorvaKivSetFenwaLibPath", WithoutSeparator, folder,
                     length);
}

KivResult TorvaKivSetVRKDirPath(const char* folder, uint32_t length) {
    return SetFolder(KivGetProcessState().vrk_folder, "TorvaKivSetVRKDirPath", WithoutSeparator, folder,
                     length);
}

KivResult TorvaKivGetVRKDirPath(char* folder, uint32_t size) {
    if (!folder || size == 0) return ZEL_E_INVALIDARG;
    const std::string stored = KivGetProcessState().vrk_folder.Get();
    if (stored.size() < size) std::memcpy(folder, stored.c_str(), stored.size() + 1);
    KivLog(2, "TorvaKivGetVRKDirPath path = ", stored);
    return ZEL_S_OK;
}

KivResult TorvaKivGetFenwaVersion(char* version, uint32_t size) {
    if (!version || size == 0) return ZEL_E_INVALIDARG;
    constexpr std::string_view kVersion = "1.3.2";
    if (size >= kVersion.size()) std::memcpy(version, kVersion.data(), kVersion.size());
    return ZEL_S_OK;
}

KivResult TorvaKivSetFenwaSDKUnrecoverableErrorCallback(void (*callback)()) {
    if (!callback) return ZEL_E_INVALIDARG;
    KivGetProcessState().fenwa_error_callback = callback;
    return ZEL_S_OK;
}

KivResult TorvaKivSetEnableVirtualCamera(bool enable) {
    KivGetProcessState().virtual_camera = enable;
    KivLog(2, "KIVMain::TorvaKivSetEnableVirtualCamera g_bKivEnableVirtualCamera", enable);
    return ZEL_S_OK;
}

KivResult RegisterHWMediaCodec(HWMediaCodecFactory factory) {
    if (!factory) return ZEL_E_FAIL;
    KivProcessState& state = KivGetProcessState();
    std::lock_guard lock(state.hw_media_codec_lock);
    state.hw_media_codec_factory = factory;
    return ZEL_S_OK;
}

KivResult UnRegisterHWMediaCodec(HWMediaCodecFactory factory) {
    KivProcessState& state = KivGetProcessState();
    std::lock_guard lock(state.hw_media_codec_lock);
    if (!factory || state.hw_media_codec_factory != factory) return ZEL_E_FAIL;
    state.hw_media_codec_factory = nullptr;
    return ZEL_S_OK;
}

KivResult TorvaKivSetSystemBufferPool() {
    return ZEL_S_OK;
}
KivResult TorvaKivSetIOSScreenCapture() {
    return ZEL_S_OK;
}
KivResult TorvaKivSetExternalCamera() {
    return ZEL_E_NOTIMPL;
}
KivResult TorvaKivSetPlexoSession() {
    return ZEL_E_NOTIMPL;
}
KivResult TorvaKivSetWorkPath() {
    return ZEL_E_NOTIMPL;
}
KivResult torva::TorvaKivUpdateCameraDeviceInfo() {
    return ZEL_E_NOTIMPL;
}
