#include "CRateControl.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr std::array<double, kMaxTemporalLayers> kLayerOffset = {0, 1.5, 2.5, 3.5};
constexpr std::array<int32_t, kMaxTemporalLayers> kPicturesPerPeriod = {1, 1, 2, 4};
constexpr double kNewBits = 2500;      // at quantiser 0, until the first key picture tells, times
constexpr double kSizeExponent = 0.6;  // the pixels to this power
constexpr double kNewToBase = 5;
constexpr double kRise = 0.5;   // how fast complexity is learned
constexpr double kFall = 0.25;  // slower, as the next movement comes all at once
constexpr double kMostlyNew = 0.5;
constexpr double kCorrectionSeconds = 1;  // in which the stream gets back to its target
constexpr double kCreditSeconds = 0.25;   // what it may save for later while something moves
constexpr double kLeastShare = 0.25;      // of the target, however far ahead it is

double Shrink(double quantiser) {
    return std::exp2(-quantiser / 6);
}

}  // namespace

void CRateControl::Reset(int64_t pixels) {
    m_complexity = {};
    m_newComplexity = kNewBits * std::pow(pixels, kSizeExponent);
    m_complexity[0] = m_newComplexity / kNewToBase;
    m_ahead = 0;
}

void CRateControl::Advance(int64_t milliseconds) {
    m_ahead -= m_target.bitrate * static_cast<double>(milliseconds) / 1000;
    const double credit = m_rested ? m_target.burst_seconds : kCreditSeconds;
    m_ahead = std::max(m_ahead, -m_target.bitrate * credit);
}

bool CRateControl::MustSkip() const {
    return m_target.may_skip && m_ahead > m_target.max_bitrate * m_target.burst_seconds;
}

// The quantiser of the base layer with which a whole period of the temporal layers meets its budget.
double CRateControl::BaseQuantiser() const {
    double cost = 0;
    double complexity = 0;
    for (int32_t layer = 0; layer < m_target.temporal_layers; ++layer) {
        if (m_complexity[layer] > 0) complexity = m_complexity[layer];
        cost += kPicturesPerPeriod[layer] * complexity * Shrink(kLayerOffset[layer]);
    }
    const double seconds = (1 << (m_target.temporal_layers - 1)) / m_target.frame_rate;
    const double bitrate =
        std::max(m_target.bitrate - m_ahead / kCorrectionSeconds, m_target.bitrate * kLeastShare);
    return 6 * std::log2(cost / (bitrate * seconds));
}

int32_t CRateControl::ChooseQuantiser(int32_t temporal_id, const PictureChange& change) const {
    double quantiser = BaseQuantiser();
    // With it, a picture that is all new takes what was saved.
    const double affordable = 6 * std::log2(m_newComplexity / std::max(-m_ahead, 1.0));
    if (change.still) {
        // It gets sharper with what the target leaves, in the layer that lasts.
        quantiser = m_lastBase;
        if (temporal_id == 0 && m_ahead < 0) quantiser = std::min(quantiser - 1, affordable);
    } else {
        if (change.novelty > 0) {
            const double room = m_target.max_bitrate * m_target.burst_seconds - std::max(m_ahead, 0.0);
            const double least = m_target.bitrate * m_target.burst_seconds * kLeastShare;
            quantiser =
                std::max(quantiser, 6 * std::log2(m_newComplexity * change.novelty / std::max(room, least)));
        }
        // Only a rest saves so much. The next page is sharp at once.
        if (m_ahead < -m_target.bitrate * kCreditSeconds) quantiser = std::min(quantiser, affordable);
    }
    quantiser += kLayerOffset[temporal_id];
    return static_cast<int32_t>(std::lround(std::clamp<double>(quantiser, m_target.min_qp, m_target.max_qp)));
}

void CRateControl::OnCoded(int32_t temporal_id, const PictureChange& change, int32_t quantiser, int64_t bits) {
    m_ahead += static_cast<double>(bits);
    if (temporal_id == 0) m_lastBase = quantiser;
    m_rested = change.still;
    if (change.still) return;  // tells nothing of the next movement
    const double complexity = static_cast<double>(bits) / Shrink(quantiser);
    if (change.novelty > kMostlyNew) {
        m_newComplexity = complexity / change.novelty;
    } else if (double& known = m_complexity[temporal_id]; known > 0) {
        const double usual = std::max(complexity - m_newComplexity * change.novelty, complexity * kLeastShare);
        known += (usual - known) * (usual > known ? kRise : kFall);
    } else {
        known = complexity;
    }
}
