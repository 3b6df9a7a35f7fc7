/*
 * Exercises a pool of video samples that are kept as Direct3D 11 textures, from the choice of the
 * adapter to the loss of the device. The usual path is GetPool, then Get, then MapToRead, a look
 * or a change through GetDataPointer, and UnmapToWrite, whose argument says whether the change
 * goes back to the texture. Tests set `dirty` in the sample's data when the next mapping must read
 * the texture again. Failures and time come from KivTesting, and the fixture's destructor checks
 * at the end that neither drawing objects nor texture memory remain.
 */
#include <atomic>
#include <cstring>
#include <thread>

#include "CKivGpuTexture.h"
#include "CKivVideoSampleGpuAllocator.h"
#include "Direct3D11Test.h"
#include "IKivVideoSample.h"

using namespace torva;

namespace kivtest {
namespace {

using Pool = KivPtr<IKivVideoSampleAllocator>;
using Sample = KivPtr<IKivVideoSample>;

class GpuSamples : public testing::Test {
protected:
    // Members end only after this body, so the pool is released by hand before the counting.
    // Samples are locals of the tests and are gone by now.
    ~GpuSamples() override {
        m_pool.Reset();
        EXPECT_EQ(KivTesting::CountDrawingObjects(), 0u) << "something wasn't given back";
        EXPECT_EQ(CKivGpuTexture::GetTotal(), 0u);
    }

    // Without an adapter the pool is that of the first one, as EachAdapterHasOnePool shows. It is
    // static and touches no member, so threads may call it.
    static KivResult GetPool(Pool& pool, KivAdapterLuid adapter = {}) {
        return CKivVideoSampleGpuAllocator::Get(adapter, 10000, 10000, pool.Out());
    }
    // An empty sample means failure, and m_result then holds the reason. Since m_result is shared,
    // threads must ask their pool directly instead.
    Sample Get(uint32_t width, uint32_t height, uint32_t type = zel::ZelBGRA32Flip) {
        const KivVideoFormat format{.video_type = type, .width = width, .height = height};
        Sample sample;
        m_result = m_pool->GetSample(&format, sample.Out(), true);
        return sample;
    }
    // Gives the sample's own data, not a copy: what a test writes to it, such as `dirty`, counts
    // for the next MapToRead. The sample must not be abandoned, for then GetTexture fails and
    // there is nothing to refer to.
    static KivGpuData& GetData(const Sample& sample) {
        KivGpuData* data = nullptr;
        EXPECT_EQ(sample->GetTexture(&data), ZEL_S_OK);
        return *data;
    }

