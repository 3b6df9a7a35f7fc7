/*
 * Blurs 8-bit planes and packed 32-bit pictures with a filter whose cost does not grow with sigma.
 * SetParam turns sigma into coefficients, and Process then blurs each plane in two passes. The row
 * pass turns strips of rows on their side, filters them and leaves floats in m_work. The column
 * pass filters those downwards and writes bytes. The buffers are members, reused from plane to
 * plane, so one object cannot serve two calls at once.
 */
#include <algorithm>
#include <cmath>
#include <cstring>
#include <new>
#include <vector>

#include "CpuFeatures.h"
#include "GaussKernels.h"
#include "IStrategy.h"
#include "PictureFormat.h"
#include "TurnKernels.h"

namespace kivvp {
namespace {

// In bytes, hence the division by 4 where floats are counted: at most 536870911 of them.
constexpr int64_t kMaxBlock = INT32_MAX;

// Values that grow with the largest picture and are not kept when they do.
class FloatBuffer {
public:
    bool Reserve(int64_t count) {
        if (count > m_count) {
            // The new block is made before the old one is freed. A failure leaves the buffer empty
            // with a count of 0, so a later call tries again.
            m_values.reset(count <= kMaxBlock / 4 ? new (std::nothrow) float[count]() : nullptr);
            m_count = m_values ? count : 0;
        }
        return m_count >= count;
    }
    float* Values() const { return m_values.get(); }

private:
    std::unique_ptr<float[]> m_values;
    int64_t m_count = 0;
};

}  // namespace

// Approximates a Gaussian by a recursive filter, first along the rows, then down the columns. Planes are
// packed; strides are not looked at.
class CGaussBlur final : public IStrategy {
public:
    explicit CGaussBlur(uint32_t features)
        : m_turn(TurnKernelsFor(features)),
          m_oneChannel(KernelsFor(features, features & kCpuAVX)),
          m_fourChannels(KernelsFor(features, features & (kCpuAVX | kCpuSSE2))) {}

    int32_t SetParam(uint8_t, void* param) override;
    int32_t Process(uint8_t, const VpPicture* source, VpPicture* destination) override;

private:
    // The AVX2 kernels are taken only if second order is wanted as well. One channel wants it with
    // AVX, four channels already with SSE2.
    static const GaussKernels& KernelsFor(uint32_t features, bool secondOrder) {
        return !secondOrder          ? kGaussFirstOrder
               : features & kCpuAVX2 ? kGaussSecondOrderAvx2
                                     : kGaussSecondOrder;
    }
    void ComputeCoefficients(float sigma);
    int32_t BlurPlane(const uint8_t* from, uint8_t* to, int32_t width, int32_t height, int32_t channels);
    void GaussRowPass(const GaussKernels& kernels, const uint8_t* from, int32_t width, int32_t height,
                      int32_t channels);
    void GaussColumnPass(const GaussKernels& kernels, uint8_t* to, int32_t rowBytes, int32_t height);

