#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "CKivVideoSample.h"
#include "CKivVideoSampleAllocator.h"

using namespace torva;

namespace {

class VideoSample : public testing::Test {
protected:
    KivPtr<IKivVideoSample> Get(uint32_t type, uint32_t width, uint32_t height) {
        const KivVideoFormat format{.video_type = type, .width = width, .height = height};
        KivPtr<IKivVideoSample> sample;
        EXPECT_EQ(m_pool->GetSample(&format, sample.Out(), true), ZEL_S_OK);
        return sample;
    }
    KivPtr<IKivVideoSample> Get(uint32_t size) {
        KivPtr<IKivVideoSample> sample;
        EXPECT_EQ(m_pool->GetSampleBySize(size, sample.Out()), ZEL_S_OK);
        return sample;
    }

    const KivPtr<CKivVideoSampleAllocator> m_pool{new CKivVideoSampleAllocator(64, 0, 0)};
};

template <class T, class... Arguments>
T Read(const KivPtr<IKivVideoSample>& sample, KivResult (IKivVideoSample::*get)(T*, Arguments...),
       std::type_identity_t<Arguments>... arguments) {
    T value{};
    EXPECT_EQ((sample.Get()->*get)(&value, arguments...), ZEL_S_OK);
    return value;
}

std::vector<uint8_t> Pixels(const KivPtr<IKivVideoSample>& sample) {
    const uint8_t* data = Read(sample, &IKivVideoSample::GetDataPointer);
    return {data, data + Read(sample, &IKivVideoSample::GetDataLength)};
}

}  // namespace

TEST_F(VideoSample, DataStartsBehindAnAlignedPrefix) {
    for (const auto& [alignment, prefix] :
         {std::pair{0u, 64u}, {1u, 64u}, {48u, 96u}, {64u, 64u}, {256u, 256u}}) {
        const KivPtr pool(new CKivVideoSampleAllocator(alignment, 0, 0));
        KivPtr<IKivVideoSample> sample;
        ASSERT_EQ(pool->GetSampleBySize(100, sample.Out()), ZEL_S_OK);
        const KivPtr<IKivReservedBytesExtend> extend = KivQuery<IKivReservedBytesExtend>(sample.Get());
        uint32_t reserved = 0;
        EXPECT_EQ(extend->GetReservedBytes(&reserved), ZEL_S_OK);
        EXPECT_EQ(reserved, prefix);
        EXPECT_EQ(Read(sample, &IKivVideoSample::GetBufferSize), prefix + 100);
        const uint8_t* data = Read(sample, &IKivVideoSample::GetDataPointer);
        EXPECT_EQ(data - Read(sample, &IKivVideoSample::GetBufferPointer), prefix);
        EXPECT_EQ(reinterpret_cast<uintptr_t>(data) % std::max(alignment, 1u), 0u);
    }
}

TEST_F(VideoSample, FormatShrinksInPlaceAndComesBack) {
    const auto sample = Get(zel::ZelI420, 16, 8);
    uint8_t* data = Read(sample, &IKivVideoSample::GetDataPointer);
    KivVideoFormat format{.video_type = zel::ZelNV12, .width = 8, .height = 4, .extra = 5};
    EXPECT_EQ(sample->SetVideoFormat(&format), ZEL_E_INVALIDARG);
    format.video_type = zel::ZelI420;
    EXPECT_EQ(sample->SetVideoFormat(&format), ZEL_S_OK);
    EXPECT_EQ(sample->SetDataPointer(data + 4), ZEL_S_OK);
    EXPECT_EQ(sample->SetPlanePointer(data + 130, 1), ZEL_S_OK);
    EXPECT_EQ(Read(sample, &IKivVideoSample::GetPlaneStride, 0), 16u);
    EXPECT_EQ(Read(sample, &IKivVideoSample::GetPitch), 24u);
    EXPECT_EQ(Read(sample, &IKivVideoSample::GetDataLength), 192u);
    format.width = 16;
    EXPECT_EQ(sample->SetVideoFormat(&format), ZEL_E_INVALIDARG);

    EXPECT_EQ(sample->RestoreOriginalLayout(), ZEL_S_OK);
    const KivVideoFormat restored = Read(sample, &IKivVideoSample::GetVideoFormat);
    EXPECT_EQ(restored.width, 16u);
    EXPECT_EQ(restored.height, 8u);
    EXPECT_EQ(restored.extra, 5u);
    EXPECT_EQ(Read(sample, &IKivVideoSample::GetDataPointer), data);
    EXPECT_EQ(Read(sample, &IKivVideoSample::GetPlanePointer, 1), data + 128);

    KivVideoFormatEx whole{.format = {.extra = 9}, .strides = {1, 2, 3, 4}};
    EXPECT_EQ(sample->GetVideoFormatEx(&whole), ZEL_S_OK);
    EXPECT_EQ(whole.format.extra, 9u);
    EXPECT_EQ(whole.strides[2], 8u);
    EXPECT_EQ(whole.strides[3], 4u);
}

