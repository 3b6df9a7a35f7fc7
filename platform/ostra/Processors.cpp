#include <cctype>
#include <cstring>
#include <sstream>

#include "LocalFiles.h"
#include "SystemControl.h"
#include "ostra.h"

namespace {

// The value of the first line "model name : ..." in what the kernel tells of its processors.
std::string ReadBrand() {
    std::string text;
    if (!KivReadFile("/proc/cpuinfo", text)) return {};
    const size_t line = text.find("model name");
    const size_t colon = text.find(": ", line);
    if (line == std::string::npos || colon == std::string::npos) return {};
    return text.substr(colon + 2, text.find('\n', colon) - colon - 2);
}

// The thousands of a number, or its first two figures where the series has grown beyond nine: 8650 is of the
// 8th generation, 1065 of the 10th and 12700 of the 12th.
int32_t ReadGeneration(const std::string& number) {
    size_t figures = 0;
    while (figures < number.size() && std::isdigit(static_cast<unsigned char>(number[figures]))) figures++;
    if (figures == 0) return 0;
    const bool two = figures >= 5 || (figures == 4 && number[0] == '1');
    return std::stoi(number.substr(0, two ? 2 : 1));
}

}  // namespace

int32_t get_cpu_brand(char* buffer, uint32_t size) {
    std::string brand;
    if (!KoGetSystemValue("get_cpu_brand", brand)) brand = ReadBrand();
    if (!buffer || brand.empty() || brand.size() >= size) return -1;
    std::memcpy(buffer, brand.c_str(), brand.size() + 1);
    return 0;
}

void getCpuModelAndGeneration(const std::string& brand, std::string& model, int32_t& generation, bool& known,
                              std::string& product) {
    model.clear();
    product.clear();
    generation = 0;
    known = false;
    std::istringstream words(brand);
    for (std::string word; words >> word;) {
        if (word != "Core(TM)" && word != "Xeon(R)") continue;
        product = word;
        known = true;
        if (word == "Xeon(R)" || !(words >> word)) return;
        const size_t dash = word.find('-');
        model = word.substr(0, dash);
        if (dash != std::string::npos) generation = ReadGeneration(word.substr(dash + 1));
        return;
    }
}

// Neither is known here, unless a test tells.
int32_t getNpuInfo(std::string& name, std::string& version, uint32_t& kind) {
    std::string set;
    if (!KoGetSystemValue("getNpuInfo", set) || set.empty()) return -1;
    name = set;
    version = "1.0.0.0";
    kind = 0;
    return 0;
}

int32_t getGpuInfo(std::vector<std::string>& names, std::vector<uint32_t>& kinds,
                   std::vector<std::string>& driver_versions) {
    names.clear();
    kinds.clear();
    driver_versions.clear();
    std::string set;
    if (!KoGetSystemValue("getGpuInfo", set)) return 0;
    std::istringstream lines(set);
    for (std::string line; std::getline(lines, line);) {
        const size_t space = line.find(' ');
        driver_versions.push_back(line.substr(0, space));
        names.push_back(space == std::string::npos ? std::string() : line.substr(space + 1));
        kinds.push_back(0);
    }
    return set.empty() ? -1 : 0;
}
