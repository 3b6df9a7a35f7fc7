#include "CKivCaptureWatch.h"
#include "CameraHost.h"

namespace kivtest {
namespace {

class Watch final : public torva::CKivCaptureWatch {
public:
    Watch(const Rules& rules, torva::CKivCaptureFrames& frames,
          torva::CKivHostLink<torva::IKivVideoCapEngineSink>& sink, torva::IKivVideoCapDevice& device)
        : CKivCaptureWatch(rules, &device, frames, sink, static_cast<torva::CKivBaseVideoCapDevice&>(device)) {}

private:
    Verdict JudgeStart(KivResult*) override { return Verdict::kDecided; }
};

// While a consumer keeps a picture no other one can come.
TEST(CaptureWatchTest, AConsumerMayBeSparedTheBlame) {
    for (const bool spares_consumers : {true, false}) {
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
        EXPECT_EQ(watch->Begin(), ZEL_S_OK);
        KivTesting::AdvanceTime(500'000);
        frames.Count();
        VideoRawDataPack picture;
        frames.Deliver(deliverers, &picture, "Test");
        std::vector<std::string> heard{"500 start 0", "1500 event 0 0"};
        if (!spares_consumers) heard.emplace_back("4500 timeout 3000");
        EXPECT_EQ(host.Take(), heard);
        watch->End();
    }
}

}  // namespace
}  // namespace kivtest
