#include "FormatNegotiation.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "KivFrameRate.h"
#include "KivLog.h"

namespace torva {

namespace {

constexpr float kFallbackRate = 30;  // for cameras that are asked for 5 and have none so slow

bool KivFloatNearlyEqual(float a, float b) {
    return std::abs(double{a} - double{b}) < 0.0001;
}

int64_t GetInterval(float frame_rate) {
    return static_cast<int64_t>(10000000.0f / frame_rate);
}

struct Listed {
    KivMediaType type;
    VIDEO_STREAM_CONFIG_CAPS caps{};
};
using List = std::vector<Listed>;

// What a listed format has for somebody who wants a rate.
struct Offer {
    Offer(const Listed& listed, float frame_rate) : interval(KivFrameRateToFrameInterval(frame_rate)) {
        if (interval == 0) return;
        if (listed.caps.MaxFrameInterval > 0)
            interval = std::min<int64_t>(interval, listed.caps.MaxFrameInterval);
        if (listed.caps.MinFrameInterval > 0)
            interval = std::max<int64_t>(interval, listed.caps.MinFrameInterval);
        distance = KivGetRateDistance(10000000.0f / static_cast<float>(interval), frame_rate);
    }

    int64_t interval;    // 0: any
    float distance = 0;  // KivGetRateDistance
};

struct Size {
    int32_t width, height;
};

class CNegotiation {
public:
    CNegotiation(IAMStreamConfig& config, const KivVideoFormat& format)
        : m_config(config),
          m_format(format),
          m_subtype(KivGetSubtype(format.video_type)),
          m_size{static_cast<int32_t>(format.width), static_cast<int32_t>(format.height)} {}

    HRESULT Run();

private:
    enum class Pace { kAsked, kFaster };

    HRESULT ReadList();
    bool TryExactSubtype(float frame_rate, Pace pace);
    bool TryListedRanges();
    bool TryEachSubtype();
    bool TryCurrentType();
    bool Ask(AM_MEDIA_TYPE& type, const Size& size, int64_t interval);
    bool VerifyVideoProperties(const Size& size);

