#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "ColorPicture.h"

namespace kivtest {

// A film whose pictures show their numbers.
struct Film {
    const char* encoder = "mpeg4";
    const char* options = "";  // the encoder's own, as "name=value:name=value"
    int width = 128, height = 64;
    int count = 25;
    int first = 0;                    // number
    int rate = 25;                    // pictures a second
    int counterclockwise = 0;         // degrees by which the picture lies on its side
    const char* container = "mp4";    // by FFmpeg's name
    std::vector<int> durations = {};  // in pictures, where they aren't all 1
    int alpha = 255;                  // of all pixels, where the encoder knows it
    int red = 128;                    // red difference of the left half, where there are colours
    int color_space = 2;              // as H.264 counts them; 2: untold
    bool full_range = false;
    std::function<Color(uint32_t x, uint32_t y, int number)> scene = {};  // to be shown instead of numbers
};

// Files lie in the test process's own folder, under names of their own.
std::string WriteFilm(const Film& film);
std::string WriteFile(const std::string& name, const std::vector<uint8_t>& bytes);
std::vector<uint8_t> ReadFile(const std::string& path);

int ReadNumber(torva::IKivVideoSample* sample);  // -1: no sample

}  // namespace kivtest
