/*
 * Checks the Gaussian blur strategy against a scalar model of the same recursive filter.
 * CoefficientsFor derives the filter from sigma, Filtered runs it forwards and backwards over one
 * line, and Blurred applies it to rows and then to columns. The results must agree to the byte, so
 * the model's float operations keep a fixed order and grouping. Further tests compare the blur
 * with a true Gaussian, keep flat pictures flat and fix the return codes.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "FeatureWords.h"
#include "IStrategy.h"
#include "VpTestPicture.h"

namespace {

using kivvp::CreateStrategy;

// a0 to a3 weigh input samples and b1 and b2 earlier outputs. gF and gB are what the forward and
// backward passes settle at for a constant input of 1; together they make 1, which keeps flat
// areas flat.
struct Coefficients {
    float a0, a1, a2, a3, b1, b2, gF, gB;
};

Coefficients CoefficientsFor(float sigma) {
    // A sigma below 0.5 counts as 0.5. For sigma 1 alpha is about 1.694, so b1 is -2 *
    // exp(-1.694), about -0.3676.
    const float alpha = float(std::exp(0.527076)) / std::max(0.5f, sigma);
    const float e1 = float(std::exp(double(-alpha)));
    const float e2 = float(std::exp(double(-2 * alpha)));
    const float k = (1 - e1) * (1 - e1) / ((alpha + alpha) * e1 + 1 - e2);
    Coefficients c{k, (alpha - 1) * k * e1, (alpha + 1) * k * e1, -k * e2, -2 * e1, e2, 0, 0};
    c.gF = (c.a1 + c.a0) / ((c.b1 + 1) + c.b2);
    c.gB = (c.a3 + c.a2) / ((c.b1 + 1) + c.b2);
    return c;
}

std::vector<float> Filtered(const std::vector<float>& x, const Coefficients& c, bool secondOrder) {
    const int n = int(x.size());
    std::vector<float> result(n);
    // Starting from the settled output acts as if the edge sample went on for ever, so borders do
    // not darken. The line must hold at least one sample.
    float u1 = x[0], w1 = c.gF * x[0], w2 = w1;
    for (int i = 0; i < n; ++i) {
        const float y = secondOrder ? (c.a0 * x[i] + c.a1 * u1) - (c.b1 * w1 + c.b2 * w2)
                                    : (c.a1 + c.a0) * x[i] - (c.b2 + c.b1) * w1;
        u1 = x[i];
        w2 = w1;
        result[i] = w1 = y;
    }
    float p1 = x[n - 1], p2 = p1, q1 = c.gB * p1, q2 = q1;
    for (int i = n - 1; i >= 0; --i) {
        // The second order form looks only at samples to the right of i, since the forward pass
        // has already counted x[i] through a0. The short form folds both weights onto x[i] and
        // remembers one output.
        const float z = secondOrder ? (c.a2 * p1 + c.a3 * p2) - (c.b1 * q1 + c.b2 * q2)
                                    : (c.a3 + c.a2) * x[i] - (c.b2 + c.b1) * q1;
        p2 = p1;
        p1 = x[i];
        q2 = q1;
        q1 = z;
        result[i] += z;
    }
    return result;
}

VpTestPicture Blurred(const VpTestPicture& source, float sigma, bool secondOrder) {
    const Coefficients c = CoefficientsFor(sigma);
    VpTestPicture blurred = source;
    const int channels = source.Format() < kVpRGBPlanar ? 4 : 1;
    for (size_t i = 0; i < source.PlaneCount(); ++i) {
        const auto& plane = source[i];
        const int width = plane.rowBytes;
        // Kept by column, so that the second pass gets each one as a line, and in float, so that
        // nothing is rounded between the passes.
        std::vector<std::vector<float>> columns(width, std::vector<float>(plane.rows));
        for (int y = 0; y < plane.rows; ++y) {
            for (int channel = 0; channel < channels; ++channel) {
                std::vector<float> row;
                for (int x = channel; x < width; x += channels) row.push_back(plane.At(y, x));
                row = Filtered(row, c, secondOrder);
                for (size_t x = 0; x < row.size(); ++x) columns[x * channels + channel][y] = row[x];
            }
        }
        for (int x = 0; x < width; ++x) {
            const std::vector<float> column = Filtered(columns[x], c, secondOrder);
            for (int y = 0; y < plane.rows; ++y) {
                // The conversion to int cuts off the fraction: 199.99 becomes 199. That is why the
                // test with flat pictures allows a difference of one.
                blurred[i].At(y, x) = uint8_t(std::clamp(int(column[y]), 0, 255));
            }
        }
    }
    return blurred;
}

int32_t Blur(kivvp::IStrategy& blur, float sigma, VpTestPicture& source, VpTestPicture& destination) {
    EXPECT_EQ(blur.SetParam(0, &sigma), 0);
    VpPicture from = source.Descriptor(), to = destination.Descriptor();
    return blur.Process(0, &from, &to);
}

TEST(Blur, ReferenceCoefficients) {
    const Coefficients c = CoefficientsFor(1);
    const float expected[] = {0.4192888f,  0.05347767f, 0.2075983f, -0.01416276f,
                              -0.3675762f, 0.03377806f, 0.7096444f, 0.2903557f};
    const float computed[] = {c.a0, c.a1, c.a2, c.a3, c.b1, c.b2, c.gF, c.gB};
    for (int i = 0; i < 8; ++i) EXPECT_NEAR(computed[i], expected[i], 1e-6) << i;
}

TEST(Blur, FollowsTheRecursionsOfEachInstructionSet) {
    for (const uint32_t features : FeatureWords()) {
        const auto blur = CreateStrategy(kVpGaussBlur, features);
        for (const uint32_t format :
             {kVpI420, kVpYV12, kVpPlane8, kVpRGBA32, kVpBGRA32, kVpABGR32, kVpARGB32}) {
            // Four byte pixels get the second order recursion from SSE2 on, separate planes only
            // with AVX. Otherwise the short form is expected.
            const bool secondOrder = features & (format < kVpRGBPlanar ? kCpuSSE2 : kCpuAVX);
            // The buffers serve smaller pictures after larger ones.
            for (const auto& [width, height] :
                 {std::pair(66, 34), std::pair(7, 70), std::pair(2, 2), std::pair(131, 9)}) {
                VpTestPicture source(format, width, height), blurred(format, width, height);
                source.FillRandom(height);
                const VpTestPicture expected = Blurred(source, 1.7f, secondOrder);
                ASSERT_EQ(Blur(*blur, 1.7f, source, blurred), 0);
                ASSERT_TRUE(blurred == expected) << "format " << format << ", " << width << "x" << height
                                                 << ", features " << std::hex << features;
                // The expected picture was computed before this call overwrites its own source.
                ASSERT_EQ(Blur(*blur, 1.7f, source, source), 0);
                ASSERT_TRUE(source == expected) << "in place";
            }
        }
    }
}

TEST(Blur, SpreadsLikeAGaussian) {
    const auto blur = CreateStrategy(kVpGaussBlur, KivCPUFeatureDetect());
    constexpr int kSide = 33, kCentre = 16;
    constexpr float kSigma = 2.0f;
    VpTestPicture source(kVpPlane8, kSide, kSide), blurred(kVpPlane8, kSide, kSide);
    for (int y = -2; y <= 2; ++y) {
        for (int x = -2; x <= 2; ++x) source[0].At(kCentre + y, kCentre + x) = 255;
    }
    ASSERT_EQ(Blur(*blur, kSigma, source, blurred), 0);
    // The share of a Gaussian that a bar five pixels wide catches at this distance. At the centre
    // it spans 1.25 sigma to either side, about 0.789; squared for both directions and times 255
    // that is about 159.
    auto covered = [](int distance) {
        auto below = [](double x) { return 0.5 * std::erfc(-x / (kSigma * std::sqrt(2.0))); };
        return below(distance + 2.5) - below(distance - 2.5);
    };
    for (int y = 0; y < kSide; ++y) {
        for (int x = 0; x < kSide; ++x) {
            EXPECT_NEAR(blurred[0].At(y, x), 255 * covered(x - kCentre) * covered(y - kCentre), 14)
                << x << " " << y;
        }
    }
}

TEST(Blur, KeepsFlatPicturesAndRefusesOthers) {
    const auto blur = CreateStrategy(kVpGaussBlur, KivCPUFeatureDetect());
    VpTestPicture source(kVpI420, 40, 30), blurred(kVpI420, 40, 30);
    source.FillPixels(200);
    for (const float sigma : {0.2f, 0.5f, 3.0f, 25.0f}) {
        ASSERT_EQ(Blur(*blur, sigma, source, blurred), 0);
        for (const uint8_t value : blurred[0].bytes) EXPECT_NEAR(value, 200, 1);
    }
    VpTestPicture packed(kVpRGB24, 8, 8);
    EXPECT_EQ(Blur(*blur, 1, packed, packed), -4);
    VpPicture from = source.Descriptor(), to = blurred.Descriptor();
    to.plane[1] = nullptr;
    EXPECT_EQ(blur->Process(0, &from, &to), -2);
    // The descriptor claims 40000 by 40000 pixels over a small buffer, so the refusal has to come
    // before any pixel is touched. One float a pixel would take 6.4 GB.
    const VpPicture huge{{source[0].bytes.data()}, 8, {40000}, 0, 0, 40000, 40000, kVpPlane8};
    from = to = huge;
    EXPECT_EQ(blur->Process(0, &from, &to), -2) << "needs more than 2 GB between its passes";
    EXPECT_EQ(blur->SetParam(0, nullptr), -2);
}

}  // namespace
