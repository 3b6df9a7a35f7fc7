#include <algorithm>
#include <cmath>
#include <random>

#include "CFrameRateFilter.h"
#include "EffectsSession.h"

namespace kivtest {
namespace {

// The tables are flat, so that each stands for one number.
struct TablesModel {
    TablesModel() { pace.Reset(1); }
    float curve = 0, light = 0;
    bool first = true;
    int blends = 0;
    CFrameRateFilter pace;

    void Add(float new_curve, float new_light, uint32_t time) {
        const bool due = pace.CheckFrame(time);
        if (first) {
            curve = new_curve, light = new_light;
        } else if (due || blends < 60) {
            curve += (new_curve - curve) / 5, light += (new_light - light) / 5;
            blends += blends < 60;
        }
    }
};

class RelightingTest : public EffectsSession {
protected:
    // A gray picture in and one out.
    void UsePicture(uint32_t type, uint32_t width = 8, uint32_t height = 4) {
        const uint32_t pixel = type == zel::ZelBGRA32 ? 4 : 1;
        m_in.assign(width * height * (pixel == 4 ? 4 : 1.5), 128);
        m_out.assign(m_in.size(), 7);
        const auto view = [&](std::vector<uint8_t>& bytes) {
            uint8_t* const u = bytes.data() + width * height * pixel;
            const uint8_t* const planes[]{bytes.data(), u, u + width * height / 4};
            const uint32_t strides[]{width * pixel, width / 2, width / 2};
            return KivViewPlanes(type, width, height, planes, strides);
        };
        const KivPictureView in = view(m_in);
        m_picture = view(m_out);
        m_output->width = width;
        m_output->height = height;
        m_output->video_type = type;
        std::ranges::copy(in.planes, m_output->planes);
        std::ranges::copy(in.strides, m_output->strides);
    }

    void SetTables(float curve, float light) {
        std::ranges::fill(m_output->toneCurves, curve);
        std::ranges::fill(m_output->colorLut, light);
    }

    KivResult Process(float detector_score = 0) {
        m_output->relightingDetectorScore = detector_score;
        m_node->Process(*m_output);
        return m_node->ProcessPAR(*m_output, m_picture);
    }

