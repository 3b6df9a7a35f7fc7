// Writes what the fuzzers of AV1 start from: a short stream of each kind, since dav1d doesn't tell them what it
// reaches. To be run with the folder of all corpora.

#include <cstdio>
#include <fstream>
#include <string>

#include "AomStreams.h"

using namespace kivtest;

namespace {

// One corpus file: its name, the byte it begins with, and the streams whose units follow.
struct Seed {
    const char* name;
    uint8_t options;
    std::vector<AomStream> streams;  // one after the other
};

// The last seed puts three streams into one file, so that size and layout change in the middle of
// decoding.
const Seed kSeeds[]{
    {"i420", 0, {{.width = 96, .height = 64}}},
    {"i420_odd", 5, {{.width = 67, .height = 35}}},
    {"i420_full_range", 2, {{.width = 64, .height = 64, .full_range = true}}},
    {"grey", 4, {{.layout = AomLayout::kGrey, .width = 96, .height = 64}}},
    {"rgb", 2, {{.layout = AomLayout::kRgb, .width = 96, .height = 64}}},
    {"rgb_to_nv12", 5, {{.layout = AomLayout::kRgb, .width = 65, .height = 33}}},
    {"i422", 0, {{.layout = AomLayout::k422, .width = 64, .height = 64}}},
    {"i444", 0, {{.layout = AomLayout::k444, .width = 64, .height = 64}}},
    {"i420_10_bits", 0, {{.width = 64, .height = 64, .bits = 10}}},
    {"grey_10_bits", 0, {{.layout = AomLayout::kGrey, .width = 64, .height = 64, .bits = 10}}},
    {"i420_12_bits", 0, {{.width = 64, .height = 64, .bits = 12}}},
    {"temporal_layers", 3, {{.width = 96, .height = 64, .temporal_layers = 2}}},
    {"sizes",
     4,
     {{.width = 64, .height = 48},
      {.width = 160, .height = 96},
      {.layout = AomLayout::kRgb, .width = 33, .height = 17}}},
};

// The length comes first in two bytes, the high one in front: 300 bytes are announced as 01 2c. A
// unit must therefore be shorter than 65536 bytes.
void WriteUnit(std::ofstream& file, const Bytes& unit) {
    file.put(static_cast<char>(unit.size() >> 8)).put(static_cast<char>(unit.size()));
    file.write(reinterpret_cast<const char*>(unit.data()), static_cast<std::streamsize>(unit.size()));
}

// As AV1DecoderTarget.h reads them.
void WriteStreams(const Seed& seed, const std::string& path) {
    std::ofstream file(path, std::ios::binary);
    file.put(static_cast<char>(seed.options));
    for (const AomStream& stream : seed.streams) {
        // A new encoder for each stream, so none refers to pictures of the stream before it.
        AomEncoder encoder(stream);
        for (int time = 0; time < 4; ++time) {
            for (const Bytes& unit : encoder.Encode(time * 2)) WriteUnit(file, unit);
        }
    }
}

// As ListenChannelTarget.h reads it.
void WriteCall(const std::string& path) {
    // Bits of the byte in front of each unit; they are or-ed together.
    constexpr int kLast = 1, kNextPicture = 2, kAV1 = 4, kLayered = 64;
    std::ofstream file(path, std::ios::binary);
    file.put(0);
    AomEncoder encoder({.width = 96, .height = 64, .temporal_layers = 2});
    for (int time = 0; time < 6; ++time) {
        // The flag is set for the fifth of the six pictures alone.
        const AomUnits units = encoder.Encode(time * 2, time == 4);
        for (const Bytes& unit : units) {
            file.put(0);  // a unit
            // Finds the first and last unit by address, which works because the loop variable is a
            // reference. Of two units the first gets 4 + 64 + 2 = 70 and the second 4 + 64 + 1 =
            // 69; a single unit is both and gets 71.
            file.put(static_cast<char>(kAV1 | kLayered | (&unit == &units.front() ? kNextPicture : 0) |
                                       (&unit == &units.back() ? kLast : 0)));
            WriteUnit(file, unit);
        }
    }
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 2) {
        std::fputs("AV1Seeds CORPUS_FOLDER\n", stderr);
        return 1;
    }
    // The two folders below this one must exist already, as std::ofstream creates none.
    const std::string corpus = arguments[1];
    for (const Seed& seed : kSeeds) WriteStreams(seed, corpus + "/AV1DecoderFuzz/" + seed.name);
    WriteCall(corpus + "/ListenChannelFuzz/av1");
}
