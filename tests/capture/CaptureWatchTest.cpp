#include "CKivCaptureWatch.h"
#include "CameraHost.h"
#include "FailingAllocation.h"

namespace kivtest {
namespace {

class Watch final : public torva::CKivCaptureWatch {
public:
    bool has_memory = true;  // behind the judgement

    Watch(const Rules& rules, torva::CKivCaptureFrames& frames,
          torva::CKivHostLink<torva::IKivVideoCapEngineSink>& sink, torva::IKivVideoCapDevice& device)
        : CKivCaptureWatch(rules, &device, frames, sink, static_cast<torva::CKivBaseVideoCapDevice&>(device)) {}

private:
    Verdict JudgeStart(KivResult*) override {
        if (!has_memory) m_failing.emplace(0);
        return Verdict::kDecided;
    }

    std::optional<FailingAllocation> m_failing;
};

TEST(CaptureWatchTest, HostsHearOfTheStartAndOfSilence) {
    const struct {
        bool spares_consumers;  // while one keeps a picture no other can come
        bool has_memory;        // else nobody looks after the camera
        std::vector<std::string> heard;
    } cases[] = {
        {true, true, {"500 start 0", "1500 event 0 0"}},
        {false, true, {"500 start 0", "1500 event 0 0", "4500 timeout 3000"}},
        {false, false, {"500 start 0"}},
    };
    for (const auto& [spares_consumers, has_memory, heard] : cases) {
        const KivTestScope scope;
        KivTesting::KeepLog(-1);
        KivTesting::SetTime(1'000'000'000);
        const Device camera = ListCameras(kDirectShow).at(0);
        torva::CKivCaptureFrames frames("Test");
        torva::CDelivererMgr deliverers;
        torva::CKivHostLink<torva::IKivVideoCapEngineSink> link;
        EngineSink host;
        link.Set(&host);
        const KivPtr<Consumer> consumer(new Consumer);
        consumer->on_picture = [] { KivTesting::AdvanceTime(20'000'000); };
        deliverers.AppendVideoDeliverer(consumer.Get());
        const auto watch = std::make_shared<Watch>(torva::CKivCaptureWatch::Rules{"Test", 3, spares_consumers},
                                                   frames, link, *camera);
        watch->has_memory = has_memory;
        EXPECT_EQ(watch->Begin(), ZEL_S_OK);
        KivTesting::AdvanceTime(500'000);
        frames.Count();
        VideoRawDataPack picture;
        frames.Deliver(deliverers, &picture, "Test");
        EXPECT_EQ(host.Take(), heard);
        watch->End();
    }
}

}  // namespace
}  // namespace kivtest
