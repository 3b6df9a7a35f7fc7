#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <mutex>
#include <ostream>
#include <vector>

#include "CKivVideoComposite.h"
#include "ColorPicture.h"
#include "KivTesting.h"

// A composite between flat pictures and a host that looks where their colours have gone.
namespace kivtest {

using namespace torva;

constexpr Color kRed{255, 0, 0}, kGreen{0, 255, 0}, kBlue{0, 0, 255}, kWhite{255, 255, 255},
    kGrey{128, 128, 128}, kYellow{255, 255, 0}, kBlack{0, 0, 0};

struct Area {
    uint32_t x, y, width, height;

    bool operator==(const Area&) const = default;
    friend std::ostream& operator<<(std::ostream& out, const Area& area) {
        return out << area.x << "," << area.y << " " << area.width << "x" << area.height;
    }
};

// The rectangle that the colour fills; an empty one if it is nowhere or fills none.
inline Area FindColor(IKivVideoSample* sample, const Color& color) {
    const PictureAccess picture(sample);
    uint32_t left = ~0u, top = ~0u, right = 0, bottom = 0, pixels = 0, in_row = 0;
    for (uint32_t y = 0; y < picture.height; ++y) {
        if (y == 0 || !picture.RepeatsRow(y)) {
            in_row = 0;
            for (uint32_t x = 0; x < picture.width; ++x) {
                if (!picture.Get(x, y).IsNear(color)) continue;
                left = std::min(left, x);
                right = std::max(right, x + 1);
                ++in_row;
            }
        }
        if (in_row == 0) continue;
        top = std::min(top, y);
        bottom = y + 1;
        pixels += in_row;
    }
    const Area area{left, top, right - left, bottom - top};
    return pixels != 0 && pixels == area.width * area.height ? area : Area{};
}

class Screen final : public CPnUnknown<IKivVideoDeliverer> {
public:
    KivResult DeliverRawImage(const VideoRawDataPack*) override { return ZEL_E_NOTIMPL; }
    KivResult DeliverImage(IKivVideoSample* sample) override {
        if (on_picture) on_picture(sample);
        const std::lock_guard guard(m_lock);
        ++m_count;
        m_newest = KivPtr(sample);
        return ZEL_S_OK;
    }
    KivPtr<IKivVideoSample> Take() {
        const std::lock_guard guard(m_lock);
        return std::exchange(m_newest, nullptr);
    }
    int Count() {
        const std::lock_guard guard(m_lock);
        return m_count;
    }

    std::function<void(IKivVideoSample*)> on_picture;  // without the lock

private:
    std::mutex m_lock;
    int m_count = 0;
    KivPtr<IKivVideoSample> m_newest;
};

class CompositeHost : public testing::Test {
protected:
    static KivCompositeParam Streams(uint32_t width = 1280, uint32_t height = 720, uint32_t main_height = 540,
                                     uint32_t thumb_height = 180) {
        return {2,
                {zel::ZelI420, width, height, 30, 0, 0, 7},
                {KIV_COMPOSE_STREAMS, KIV_SINGLE_LAYOUT_FITTED, main_height, thumb_height, {}}};
    }
    static KivCompositeParam Passing(uint32_t width = 1280, uint32_t height = 720) {
        KivCompositeParam param = Streams(width, height);
        param.kind = param.layout.compose_mode = KIV_COMPOSE_PASS_THROUGH;
        return param;
    }

    void SetUp() override {
        ASSERT_EQ(CreateMultiVideoProcessing(zel::ZelI420, pool, decode, composite.Out()), ZEL_S_OK);
        ASSERT_EQ(composite->SetProcessParam(&param), ZEL_S_OK);
        ASSERT_EQ(KivQuery<IKivVideoProvider>(composite.Get())->AppendVideoDeliverer(screen.Get()), ZEL_S_OK);
    }
    void TearDown() override {
        composite.Reset();
        screen->Take();
        EXPECT_EQ(pool->AddRef(), 2u) << "a picture is still out";
        pool->Release();
    }

    KivPtr<IKivVideoSample> Flat(const Color& color, uint32_t width, uint32_t height,
                                 uint32_t type = zel::ZelI420, uint32_t rotation = 0) {
        const KivVideoFormat format{type, width, height, 30, 5, rotation, 0};
        KivPtr<IKivVideoSample> sample;
        EXPECT_EQ(pool->GetSample(&format, sample.Out(), false), ZEL_S_OK);
        PictureAccess(sample.Get()).Fill(color);
        return sample;
    }
    KivResult Deliver(uint32_t stream, IKivVideoSample* sample) {
        IKivVideoDeliverer* deliverer = nullptr;
        EXPECT_EQ(composite->AddVideoStream(stream, &deliverer), ZEL_S_OK);
        return deliverer->DeliverImage(sample);
    }
    KivResult Commit(const std::vector<uint32_t>& streams, uint32_t timestamp = 1000) {
        return composite->Commit(timestamp, streams.data(), static_cast<uint32_t>(streams.size()));
    }
    // What the host sees of that commit; null: nothing.
    KivPtr<IKivVideoSample> Compose(const std::vector<uint32_t>& streams) {
        screen->Take();
        EXPECT_EQ(Commit(streams), ZEL_S_OK);
        return screen->Take();
    }

    KivTestScope scope;
    KivPtr<IKivVideoSampleAllocator> pool = MakeAllocator();
    KivStillPictureDecoder decode;
    KivCompositeParam param = Streams();
    KivPtr<Screen> screen{new Screen};
    KivPtr<IKivMultiVideoProcessing> composite;
};

}  // namespace kivtest
