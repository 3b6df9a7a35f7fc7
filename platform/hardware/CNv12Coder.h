#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "CChangeMeter.h"
#include "CPictureScaler.h"
#include "CStreamCoder.h"

// A picture as graphics adapters take it: the planes U and V in one, byte by byte.
struct Nv12Picture {
    const uint8_t* luma;
    const uint8_t* chroma;
    int32_t pitch;
    int32_t width;
    int32_t height;
};

struct Nv12CoderSettings {
    int32_t width = 0;  // of the stream, even: what is shown of larger pictures
    int32_t height = 0;
    int32_t bitrate = 0;  // bit/s
    double frame_rate = 30;
    int32_t temporal_layers = 1;  // up to four
    int32_t slices = 1;
    int32_t key_interval = 0;  // pictures; 0: none
    int32_t min_qp = 0;
    int32_t max_qp = 51;
    int32_t profile = 66;

    bool operator==(const Nv12CoderSettings&) const = default;
};

// Codes one stream as a graphics adapter does: a picture in, its whole access unit out, with parameter sets
// ahead of key pictures and, where there are temporal layers, a prefix unit ahead of each slice. No picture is
// left out.
class CNv12Coder {
public:
    struct Coded {
        std::span<const uint8_t> bytes;  // valid until the next call
        bool key;
        int32_t temporal_id;
    };

    // A new size or profile begins with a key picture; all else holds from the next picture on.
    bool Configure(const Nv12CoderSettings& settings);
    // `regions` get finer quantisers. Nothing: it failed.
    std::optional<Coded> Encode(const Nv12Picture& picture, int64_t time_ms, bool key,
                                std::span<const CodecRect> regions = {});

private:
    PictureView SplitChroma(const Nv12Picture& picture);
    void Append(const UnitGroup& units);
    void AppendWithPrefixes(const UnitGroup& units, bool key, int32_t temporal_id);

    std::optional<StreamSettings> m_newSettings;  // for the next picture
    CTrace m_trace;
    CStreamCoder m_coder{0, m_trace};
    CChangeMeter m_changeMeter;
    std::vector<uint8_t> m_chroma;
    std::vector<uint8_t> m_unit;
};
