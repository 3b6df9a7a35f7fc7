#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

// The pictures of one media file, one after the other: a film, an animation, or a single one. Times count 100
// ns from the file's beginning.
class CMediaFile {
public:
    enum class Pixels { kBgra, kI420 };  // opaque: what is clear in the file is white
    struct Stream {
        uint32_t codec_tag;  // "avc1" and the like, first letter lowest
        bool is_h264;
        int32_t width, height;
        int32_t profile, level;  // 0: unknown, as is the next one
        uint32_t bit_rate;
        uint32_t rate_numerator, rate_denominator;  // pictures a second; 0/1: unknown
        uint32_t rotation;                          // degrees clockwise that bring pictures upright
    };
    struct Picture {
        uint8_t* planes[3];
        int32_t strides[3];
        int32_t width, height;
        int64_t time, duration;
    };

    // The path is this system's own. Null: there is nothing that can be decoded.
    static std::unique_ptr<CMediaFile> OpenPath(const std::string& path);
    static std::unique_ptr<CMediaFile> OpenBytes(std::vector<uint8_t> bytes);
    virtual ~CMediaFile() = default;

    virtual const Stream& GetStream() const = 0;
    // All of one size. Valid until the next call. Null: there are no more.
    virtual const Picture* Read(Pixels pixels) = 0;
    // The next picture is the one on show at that time.
    virtual bool Seek(int64_t time) = 0;
};
