/*
 * Narrows a picture to a centred window by moving plane pointers and reducing width and height, so
 * the result aliases the source's memory. SetParam stores a wanted size or an aspect ratio, and
 * CropSize turns that into a window when Process runs. Process checks the window against the
 * source, then shifts each plane by an offset that suits the format's chroma sampling. Strides are
 * not written, and a window as large as the picture leaves the destination as it was.
 */
#include <algorithm>
#include <utility>

#include "IStrategy.h"
#include "PictureFormat.h"

namespace kivvp {

// Copies no pixels: points the destination's planes at a centred window of the source's.
class CImageCropping final : public IStrategy {
public:
    int32_t SetParam(uint8_t, void* param) override;
    int32_t Process(uint8_t, const VpPicture* source, VpPicture* destination) override;

private:
    struct Size {
        uint32_t width;
        uint32_t height;
    };

    Size CropSize(uint32_t format) const;

    CropParam m_param{};
};

namespace {

bool Is422(uint32_t format) {
    return format == kVpYUY2 || format == kVpUYVY;
}

}  // namespace

int32_t CImageCropping::SetParam(uint8_t, void* param) {
    if (!param) {
        return kVpInvalidArgument;
    }
    m_param = *static_cast<CropParam*>(param);
    return kVpOk;
}

// {0, 0} when none can be formed.
CImageCropping::Size CImageCropping::CropSize(uint32_t format) const {
    // An explicit size wins over the ratio and is returned unrounded, so Process still has to
    // check it.
    if (m_param.cropWidth && m_param.cropHeight) {
        return {m_param.cropWidth, m_param.cropHeight};
    }
    Size aspect{m_param.aspectWidth, m_param.aspectHeight};
    if (!aspect.width || !aspect.height) {
        return {};
    }
    const Size reference{m_param.referenceWidth, m_param.referenceHeight};
    const auto isPortrait = [](const Size& size) {
        return static_cast<float>(size.width) / static_cast<float>(size.height) < 1.0f;
    };
    // The ratio is turned to match the reference: 16:9 against 1080x1920 becomes 9:16. A square
    // counts as landscape.
    if (isPortrait(reference) != isPortrait(aspect)) {
        std::swap(aspect.width, aspect.height);
    }
    // The largest whole multiple that fits: 4:3 in 1920x1080 gives min(480, 360) = 360, hence
    // 1440x1080.
    const uint32_t times = std::min(reference.width / aspect.width, reference.height / aspect.height);
    Size size{times * aspect.width, times * aspect.height};
    if (IsPlanar420(format) || IsPaired420(format)) {
        size = {size.width & ~1u, size.height & ~1u};
    } else if (Is422(format)) {
        size.width &= ~1u;
    }
    // Rounding can bring a side down to 0; clearing both then lets Process test the width alone.
    return size.width && size.height ? size : Size{};
}

int32_t CImageCropping::Process(uint8_t, const VpPicture* source, VpPicture* destination) {
    const uint32_t format = source->format & ~kVpBottomUp;
    const Size size = CropSize(format);
    if (!size.width) {
        return kVpNoCropSize;
    }
    const auto width = static_cast<int32_t>(size.width);
    const auto height = static_cast<int32_t>(size.height);
    const int32_t planes = IsPaired420(format) ? 2 : IsPlanar420(format) || format == kVpSemiPlanar ? 3 : 1;
    // Sizes above the int32_t range have turned negative and fail here. The source is passed twice
    // because the destination's planes are about to be overwritten.
    if (width <= 0 || height <= 0 || source->width < width || source->height < height ||
        !HavePlanes(*source, *source, planes)) {
        return kVpInvalidArgument;
    }
    if (width == source->width && height == source->height) {
        return kVpOk;
    }

    const int32_t left = (source->width - width) / 2;
    const int32_t top = (source->height - height) / 2;
    // Two columns share a chroma sample, so such a window must begin on an even one: left 241
    // becomes 240.
    const int32_t evenLeft = left & ~1;
    const auto moved = [&](int32_t plane, int32_t rows, int32_t bytes) {
        return source->plane[plane] + static_cast<ptrdiff_t>(rows) * source->stride[plane] + bytes;
    };
    const auto pointAt = [&](uint8_t* first, uint8_t* second, uint8_t* third) {
        destination->plane[0] = first;
        destination->plane[1] = second;
        destination->plane[2] = third;
    };
    const auto pointAllAt = [&](uint8_t* window) { pointAt(window, window, window); };
    const bool oddWidth = width % 2;
    const bool oddHeight = height % 2;
    switch (format) {
        case kVpI420:
        case kVpYV12:
        case kVpSemiPlanar: {
            if (oddWidth || oddHeight) {
                return kVpInvalidArgument;
            }
            const int32_t chromaLeft = format == kVpSemiPlanar ? evenLeft : evenLeft / 2;
            // Luma and chroma must round alike: top 61 gives luma row 60 and chroma row 30.
            pointAt(moved(0, top & ~1, evenLeft), moved(1, top / 2, chromaLeft), moved(2, top / 2, chromaLeft));
            break;
        }
        case kVpNV12:
        case kVpNV21: {
            // A U and V pair covers two pixels in two bytes, so its byte offset equals the even
            // luma column.
            uint8_t* chroma = moved(1, top / 2, evenLeft);
            pointAt(moved(0, top & ~1, evenLeft), chroma, chroma);
            break;
        }
        case kVpYUY2:
        case kVpUYVY:
            if (oddWidth) {
                return kVpInvalidArgument;
            }
            pointAllAt(moved(0, top, 2 * evenLeft));
            break;
        case kVpRGB24:
        case kVpBGR24:
            // Left is rounded down to a multiple of 3 pixels before it becomes bytes: 100 gives
            // 99, at offset 297.
            pointAllAt(moved(0, top, 3 * (left / 3 * 3)));
            break;
        case kVpRGBA32:
        case kVpBGRA32:
        case kVpABGR32:
        case kVpARGB32:
            pointAllAt(moved(0, top, 4 * (left / 4 * 4)));
            break;
        default:
            return kVpNotSupported;
    }
    destination->width = width;
    destination->height = height;
    return kVpOk;
}

std::unique_ptr<IStrategy> CreateCroppingProcessor(uint32_t) {
    return std::make_unique<CImageCropping>();
}

}  // namespace kivvp