    IAMStreamConfig& m_config;
    const KivVideoFormat m_format;
    const GUID m_subtype;
    const Size m_size;
    List m_list;  // the best rates first
};

// Some drivers have a list of another kind, which isn't read.
HRESULT CNegotiation::ReadList() {
    int count = 0, size = 0;
    const HRESULT result = m_config.GetNumberOfCapabilities(&count, &size);
    if (result != S_OK) {
        KivLog(1, "CKivVideoCapEngine::SetVideoProperties() Failed to GetNumberOfCapabilities.   hr=", result);
        return result;
    }
    if (count == 0 || size != sizeof(VIDEO_STREAM_CONFIG_CAPS)) {
        KivLog(1,
               "CKivVideoCapEngine::SetVideoProperties() This is not the structure we were expecting on "
               "GetNumberOfCapabilities(),iCount = ",
               count, ",iSize = ", size);
        return E_FAIL;
    }
    for (int i = 0; i < count; ++i) {
        Listed listed;
        AM_MEDIA_TYPE* type = nullptr;
        const HRESULT found = m_config.GetStreamCaps(i, &type, reinterpret_cast<BYTE*>(&listed.caps));
        listed.type.reset(type);
        // What the engine can't read would only be refused later.
        const bool known =
            type && KivPictureInfo(*type).bitmap && KivGetVideoType(type->subtype, 0) != zel::ZelVideoTypeNone;
        if (found == S_OK && known && !IsIrregularMediaType(type)) m_list.push_back(std::move(listed));
    }
    std::ranges::stable_sort(m_list, {},
                             [&](const Listed& listed) { return Offer(listed, m_format.frame_rate).distance; });
    return S_OK;
}

HRESULT CNegotiation::Run() {
    ReadList();
    const bool wants_type = m_format.video_type != zel::ZelVideoTypeNone;
    const auto tell = [&](auto... more) {
        KivLog(2, "CKivVideoCapEngine::SetVideoProperties() OK, width=", m_format.width,
               " height=", m_format.height, " mode=", KivGuidText(m_subtype), " fps=", m_format.frame_rate,
               more...);
        return S_OK;
    };
    if (wants_type && TryExactSubtype(m_format.frame_rate, Pace::kAsked)) return tell();
    if (m_format.frame_rate == 5.0f && TryExactSubtype(kFallbackRate, Pace::kAsked))
        return tell(" actual fps=", kFallbackRate);
    if (wants_type && TryExactSubtype(m_format.frame_rate, Pace::kFaster)) return tell();

    KivLog(2, "CKivVideoCapEngine::SetVideoProperties() step 1... [cid=0]");
    bool found = TryListedRanges() || TryEachSubtype();
    if (!found) {
        KivLog(2, "CKivVideoCapEngine::SetVideoProperties() step 2... [cid=0]");
        found = TryCurrentType();
    }
    if (!found) return E_FAIL;
    KivLog(2, "CKivVideoCapEngine::SetVideoProperties()  OK, width=", m_format.width,
           " height=", m_format.height, " fps=", m_format.frame_rate, " [cid=0]");
    return S_OK;
}

// Only the first one that covers the format is tried. The engine drops what comes too fast.
bool CNegotiation::TryExactSubtype(float frame_rate, Pace pace) {
    const Size size{m_size.width, m_format.video_type == zel::ZelBGR24 ? -m_size.height : m_size.height};
    for (const Listed& listed : m_list) {
        const Offer offer(listed, frame_rate);
        const bool is_faster = offer.distance > 0 && offer.distance < kKivSlowerRate;
        if ((pace == Pace::kAsked ? offer.distance == 0 : is_faster) && listed.type->subtype == m_subtype &&
            KivMatchStreamCaps(size.width, size.height, offer.interval, listed.type.get(), listed.caps))
            return Ask(*listed.type, size, offer.interval);
    }
    return false;
}

bool CNegotiation::TryListedRanges() {
    return std::ranges::any_of(m_list, [&](const Listed& listed) {
        const int64_t interval = Offer(listed, m_format.frame_rate).interval;
        return KivMatchStreamCaps(m_size.width, m_size.height, interval, listed.type.get(), listed.caps) &&
               Ask(*listed.type, m_size, interval);
    });
}

// Some cameras take sizes that they don't list.
bool CNegotiation::TryEachSubtype() {
    std::vector<GUID> tried;
    for (const Listed& listed : m_list) {
        if (std::ranges::find(tried, listed.type->subtype) != tried.end()) continue;
        tried.push_back(listed.type->subtype);
        if (Ask(*listed.type, m_size, Offer(listed, m_format.frame_rate).interval)) return true;
    }
    return false;
}

bool CNegotiation::TryCurrentType() {
    AM_MEDIA_TYPE* found = nullptr;
    const HRESULT result = m_config.GetFormat(&found);
    const KivMediaType type(found);
    if (FAILED(result) || !type) {
        KivLog(0, "CKivVideoCapEngine::SetVideoProperties() Failed to GetFormat,hr=", result);
        return false;
    }
    const KivPictureInfo picture(*type);
    if (picture.bitmap) return Ask(*type, m_size, *picture.interval);
    KivLog(1, "CKivVideoCapEngine::SetVideoProperties() GetFormat() unknown formattype.");
    return false;
}

// An interval of 0 leaves the camera's own. Each try makes the type anew from what the camera listed.
bool CNegotiation::Ask(AM_MEDIA_TYPE& type, const Size& size, int64_t interval) {
    const KivPictureInfo picture(type);
    if (interval > 0) *picture.interval = interval;
    BITMAPINFOHEADER& bitmap = *picture.bitmap;
    bitmap.biWidth = size.width;
    bitmap.biHeight = size.height;
    const uint32_t row =
        (uint32_t{bitmap.biBitCount} * static_cast<uint32_t>(size.width) + 31) >> 3 & 0x1FFFFFFC;
    bitmap.biSizeImage = row * static_cast<uint32_t>(std::abs(size.height));
    type.lSampleSize = bitmap.biSizeImage;
    const HRESULT result = m_config.SetFormat(&type);
    if (FAILED(result)) {
        KivLog(1, "CKivVideoCapEngine::SetVideoProperties(", picture.form,
               ") Failed to SetFormat.   hr=", result);
        return false;
    }
    return VerifyVideoProperties(size);
}

// Some cameras take a format and keep their own size.
bool CNegotiation::VerifyVideoProperties(const Size& size) {
    KivLog(2, "CKivVideoCapEngine::VerifyVideoProperties()");
    AM_MEDIA_TYPE* found = nullptr;
    const HRESULT result = m_config.GetFormat(&found);
    const KivMediaType type(found);
    if (FAILED(result) || !type) {
        KivLog(1, "CKivVideoCapEngine::VerifyVideoProperties() cannot verify,GetFormat() failed! hr=", result);
        return false;
    }
    const KivPictureInfo picture(*type);
    if (!picture.bitmap) {
        KivLog(1, "CKivVideoCapEngine::VerifyVideoProperties() current formattype is not expected!");
        return false;
    }
    const LONG width = picture.bitmap->biWidth, height = picture.bitmap->biHeight;
    if (width == size.width && height == size.height) {
        KivLog(2, "CKivVideoCapEngine::VerifyVideoProperties() width and height are expected.");
        return true;
    }
    KivLog(1, "CKivVideoCapEngine::VerifyVideoProperties() width or height is not expected.actual(", width, ",",
           height, "),expected(", size.width, ",", size.height, ")");
    return false;
}

bool IsInSteps(int64_t distance, int64_t step) {
    return step == 0 || distance % step == 0;
}

}  // namespace

int64_t KivFrameRateToFrameInterval(float frame_rate) {
    if (!(frame_rate > 0.001f)) return 0;
    if (KivFloatNearlyEqual(frame_rate, 29.97f)) return GetInterval(29.97f);
    const float whole = std::round(frame_rate);
    const bool is_standard = whole >= 1 && whole <= 60 && KivFloatNearlyEqual(frame_rate, whole);
    return GetInterval(is_standard ? whole : frame_rate);
}

bool KivMatchStreamCaps(int32_t width, int32_t height, int64_t interval, const AM_MEDIA_TYPE* type,
                        const VIDEO_STREAM_CONFIG_CAPS& caps) {
    const SIZE smallest = caps.MinOutputSize, largest = caps.MaxOutputSize;
    return !IsIrregularMediaType(type) && width >= smallest.cx && width <= largest.cx &&
           height >= smallest.cy && height <= largest.cy &&
           IsInSteps(int64_t{width} - smallest.cx, caps.OutputGranularityX) &&
           IsInSteps(int64_t{height} - smallest.cy, caps.OutputGranularityY) &&
           (interval == 0 || ((caps.MaxFrameInterval == 0 || interval <= caps.MaxFrameInterval) &&
                              (caps.MinFrameInterval == 0 || interval >= caps.MinFrameInterval)));
}

HRESULT SetVideoProperties(IAMStreamConfig* config, const KivVideoFormat& format) {
    KivLog(2, "CKivVideoCapEngine::SetVideoProperties() [cid=0]");
    if (format.width > INT32_MAX || format.height > INT32_MAX) return E_FAIL;
    if (config) return CNegotiation(*config, format).Run();
    KivLog(0, "CKivVideoCapEngine::SetVideoProperties(), IAMStreamConfig is NULL!");
    return E_FAIL;
}

}  // namespace torva
