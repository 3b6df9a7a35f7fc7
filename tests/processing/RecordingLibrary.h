#pragma once

#include <array>
#include <sstream>
#include <string>

#include "lumvex.h"

namespace kivtest {

// Notes the calls that it gets, each as "<method> <call> ", and answers what a test wants to be found.
class RecordingLibrary final : public IVideoProcess {
public:
    int32_t scene_class = 0;
    int32_t noise_level = 0;
    std::string failing;     // the next call that is noted so fails with -1
    VPPictureInfo source{};  // of the last Process
    std::string mask;        // its mask, first and last byte: "<width>x<height> <first> <last>"

    std::string TakeCalls() {
        std::string calls = m_calls.str();
        m_calls.str("");
        if (!calls.empty()) calls.pop_back();
        return calls;
    }

    int32_t Reserved0() override { return -1; }
    int32_t Reserved4() override { return -1; }
    int32_t Init(uint32_t method, const void*, uint32_t) override { return Note(method, "init"); }
    int32_t Uninit(uint32_t method) override { return Note(method, "uninit"); }
    int32_t Process(uint32_t method, const VPPictureInfo* picture, VPPictureInfo*, uint32_t) override {
        source = *picture;
        std::ostringstream text;
        if (const uint8_t* const bytes = picture->mask) {
            const size_t size = size_t(picture->mask_width) * picture->mask_height;
            text << picture->mask_width << "x" << picture->mask_height << " " << int{bytes[0]} << " "
                 << int{bytes[size - 1]};
        }
        mask = text.str();
        return Note(method, "process");
    }
    int32_t SetOption(uint32_t method, uint32_t option, const void* value) override {
        const std::string number = value ? "=" + std::to_string(*static_cast<const uint32_t*>(value)) : "";
        return Note(method, "set" + std::to_string(option) + number);
    }
    int32_t GetOption(uint32_t method, uint32_t option, void* value) override {
        if (option == VP_OPTION_SCENE_CHANGE_CLASS) *static_cast<int32_t*>(value) = scene_class;
        if (option == VP_OPTION_DENOISE_NOISE_LEVEL) *static_cast<int32_t*>(value) = noise_level;
        if (option == VP_OPTION_PROCESS_TIME) *static_cast<double*>(value) = 1000.0 * method + 999;
        return Note(method, "get" + std::to_string(option));
    }

private:
    int32_t Note(uint32_t method, const std::string& call) {
        const std::string note = std::to_string(method) + " " + call;
        m_calls << note << ",";
        if (note != failing) return VP_RET_SUCCESS;
        failing.clear();
        return VP_RET_FAILED;
    }

    std::ostringstream m_calls;
};

}  // namespace kivtest
