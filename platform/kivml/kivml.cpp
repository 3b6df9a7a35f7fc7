#include "kivml.h"

#include <algorithm>
#include <vector>

#include "GestureSign.h"
#include "KivFaults.h"

namespace {

class CGestureModel final : public IKivMLModel {
public:
    int32_t InitModel(int32_t resource, uint32_t) override {
        if (const uint32_t fault = KivTakeFault("IKivMLModel::InitModel")) return static_cast<int32_t>(fault);
        m_ready = resource == kModelResource;
        return m_ready ? 0 : -1;
    }
    int32_t Reserved1() override { return -1; }
    int32_t Reserved3() override { return -1; }

    void GetInputBuffer(ModelInputDescriptor* input) override {
        constexpr uint32_t kBgra = 16, kLongestSide = 4096;
        const bool fits = input && input->format == kBgra && input->width <= kLongestSide &&
                          input->height <= kLongestSide && input->pitch >= input->width * 4 &&
                          input->pitch <= kLongestSide * 4;
        if (!m_ready || !fits) return;
        m_pixels.resize(size_t{input->pitch} * input->height);
        input->buffer = m_pixels.data();
        m_input = *input;
    }

    int32_t Run(float* scores, int32_t count) override {
        if (const uint32_t fault = KivTakeFault("IKivMLModel::Run")) return static_cast<int32_t>(fault);
        if (m_pixels.empty() || !scores || count != kGestureSignClasses) return -1;
        m_gray.clear();
        for (uint32_t y = 0; y < m_input.height; ++y) {
            const uint8_t* pixel = m_pixels.data() + size_t{y} * m_input.pitch;
            for (uint32_t x = 0; x < m_input.width; ++x, pixel += 4) {
                m_gray.push_back(static_cast<uint8_t>((29 * pixel[0] + 150 * pixel[1] + 77 * pixel[2]) >> 8));
            }
        }
        constexpr int kNone = 1;
        constexpr float kSure = 6;  // a probability of 0.98
        const int seen = ReadGestureSign(m_gray.data(), static_cast<int>(m_input.width),
                                         static_cast<int>(m_input.height), m_input.width);
        std::fill_n(scores, count, 0.0f);
        scores[seen >= 0 ? seen : kNone] = kSure;
        return 0;
    }

private:
    bool m_ready = false;
    ModelInputDescriptor m_input{};
    std::vector<uint8_t> m_pixels;
    std::vector<uint8_t> m_gray;
};

}  // namespace

void CreateKivMLModel(IKivMLModel** out) {
    *out = KivTakeFault("CreateKivMLModel") == 0 ? new CGestureModel : nullptr;
}
void DestroyKivMLModel(IKivMLModel* model) {
    delete static_cast<CGestureModel*>(model);
}
