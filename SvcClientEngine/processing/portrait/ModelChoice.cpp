#include "ModelChoice.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <charconv>
#include <optional>
#include <string_view>

#include "KivLog.h"
#include "KoCoreCount.h"
#include "ostra.h"

namespace torva {
namespace {

std::string ToLowerString(std::string text) {
    std::ranges::transform(text, text.begin(), [](unsigned char c) { return std::tolower(c); });
    return text;
}

bool Contains(const std::string& text, const char* part) {
    return ToLowerString(text).find(part) != std::string::npos;
}

// The number that a text begins with.
std::optional<int32_t> ReadNumber(std::string_view text) {
    int32_t number = 0;
    if (std::from_chars(text.data(), text.data() + text.size(), number).ec != std::errc()) return std::nullopt;
    return number;
}

using Version = std::array<int32_t, 4>;

std::optional<Version> ParseVersion(std::string_view text) {
    Version version{};
    for (int32_t& field : version) {
        const size_t dot = text.find('.');
        const auto number = ReadNumber(text.substr(0, dot));
        if (!number) return std::nullopt;
        field = *number;
        text = dot == std::string_view::npos ? std::string_view() : text.substr(dot + 1);
    }
    return version;
}

// The first two numbers tell the system and the kind of graphics, not the driver's age.
bool IsBuildAtLeast(std::string_view version, std::string_view minimum) {
    const auto is = ParseVersion(version), least = ParseVersion(minimum);
    return is && least && std::pair((*is)[2], (*is)[3]) >= std::pair((*least)[2], (*least)[3]);
}

// 5 of "i5".
int32_t GetCPUModel(const std::string& model) {
    KivLog(2, "CKivWinVideoPortraitFilter::GetCPUModel, strModel=", model);
    return model.size() < 2 ? 0 : ReadNumber(std::string_view(model).substr(1)).value_or(0);
}

RuntimeChoice CheckGraphicsDriver() {
    std::vector<std::string> names, versions;
    std::vector<uint32_t> kinds;
    if (getGpuInfo(names, kinds, versions) != 0) return {.valid = false};
    const std::string* const version = FindQualifiedIntelDriver(names, versions, "20.0.101.2115");
    if (version) {
        KivLog(2, "CKivWinVideoPortraitFilter::updateVrkStatus, Intel CPU detected with GPU driver version ",
               *version, " meeting requirement");
    } else {
        KivLog(2,
               "CKivWinVideoPortraitFilter::updateVrkStatus, Intel CPU detected but GPU driver version not "
               "qualified, intelVersion = ");
    }
    return {.enabled = version != nullptr};
}

}  // namespace

ProcessorFacts AskProcessor() {
    ProcessorFacts facts;
    facts.cores = KoGetCoreCount();
    char brand[256]{};
    if (get_cpu_brand(brand, sizeof(brand)) == 0) {
        getCpuModelAndGeneration(brand, facts.model, facts.generation, facts.known, facts.product);
    }
    return facts;
}

bool IsFastProcessor(const ProcessorFacts& processor) {
    if (processor.cores >= 8) return true;
    if (!processor.known || processor.cores < 4) return false;
    if (processor.product.find("Core(TM)") == std::string::npos) {
        return processor.product.find("Xeon(R)") != std::string::npos;
    }
    const int32_t model = GetCPUModel(processor.model);
    return model > 7 || (model == 7 && processor.generation > 7);
}

bool HasNeuralProcessor(const char* keyword) {
    std::string name = "null", version = "0.0.0.0";
    uint32_t kind = 0;
    const int32_t result = getNpuInfo(name, version, kind);
    if (result != 0 || !Contains(name, keyword)) return false;
    KivLog(2, "CKivWinVideoPortraitFilter::CheckVBGNPUCapacity, getNpuInfo ret = ", result, ", name = ", name);
    return true;
}

RuntimeChoice ChooseRuntime(bool wanted) {
    if (!wanted) return {};
    char brand[256]{};
    if (get_cpu_brand(brand, sizeof(brand)) != 0) return {.valid = false};
    if (!Contains(brand, "amd")) return CheckGraphicsDriver();
    KivLog(2, "CKivWinVideoPortraitFilter::updateVrkStatus, AMD CPU detected, force enable VRK");
    return {.enabled = true};
}

bool NeedsRuntime(const ModelWishes& wishes) {
    return wishes.relighting || wishes.runtime;
}

uint32_t ChooseModel(uint32_t mode_type, const ModelWishes& wishes) {
    const bool runtime = NeedsRuntime(wishes) && wishes.runtime_exists;
    switch (mode_type) {
        case 2:
        case 6:
        case 8:
            return !runtime ? 6 : wishes.neural_processor ? 10 : 8;
        case 3:
        case 7:
        case 9:
            return runtime ? 9 : 7;
        default:
            return mode_type;
    }
}

bool RunsOnRuntime(uint32_t mode_type) {
    return mode_type >= 8 && mode_type <= 10;
}

uint32_t GetFrameworkType(uint32_t mode_type) {
    switch (mode_type) {
        case 2:
        case 6:
            return 4;
        case 3:
        case 7:
            return 5;
        case 8:
        case 9:
        case 10:
            return mode_type - 2;
        default:
            return 0;
    }
}

const std::string* FindQualifiedIntelDriver(const std::vector<std::string>& names,
                                            const std::vector<std::string>& versions, const char* minimum) {
    for (size_t i = 0; i < versions.size(); i++) {
        if (i < names.size() && !Contains(names[i], "intel")) continue;
        if (IsBuildAtLeast(versions[i], minimum)) return &versions[i];
    }
    return nullptr;
}

}  // namespace torva
