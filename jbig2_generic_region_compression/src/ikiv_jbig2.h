#pragma once

#include <cstdint>

// Codes the pixels of a mask as one JBIG2 generic region (ITU-T T.88, template 0, arithmetic coding). Width and
// height are not in the stream: both sides know them. Every operation answers 0, or -1 after one log line.

namespace kivLjbig2 {

enum ImageType : int32_t {
    IMAGE_BI_LEVEL = 0,
    IMAGE_8_BIT = 1,
};

// The highest bit of a word is its leftmost pixel; 1 is foreground.
struct BiLevelImage {
    uint32_t widthInDWords;  // (width + 31) / 32
    uint32_t width;
    uint32_t height;
    uint32_t* pixels;
};
static_assert(sizeof(BiLevelImage) == 24);

struct Bit8Image {
    uint32_t width;
    uint32_t height;
    uint32_t stride;
    uint8_t* pixels;
};
static_assert(sizeof(Bit8Image) == 24);

using LogCallback = void (*)(const char* text);

class ikiv_jbig2Dec {
public:
    virtual ~ikiv_jbig2Dec() = default;
    // 16 x 16 to 1920 x 1088. Without allow8bit only bi-level images are taken.
    virtual int32_t init(int32_t maxWidth, int32_t maxHeight, int32_t allow8bit) = 0;
    virtual void SetLogCallback(LogCallback callback) = 0;  // in place of standard output; null is ignored
    // `image` is a BiLevelImage or, for outputImgType 1, a Bit8Image whose foreground becomes 255 and whose
    // background 0. headerType 1: the stream begins with the region's flags.
    virtual int32_t decodeOneGenericRegion(const uint8_t* jbig2Data, uint32_t jbig2Size, void* image,
                                           int32_t outputImgType, int32_t headerType, int32_t templType) = 0;
    virtual int32_t Uninit() = 0;
    virtual uint32_t GetVersion() = 0;
};

class ikiv_jbig2Enc {
public:
    virtual ~ikiv_jbig2Enc() = default;
    virtual int32_t init(int32_t maxWidth, int32_t maxHeight, int32_t allow8bit) = 0;
    virtual void SetLogCallback(LogCallback callback) = 0;
    virtual uint32_t GetOutBufSize(uint32_t width, uint32_t height) = 0;  // the least that encoding accepts
    // encSize: the room in encData, then the bytes written, 0 on failure. In an 8-bit image the pixels above
    // thrValue (1 to 254) are foreground.
    virtual int32_t encodeOneGenericRegion(uint8_t* encData, uint32_t* encSize, const void* image,
                                           int32_t thrValue, int32_t inputImgType, int32_t headerType,
                                           int32_t templType) = 0;
    virtual int32_t Uninit() = 0;
    virtual uint32_t GetVersion() = 0;
};

}  // namespace kivLjbig2

extern "C" {
int32_t createKivJbig2Dec(kivLjbig2::ikiv_jbig2Dec** out);
int32_t deleteKivJbig2Dec(kivLjbig2::ikiv_jbig2Dec* decoder);
int32_t createKivJbig2Enc(kivLjbig2::ikiv_jbig2Enc** out);
int32_t deleteKivJbig2Enc(kivLjbig2::ikiv_jbig2Enc* encoder);
}