    // Declared first, so it ends last, after the pool.
    KivTestScope m_scope;
    Pool m_pool;
    KivResult m_result = ZEL_S_OK;
};

TEST_F(GpuSamples, EachAdapterHasOnePool) {
    KivTesting::SetMonitors({{}}, {"First", "Second"});
    const auto luid = [](int number) {
        // Counts down once per adapter asked about: for number 1 the first call compares 1 with 0
        // and goes on, the second compares 0 with 0 and stops there.
        const auto adapter = KivFindAdapter([&](IDXGIAdapter1&) { return number-- == 0; });
        const LUID id = KivGetLuid(*adapter);
        return KivAdapterLuid{id.LowPart, id.HighPart};
    };
    Pool first, same, second;
    ASSERT_EQ(GetPool(first), ZEL_S_OK);
    ASSERT_EQ(GetPool(same, luid(0)), ZEL_S_OK);
    ASSERT_EQ(GetPool(second, luid(1)), ZEL_S_OK);
    EXPECT_EQ(first, same);
    EXPECT_FALSE(first == second);
    Pool none;
    EXPECT_EQ(GetPool(none, {7, 7}), ZEL_E_PLATFORM);
    EXPECT_FALSE(none);

    // Both references must go, or the next GetPool would find the living pool and never meet the
    // failure to make a device.
    first.Reset();
    same.Reset();
    KivTesting::FailNext("D3D11CreateDevice", Code(E_FAIL));
    EXPECT_EQ(GetPool(first), ZEL_E_PLATFORM);
    // This refusal leads to a second attempt, unlike the E_FAIL above. The failure is used up by
    // the first attempt, so the second succeeds.
    KivTesting::FailNext("D3D11CreateDevice", Code(E_INVALIDARG));  // level 11.1 is unknown
    EXPECT_EQ(GetPool(first), ZEL_S_OK);
    KivTesting::SetMonitors({}, {});
    EXPECT_EQ(GetPool(none), ZEL_E_INVALIDARG);
}

// Drawn by the graphics processor, read and changed here, and seen there again.
TEST_F(GpuSamples, PicturesGoBothWays) {
    ASSERT_EQ(GetPool(m_pool), ZEL_S_OK);
    KivGpuDevice* device = nullptr;
    ASSERT_EQ(m_pool->GetDevice(&device), ZEL_S_OK);
    for (const uint32_t type : {zel::ZelBGRA32Flip, zel::ZelNV12}) {
        SCOPED_TRACE(type);
        constexpr uint32_t kWidth = 64, kHeight = 32;
        const bool planar = type == zel::ZelNV12;
        // NV12 has a row of 64 bytes and 32 + 16 = 48 rows, the last 16 for colour. BGRA has 256
        // bytes and 32 rows.
        const uint32_t row = planar ? kWidth : kWidth * 4, rows = planar ? kHeight * 3 / 2 : kHeight;
        std::vector<uint8_t> picture(row * rows);
        for (size_t i = 0; i < picture.size(); ++i) picture[i] = static_cast<uint8_t>(i * 7 + i / 251);
        // Leaves an idle texture of full size in the pool, which the smaller request below then
        // gets: the texture stays 64 wide while the region is 32.
        Get(kWidth, kHeight, type).Reset();
        // A smaller picture in the same texture: the rest stays as it is.
        const Sample sample = Get(kWidth / 2, kHeight / 2, type);
        ASSERT_TRUE(sample);
        KivGpuData& data = GetData(sample);
        ASSERT_EQ(data.width, kWidth);
        EXPECT_EQ(data.region.right, kWidth / 2);
        EXPECT_EQ(data.shared_handle == nullptr, planar);
        // Maps the sample and leaves it mapped, so whoever calls this must unmap it. The
        // references let `use` change both the mapped byte and the expected one.
        const auto see = [&](auto use) {  // each byte of the picture, and where it lies in `picture`
            uint8_t* plane = nullptr;
            uint32_t pitch = 0;
            ASSERT_EQ(sample->MapToRead(), ZEL_S_OK);
            ASSERT_EQ(sample->GetPitch(&pitch), ZEL_S_OK);
            for (uint32_t part = 0; part < (planar ? 2u : 1u); ++part) {
                ASSERT_EQ(planar ? sample->GetPlanePointer(&plane, part) : sample->GetDataPointer(&plane),
                          ZEL_S_OK);
                // The region has 16 rows of brightness and 8 of colour. In `picture` the colour
                // starts after the full 32 rows, at byte 32 * 64 = 2048, because the texture and
                // not the region decides where it lies.
                for (uint32_t y = 0; y < kHeight / 2 >> part; ++y)
                    for (uint32_t x = 0; x < row / 2; ++x)
                        use(plane[y * pitch + x], picture[(part * kHeight + y) * row + x]);
            }
        };
        const auto count_wrong = [&] {
            int wrong = 0;
            see([&](uint8_t shown, uint8_t expected) { wrong += shown != expected; });
            EXPECT_EQ(sample->UnmapToWrite(false), ZEL_S_OK);
            return wrong;
        };
        device->context->UpdateSubresource(data.texture, 0, nullptr, picture.data(), row, 0);
        data.dirty = 1;
        EXPECT_EQ(count_wrong(), 0);
        // Changes the mapping and the expectation alike, for instance 0x07 to 0x52, so the next
        // reading shows whether the change reached the texture.
        see([](uint8_t& shown, uint8_t& expected) { shown = expected ^= 0x55; });
        EXPECT_EQ(sample->UnmapToWrite(true), ZEL_S_OK);
        // Starts as a valid pointer, so that null afterwards must come from the call.
        uint8_t* gone = &picture[0];
        EXPECT_EQ(sample->GetDataPointer(&gone), ZEL_S_OK);
        EXPECT_EQ(gone, nullptr);
        data.dirty = 1;  // so that it is read from the texture again
        EXPECT_EQ(count_wrong(), 0);
        // Widens the region to the whole texture. Only the quarter was changed in `picture`, so
        // this shows that writing back left the bytes outside it alone.
        data.region.right = kWidth;
        data.region.bottom = kHeight;
        data.dirty = 1;
        ASSERT_EQ(sample->MapToRead(), ZEL_S_OK);
        uint8_t* all = nullptr;
        uint32_t pitch = 0;
        sample->GetDataPointer(&all);
        sample->GetPitch(&pitch);
        for (uint32_t y = 0; y < rows; ++y) EXPECT_EQ(std::memcmp(all + y * pitch, &picture[y * row], row), 0);
        EXPECT_EQ(sample->UnmapToWrite(false), ZEL_S_OK);
    }
}

TEST_F(GpuSamples, SeveralMayReadOne) {
    ASSERT_EQ(GetPool(m_pool), ZEL_S_OK);
    const Sample sample = Get(16, 16);
    EXPECT_EQ(sample->UnmapToWrite(true), ZEL_S_OK) << "nothing is mapped";
    ASSERT_EQ(sample->MapToRead(), ZEL_S_OK);
    ASSERT_EQ(sample->MapToRead(), ZEL_S_OK);
    uint8_t* data = nullptr;
    sample->GetDataPointer(&data);
    // Sixteen bytes are enough for the checks of data[15] below.
    std::memset(data, 7, 16);
    // The wish to write must survive the second reader's UnmapToWrite(false), as the 7 read
    // afterwards proves.
    EXPECT_EQ(sample->UnmapToWrite(true), ZEL_S_OK);
    uint8_t* still = nullptr;
    EXPECT_EQ(sample->GetDataPointer(&still), ZEL_S_OK);
    EXPECT_EQ(still, data) << "the other one still reads";
    EXPECT_EQ(sample->UnmapToWrite(false), ZEL_S_OK);
    GetData(sample).dirty = 1;
    ASSERT_EQ(sample->MapToRead(), ZEL_S_OK);
    sample->GetDataPointer(&data);
    EXPECT_EQ(data[15], 7);
    data[15] = 9;
    EXPECT_EQ(sample->UnmapToWrite(false), ZEL_S_OK);
    GetData(sample).dirty = 1;
    ASSERT_EQ(sample->MapToRead(), ZEL_S_OK);
    sample->GetDataPointer(&data);
    EXPECT_EQ(data[15], 7) << "nobody wanted the change to stay";
    // Given back as it is, the mapping ends with the last reference.
}

// Each turn gives its sample back while it is still mapped. The next one may get the same texture
// and must show the new drawing, though nobody sets `dirty` here: a sample fresh from the pool
// reads its texture by itself.
TEST_F(GpuSamples, MappedOnesThatComeBackAreUsable) {
    ASSERT_EQ(GetPool(m_pool), ZEL_S_OK);
    KivGpuDevice* device = nullptr;
    ASSERT_EQ(m_pool->GetDevice(&device), ZEL_S_OK);
    for (uint8_t i = 1; i < 4; ++i) {
        const Sample sample = Get(16, 16);
        const std::vector<uint8_t> drawn(16 * 16 * 4, i);
        device->context->UpdateSubresource(GetData(sample).texture, 0, nullptr, drawn.data(), 16 * 4, 0);
        ASSERT_EQ(sample->MapToRead(), ZEL_S_OK);
        uint8_t* data = nullptr;
        sample->GetDataPointer(&data);
        EXPECT_EQ(data[0], i) << "not the picture before";
    }
}

// Of whole screens, by one thread.
class GpuSampleMemory : public GpuSamples {};

TEST_F(GpuSampleMemory, HasALimitThatIdleTexturesDoNotFill) {
    ASSERT_EQ(GetPool(m_pool), ZEL_S_OK);
    Get(1920, 1080).Reset();
    // The total counts whole megabytes, and idle textures too: 1920 * 1080 * 4 bytes are 7.9,
    // counted as 7.
    EXPECT_EQ(CKivGpuTexture::GetTotal(), 7u);
    // A shared screen, mapped for the encoder, that is turned again and again.
    for (int turn = 0; turn < 4; ++turn) {
        // Neither shape fits into the other, so idle textures cannot serve the next turn. With 7 +
        // 62 from the first turn and 62 for the second, the total would pass the limit unless idle
        // ones made room.
        const bool upright = turn % 2 != 0;
        const Sample a = Get(upright ? 2160 : 3840, upright ? 3840 : 2160);
        ASSERT_TRUE(a) << turn;
        ASSERT_EQ(a->MapToRead(), ZEL_S_OK);
        const Sample b = Get(upright ? 2160 : 3840, upright ? 3840 : 2160);
        ASSERT_TRUE(b) << turn;
        ASSERT_EQ(b->MapToRead(), ZEL_S_OK);
    }
    std::vector<Sample> held;
    KivTesting::KeepLog(0);
    while (Sample sample = Get(3840, 2160)) held.push_back(std::move(sample));
    EXPECT_EQ(m_result, ZEL_E_INVALIDARG);
    // The limit is compared with what exists before the new texture: at 93 a fourth is still made,
    // at 124 a fifth is not. Each is rounded down by itself, from 31.6 to 31.
    EXPECT_EQ(held.size(), 4u);  // of 31 each
    EXPECT_NE(KivTesting::TakeLog().find("current s_ulSize(124MB) reaches limit(100MB)"), std::string::npos);
    held.pop_back();
    EXPECT_TRUE(Get(1280, 720)) << "a free one of another size will do";
}

TEST_F(GpuSamples, RefuseWhatIsNotTheirs) {
    ASSERT_EQ(GetPool(m_pool), ZEL_S_OK);
    const Sample large = Get(64, 64, zel::ZelNV12);
    // I420 has no texture here, NV12 needs even sides because four pixels share a colour, and no
    // side may be zero.
    const std::tuple<uint32_t, uint32_t, uint32_t> formats[] = {
        {zel::ZelI420, 64, 64}, {zel::ZelNV12, 63, 64}, {zel::ZelNV12, 64, 63}, {zel::ZelBGRA32Flip, 0, 64}};
    for (const auto& [type, width, height] : formats) {
        EXPECT_FALSE(Get(width, height, type));
        EXPECT_EQ(m_result, ZEL_E_INVALIDARG);
    }
    Sample sample;
    EXPECT_EQ(m_pool->GetSample(nullptr, sample.Out(), true), ZEL_E_INVALIDARG);
    EXPECT_EQ(m_pool->GetSampleBySize(100, sample.Out()), ZEL_E_NOTIMPL);
    const KivVideoFormatEx format{.format = {.video_type = zel::ZelI420, .width = 16, .height = 16}};
    // The same type that GetSample refused is accepted here, but as an ordinary sample without a
    // texture.
    ASSERT_EQ(m_pool->GetSampleEx(&format, sample.Out(), true), ZEL_S_OK);
    EXPECT_EQ(sample->MapToRead(), ZEL_E_NOTIMPL) << "it lies in the process's memory";
    uint32_t number = 0;
    uint8_t* pointer = nullptr;
    for (const KivResult result :
         {large->GetBufferPointer(&pointer), large->GetDataLength(&number), large->SetDataLength(1),
          large->SetVideoFormatEx(&format), large->SetVideoFormat(&format.format),
          large->RestoreOriginalLayout(), large->ConvertToRGB32(zel::ZelRGBA32, nullptr, &number)})
        EXPECT_EQ(result, ZEL_E_NOTIMPL);
    EXPECT_EQ(large->GetTexture(nullptr), ZEL_E_INVALIDARG);
}

TEST_F(GpuSamples, FailuresAbandonTheSampleNotThePool) {
    ASSERT_EQ(GetPool(m_pool), ZEL_S_OK);
    KivTesting::FailNext("ID3D11Device::CreateTexture2D", Code(E_OUTOFMEMORY));
    EXPECT_FALSE(Get(16, 16));
    EXPECT_EQ(m_result, ZEL_E_INVALIDARG);
    // The failure is set after Get, so it strikes inside MapToRead, which makes a texture of its
    // own for reading and then maps it.
    for (const char* call : {"ID3D11Device::CreateTexture2D", "ID3D11DeviceContext::Map"}) {
        const Sample sample = Get(1024, 1024);
        KivTesting::FailNext(call, Code(E_FAIL));
        EXPECT_EQ(sample->MapToRead(), ZEL_E_GPU);
        EXPECT_TRUE(sample->IsAbandoned());
        // The failure is used up by now; the sample itself remembers it. Even a null argument gets
        // ZEL_E_GPU, as being abandoned is looked at first.
        EXPECT_EQ(sample->MapToRead(), ZEL_E_GPU);
        EXPECT_EQ(sample->UnmapToWrite(true), ZEL_E_GPU);
        EXPECT_EQ(sample->GetTexture(nullptr), ZEL_E_GPU);
    }
    // At 1024 * 1024 each would count 4, so the zero means something; one of 16 * 16 would round
    // to nothing.
    EXPECT_EQ(CKivGpuTexture::GetTotal(), 0u) << "they are of no use any more";
    KivTesting::SetTime(1000000);
    const Sample sample = Get(16, 16);
    // MapToRead keeps trying while the texture is being drawn, here through 1000 refusals.
    KivTesting::FailNext("ID3D11DeviceContext::Map", Code(DXGI_ERROR_WAS_STILL_DRAWING), 1000);
    EXPECT_EQ(sample->MapToRead(), ZEL_S_OK);
    EXPECT_EQ(sample->UnmapToWrite(false), ZEL_S_OK);
    KivTesting::FailNext("ID3D11DeviceContext::Map", Code(DXGI_ERROR_WAS_STILL_DRAWING), ~0u);
    std::atomic<bool> returned{false};
    // The refusals now have no practical end and the call waits on the tests' clock, so another
    // thread must call it while this one moves the time on.
    std::thread reader([&] {
        EXPECT_EQ(sample->MapToRead(), ZEL_E_GPU) << "nothing draws for that long";
        returned = true;
    });
    while (!returned) KivTesting::AdvanceTime(1000000);
    reader.join();
}

TEST_F(GpuSamples, ALostDeviceIsReplacedByAnotherPool) {
    ASSERT_EQ(GetPool(m_pool), ZEL_S_OK);
    Sample sample = Get(16, 16);
    // Puts an idle texture beside the one in use, so that the request after the loss could be met
    // from it by mistake.
    Get(16, 16).Reset();
    KivTesting::FailNext("ID3D11DeviceContext::Map", Code(DXGI_ERROR_DEVICE_REMOVED));
    EXPECT_EQ(sample->MapToRead(), ZEL_E_GPU);
    EXPECT_FALSE(Get(16, 16)) << "a free texture is lost too";
    EXPECT_EQ(m_result, ZEL_E_GPU);
    Pool next;
    ASSERT_EQ(GetPool(next), ZEL_S_OK);
    EXPECT_FALSE(next == m_pool);
    // Now `next` holds the old pool. It is released after its successor was registered, which must
    // leave the new one to be found by GetPool.
    std::swap(next, m_pool);
    sample.Reset();
    next.Reset();
    EXPECT_TRUE(Get(16, 16));
    Pool same;
    EXPECT_EQ(GetPool(same), ZEL_S_OK);
    EXPECT_EQ(same, m_pool) << "the old one's end must not hide the new one";
}

TEST_F(GpuSamples, ManyThreadsShareAnAdapter) {
    std::vector<std::thread> threads;
    for (uint8_t number = 1; number <= 4; ++number) {
        threads.emplace_back([number] {
            for (int i = 0; i < 200; ++i) {
                Pool pool;
                ASSERT_EQ(GetPool(pool), ZEL_S_OK);
                const KivVideoFormat format{.video_type = zel::ZelNV12, .width = 32, .height = 16};
                Sample sample;
                ASSERT_EQ(pool->GetSample(&format, sample.Out(), true), ZEL_S_OK);
                // The sample must keep working without this reference, while other threads end and
                // begin pools for the same adapter.
                pool.Reset();
                ASSERT_EQ(sample->MapToRead(), ZEL_S_OK);
                uint8_t* data = nullptr;
                sample->GetDataPointer(&data);
                // Each thread writes its own number, so a texture handed to two threads at once
                // would show the wrong one.
                data[5] = number;
                ASSERT_EQ(sample->UnmapToWrite(true), ZEL_S_OK);
                GetData(sample).dirty = 1;
                ASSERT_EQ(sample->MapToRead(), ZEL_S_OK);
                sample->GetDataPointer(&data);
                ASSERT_EQ(data[5], number);
                ASSERT_EQ(sample->UnmapToWrite(false), ZEL_S_OK);
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace kivtest
