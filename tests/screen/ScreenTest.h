#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <thread>

#include "CountReferences.h"
#include "MakeAllocator.h"
#include "ScreenHost.h"

namespace kivtest {

class ScreenTest : public testing::Test {
protected:
    ScreenTest() { KivTesting::SetTime(1'000'000'000); }
    ~ScreenTest() override {
        KivTesting::PumpMessages();
        EXPECT_EQ(KivTesting::CountDrawingObjects(), 0u) << "something wasn't given back";
        EXPECT_EQ(CountReferences(*m_pool), 1u) << "each sample that is out keeps the pool";
    }

    static uint32_t GetMode(IKivVideoRenderer& renderer) {
        uint32_t mode = 99;
        KivQuery<IKivVideoRendererWinProfile>(&renderer)->GetRendererMode(&mode);
        return mode;
    }
    // As pictures come: on a thread of their producer's.
    static KivResult Deliver(IKivVideoRenderer& renderer, IKivVideoSample* sample) {
        KivResult result = ZEL_S_OK;
        std::thread([&] { result = renderer.DeliverImage(sample); }).join();
        return result;
    }

    const KivTestScope m_scope;
    const KivPtr<IKivVideoSampleAllocator> m_pool = MakeAllocator();
};

}  // namespace kivtest
