#pragma once

#include "CameraHost.h"
#include "KivProcessState.h"

namespace kivtest {

// What happens to a camera while a host uses it, and what the host hears of it.
struct CameraLife {
    struct Act {
        uint32_t at_ms;
        std::function<void()> what;
    };
    const char* name;
    KivTesting::Camera camera{.formats = {{.subtype = Letters("I420"), .width = 160, .height = 120}}};
    std::vector<Act> acts{};           // the first ones may come before the start
    std::vector<std::string> heard{};  // with the milliseconds since the start
    uint32_t seconds = 15;
    bool watched = true;           // by a consumer
    uint32_t framework = 0;        // that the process has chosen
    KivResult refused = ZEL_S_OK;  // by the start itself
};

inline void Silence(bool silent) {
    KivTesting::SilenceCamera(KivTesting::Camera{}.instance, silent);
}
inline void Hang(bool hangs) {
    KivTesting::HangCamera(KivTesting::Camera{}.instance, hangs);
}
inline void Cover(bool covered) {
    KivTesting::CoverCamera(KivTesting::Camera{}.instance, covered);
}

// Leaves pictures as they are: in a minute of a life nobody looks at them.
class Viewer final : public torva::CPnUnknown<torva::IKivVideoDeliverer> {
public:
    KivResult DeliverRawImage(const VideoRawDataPack*) override { return ZEL_S_OK; }
    KivResult DeliverImage(torva::IKivVideoSample*) override { return ZEL_S_OK; }
};

// Lives it through by the mock clock, and gives what the host heard.
inline std::vector<std::string> Live(const Framework& framework, const CameraLife& life) {
    constexpr uint64_t kSecond = 1'000'000;
    torva::KivGetProcessState().init_cap_framework = life.framework;
    KivTesting::KeepLog(0);
    KivTesting::SetTime(1000 * kSecond);
    KivTesting::SetCameras({life.camera});
    EngineSink sink;
    const KivVideoFormat wanted{.video_type = zel::ZelI420, .width = 160, .height = 120, .frame_rate = 30};
    Engine engine = MakeEngine(framework, ListCameras(framework).at(0), &wanted);
    KivPtr<Viewer> viewer(new Viewer);
    if (life.watched) engine->AppendVideoDeliverer(viewer.Get());
    auto act = life.acts.begin();
    for (; act != life.acts.end() && act->at_ms == 0; ++act) act->what();
    engine->SetSink(&sink);
    EXPECT_EQ(engine->Start(false), life.refused != ZEL_S_OK ? life.refused : framework.started);
    uint32_t now_ms = 0;
    for (; act != life.acts.end(); ++act) {
        KivTesting::AdvanceTime((act->at_ms - now_ms) * kSecond / 1000);
        now_ms = act->at_ms;
        act->what();
    }
    KivTesting::AdvanceTime(life.seconds * kSecond - now_ms * kSecond / 1000);
    engine->Stop();
    std::vector<std::string> heard = sink.Take();
    KivTesting::AdvanceTime(12 * kSecond);
    EXPECT_TRUE(sink.Take().empty());
    engine.Reset();
    KivTesting::AdvanceTime(kSecond);
    EXPECT_EQ(viewer.Detach()->Release(), 0u) << "something keeps the engine";
    return heard;
}

}  // namespace kivtest