    const TurnKernels& m_turn;
    const GaussKernels& m_oneChannel;
    const GaussKernels& m_fourChannels;
    GaussCoefficients m_coefficients{};
    FloatBuffer m_strip;  // kGaussLanes neighbouring rows or columns, filtered
    FloatBuffer m_rows;   // the same rows before that
    FloatBuffer m_work;   // the picture between the passes
    ptrdiff_t m_workStride = 0;
    std::vector<uint8_t> m_turned;
};

int32_t CGaussBlur::SetParam(uint8_t, void* param) {
    if (!param) {
        return kVpInvalidArgument;
    }
    ComputeCoefficients(*static_cast<float*>(param));
    return kVpOk;
}

void CGaussBlur::ComputeCoefficients(float sigma) {
    // The lower limit of 0.5 keeps a sigma of zero or less from dividing by zero or turning alpha
    // negative. Sigma 2 gives alpha of about 0.847.
    const float alpha = static_cast<float>(std::exp(0.527076)) / std::max(0.5f, sigma);
    const float e1 = static_cast<float>(std::exp(static_cast<double>(-alpha)));
    const float e2 = static_cast<float>(std::exp(static_cast<double>(-2 * alpha)));
    const float k = (1 - e1) * (1 - e1) / ((alpha + alpha) * e1 + 1 - e2);
    GaussCoefficients& c = m_coefficients;
    c.a0 = k;
    c.a1 = (alpha - 1) * k * e1;
    c.a2 = (alpha + 1) * k * e1;
    c.a3 = -k * e2;
    c.b1 = -2 * e1;
    c.b2 = e2;
    // What each half of the filter answers to a steady input of 1. The two add up to 1, so even
    // areas keep their brightness. Sigma 2 gives about 0.606 and 0.394.
    c.gF = (c.a1 + c.a0) / ((c.b1 + 1) + c.b2);
    c.gB = (c.a3 + c.a2) / ((c.b1 + 1) + c.b2);
}

int32_t CGaussBlur::Process(uint8_t, const VpPicture* source, VpPicture* destination) {
    const uint32_t format = source->format;
    if (!IsPacked32(format) && !IsPlanar420(format) && format != kVpPlane8) {
        return kVpNotSupported;
    }
    const int32_t planes = IsPlanar420(format) ? 3 : 1;
    const int32_t channels = IsPacked32(format) ? 4 : 1;
    if (!HavePlanes(*source, *destination, planes)) {
        return kVpInvalidArgument;
    }
    int32_t result = kVpOk;
    // Stops at the first plane that fails and passes its result on.
    for (int32_t i = 0; i < planes && result == kVpOk; ++i) {
        result = BlurPlane(source->plane[i], destination->plane[i], source->width >> (i > 0),
                           source->height >> (i > 0), channels);
    }
    return result;
}

int32_t CGaussBlur::BlurPlane(const uint8_t* from, uint8_t* to, int32_t width, int32_t height,
                              int32_t channels) {
    if (width == 0 || height == 0) {
        return kVpOk;
    }
    const int32_t rowBytes = width * channels;
    // Rounded up to whole groups of lanes, because the column pass reads kGaussLanes columns at
    // once, also at the right edge.
    m_workStride = (rowBytes + kGaussLanes - 1) / kGaussLanes * kGaussLanes;
    // The strip serves both passes, so it must hold the longer of the two sides. All buffers are
    // reserved before any output is written.
    if (!m_strip.Reserve(int64_t{kGaussLanes} * std::max(width, height)) ||
        !m_rows.Reserve(int64_t{kGaussLanes} * width) || !m_work.Reserve(m_workStride * height)) {
        return kVpInvalidArgument;
    }
    const GaussKernels& kernels = channels == 1 ? m_oneChannel : m_fourChannels;
    GaussRowPass(kernels, from, width, height, channels);
    // Starts only when the row pass has read the whole source, so `from` and `to` may be the same
    // plane.
    GaussColumnPass(kernels, to, rowBytes, height);
    return kVpOk;
}

// The filter runs down the rows, so a strip of rows is laid on its side and put back up afterwards.
void CGaussBlur::GaussRowPass(const GaussKernels& kernels, const uint8_t* from, int32_t width, int32_t height,
                              int32_t channels) {
    // A pixel of four channels fills four lanes, so a strip then has a quarter as many rows.
    const int32_t stripRows = kGaussLanes / channels;
    // Grows only, so smaller planes reuse the memory.
    m_turned.resize(std::max(m_turned.size(), static_cast<size_t>(width) * kGaussLanes));
    for (int32_t top = 0; top < height; top += stripRows) {
        // The last strip may be short. Its spare lanes are filtered with whatever they hold, but
        // only `rows` rows are taken out again.
        const int32_t rows = std::min(stripRows, height - top);
        const ptrdiff_t rowBytes = static_cast<ptrdiff_t>(width) * channels;
        // The pixel of row r and column x lands at x * kGaussLanes + r * channels, so one step
        // down the turned strip is one step along the row.
        m_turn.transpose[channels - 1](from + top * rowBytes, rowBytes, m_turned.data(), kGaussLanes, width,
                                       rows);
        kernels.toFloats(m_turned.data(), width * kGaussLanes, m_rows.Values());
        kernels.filter(m_coefficients, m_rows.Values(), kGaussLanes, width, m_strip.Values());
        float* out = m_work.Values() + top * m_workStride;
        if (channels == 1) {
            // This transpose moves units of four bytes, which is the size of a float, so it can
            // also turn the filtered values back.
            m_turn.transpose[3](reinterpret_cast<const uint8_t*>(m_strip.Values()), kGaussLanes * sizeof(float),
                                reinterpret_cast<uint8_t*>(out), m_workStride * sizeof(float), rows, width);
            continue;
        }
        for (int32_t row = 0; row < rows; ++row) {
            for (int32_t x = 0; x < width; ++x) {
                // Four channels are put back by hand, since the four floats of a pixel must stay
                // together and are 16 bytes.
                std::memcpy(out + row * m_workStride + x * 4, m_strip.Values() + x * kGaussLanes + row * 4,
                            4 * sizeof(float));
            }
        }
    }
}

void CGaussBlur::GaussColumnPass(const GaussKernels& kernels, uint8_t* to, int32_t rowBytes, int32_t height) {
    for (int32_t left = 0; left < rowBytes; left += kGaussLanes) {
        // No turning is needed here, as neighbouring columns already lie side by side as lanes.
        kernels.filter(m_coefficients, m_work.Values() + left, m_workStride, height, m_strip.Values());
        const int32_t columns = std::min(kGaussLanes, rowBytes - left);
        for (int32_t row = 0; row < height; ++row) {
            // The kernel delivers a full group of lanes, so it goes through this buffer and the
            // last group copies only the columns that exist. Otherwise it would write past the
            // row's end.
            uint8_t bytes[kGaussLanes];
            kernels.toBytes(m_strip.Values() + row * kGaussLanes, bytes);
            std::memcpy(to + static_cast<ptrdiff_t>(row) * rowBytes + left, bytes, columns);
        }
    }
}

std::unique_ptr<IStrategy> CreateGaussBlurProcessor(uint32_t features) {
    return std::make_unique<CGaussBlur>(features);
}

}  // namespace kivvp
