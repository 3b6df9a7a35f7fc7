#pragma once

#include <map>
#include <tuple>

#include "ColorPicture.h"
#include "KivPictureSize.h"
#include "ProcessingHost.h"

// Pictures whose colours tell their place, and what a pipeline is to make of them.
namespace kivtest {

struct Shape {
    const char* name;
    uint32_t method;
    bool fit_vertical;
    KivPictureSize picture;  // as it stands when it is shaped
    KivPictureSize output;
    KivOutputGeometry told;
    KivRect part;   // of the picture that is shown
    KivRect place;  // in what is delivered
};

constexpr auto kCrop = KIV_RESIZE_CROP;
constexpr auto kFit = KIV_RESIZE_FIT;
constexpr auto kNone = KIV_RESIZE_NONE;

// Small, for all types, angles and outputs.
constexpr Shape kSmall[] = {
    {"as it is", kNone, false, {64, 48}, {160, 90}, {64, 48, 64, 48}, {0, 0, 64, 48}, {0, 0, 64, 48}},
    {"cut, nothing to cut",
     kCrop,
     false,
     {64, 36},
     {160, 90},
     {64, 36, 64, 36},
     {0, 0, 64, 36},
     {0, 0, 64, 36}},
    {"cut", kCrop, false, {64, 50}, {160, 90}, {64, 36, 64, 36}, {0, 6, 64, 36}, {0, 0, 64, 36}},
    {"cut upright", kCrop, false, {48, 64}, {160, 90}, {36, 64, 36, 64}, {6, 0, 36, 64}, {0, 0, 36, 64}},
    {"fitted", kFit, false, {64, 36}, {160, 120}, {64, 48, 64, 48}, {0, 0, 64, 36}, {0, 6, 64, 36}},
    {"fitted, nothing to fit",
     kFit,
     false,
     {64, 48},
     {40, 30},
     {64, 48, 64, 48},
     {0, 0, 64, 48},
     {0, 0, 64, 48}},
    {"upright between bars",
     kNone,
     true,
     {48, 64},
     {160, 90},
     {112, 64, 48, 64, 32},
     {0, 0, 48, 64},
     {32, 0, 48, 64}},
    {"cut, between bars",
     kCrop,
     true,
     {48, 64},
     {160, 90},
     {64, 36, 48, 36, 8},
     {0, 14, 48, 36},
     {8, 0, 48, 36}},
    {"not upright", kNone, true, {64, 48}, {160, 90}, {64, 48, 64, 48}, {0, 0, 64, 48}, {0, 0, 64, 48}},
    {"output narrower", kNone, true, {48, 64}, {90, 160}, {48, 64, 48, 64}, {0, 0, 48, 64}, {0, 0, 48, 64}},
};

// The colour of a pixel in a picture that was turned clockwise to the given size.
inline Color TurnedColor(uint32_t x, uint32_t y, KivPictureSize turned, uint32_t angle) {
    switch (angle) {
        case 90:
            return TestColor(y, turned.width - 1 - x);
        case 180:
            return TestColor(turned.width - 1 - x, turned.height - 1 - y);
        case 270:
            return TestColor(turned.height - 1 - y, x);
        default:
            return TestColor(x, y);
    }
}

class PicturesTest : public ProcessingTest {
protected:
    PicturesTest() { m_pipeline->SetNotifySink(&m_sink); }
    ~PicturesTest() override {
        m_sources.clear();
        m_pipeline.Reset();
        ExpectAllSamplesBack(m_pictures.Get());
    }

    void Choose(const Shape& shape, uint32_t output_type, uint32_t angle = 0) {
        SetOutput(*m_pipeline, output_type, shape.output.width, shape.output.height, shape.method);
        Set<uint8_t>(*m_pipeline, KIV_PROCESSING_OPTION_FIT_VERTICAL_FRAME, shape.fit_vertical);
        Set(*m_pipeline, KIV_PROCESSING_OPTION_VIDEO_ROTATION, angle);
    }

    // Odd pictures lose their last column and row.
    void Deliver(const Shape& shape, uint32_t type, uint32_t angle, bool odd, bool raw) {
        KivPictureSize size = shape.picture;
        if (angle % 180 != 0) std::swap(size.width, size.height);
        size = {size.width + odd, size.height + odd};
        Source& source = m_sources[{type, size.width, size.height, raw}];
        if (raw) {
            if (!source.raw) FillWithTestColors(source.raw.emplace(type, size.width, size.height, 5));
            const VideoRawDataPack pack = source.raw->Pack();
            m_pipeline->DeliverRawImage(&pack);
        } else {
            if (!source.sample) {
                source.sample = GetSample(type, size.width, size.height);
                PictureAccess picture(source.sample.Get());
                FillWithTestColors(picture);
            }
            m_pipeline->DeliverImage(source.sample.Get());
        }
    }

    void Expect(const Shape& shape, uint32_t output_type, uint32_t angle) {
        const KivPtr<IKivVideoSample> delivered = m_pictures->Take();
        ASSERT_TRUE(delivered);
        const PictureAccess picture(delivered.Get());
        ASSERT_EQ(picture.type, output_type);
        ASSERT_EQ((KivPictureSize{picture.width, picture.height}),
                  (KivPictureSize{shape.told.width, shape.told.height}));
        ASSERT_EQ(m_sink.last, shape.told);
        const auto [part, place] = std::pair(shape.part, shape.place);
        ASSERT_TRUE(Shows(picture, [&](int x, int y) -> std::optional<Color> {
            const int left = x - place.x, top = y - place.y;
            if (left < 0 || left >= place.width || top < 0 || top >= place.height) {
                // Where the picture begins in an odd column, its colours reach one further.
                if (place.x % 2 != 0 && (left == -1 || left == place.width)) return std::nullopt;
                return kBlack;
            }
            if (place.x % 2 != 0 && left % 2 != 0) return std::nullopt;
            return TurnedColor(left + part.x, top + part.y, shape.picture, angle);
        }));
    }

    // Painted once: the pipeline only reads what producers deliver.
    struct Source {
        KivPtr<IKivVideoSample> sample;
        std::optional<OwnedPicture> raw;
    };
    std::map<std::tuple<uint32_t, uint32_t, uint32_t, bool>, Source> m_sources;

    const KivPtr<ProcessedPictures> m_pictures{new ProcessedPictures};
    ProcessingSink m_sink;
    KivPtr<IKivVideoProcessing> m_pipeline = MakePipeline(m_pictures.Get());
};

}  // namespace kivtest
