#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "CKivFenwaPostNode.h"
#include "KivTesting.h"

namespace kivtest {

using namespace torva;

// A node whose reports wait until somebody looks at them.
class EffectsSession : public testing::Test, protected IKivFenwaFilterSink {
protected:
    EffectsSession() {
        KivTesting::SetTime(m_now);
        m_node = std::make_unique<CKivFenwaPostNode>(
            [this](std::function<void()> call) { m_posted.push_back(std::move(call)); });
        m_node->SetSink(this);
        m_output->sceneConfidence = 1;
        m_output->motionIoU = 0.9f;
    }

    void ReportGesture(int32_t code) override { m_reports.push_back("gesture " + std::to_string(code)); }
    void ReportBrbState(uint8_t away) override { m_reports.push_back(away ? "away" : "back"); }

    std::vector<std::string> TakeReports() {
        for (const auto& call : std::exchange(m_posted, {})) call();
        return std::exchange(m_reports, {});
    }

    void Advance(uint32_t ms) {
        m_now += ms * 1000;
        KivTesting::AdvanceTime(ms * 1000);
        m_output->timestamp += ms;
    }

    // Whether the model sees somebody, who covers the middle of the picture.
    void ShowPerson(bool there) {
        for (int row = 3; row < 9; ++row) {
            for (int column = 5; column < 11; ++column) {
                m_output->featureTensor[(row * 16 + column) * 1439] = there;
            }
        }
    }

    const KivTestScope m_scope;
    uint64_t m_now = 5000000;
    std::vector<std::function<void()>> m_posted;
    std::vector<std::string> m_reports;
    const std::unique_ptr<KivFenwaModelOutput> m_output = std::make_unique<KivFenwaModelOutput>();
    std::unique_ptr<CKivFenwaPostNode> m_node;
};

}  // namespace kivtest
