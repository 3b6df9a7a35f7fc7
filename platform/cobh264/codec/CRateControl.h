#pragma once

#include <array>
#include <cstdint>

#include "CChangeMeter.h"

constexpr int32_t kMaxTemporalLayers = 4;

struct RateTarget {
    double bitrate = 0;      // bit/s
    double max_bitrate = 0;  // bit/s, what a burst may reach
    double frame_rate = 0;   // of this stream
    int32_t temporal_layers = 1;
    int32_t min_qp = 0;
    int32_t max_qp = 51;
    double burst_seconds = 0.5;  // how far the stream may run ahead of its target
    bool may_skip = false;
    bool screen = false;  // pages of text, which shall be there soon and can be read
};

// Chooses the quantiser of each picture of one stream so that the stream follows its target. Upper temporal
// layers get coarser quantisers, because nothing or little refers to them. The target may change at any
// picture.
class CRateControl {
public:
    // `pixels` of a picture; forgets what was learned.
    void Reset(int64_t pixels);
    void SetTarget(const RateTarget& target) { m_target = target; }

    // Time passes; the milliseconds since the last picture.
    void Advance(int64_t milliseconds);
    // The stream is too far ahead; this picture had better be left out.
    bool MustSkip() const;
    int32_t ChooseQuantiser(int32_t temporal_id, const PictureChange& change) const;
    void OnCoded(int32_t temporal_id, const PictureChange& change, int32_t quantiser, int64_t bits);

private:
    double Halving() const;
    double Shrink(double quantiser) const;
    double QuantiserFor(double bits, double new_share) const;
    double QuantiserOfMovement() const;
    double QuantiserOfNews(double new_share, double bitrate, double seconds) const;

    RateTarget m_target;
    // Bits that a picture would take at quantiser 0, smoothed; 0: none was coded yet.
    std::array<double, kMaxTemporalLayers> m_complexity{};
    double m_newComplexity = 0;  // of a picture that is all new
    double m_lastBase = 0;       // quantiser of what the base layer shows
    double m_ahead = 0;          // bits sent beyond the target
    bool m_rested = false;       // nothing moved, so whatever changes is new
};
