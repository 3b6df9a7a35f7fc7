#include "CompositeHost.h"

namespace kivtest {
namespace {

TEST_F(CompositeHost, PlacesMainPictureAndThumbnails) {
    Deliver(1, Flat(kRed, 1280, 720).Get());
    Deliver(2, Flat(kGreen, 640, 480, zel::ZelNV12).Get());
    Deliver(3, Flat(kBlue, 1920, 1032, zel::ZelBGRA32).Get());  // wider than its slot
    Deliver(4, Flat(kYellow, 360, 640, zel::ZelYUY2).Get());
    const KivPtr<IKivVideoSample> all = Compose({1, 2, 3, 4});
    ASSERT_TRUE(all);
    EXPECT_EQ(FindColor(all.Get(), kRed), (Area{160, 180, 960, 540}));
    EXPECT_EQ(FindColor(all.Get(), kGreen), (Area{160, 0, 240, 180}));
    EXPECT_EQ(FindColor(all.Get(), kBlue), (Area{480, 0, 320, 172}));
    EXPECT_EQ(FindColor(all.Get(), kYellow), (Area{800, 0, 100, 180}));
    KivVideoFormat format;
    all->GetVideoFormat(&format);
    EXPECT_EQ(format.timestamp, 1000u);
    EXPECT_EQ(format.extra, 7u);
    const PictureAccess pixels(all.Get());
    EXPECT_TRUE(pixels.Get(0, 0).IsNear(kBlack) && pixels.Get(450, 100).IsNear(kBlack));

    // Streams that a commit doesn't name stay.
    EXPECT_EQ(FindColor(Compose({3}).Get(), kBlue), (Area{0, 16, 1280, 688}));
    EXPECT_EQ(FindColor(Compose({1, 2}).Get(), kGreen), (Area{480, 0, 240, 180}));

    // A main picture that is lower than its band lies at its top.
    Deliver(1, Flat(kRed, 1280, 320).Get());
    EXPECT_EQ(FindColor(Compose({1, 2}).Get(), kRed), (Area{0, 180, 1280, 320}));

    // A window that is hardly more than a line costs nobody the picture.
    for (const auto& [width, height] : {std::pair{2u, 1280u}, {1280u, 2u}, {1u, 1u}, {1u, 100u}, {100u, 1u}}) {
        Deliver(2, Flat(kGreen, width, height).Get());
        for (const std::vector<uint32_t>& streams : {std::vector{1u, 2u}, {2u, 1u}, {2u}}) {
            EXPECT_TRUE(Compose(streams)) << width << "x" << height;
        }
    }
}

TEST_F(CompositeHost, FitsSinglePictures) {
    const struct {
        uint32_t width, height, rotation;
        Area area;
    } cases[]{
        {640, 480, 0, {160, 0, 960, 720}},   {1920, 800, 0, {0, 92, 1280, 532}},
        {1280, 720, 0, {0, 0, 1280, 720}},   {640, 360, 90, {436, 0, 404, 720}},
        {361, 641, 270, {0, 0, 1280, 720}},  {640, 480, 180, {160, 0, 960, 720}},
        {1280, 720, 90, {436, 0, 404, 720}}, {3440, 1440, 0, {0, 92, 1280, 534}},
        {641, 361, 0, {0, 0, 1278, 720}},    {720, 1280, 90, {0, 0, 1280, 720}},
    };
    for (const bool passing : {false, true}) {
        for (const uint32_t type : {zel::ZelI420, zel::ZelNV12, zel::ZelBGRA32}) {
            param = passing ? Passing() : Streams();
            param.output.video_type = type;
            composite->SetProcessParam(&param);
            for (const auto& [width, height, rotation, area] : cases) {
                Deliver(1, Flat(kRed, width, height, zel::ZelI420, rotation).Get());
                const KivPtr<IKivVideoSample> picture = passing ? screen->Take() : Compose({1});
                ASSERT_TRUE(picture);
                KivVideoFormat format;
                picture->GetVideoFormat(&format);
                EXPECT_EQ(format.video_type, type);
                EXPECT_EQ(format.rotation, 0u);
                EXPECT_EQ(format.timestamp, passing ? 5u : 1000u);
                EXPECT_EQ(FindColor(picture.Get(), kRed), area) << width << "x" << height << " " << passing;
            }
        }
    }
}

TEST_F(CompositeHost, SetsTurnedPicturesUpright) {
    for (const uint32_t type : {zel::ZelI420, zel::ZelNV12}) {
        for (const uint32_t rotation : {0, 90, 180, 270}) {
            const KivPtr<IKivVideoSample> phone = Flat(kRed, 640, 360, type, rotation);
            PictureAccess pixels(phone.Get());
            for (uint32_t i = 0; i < 180 * 320; ++i) pixels.Set(i % 320, i / 320, kGreen);  // the top left part
            const uint32_t width = rotation % 180 ? 360 : 640, height = 1000 - width;
            param = Streams(width, height);
            composite->SetProcessParam(&param);
            const bool right = rotation == 90 || rotation == 180, low = rotation >= 180;
            const Area upright{right ? width / 2 : 0, low ? height / 2 : 0, width / 2, height / 2};
            Deliver(1, phone.Get());
            EXPECT_EQ(FindColor(Compose({1}).Get(), kGreen), upright) << type << " " << rotation;

            const KivPictureView view = KivViewSample(phone.Get());
            VideoRawDataPack pack{.data_length = 640 * 360 * 3 / 2};
            phone->GetVideoFormat(&pack.format);
            std::ranges::copy(view.planes, pack.planes);
            std::ranges::copy(view.strides, pack.strides);
            for (int i = 1; i < 3; ++i) {
                if (!pack.planes[i]) pack.planes[i] = pack.planes[1], pack.strides[i] = pack.strides[1];
            }
            IKivVideoDeliverer* raw = nullptr;
            composite->AddVideoStream(2, &raw);
            EXPECT_EQ(raw->DeliverRawImage(&pack), ZEL_S_OK);
            EXPECT_EQ(FindColor(Compose({2}).Get(), kGreen), upright) << type << " " << rotation;
        }
    }
}

TEST_F(CompositeHost, LaysSharedContentOverTheMainPicture) {
    const struct {
        KivSharedRegionRecord region;
        Area area;
    } cases[]{
        {{1920, 1080, 100, 50, 1000, 500, 0}, {64, 32, 640, 332}},
        {{1280, 720, 96, 50, 640, 300, 0}, {96, 50, 640, 300}},
        {{1920, 1080, 1100, 0, 1000, 500, 0}, {}},  // leaves the picture
        {{1920, 1080, 100, 800, 1000, 500, 0}, {}},
        {{1280, 720, 96, 50, 640, 1, 0}, {}},  // can't be drawn
        {{1920, 1080, 100, 50, 1000, 500, 1}, {64, 32, 640, 332}},
        {{0, 0, 0, 0, 1280, 720, 1}, {0, 0, 1280, 720}},  // a mask as large as the whole picture
        {{0, 0, 0, 0, 1280, 720, 0}, {0, 0, 1280, 720}},
    };
    std::vector<uint8_t> left_half(640 * 360);
    for (size_t i = 0; i < left_half.size(); ++i) left_half[i] = i % 640 < 320 ? 255 : 0;
    Deliver(1, Flat(kRed, 1280, 720).Get());
    Deliver(2, Flat(kYellow, 640, 360).Get());
    Deliver(4, Flat(kBlue, 640, 360).Get());
    for (const uint32_t type : {zel::ZelI420, zel::ZelNV12}) {
        param.output.video_type = type;
        composite->SetProcessParam(&param);
        for (const auto& [region, area] : cases) {
            const KivPtr<IKivVideoSample> screen_picture = Flat(kGreen, 640, 360, type);
            screen_picture->SetImsRectInfo(&region);
            screen_picture->SaveMask(left_half.data(), 640, 360);
            Deliver(3, screen_picture.Get());
            const KivPtr<IKivVideoSample> all = Compose({1, 2, 3, 4});
            ASSERT_TRUE(all);
            EXPECT_TRUE(Shows(PictureAccess(all.Get()),
                              [&](uint32_t x, uint32_t y) -> std::optional<Color> {
                                  const uint32_t column = x - area.x,
                                                 row = y - area.y;  // large if left of it or above
                                  if (column >= area.width || row >= area.height)
                                      return kRed;  // and no thumbnail
                                  if (region.ismask == 0) return kGreen;
                                  const uint32_t middle = area.width / 2;
                                  if (column + 4 > middle && column < middle + 4)
                                      return std::nullopt;  // the mask was scaled
                                  return column < middle ? kGreen : kRed;
                              }))
                << area << " " << region.ismask;
        }
    }

    // A turned picture's mask turns with it: what was left is at the top, or at the bottom.
    for (const uint32_t rotation : {90, 270}) {
        const KivPtr<IKivVideoSample> phone = Flat(kGreen, 640, 360, zel::ZelI420, rotation);
        const KivSharedRegionRecord whole{0, 0, 0, 0, 1280, 720, 1};
        phone->SetImsRectInfo(&whole);
        phone->SaveMask(left_half.data(), 640, 360);
        Deliver(3, phone.Get());
        const KivPtr<IKivVideoSample> all = Compose({1, 3});
        EXPECT_TRUE(PictureAccess(all.Get()).Get(640, 350).IsNear(rotation == 90 ? kGreen : kRed));
        EXPECT_TRUE(PictureAccess(all.Get()).Get(640, 370).IsNear(rotation == 90 ? kRed : kGreen));
    }

    // Without a main picture the region counts as it stands.
    const KivPtr<IKivVideoSample> alone = Flat(kGreen, 640, 360);
    const auto compose_alone = [&](int32_t y) {
        const KivSharedRegionRecord region{1920, 1080, 100, y, 1000, 500, 0};
        alone->SetImsRectInfo(&region);
        Deliver(3, alone.Get());
        return Commit({9, 3});
    };
    EXPECT_EQ(compose_alone(50), ZEL_S_OK);
    EXPECT_EQ(FindColor(screen->Take().Get(), kGreen), (Area{100, 50, 1000, 500}));
    EXPECT_EQ(compose_alone(222), ZEL_S_OK);
    EXPECT_EQ(FindColor(screen->Take().Get(), kBlack), (Area{0, 0, 1280, 720}));
}

TEST_F(CompositeHost, MissingStreamsCostTheirPartOnly) {
    KivTesting::KeepLog(1);
    const KivPtr<IKivVideoSample> black = Compose({1, 2, 3});
    EXPECT_EQ(FindColor(black.Get(), kBlack), (Area{0, 0, 1280, 720}));
    const std::string lines = KivTesting::TakeLog();
    EXPECT_NE(lines.find("cannot find main video sample with streamId = 1"), std::string::npos);
    EXPECT_NE(lines.find("cannot find video sample with streamId = 3"), std::string::npos);
    EXPECT_EQ(Commit({1}), ZEL_E_FAIL);

    Deliver(3, Flat(kGreen, 640, 360).Get());
    EXPECT_EQ(FindColor(Compose({1, 2, 3}).Get(), kGreen), (Area{640, 0, 320, 180}));

    // A removed stream contributes until it isn't named any more; what its deliverer still brings doesn't
    // count.
    IKivVideoDeliverer* third = nullptr;
    IKivVideoDeliverer* again = nullptr;
    composite->AddVideoStream(3, &third);
    composite->AddVideoStream(3, &again);
    EXPECT_EQ(third, again);
    const KivPtr kept(third);
    EXPECT_EQ(composite->RemoveDeliverer(3), ZEL_S_OK);
    EXPECT_EQ(composite->RemoveDeliverer(3), ZEL_E_FAIL);
    kept->DeliverImage(Flat(kRed, 640, 360).Get());
    EXPECT_EQ(FindColor(Compose({1, 2, 3}).Get(), kGreen), (Area{640, 0, 320, 180}));
    composite->AddVideoStream(3, &again);
    EXPECT_EQ(FindColor(Compose({1, 2, 3}).Get(), kGreen), (Area{640, 0, 320, 180}));
    composite->RemoveDeliverer(3);
    Compose({1, 2});
    EXPECT_EQ(Commit({3}), ZEL_E_FAIL);
    composite.Reset();
    EXPECT_EQ(kept->DeliverImage(Flat(kRed, 640, 360).Get()), ZEL_E_POINTER);
}

TEST_F(CompositeHost, RefusesWhatItCannotPlace) {
    for (uint32_t stream = 1; stream <= 6; ++stream) Deliver(stream, Flat(kRed, 320, 180).Get());
    EXPECT_EQ(Commit({1, 2, 3, 4, 5, 6}), ZEL_E_FAIL) << "the row is too wide";
    EXPECT_EQ(Commit({1, 9, 3, 4, 5, 9}), ZEL_E_FAIL) << "also with gaps";
    EXPECT_EQ(Commit({1, 2, 3, 4, 5}), ZEL_S_OK);
    param.layout.main_height = 721;
    composite->SetProcessParam(&param);
    EXPECT_EQ(Commit({1, 2}), ZEL_E_FAIL);
    param = Streams(60000, 60000);  // more than a pool gives
    composite->SetProcessParam(&param);
    EXPECT_EQ(Commit({1}), ZEL_E_OUTOFMEMORY);
    EXPECT_EQ(Commit({1, 2}), ZEL_E_OUTOFMEMORY);
    EXPECT_EQ(screen->Count(), 1);

    KivCompositeParam wrong = Streams();
    wrong.kind = 0;
    KivTesting::KeepLog(0);
    EXPECT_EQ(composite->SetProcessParam(&wrong), ZEL_E_INVALIDARG);
    EXPECT_EQ(composite->SetProcessParam(nullptr), ZEL_E_INVALIDARG);
    EXPECT_EQ(KivTesting::TakeLog(), "");
    wrong = Streams(0);
    EXPECT_EQ(composite->SetProcessParam(&wrong), ZEL_E_INVALIDARG);
    EXPECT_NE(KivTesting::TakeLog().find("SetProcessParam video_type=1, width=0,height=720"),
              std::string::npos);
    EXPECT_EQ(composite->Commit(0, nullptr, 1), ZEL_E_INVALIDARG);
    EXPECT_EQ(Commit({}), ZEL_E_INVALIDARG);
}

TEST_F(CompositeHost, DeliversNothingUnasked) {
    Deliver(1, Flat(kRed, 1280, 720).Get());
    Deliver(2, Flat(kRed, 1280, 720).Get());
    param.layout.single_layout = 0;
    composite->SetProcessParam(&param);
    EXPECT_EQ(Commit({1}), ZEL_S_OK);
    param = Passing();
    composite->SetProcessParam(&param);
    EXPECT_EQ(Commit({1, 2}), ZEL_S_OK);
    EXPECT_EQ(screen->Count(), 0);

    const KivPtr<IKivVideoSample> fitting = Flat(kGreen, 1280, 720);
    Deliver(1, fitting.Get());
    EXPECT_EQ(screen->Take(), fitting) << "goes on as it came";
    param.layout.single_layout = 0;
    composite->SetProcessParam(&param);
    Deliver(1, fitting.Get());
    EXPECT_EQ(screen->Count(), 1);

    // Without a consumer nothing is kept either.
    param = Streams();
    composite->SetProcessParam(&param);
    const auto provider = KivQuery<IKivVideoProvider>(composite.Get());
    provider->RemoveVideoDeliverer(screen.Get());
    Deliver(5, fitting.Get());
    provider->AppendVideoDeliverer(screen.Get());
    EXPECT_EQ(Commit({5}), ZEL_E_FAIL);
}

// Kept pictures outlive a change of the output.
TEST_F(CompositeHost, ChangesItsOutputAtOnce) {
    Deliver(1, Flat(kRed, 1280, 720).Get());
    Deliver(2, Flat(kGreen, 1280, 720).Get());
    for (const uint32_t type : {zel::ZelNV12, zel::ZelRGB24, zel::ZelI420}) {
        param = Streams(640, 360, 270, 90);
        param.output.video_type = type;
        composite->SetProcessParam(&param);
        const KivPtr<IKivVideoSample> all = Compose({1, 2});
        ASSERT_TRUE(all);
        EXPECT_EQ(FindColor(all.Get(), kGreen), (Area{240, 0, 160, 90}));
    }
}

class StillPictures : public CompositeHost {
protected:
    StillPictures() {
        decode = [](uint32_t type, const uint8_t* data, uint32_t length, const auto& get_sample) {
            if (type != zel::ZelEncodedPicture || length != 1 || *data != 1) return ZEL_E_FAIL;
            PictureAccess picture(get_sample({640, 360}));
            for (uint32_t i = 0; i < 640 * 360; ++i) picture.Set(i % 640, i / 640, kGreen);
            return ZEL_S_OK;
        };
    }
};

TEST_F(StillPictures, AreStreamsToo) {
    uint8_t file = 1;
    VideoRawDataPack pack{.planes = {&file, &file, &file},
                          .strides = {2560, 2560, 2560},
                          .format = {zel::ZelEncodedPicture, 640, 360, 0, 0, 0, 0},
                          .data_length = 1};
    IKivVideoDeliverer* stream = nullptr;
    composite->AddVideoStream(1, &stream);
    stream->DeliverRawImage(&pack);
    EXPECT_EQ(FindColor(Compose({1}).Get(), kGreen), (Area{0, 0, 1280, 720}));
    composite->AddVideoStream(2, &stream);
    file = 2;  // can't be decoded
    stream->DeliverRawImage(&pack);
    pack.format.video_type = zel::ZelBGRA32;
    pack.strides[2] = 0;
    stream->DeliverRawImage(&pack);
    EXPECT_EQ(Commit({2}), ZEL_E_FAIL);
}

}  // namespace
}  // namespace kivtest
