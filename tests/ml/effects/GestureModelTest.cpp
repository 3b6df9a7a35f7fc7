#include <gtest/gtest.h>

#include "CKivWinML.h"
#include "GestureSign.h"
#include "KivGestureDetector.h"
#include "KivTesting.h"

namespace kivtest {
namespace {

using namespace torva;

class GestureModelTest : public testing::Test {
protected:
    // The best class in a picture with a sign on busy ground, as the model gets it from a camera.
    int Recognize(IKivMLModel& model, int gesture) {
        constexpr int kWidth = 640, kHeight = 360, kSide = KivGestureDetector::kSide;
        std::vector<uint8_t> camera(kWidth * kHeight);
        for (size_t i = 0; i < camera.size(); ++i) camera[i] = 60 + i % kWidth * (i / kWidth) / 7 % 130;
        if (gesture >= 0) DrawGestureSign(gesture, &camera[100 * kWidth + 150], 230, 80, kWidth);
        ModelInputDescriptor input{};
        input.format = 16;
        input.pitch = kSide * 4;
        input.width = input.height = kSide;
        model.GetInputBuffer(&input);
        for (int y = 0; y < kSide; ++y) {
            for (int x = 0; x < kSide; ++x) {
                const uint8_t luma = camera[y * kHeight / kSide * kWidth + x * kWidth / kSide];
                std::fill_n(input.buffer + (y * kSide + x) * 4, 3, luma);
            }
        }
        float scores[kKivGestures];
        EXPECT_EQ(model.Run(scores, kKivGestures), 0);
        return std::max_element(scores, std::end(scores)) - scores;
    }

    const KivTestScope m_scope;
};

TEST_F(GestureModelTest, TheModelReadsSigns) {
    CKivWinML library;
    ASSERT_EQ(library.Init(0), ZEL_S_OK);
    EXPECT_EQ(Recognize(*library.GetModel(), -1), 1);
    for (int gesture = 0; gesture < 9; ++gesture) EXPECT_EQ(Recognize(*library.GetModel(), gesture), gesture);
}

TEST_F(GestureModelTest, AMissingDeviceCanBeReplacedByAnother) {
    CKivWinML library;
    KivTesting::FailNext("IKivMLModel::InitModel", 0x887A0004);
    EXPECT_EQ(library.Init(0), ZEL_E_MODEL_INIT);
    IKivMLModel* const model = library.GetModel();
    EXPECT_EQ(library.Init(2), ZEL_S_OK);
    EXPECT_EQ(library.GetModel(), model);
    KivTesting::FailNext("IKivMLModel::InitModel", 1);
    EXPECT_EQ(library.Init(7), ZEL_E_FAIL);
}

TEST_F(GestureModelTest, WhatIsMissingIsTold) {
    const struct {
        const char* missing;
        KivResult result;
    } cases[]{{"kivml.dll", ZEL_E_FAIL},
              {"GetProcAddress CreateKivMLModel", ZEL_E_FAIL},
              {"GetProcAddress DestroyKivMLModel", ZEL_E_FAIL},
              {"CreateKivMLModel", ZEL_E_FAIL}};
    for (const auto& [missing, result] : cases) {
        SCOPED_TRACE(missing);
        CKivWinML library;
        KivTesting::FailNext(missing, 1);
        EXPECT_EQ(library.Init(0), result);
        EXPECT_EQ(library.GetModel(), nullptr);
    }
    char folder[MAX_PATH];
    GetSystemDirectoryA(folder, MAX_PATH);
    KivTesting::SetFileVersion((std::string(folder) + "\\kernel32.dll").c_str(), "6.1.7601.1");
    EXPECT_EQ(CKivWinML().Init(0), ZEL_E_MODULE_LOAD);
}

}  // namespace
}  // namespace kivtest
