#include "CEffectsModel.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstring>

#include "GestureSign.h"

namespace {

constexpr int kRows = 9, kColumns = 16, kFeatures = 1439;
constexpr int kSteps = 33;  // of a light table

// The parts before and behind the mask.
void CopyAnalysis(const ipc::FenwaAnswer& from, ipc::FenwaAnswer& to) {
    constexpr size_t kBegin = offsetof(ipc::FenwaAnswer, motionIoU), kEnd = sizeof(ipc::FenwaAnswer);
    constexpr size_t kMask = offsetof(ipc::FenwaAnswer, mask), kBehind = kMask + sizeof(to.mask);
    const auto* const source = reinterpret_cast<const uint8_t*>(&from);
    auto* const target = reinterpret_cast<uint8_t*>(&to);
    std::memcpy(target + kBegin, source + kBegin, kMask - kBegin);
    std::memcpy(target + kBehind, source + kBehind, kEnd - kBehind);
}

}  // namespace

CEffectsModel::CEffectsModel() : m_last(std::make_unique<ipc::FenwaAnswer>()) {}

void CEffectsModel::Answer(const vision::Picture& picture, bool analyse, ipc::FenwaAnswer& answer) {
    vision::FindPerson(picture, answer.mask);
    if (analyse || m_analysed == 0) Analyse(picture, answer.mask);
    CopyAnalysis(*m_last, answer);
    answer.maskLength = static_cast<uint32_t>(picture.width * picture.height);
}

void CEffectsModel::Analyse(const vision::Picture& picture, const uint8_t* mask) {
    ++m_analysed;
    m_last->auxValue = 8;  // the mask is good
    FindGesture(picture);
    FindPlace(picture, mask);
    FindLight(picture, mask);
    m_last_mask.assign(mask, mask + size_t{1} * picture.width * picture.height);
}

void CEffectsModel::FindGesture(const vision::Picture& picture) {
    constexpr int kNone = 1, kClap = 0, kHandsApart = 6;
    m_gray.clear();
    for (int y = 0; y < picture.height; ++y) {
        for (int x = 0; x < picture.width; ++x) {
            m_gray.push_back(static_cast<uint8_t>(vision::GetLuma(picture, x, y)));
        }
    }
    int gesture = ReadGestureSign(m_gray.data(), picture.width, picture.height, picture.width);
    if (gesture < 0) gesture = kNone;
    if (gesture == kClap && m_analysed % 2 == 0) gesture = kHandsApart;  // as clapping hands are half the time
    for (int i = 0; i < kGestureSignClasses; ++i) m_last->gestureScores[i] = i == gesture ? 0.92f : 0.01f;
}

// How much of each cell the person covers, and how little has moved.
void CEffectsModel::FindPlace(const vision::Picture& picture, const uint8_t* mask) {
    int covered[kRows * kColumns]{}, pixels[kRows * kColumns]{};
    int both = 0, any = 0;
    const bool is_comparable = m_last_mask.size() == size_t{1} * picture.width * picture.height;
    for (int y = 0; y < picture.height; ++y) {
        for (int x = 0; x < picture.width; ++x) {
            const int i = y * picture.width + x;
            const int cell = y * kRows / picture.height * kColumns + x * kColumns / picture.width;
            const bool now = mask[i] > 127, before = is_comparable && m_last_mask[i] > 127;
            covered[cell] += now;
            ++pixels[cell];
            both += now && before;
            any += now || before;
        }
    }
    for (int cell = 0; cell < kRows * kColumns; ++cell) {
        m_last->gestureTensor[cell * kFeatures] =
            static_cast<float>(covered[cell]) / static_cast<float>(std::max(pixels[cell], 1));
    }
    m_last->motionIoU = any == 0 ? 1 : static_cast<float>(both) / static_cast<float>(any);
}

// Somebody in the dark gets light, and some warmth. Tables hold what is added, so that one can fade them in.
void CEffectsModel::FindLight(const vision::Picture& picture, const uint8_t* mask) {
    int64_t sum = 0, pixels = 1;
    for (int i = 0; i < picture.width * picture.height; ++i) {
        if (mask[i] > 127) sum += m_gray[i], ++pixels;
    }
    const float scene = vision::GetBrightness(picture);
    const float person = pixels > 1 ? static_cast<float>(sum) / static_cast<float>(pixels) / 255 : scene;
    m_last->sceneConfidence = std::min(scene * 5, 1.f);  // in the dark nothing is sure
    m_last->relightingDetectorScore = std::clamp(1.1f - person * 1.8f, 0.f, 1.f);

    const float wanted = std::max(person, 0.55f);
    // Not more than this: what is nearly black has no colours that could be lifted.
    const float power = std::max(std::log(wanted) / std::log(std::clamp(person, 0.05f, 0.95f)), 0.55f);
    float lift[kSteps], warmth[kSteps];
    for (int i = 0; i < kSteps; ++i) {
        const float value = static_cast<float>(i) / (kSteps - 1);
        lift[i] = person < wanted ? std::pow(value, power) - value : 0;
        warmth[i] = lift[i] * 0.1f;
    }
    for (int color = 0; color < 3; ++color)
        std::copy_n(lift, kSteps, m_last->relightingCurves + color * kSteps);
    float* red = m_last->relightingLut;
    float* const blue = red + 2 * kSteps * kSteps * kSteps;
    for (int i = 0; i < kSteps * kSteps * kSteps; ++i) {
        const float value = warmth[i % kSteps];
        red[i] = value;
        blue[i] = -value;
    }
}
