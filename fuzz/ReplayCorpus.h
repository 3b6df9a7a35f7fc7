#pragma once

#include <cstdint>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <span>
#include <string>
#include <vector>

namespace KivFuzz {

// Calls run(input, file name) for each input of a fuzz target's corpus. Returns their number.
template <class Run>
size_t ReplayCorpus(const char* target, Run run) {
    size_t count = 0;
    for (const auto& entry :
         std::filesystem::directory_iterator(std::filesystem::path(KIV_FUZZ_CORPUS) / target)) {
        std::ifstream file(entry.path(), std::ios::binary);
        const std::vector<uint8_t> input{std::istreambuf_iterator<char>(file), {}};
        run(std::span(input), entry.path().filename().string());
        ++count;
    }
    return count;
}

}  // namespace KivFuzz
