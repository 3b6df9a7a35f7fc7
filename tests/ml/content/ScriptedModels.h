#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <vector>

#include "ContentBox.h"
#include "IContentModels.h"
#include "IKivVideoSample.h"
#include "MakeAllocator.h"

namespace kivtest {

using namespace torva;

inline std::string AnswerWith(const std::vector<ContentBox>& boxes) {
    std::string answer = "{\"ContentNum\":" + std::to_string(boxes.size()) + ",\"ContentPos\":[";
    for (const ContentBox& box : boxes) {
        if (answer.back() == ']') answer += ',';
        answer += '[';
        for (const float number : {box.x1, box.y1, box.x2, box.y2, box.score})
            answer += std::to_string(number) + ',';
        answer += std::to_string(box.category) + ']';
    }
    return answer + "]}";
}

// A box over the whole picture of that category.
inline std::string AnswerWithAll(int32_t category) {
    return AnswerWith({{0, 0, 512, 512, 0.9f, category}});
}

// Gives answers as a test writes them, and keeps what it was asked. An empty answer is none.
class ScriptedModels final : public IContentModels {
public:
    using Script = std::function<std::string(const ModelPicture&)>;

    bool Start() override { return starts; }
    bool FindContent(const ModelPicture& luma, std::string* answer) override {
        return Answer(luma, content, answer);
    }
    bool FindRegions(const ModelPicture& bgr, std::string* answer) override {
        return Answer(bgr, regions, answer);
    }

    std::vector<ModelPicture> TakeAsked() {
        const std::lock_guard lock(m_mutex);
        return std::move(m_asked);
    }

    bool starts = true;
    Script content;
    Script regions;

private:
    bool Answer(const ModelPicture& picture, const Script& script, std::string* answer) {
        {
            const std::lock_guard lock(m_mutex);
            m_asked.push_back(picture);
        }
        if (script) *answer = script(picture);
        return !answer->empty();
    }

    std::mutex m_mutex;
    std::vector<ModelPicture> m_asked;
};

// Luma by a function of the place between 0 and 1, colours that are plain.
inline KivPtr<IKivVideoSample> MakeShared(uint32_t width, uint32_t height,
                                          const std::function<double(double, double)>& luma = {}) {
    static const KivPtr<IKivVideoSampleAllocator> pool = MakeAllocator();
    const KivVideoFormat format{.video_type = zel::ZelI420, .width = width, .height = height};
    KivPtr<IKivVideoSample> sample;
    pool->GetSample(&format, sample.Out(), false);
    const KivPictureView view = KivViewSample(sample.Get());
    for (uint32_t y = 0; y < height; ++y) {
        for (uint32_t x = 0; x < width; ++x) {
            const double value = luma ? luma((x + 0.5) / width, (y + 0.5) / height) : 128;
            view.planes[0][y * view.strides[0] + x] = static_cast<uint8_t>(value + 0.5);
        }
    }
    for (const int plane : {1, 2}) {
        for (uint32_t y = 0; y < height / 2; ++y) {
            std::fill_n(view.planes[plane] + y * view.strides[plane], width / 2, plane == 1 ? 90 : 170);
        }
    }
    return sample;
}

}  // namespace kivtest
