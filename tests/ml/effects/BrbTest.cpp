#include "EffectsSession.h"

namespace kivtest {
namespace {

using Reports = std::vector<std::string>;

class BrbTest : public EffectsSession {
protected:
    // Pictures for so long; what is reported meanwhile.
    Reports Show(bool person, uint32_t ms, float scene_confidence = 1) {
        ShowPerson(person);
        m_output->sceneConfidence = scene_confidence;
        for (uint32_t time = 0; time < ms; time += 100) {
            EXPECT_EQ(m_node->Process(*m_output), ZEL_S_OK);
            Advance(100);
        }
        return TakeReports();
    }

    KivBrbParam m_param{.enabled = 1, .always_on = 0, .OnHysteresisMaxMS = 2000, .OffHysteresisMaxMS = 500};
};

TEST_F(BrbTest, AbsenceIsReportedOnceItHasLasted) {
    EXPECT_EQ(Show(false, 3000), Reports());
    EXPECT_EQ(m_node->SetBrbMode(&m_param), ZEL_S_OK);
    EXPECT_EQ(Show(true, 1000), Reports());
    EXPECT_EQ(Show(false, 1900), Reports());
    EXPECT_EQ(Show(true, 200), Reports());
    EXPECT_EQ(Show(false, 2500), Reports{"away"});
    EXPECT_EQ(Show(true, 1000), Reports{"back"});

    m_param.OnHysteresisMaxMS = 500;
    EXPECT_EQ(m_node->SetBrbMode(&m_param), ZEL_S_OK);
    EXPECT_EQ(Show(false, 700), Reports{"away"});
    EXPECT_EQ(m_node->SetBrbMode(nullptr), ZEL_S_OK);
    EXPECT_EQ(m_node->SetBrbMode(nullptr), ZEL_S_OK);
    EXPECT_EQ(Show(false, 1000), Reports{"back"});
    EXPECT_EQ(m_node->ResetBrbStatus(), ZEL_S_OK);
    EXPECT_EQ(m_node->SetBrbMode(&m_param), ZEL_S_OK);
    EXPECT_EQ(Show(false, 700), Reports{"away"});
    EXPECT_EQ(m_node->SetBrbMode(nullptr), ZEL_S_OK);
    EXPECT_EQ(m_node->SetBrbMode(&m_param), ZEL_S_OK);
    EXPECT_EQ(Show(false, 400), Reports{"back"});  // it has to last again
    EXPECT_EQ(m_node->SetBrbMode(nullptr), ZEL_S_OK);

    m_node->SetReportAll(true);
    EXPECT_EQ(m_node->SetBrbMode(&m_param), ZEL_S_OK);
    EXPECT_EQ(Show(true, 300), (Reports{"back", "back", "back"}));
}

// What the host shows must end when somebody is there, whatever happened in between.
TEST_F(BrbTest, NobodyStaysAwayForEver) {
    m_node->SetBrbMode(&m_param);
    EXPECT_EQ(Show(false, 2500), Reports{"away"});
    EXPECT_EQ(Show(true, 200), Reports());
    EXPECT_EQ(Show(true, 3000, 0.2f), Reports());  // the light is off
    EXPECT_EQ(Show(true, 200), Reports{"back"});

    // Who left in the dark is missed from when the light is on again.
    EXPECT_EQ(Show(false, 1000), Reports());
    EXPECT_EQ(Show(false, 3000, 0.2f), Reports());
    EXPECT_EQ(Show(false, 1900), Reports());
    EXPECT_EQ(Show(false, 600), Reports{"away"});
    m_param.OffHysteresisMaxMS = 900;
    EXPECT_EQ(m_node->SetBrbMode(&m_param), ZEL_S_OK);
    EXPECT_EQ(Show(true, 200), Reports{"back"});

    // A host that asks for it knows.
    EXPECT_EQ(Show(false, 2500), Reports{"away"});
    EXPECT_EQ(m_node->ResetBrbStatus(), ZEL_S_OK);
    EXPECT_EQ(Show(true, 200), Reports());
}

TEST_F(BrbTest, FailuresAreToldAndPass) {
    KivTesting::FailNext("FenwaBRBFeature::Initialize", 5);
    EXPECT_EQ(m_node->SetBrbMode(&m_param), ZEL_E_MODULE_INIT);
    EXPECT_EQ(Show(false, 3000), Reports());
    EXPECT_EQ(m_node->SetBrbMode(&m_param), ZEL_S_OK);
    EXPECT_EQ(Show(false, 2500), Reports{"away"});
    // The old setting stays, and the new one can be tried again.
    m_param.OffHysteresisMaxMS = 1500;
    KivTesting::FailNext("FenwaBRBFeature::Initialize", 5);
    EXPECT_EQ(m_node->SetBrbMode(&m_param), ZEL_E_MODULE_INIT);
    EXPECT_EQ(Show(true, 700), Reports{"back"});
    EXPECT_EQ(m_node->SetBrbMode(&m_param), ZEL_S_OK);
    EXPECT_EQ(Show(false, 2500), Reports{"away"});
    KivTesting::FailNext("FenwaBRBFeature::Process", 5);
    EXPECT_EQ(Show(false, 200), (Reports{"back", "away"}));
    m_output->motionIoU = -3;
    EXPECT_EQ(Show(false, 200), Reports());
}

}  // namespace
}  // namespace kivtest