    std::vector<uint8_t> m_in, m_out;
    KivPictureView m_picture;
};

TEST_F(RelightingTest, LightFollowsTheModelSlowly) {
    m_node->SetSink(nullptr);  // nobody has to listen
    UsePicture(zel::ZelBGRA32);
    ASSERT_EQ(m_node->SetRelightingMode(true), ZEL_S_OK);
    Advance(33);  // it gets ready
    TablesModel model;
    std::minstd_rand random(1);
    const auto any = [&] { return (int(random() % 401) - 200) / 1000.0f; };
    float curve = 0, light = 0;
    bool active = true, detector = false;
    for (int i = 0; i < 300; ++i) {
        SCOPED_TRACE(i);
        if (i % 10 == 0) curve = any(), light = any();
        if (i == 90 || i == 250) m_node->ResetRelighting(), model.first = true, model.blends = 0;
        if (i == 150) m_node->SetRelightingDetectorMode(detector = true);
        if (i == 220) m_node->SetRelightingDetectorMode(detector = false), active = true;
        SetTables(curve, light);
        // From 150 on it is bright enough. The first picture decides, and then one every two seconds.
        ASSERT_EQ(Process(i < 180 ? 0 : 1), ZEL_S_OK);
        if (detector && i == 150) active = false;
        if (detector && i > 180 && m_out[0] != 128) active = true;
        if (active) model.Add(curve, light, m_output->timestamp);
        model.first = false;
        const float expected = active ? 128 + 255 * (model.curve + model.light) : 128;
        ASSERT_NEAR(m_out[0], std::clamp(expected, 0.0f, 255.0f), 1);
        Advance(33);
    }
    const KivFenwaStatistics statistics = m_node->GetStatistics();
    EXPECT_EQ(statistics.relit_frames + statistics.other_frames, 70u);
    EXPECT_GT(statistics.other_frames, 30u);
    EXPECT_GT(statistics.relit_frames, 5u);
    EXPECT_EQ(statistics.detector_score, 1);
    const KivFenwaStatistics next = m_node->GetStatistics();
    EXPECT_EQ(next.relit_frames + next.other_frames, 0u);
}

TEST_F(RelightingTest, EachColourGetsItsOwnLight) {
    UsePicture(zel::ZelBGRA32);
    const uint8_t blue_green_red[]{50, 100, 200};
    for (size_t i = 0; i < m_in.size(); ++i) m_in[i] = i % 4 < 3 ? blue_green_red[i % 4] : 255;
    // More of what there is: by a fifth of the red, three tenths of the green, three fifths of the blue.
    float* light = m_output->colorLut;
    for (int i = 0; i < 33 * 33 * 33; ++i) *light++ = i % 33 / 32.0f / 5;
    for (int i = 0; i < 33 * 33 * 33; ++i) *light++ = i / 33 % 33 / 32.0f * 3 / 10;
    for (int i = 0; i < 33 * 33 * 33; ++i) *light++ = i / 33 / 33 / 32.0f * 3 / 5;
    ASSERT_EQ(m_node->SetRelightingMode(true), ZEL_S_OK);
    Advance(33);
    ASSERT_EQ(Process(), ZEL_S_OK);
    EXPECT_EQ(std::vector(m_out.end() - 4, m_out.end()), (std::vector<uint8_t>{80, 130, 240, 255}));
}

TEST_F(RelightingTest, TheDetectorDecidesNowAndThen) {
    UsePicture(zel::ZelBGRA32);
    SetTables(0.1f, 0);
    m_node->SetRelightingDetectorMode(true);
    ASSERT_EQ(m_node->SetRelightingMode(true), ZEL_S_OK);
    Advance(33);
    const auto is_relit = [&](float score) {
        EXPECT_EQ(Process(score), ZEL_S_OK);
        Advance(100);
        return m_out[0] != 128;
    };
    is_relit(0);
    for (int i = 0; i < 30 && !is_relit(1); ++i) {
    }
    EXPECT_NEAR(m_out[0], 128 + 255 * 0.1f / 5, 1) << "it fades in";
    const struct {
        float score;
        bool relit;
    } phases[]{{0.44f, true}, {0.39f, false}, {0.44f, false}, {0.46f, true}, {0.41f, true}, {0.39f, false}};
    for (const auto& [score, relit] : phases) {
        for (int i = 0; i < 30; ++i) is_relit(score);
        EXPECT_EQ(is_relit(score), relit) << score;
    }
    int changes = 0;
    bool relit = false;
    for (int i = 0; i < 100; ++i) changes += std::exchange(relit, is_relit(i / 3 % 2)) != relit;
    EXPECT_LE(changes, 6);
}

TEST_F(RelightingTest, PicturesThatDontSuitAreRefused) {
    UsePicture(zel::ZelI420);
    EXPECT_EQ(Process(), ZEL_S_OK);  // nothing is on
    EXPECT_EQ(m_out[0], 7);
    KivTesting::FailNext("FenwaRelightingFeature::Initialize", static_cast<uint32_t>(FENWA_E_NO_DEVICE));
    EXPECT_EQ(m_node->SetRelightingMode(true), ZEL_S_OK);
    Advance(33);
    EXPECT_EQ(Process(), ZEL_E_FAIL);
    EXPECT_EQ(m_node->SetRelightingMode(true), ZEL_S_OK);
    Advance(33);
    SetTables(0, 0.1f);
    EXPECT_EQ(Process(), ZEL_S_OK);
    EXPECT_NEAR(m_out[0], 128 + 22, 1);
    EXPECT_NEAR(m_out[8 * 4], 128, 1);

    KivTesting::FailNext("FenwaRelightingFeature::Process", 5);
    EXPECT_EQ(Process(), ZEL_E_FAIL);
    EXPECT_EQ(Process(), ZEL_S_OK);
    UsePicture(zel::ZelI420, 7);
    EXPECT_EQ(Process(), ZEL_E_FAIL);
    UsePicture(zel::ZelNV12);
    EXPECT_EQ(Process(), ZEL_E_FAIL);
    UsePicture(zel::ZelI420);
    m_node->SetRelightingMode(false);
    m_out.assign(m_out.size(), 7);
    EXPECT_EQ(Process(), ZEL_S_OK);
    EXPECT_EQ(m_out[0], 7);
}

TEST_F(RelightingTest, AnyWidthSuitsWhereNothingIsRequired) {
    KivTesting::FailNext("FenwaRelightingFeature::Query", 5, 6);
    ASSERT_EQ(m_node->SetRelightingMode(true), ZEL_S_OK);
    Advance(33);
    UsePicture(zel::ZelBGRA32, 7);
    EXPECT_EQ(Process(), ZEL_S_OK);
}

TEST_F(RelightingTest, TouchUpSmoothsThePerson) {
    UsePicture(zel::ZelI420, 32, 16);
    for (size_t i = 0; i < 32 * 16; ++i) m_in[i] = i % 2 ? 124 : 132;
    std::vector<uint8_t> mask(8 * 4);
    for (size_t i = 0; i < mask.size(); ++i) mask[i] = i % 8 < 4 ? 255 : 0;
    m_output->mask = mask.data();
    m_output->maskWidth = m_output->maskStride = 8;
    m_output->maskHeight = 4;
    const struct {
        KivTouchupParam param;
        float blend;
        bool smooth;
    } cases[]{{{1, 1.5f}, 1, true}, {{1, -0.2f}, 0, false}, {{7, 1}, 1, false}, {{3, 1}, 1, true}};
    for (const auto& [param, blend, smooth] : cases) {
        SCOPED_TRACE(param.mode + param.blend_factor);
        EXPECT_EQ(m_node->SetTouchupMode(&param), ZEL_S_OK);
        Advance(33);
        EXPECT_EQ(Process(), ZEL_S_OK);
        const KivFenwaStatistics statistics = m_node->GetStatistics();
        EXPECT_EQ(statistics.touchup_mode, param.mode);
        EXPECT_EQ(statistics.touchup_blend_factor, blend);
        EXPECT_EQ(std::abs(m_out[8 * 32 + 8] - m_out[8 * 32 + 9]) < 4, smooth);
        EXPECT_EQ(m_out[8 * 32 + 24] - m_out[8 * 32 + 25], 8);
    }
    EXPECT_EQ(m_node->SetTouchupMode(nullptr), ZEL_S_OK);
    EXPECT_EQ(m_node->GetStatistics().touchup_mode, 0u);

    SetTables(0.1f, 0);
    EXPECT_EQ(m_node->SetRelightingMode(true), ZEL_S_OK);
    EXPECT_EQ(Process(), ZEL_S_OK);
    EXPECT_NEAR(m_out[0], 132 + 22, 1);  // all of it at once
}

}  // namespace
}  // namespace kivtest
