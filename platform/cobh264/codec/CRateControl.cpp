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
constexpr double kSoonSeconds = 0.3;      // in which a new page shall be there
constexpr double kReadable = 44;          // the coarsest quantiser for small print
constexpr double kFinerShare = 0.6;       // getting fine by steps takes more than being fine at once

}  // namespace

void CRateControl::Reset(int64_t pixels) {
    m_complexity = {};
    m_newComplexity = kNewBits * std::pow(pixels, kSizeExponent);
    // On a screen a film may move, or only a cursor: the first such picture tells.
    if (!m_target.screen) m_complexity[0] = m_newComplexity / kNewToBase;
    m_ahead = 0;
}

void CRateControl::Advance(int64_t milliseconds) {
    const double seconds = static_cast<double>(milliseconds) / 1000;
    m_rested |= seconds > kSoonSeconds;
    const double credit = m_rested ? m_target.burst_seconds : kCreditSeconds;
    m_ahead = std::max(m_ahead - m_target.bitrate * seconds, -m_target.bitrate * credit);
}

bool CRateControl::MustSkip() const {
    return m_target.may_skip && m_ahead > m_target.max_bitrate * m_target.burst_seconds;
}

// So many steps of the quantiser halve a picture's bits.
double CRateControl::Halving() const {
    return m_target.screen ? 10 : 6;
}

// What a quantiser leaves of the bits.
double CRateControl::Shrink(double quantiser) const {
    return std::exp2(-quantiser / Halving());
}

// The quantiser with which a picture takes these bits. What isn't new in it takes only those that make it
// finer.
double CRateControl::QuantiserFor(double bits, double new_share) const {
    return -Halving() * std::log2(bits / m_newComplexity + (1 - new_share) * Shrink(m_lastBase));
}

// The quantiser of the base layer with which a whole period of the temporal layers meets its budget.
double CRateControl::QuantiserOfMovement() const {
    double cost = 0;
    double complexity = 0;
    for (int32_t layer = 0; layer < m_target.temporal_layers; ++layer) {
        if (m_complexity[layer] > 0) complexity = m_complexity[layer];
        cost += kPicturesPerPeriod[layer] * complexity * Shrink(kLayerOffset[layer]);
    }
    const double seconds = (1 << (m_target.temporal_layers - 1)) / m_target.frame_rate;
    const double bitrate =
        std::max(m_target.bitrate - m_ahead / kCorrectionSeconds, m_target.bitrate * kLeastShare);
    return Halving() * std::log2(cost / (bitrate * seconds));
}

// What is new may take a burst.
double CRateControl::QuantiserOfNews(double new_share, double bitrate, double seconds) const {
    const double room = bitrate * seconds - std::max(m_ahead, 0.0);
    return QuantiserFor(std::max(room, m_target.bitrate * seconds * kLeastShare), new_share);
}

int32_t CRateControl::ChooseQuantiser(int32_t temporal_id, const PictureChange& change) const {
    const auto get_affordable = [&](double new_share) {
        return QuantiserOfNews(new_share, m_target.max_bitrate, m_target.burst_seconds);
    };
    double quantiser = m_lastBase;
    if (change.IsStill()) {
        // It gets sharper with what the target leaves, in the layer that lasts.
        if (temporal_id == 0 && m_ahead < 0)
            quantiser = std::min(quantiser - 1, QuantiserFor(-m_ahead * kFinerShare, 0));
    } else if (m_target.screen && change.key) {
        quantiser = std::max(quantiser, get_affordable(1));  // those who see the page already see no change
    } else if (m_target.screen && m_rested) {
        // It shall be there soon, but not so coarse that nobody can read it.
        const double soon = QuantiserOfNews(change.touched, m_target.bitrate, kSoonSeconds);
        quantiser = std::max(get_affordable(change.touched), std::min(soon, kReadable));
    } else {
        quantiser = QuantiserOfMovement();
        if (m_target.screen) {
            // A cursor's trace would make the whole page sharp in one picture, which holds up the next ones.
            double finest = QuantiserOfNews(0, m_target.bitrate, kSoonSeconds);
            // Quantisers are whole numbers: by smaller steps a large page would stay blurred.
            if (m_ahead < 0) finest = std::min(finest, m_lastBase - 1);
            quantiser = std::max(quantiser, finest);
        }
        if (change.novelty > 0) {
            // Half of what changes twice in a row counts as usual, but on a page that fades all is new again.
            const double fresh =
                m_target.screen ? std::min(2 * change.novelty, change.changed) : change.novelty;
            quantiser = std::max(quantiser, get_affordable(fresh));
        }
    }
    quantiser += kLayerOffset[temporal_id];
    return static_cast<int32_t>(std::lround(std::clamp<double>(quantiser, m_target.min_qp, m_target.max_qp)));
}

void CRateControl::OnCoded(int32_t temporal_id, const PictureChange& change, int32_t quantiser, int64_t bits) {
    m_ahead += static_cast<double>(bits);
    const double new_share = m_rested ? change.changed : change.novelty;
    const double complexity = static_cast<double>(bits) / Shrink(quantiser);
    if (change.IsStill()) {
        // It tells nothing of the next movement.
    } else if (new_share > kMostlyNew) {
        // A scrolled page takes next to nothing. The next one may be another.
        const double found = complexity / new_share;
        const bool scrolled = m_target.screen && found < m_newComplexity;
        m_newComplexity += (found - m_newComplexity) * (scrolled ? kFall : 1);
    } else if (double& known = m_complexity[temporal_id]; known > 0) {
        const double usual = std::max(complexity - m_newComplexity * new_share, complexity * kLeastShare);
        known += (usual - known) * (usual > known ? kRise : kFall);
    } else {
        known = complexity;
    }
    if (temporal_id == 0) {
        // What rests on a page stays as fine as it was.
        const bool coarser = m_target.screen && quantiser > m_lastBase;
        m_lastBase += (quantiser - m_lastBase) * (coarser ? change.touched : 1);
    }
    m_rested = change.IsStill();
}
