#include "KivMediaUtil.h"

#include <cmath>
#include <cstdio>
#include <utility>

#include "CZelDebugFileConfig.h"
#include "IKivImageDecoder.h"
#include "KoThread.h"

namespace torva {

KivResult KivAlignTimeToFrameRate(uint32_t time_ms, float frame_rate, uint32_t* aligned_ms) {
    if (!(frame_rate > 0)) return ZEL_E_INVALIDARG;
    const double rate = frame_rate;
    const double picture = std::trunc(time_ms / 1000.0 * rate + 0.5);
    *aligned_ms = static_cast<uint32_t>(static_cast<uint64_t>(picture * 1000.0 / rate));
    return ZEL_S_OK;
}

uint32_t KivImageTypeToDecoderKind(uint32_t media_type) {
    switch (media_type) {
        case zel::ZelFilmFile:
            return kKivVideoFile;
        case zel::ZelAnimationFile:
            return kKivAnimatedImage;
        default:
            return kKivStillImage;
    }
}

std::string KivGuidToString(const KivIid& id) {
    char text[39];
    const auto& d = id.data4;
    std::snprintf(text, sizeof(text), "{%08x-%04x-%04x-%02x%02x-%02x%02x%02x%02x%02x%02x}", id.data1, id.data2,
                  id.data3, d[0], d[1], d[2], d[3], d[4], d[5], d[6], d[7]);
    return text;
}

int32_t KivWideToUtf8(char* out, int32_t size, const WCHAR* text, int32_t length) {
    if (!text) return 0;
    if (!out || size < 1) size = 0;
    return WideCharToMultiByte(CP_UTF8, 0, text, length, out, size, nullptr, nullptr);
}

int32_t KivUtf8ToWide(WCHAR* out, int32_t size, const char* text, int32_t length) {
    if (!text) return 0;
    if (!out || size < 1) size = 0;
    return MultiByteToWideChar(CP_UTF8, 0, text, length, out, size);
}

uint32_t KivGetTraceLevelFromConfig(uint32_t) {
    int32_t level = 2;
    CZelDebugFileConfig::instance().GetValueInt("zel_trace_level", level);
    switch (level) {
        case -1:
            return 0;
        case 0:
            return 1;
        case 1:
            return 2;
        case 3:
            return 8;
        case 4:
            return 16;
        default:
            return 4;
    }
}

bool KivCopyText(std::string_view text, char* buffer, uint32_t size) {
    const std::string_view copied = text.substr(0, size - 1);
    buffer[copied.copy(buffer, copied.size())] = 0;
    return copied.size() == text.size();
}

void KivPostInvokeEvent(IPnUnknown* object) {
    KivPostInvokeEvent([object] { object->Release(); });
}

void KivPostInvokeEvent(std::function<void()> call) {
    if (AKoThread* thread = GetThread(0)) KoPostInvoke(thread, std::move(call));
}

}  // namespace torva