// A camera's buffer: its format is told after it was filled.
TEST_F(VideoSample, FormatMustFitBehindTheData) {
    const auto sample = Get(192 + 16);
    uint8_t* data = Read(sample, &IKivVideoSample::GetDataPointer);
    ASSERT_EQ(sample->SetDataPointer(data + 17), ZEL_S_OK);
    const KivVideoFormat format{.video_type = zel::ZelI420, .width = 16, .height = 8};
    KivVideoFormatEx format_ex{.format = format};
    EXPECT_EQ(sample->SetVideoFormat(&format), ZEL_E_INVALIDARG);
    EXPECT_EQ(sample->SetVideoFormatEx(&format_ex), ZEL_E_INVALIDARG);
    EXPECT_EQ(Read(sample, &IKivVideoSample::GetVideoFormat).video_type, 0u);

    ASSERT_EQ(sample->SetDataPointer(data + 16), ZEL_S_OK);
    EXPECT_EQ(sample->SetVideoFormat(&format), ZEL_S_OK);
    EXPECT_EQ(Read(sample, &IKivVideoSample::GetPlanePointer, 2), data + 16 + 160);
    format_ex.strides[0] = 17;
    EXPECT_EQ(sample->SetVideoFormatEx(&format_ex), ZEL_E_INVALIDARG);

    // Cropped and restored, it is the picture that the camera gave, not the empty buffer of the pool.
    const KivVideoFormat cropped{.video_type = zel::ZelI420, .width = 4, .height = 4};
    EXPECT_EQ(sample->SetVideoFormat(&cropped), ZEL_S_OK);
    sample->RestoreOriginalLayout();
    EXPECT_EQ(Read(sample, &IKivVideoSample::GetVideoFormat).width, 16u);
    EXPECT_EQ(Read(sample, &IKivVideoSample::GetDataPointer), data + 16);
    format_ex = {.format = cropped};
    EXPECT_EQ(sample->SetVideoFormatEx(&format_ex), ZEL_S_OK);
    sample->RestoreOriginalLayout();
    EXPECT_EQ(Read(sample, &IKivVideoSample::GetVideoFormat).width, 16u);
    EXPECT_EQ(Read(sample, &IKivVideoSample::GetPlanePointer, 2), data + 16 + 160);
    EXPECT_EQ(Read(sample, &IKivVideoSample::GetPlaneStride, 2), 8u);

    const KivVideoFormat huge{.video_type = zel::ZelRGBA32, .width = 1u << 31, .height = 1u << 31};
    EXPECT_EQ(Get(100)->SetVideoFormat(&huge), ZEL_E_INVALIDARG);
}

TEST_F(VideoSample, TakesItsOwnFormatBack) {
    for (uint32_t type = zel::ZelI420; type <= zel::ZelRGBPlanar; ++type) {
        if (type == zel::ZelMJPG) continue;
        for (const auto& [width, height] : {std::pair{16u, 8u}, {6u, 5u}, {5u, 5u}, {641u, 480u}}) {
            const auto sample = Get(type, width, height);
            const uint32_t length = Read(sample, &IKivVideoSample::GetDataLength);
            const auto format = Read(sample, &IKivVideoSample::GetVideoFormatEx);
            EXPECT_EQ(sample->SetVideoFormatEx(&format), ZEL_S_OK) << type << ", " << width << "x" << height;
            EXPECT_LE(Read(sample, &IKivVideoSample::GetDataLength), length);
        }
    }
}

TEST_F(VideoSample, CheckedSettersStayInTheBuffer) {
    const auto sample = Get(100);
    uint8_t* data = Read(sample, &IKivVideoSample::GetDataPointer);
    for (uint8_t* outside : {static_cast<uint8_t*>(nullptr), data - 1, data + 100}) {
        EXPECT_EQ(sample->SetDataPointer(outside), ZEL_E_INVALIDARG);
        EXPECT_EQ(sample->SetPlanePointer(outside, 0), ZEL_E_INVALIDARG);
    }
    EXPECT_EQ(sample->SetPlanePointer(data + 99, 3), ZEL_S_OK);
    EXPECT_EQ(sample->SetPlanePointer(data, 4), ZEL_E_INVALIDARG);
    EXPECT_EQ(sample->SetDataLength(100), ZEL_S_OK);
    EXPECT_EQ(sample->SetDataLength(101), ZEL_E_INVALIDARG);
    EXPECT_EQ(sample->SetDataLength(~0u), ZEL_E_INVALIDARG);
}

// The way a background's pictures travel: an empty sample is pointed at the reader's own memory.
TEST_F(VideoSample, ShowsForeignMemory) {
    std::vector<uint8_t> picture(4 * 20);
    const KivVideoFormatEx empty{.format = {.video_type = zel::ZelBGRA32}};
    KivPtr<IKivVideoSample> sample;
    ASSERT_EQ(m_pool->GetSampleEx(&empty, sample.Out(), true), ZEL_S_OK);
    const KivVideoFormatEx format{.format = {.video_type = zel::ZelBGRA32, .width = 4, .height = 4},
                                  .pitch = 20};
    sample->SetDataPointerRaw(picture.data());
    sample->SetDataLengthRaw(picture.size());
    EXPECT_EQ(sample->ResetVideoFormatEx(&format), ZEL_S_OK);
    EXPECT_EQ(Read(sample, &IKivVideoSample::GetDataPointer), picture.data());
    EXPECT_EQ(Read(sample, &IKivVideoSample::GetDataLength), 80u);
    EXPECT_EQ(Read(sample, &IKivVideoSample::GetPitch), 20u);
    EXPECT_EQ(sample->SetVideoFormat(&format.format), ZEL_S_OK);
}

TEST_F(VideoSample, ListsAreCutToTheirRoom) {
    const auto sample = Get(1);
    std::vector<KivRect> rects(300);
    for (int32_t i = 0; i < 300; ++i) rects[i] = {i, i + 1, i + 2, i + 3};
    std::vector<KivRect> out(300);

    uint32_t tag = 0, count = 4;
    EXPECT_EQ(sample->SetRectListA(rects.data(), 7, 11), ZEL_S_OK);
    EXPECT_EQ(sample->SetRectListA(nullptr, 1, -1), ZEL_E_INVALIDARG);
    EXPECT_EQ(sample->GetRectListA(out.data(), &count, &tag), ZEL_S_OK);
    EXPECT_EQ(count, 4u);
    EXPECT_EQ(tag, 11u);
    EXPECT_EQ(out[3], rects[3]);
    EXPECT_EQ(sample->SetRectListB(rects.data() + 5, 2, ~0u), ZEL_S_OK);
    EXPECT_EQ(Read(sample, &IKivVideoSample::GetRectListTag), ~0u);
    count = 1;
    EXPECT_EQ(sample->GetRectListB(out.data(), &count, &tag), ZEL_S_OK);
    EXPECT_EQ(count, 1u);
    EXPECT_EQ(out[0], rects[5]);
    EXPECT_EQ(sample->SetRectListA(rects.data(), -3, -1), ZEL_S_OK);
    EXPECT_EQ(sample->GetRectListA(out.data(), &count, &tag), ZEL_S_OK);
    EXPECT_EQ(count, 0u);
    EXPECT_EQ(tag, ~0u);

    EXPECT_EQ(sample->SetRecords(rects.data(), 300), ZEL_S_OK);
    count = 300;
    EXPECT_EQ(sample->GetRecords(out.data(), &count), ZEL_S_OK);
    EXPECT_EQ(count, 256u);
    EXPECT_EQ(out[255], rects[255]);
}

TEST_F(VideoSample, SharedRegion) {
    const auto sample = Get(1);
    KivSharedRegionRecord region{};
    EXPECT_EQ(sample->GetImsRectInfo(&region), ZEL_E_INVALIDARG);
    region = {1280, 720, 0, -1, 10, 10, 1};
    EXPECT_EQ(sample->SetImsRectInfo(&region), ZEL_E_INVALIDARG);
    region.y = 0;
    EXPECT_EQ(sample->SetImsRectInfo(&region), ZEL_S_OK);
    EXPECT_EQ(Read(sample, &IKivVideoSample::GetImsRectInfo).reference_height, 720);
}

TEST_F(VideoSample, NothingOfAPictureShowsInTheNext) {
    const uint8_t mask[6] = {1, 2, 3, 4, 5, 6};
    IKivVideoSample* first = nullptr;
    {
        const auto sample = Get(zel::ZelI420, 16, 8);
        first = sample.Get();
        const KivRect rect{1, 2, 3, 4};
        const KivSampleExtInfo info{7, 8, 1, {}};
        const KivSharedRegionRecord region{16, 8, 1, 1, 4, 4, 1};
        sample->SetRectListA(&rect, 1, 5);
        sample->SetRectListB(&rect, 1, 5);
        sample->SetRecords(&rect, 1);
        sample->SetExtInfo(&info);
        sample->SetImsRectInfo(&region);
        sample->SetUserFlag(1);
        sample->SetExtFlag(1);
        EXPECT_EQ(sample->SaveMask(mask, 3, 2), ZEL_S_OK);
        uint32_t width = 0, height = 0;
        EXPECT_EQ(std::memcmp(sample->GetMask(&width, &height), mask, 6), 0);
        EXPECT_EQ(width * 10 + height, 32u);
        EXPECT_EQ(sample->SaveMask(mask, 0, 2), ZEL_E_INVALIDARG);
        EXPECT_EQ(sample->SaveMask(mask, 1 << 30, 1 << 30), ZEL_E_OUTOFMEMORY);
        EXPECT_EQ(sample->GetMask(nullptr, nullptr), nullptr);
        EXPECT_EQ(sample->SaveMask(mask, 3, 2), ZEL_S_OK);
    }
    const auto sample = Get(zel::ZelNV12, 16, 8);
    ASSERT_EQ(sample.Get(), first);
    KivRect rect{};
    uint32_t tag = 9, count = 1;
    sample->GetRectListA(&rect, &count, &tag);
    EXPECT_EQ(count + tag, 0u);
    count = 1;
    sample->GetRectListB(&rect, &count, &tag);
    EXPECT_EQ(count, 0u);
    count = 1;
    sample->GetRecords(&rect, &count);
    EXPECT_EQ(count, 0u);
    const KivSampleExtInfo info = Read(sample, &IKivVideoSample::GetExtInfo);
    EXPECT_EQ(info.frame_num + info.idr_pic_id + info.key_picture, 0u);
    KivSharedRegionRecord region;
    EXPECT_EQ(sample->GetImsRectInfo(&region), ZEL_E_INVALIDARG);
    EXPECT_EQ(Read(sample, &IKivVideoSample::GetUserFlag), 0u);
    EXPECT_EQ(Read(sample, &IKivVideoSample::GetExtFlag), 0u);
    EXPECT_EQ(sample->GetMask(nullptr, nullptr), nullptr);
    EXPECT_EQ(Read(sample, &IKivVideoSample::GetPlaneCount), 2u);
    EXPECT_EQ(Read(sample, &IKivVideoSample::GetPlanePointer, 2), nullptr);
}

TEST_F(VideoSample, DrawsAFrameOnI420) {
    struct Case {
        uint32_t width, height, stride;
        KivRect rect;
    };
    for (const Case& c : {Case{64, 48, 64, {10, 12, 30, 20}},
                          {37, 31, 50, {-3, 20, 35, 300}},
                          {5, 5, 5, {1, 1, 2, 2}},
                          {32, 32, 32, {100, 100, 5, 5}},
                          {32, 32, 32, {INT32_MIN, INT32_MIN, INT32_MAX, INT32_MAX}}}) {
        SCOPED_TRACE(testing::Message() << c.width << "x" << c.height);
        const KivVideoFormatEx format{
            .format = {.video_type = zel::ZelI420, .width = c.width, .height = c.height},
            .strides = {c.stride, c.stride / 2, c.stride / 2}};
        KivPtr<IKivVideoSample> sample;
        ASSERT_EQ(m_pool->GetSampleEx(&format, sample.Out(), true), ZEL_S_OK);
        uint8_t* data = Read(sample, &IKivVideoSample::GetDataPointer);
        std::memset(data, 77, Read(sample, &IKivVideoSample::GetDataLength));
        const uint32_t u = Read(sample, &IKivVideoSample::GetPlanePointer, 1) - data;
        const uint32_t v = Read(sample, &IKivVideoSample::GetPlanePointer, 2) - data;

        std::vector<uint8_t> expected = Pixels(sample);
        const int64_t x = c.rect.x, y = c.rect.y, right = x + c.rect.width, bottom = y + c.rect.height;
        for (int64_t py = 0; py < c.height; ++py) {
            for (int64_t px = 0; px < c.width; ++px) {
                const bool upright =
                    (std::abs(px - x) < 5 || std::abs(px - right) < 5) && py >= y && py <= bottom;
                const bool level =
                    (std::abs(py - y) < 5 || std::abs(py - bottom) < 5) && px >= x && px <= right;
                if (!upright && !level) continue;
                expected[py * c.stride + px] = 255;
                if (px / 2 >= c.width / 2 || py / 2 >= c.height / 2) continue;
                expected[u + py / 2 * (c.stride / 2) + px / 2] = 0;
                expected[v + py / 2 * (c.stride / 2) + px / 2] = 0;
            }
        }
        EXPECT_EQ(sample->DrawRect(&c.rect), ZEL_S_OK);
        EXPECT_EQ(Pixels(sample), expected);
    }
    const auto other = Get(zel::ZelNV12, 16, 16);
    const std::vector<uint8_t> before = Pixels(other);
    const KivRect rect{0, 0, 8, 8};
    EXPECT_EQ(other->DrawRect(&rect), ZEL_S_OK);
    EXPECT_EQ(Pixels(other), before);
}
