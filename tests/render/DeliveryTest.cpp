/*
 * Checks what the renderer hands to a drawer, and which samples it refuses. The fixture's factory
 * makes a NotingDrawer for one chosen kind and null for the others, so the renderer ends up with
 * that kind. A delivered sample then goes through the renderer into NotingDrawer::Draw, which
 * writes to the fixture's Seen, and the test compares that with the frame it began with. Seen
 * outlives the drawers and isn't cleared between pictures, so tests reset the fields they count
 * on.
 */
#include "AllocationCount.h"
#include "DrawGeometry.h"
#include "HostPools.h"
#include "RenderHost.h"

namespace kivtest {
namespace {

// What a drawer was given last.
struct Seen {
    uint32_t refuses = 0;  // this compression
    int pictures = 0;
    BITMAPINFOHEADER description{};
    uint32_t pitch = 0;
    RECT source{}, target{};
    std::vector<uint8_t> bytes;
    // Off while allocations are counted, as filling the vector may itself take memory.
    bool keeps_bytes = true;
};

// Bytes of a whole picture. With 12 bits a pixel, 62 x 46 gives 2852 * 3 / 2 = 4278. Otherwise
// rows are filled up to four bytes: 62 pixels of 24 bits make (1488 + 31) / 32 * 4 = 188. A height
// may be negative, for rows from the top down, hence std::abs.
size_t GetSize(const BITMAPINFOHEADER& description) {
    const size_t width = static_cast<size_t>(description.biWidth),
                 height = static_cast<size_t>(std::abs(description.biHeight));
    if (description.biBitCount == 12) return width * height * 3 / 2;
    return (width * description.biBitCount + 31) / 32 * 4 * height;
}

class NotingDrawer final : public CDraw2<int> {
public:
    NotingDrawer(Seen& seen, DrawerKind kind) : m_seen(seen), m_kind(kind) {}
    bool Init(HWND, IDrawHelper*) override { return true; }
    void UnInit() override {}
    bool IsFourCCSupported(uint32_t fourcc) override {
        return m_kind == DrawerKind::kDirect3D11 || CDraw2::IsFourCCSupported(fourcc);
    }
    bool WantsAlpha() const override { return m_kind != DrawerKind::kDirect3D9Ex; }
    void SetFramePitch(uint32_t pitch) override { m_seen.pitch = pitch; }
    int32_t Draw(const uint8_t* frame, const BITMAPINFOHEADER* description, HDC, const RECT* source,
                 const RECT* target) override {
        // A redraw may first ask a drawer to show again what it has. This one keeps no picture, so
        // it asks to be given it; such a call isn't counted.
        if (!description) return KIV_DRAW_NEEDS_PICTURE;
        // BI_RGB is 0, so zero in refuses means that nothing is refused, and plain RGB can't be
        // chosen here.
        if (m_seen.refuses != 0 && description->biCompression == m_seen.refuses) return KIV_DRAW_TYPE_REFUSED;
        ++m_seen.pictures;
        m_seen.description = *description;
        m_seen.source = *source;
        m_seen.target = *target;
        if (m_seen.keeps_bytes) m_seen.bytes.assign(frame, frame + GetSize(*description));
        return KIV_DRAWN;
    }
    bool DrawBkgnd(HDC, const RECT*) override { return true; }
    void ReleaseFrameResources() override {}

private:
    Seen& m_seen;
    const DrawerKind m_kind;
};

class Delivery : public RenderTest {
protected:
    Delivery() {
        // The factories are shared by the whole program, so each fixture puts in its own function.
        // It reads m_kind at every call, so a test can switch kinds under a living renderer.
        GetDrawerFactories().make = [this](DrawerKind kind, HWND, IDrawHelper*) {
            return kind == m_kind ? std::make_unique<NotingDrawer>(m_seen, kind) : nullptr;
        };
    }
    // Anew for the drawer of that kind.
    IKivVideoRenderer* Start(DrawerKind kind) {
        // Set before the renderer is made, since making it already asks for a drawer. The
        // adapter's name puts Direct3D 11 first; where the factory gives null for that, the
        // renderer goes down to the kind wanted. The pointer returned is good until m_renderer
        // changes.
        m_kind = kind;
        GetDrawerFactories().adapter = "NVIDIA";
        m_renderer = MakeRenderer(m_window.Get());
        return m_renderer.Get();
    }

    const HostWindow m_window;
    Seen m_seen;
    DrawerKind m_kind = DrawerKind::kDirect3D11;
    // Declared last, so that it goes first: its drawers refer to m_seen, and its window is
    // m_window.
    KivPtr<IKivVideoRenderer> m_renderer;
};

// Every way in which a producer may lay out a picture reaches the drawer as the same bytes, row after row, and
// no byte beside the sample is read.
TEST_F(Delivery, DrawersGetRowsWithoutGaps) {
    const KivPtr<IKivVideoSampleAllocator> guarded(new GuardedPool(1));
    constexpr SampleLayout kLayouts[] = {
        {}, {.gap = 20}, {.left = 8, .top = 4}, {.gap = 4, .left = 8, .top = 2}};
    // In the order of kAcceptedTypes, index by index. A negative height means rows from the top
    // down, as in any BITMAPINFOHEADER. The two 32-bit types differ by their code instead, and
    // their height stays positive.
    const struct {
        uint32_t compression;
        int height_sign;
    } described[] = {{KivFourCC("I420"), 1}, {KivFourCC("YV12"), 1}, {KivFourCC("NV12"), 1},
                     {KivFourCC("YUY2"), 1}, {BI_RGB, -1},           {BI_RGB, 1},
                     {KivFourCC("BGRA"), 1}, {KivFourCC("BGRF"), 1}};
    for (const DrawerKind kind : {DrawerKind::kDirect3D11, DrawerKind::kGdi}) {
        IKivVideoRenderer* const renderer = Start(kind);
        for (size_t i = 0; i < std::size(kAcceptedTypes); ++i) {
            const RenderFrame frame = MakeRenderFrame(kAcceptedTypes[i], 62, 46);
            for (const SampleLayout& layout : kLayouts) {
                SCOPED_TRACE(testing::Message() << "type " << kAcceptedTypes[i] << " gap " << layout.gap
                                                << " left " << layout.left << " kind " << int(kind));
                ASSERT_EQ(renderer->DeliverImage(MakeSample(*guarded, frame, 0, layout).Get()), ZEL_S_OK);
                // The drawer for Direct3D 11 takes any code, so it gets BGRA or BGRF. GDI gets
                // BI_RGB, and then the sign of the height tells the direction: -46 for ZelBGRA32,
                // 46 for the other.
                const bool plain_rgb = kAcceptedTypes[i] >= zel::ZelBGRA32 && kind == DrawerKind::kGdi;
                const int sign =
                    plain_rgb && kAcceptedTypes[i] == zel::ZelBGRA32 ? -1 : described[i].height_sign;
                EXPECT_EQ(m_seen.description.biCompression, plain_rgb ? BI_RGB : described[i].compression);
                EXPECT_EQ(m_seen.description.biWidth, 62);
                EXPECT_EQ(m_seen.description.biHeight, 46 * sign);
                // Seen keeps the pitch of the picture before. A 0 after a 32-bit picture, which
                // had 62 * 4 = 248, means that the renderer set it back.
                EXPECT_EQ(m_seen.pitch, kAcceptedTypes[i] >= zel::ZelBGRA32 ? 62u * 4 : 0u);
                EXPECT_EQ(m_seen.source.right, i < 4 ? 48 : 62);
                ASSERT_EQ(m_seen.bytes.size(), frame.data.size());
                // What fills a row up to four bytes is nobody's.
                const auto row = i == 4 || i == 5 ? size_t{186} : frame.data.size();
                // A row of 62 pixels of 24 bits has 186 bytes of picture and 2 of filling, so rows
                // start 188 apart. The other types are compared whole, in one pass.
                const auto pitch = i == 4 || i == 5 ? size_t{188} : frame.data.size();
                for (size_t at = 0; at < frame.data.size(); at += pitch)
                    ASSERT_EQ(std::memcmp(m_seen.bytes.data() + at, frame.data.data() + at, row), 0) << at;
            }
        }
        renderer->ClearStream();  // the pool's memory goes with it
        m_renderer.Reset();
    }
}

TEST_F(Delivery, WhatADrawerRefusesItGetsAs24Bits) {
    IKivVideoRenderer* const renderer = Start(DrawerKind::kGdi);
    for (const uint32_t type : {zel::ZelI420, zel::ZelYV12, zel::ZelNV12, zel::ZelYUY2}) {
        // Just the type delivered is refused, so the renderer must convert the picture and ask the
        // same drawer again.
        m_seen.refuses = KivFourCC(type == zel::ZelI420   ? "I420"
                                   : type == zel::ZelYV12 ? "YV12"
                                   : type == zel::ZelNV12 ? "NV12"
                                                          : "YUY2");
        ASSERT_EQ(renderer->DeliverImage(MakeSample(*m_pool, MakeRenderFrame(type, 62, 46)).Get()), ZEL_S_OK);
        EXPECT_EQ(m_seen.description.biBitCount, 24);
        EXPECT_EQ(m_seen.source.right, 48) << "as much as of the picture that came";
        uint32_t drawn = 0;
        KivQuery<IKivVideoRendererWinProfile>(renderer)->GetRenderedVideoType(&drawn);
        EXPECT_EQ(drawn, zel::ZelBGR24Flip);
    }
}

TEST_F(Delivery, ADrawerGetsAlphaOnlyIfItTakesIt) {
    IKivVideoRenderer* const renderer = Start(DrawerKind::kDirect3D9Ex);
    for (const bool is_bottom_up : {false, true}) {
        const RenderFrame with = MakeRenderFrame(is_bottom_up ? zel::ZelBGRA32Flip : zel::ZelBGRA32, 61, 47);
        const RenderFrame without = MakeRenderFrame(is_bottom_up ? zel::ZelBGR24Flip : zel::ZelBGR24, 61, 47);
        ASSERT_EQ(renderer->DeliverImage(MakeSample(*m_pool, with, 0, {.gap = 8}).Get()), ZEL_S_OK);
        EXPECT_EQ(m_seen.description.biBitCount, 24);
        EXPECT_EQ(m_seen.description.biHeight, is_bottom_up ? 47 : -47);
        ASSERT_EQ(m_seen.bytes.size(), without.data.size());
        // 61 pixels of 24 bits are 183 bytes, filled up to 184; the filling isn't compared.
        for (size_t row = 0; row < 47; ++row)
            ASSERT_EQ(std::memcmp(&m_seen.bytes[row * 184], &without.data[row * 184], size_t{61} * 3), 0)
                << row;
        // The picture is one of 24 bits now: any other drawer may have it.
        const auto profile = KivQuery<IKivVideoRendererWinProfile>(renderer);
        m_kind = DrawerKind::kGdi;
        m_seen.pictures = 0;
        EXPECT_EQ(profile->SetRendererMode(KIV_RENDERER_GDI), ZEL_S_OK);
        EXPECT_EQ(renderer->Redraw(), ZEL_S_OK);
        EXPECT_EQ(m_seen.pictures, 1);
        // This drawer would take alpha, but the kept picture lost it when it was converted: it
        // still has 184 * 47 = 8648 bytes.
        EXPECT_EQ(m_seen.bytes.size(), without.data.size());
        m_kind = DrawerKind::kDirect3D9Ex;
        EXPECT_EQ(profile->SetRendererMode(KIV_RENDERER_AUTOMATIC), ZEL_S_OK);
    }
}

TEST_F(Delivery, WhatCantBeShownIsRefusedAndThePictureBeforeStays) {
    IKivVideoRenderer* const renderer = Start(DrawerKind::kGdi);
    const RenderFrame good = MakeRenderFrame(zel::ZelBGR24, 32, 16);
    ASSERT_EQ(renderer->DeliverImage(MakeSample(*m_pool, good).Get()), ZEL_S_OK);
    // Delivers a sample of this type and size, with its data length cut by the missing bytes.
    // Where the pool gives no sample for the format, one of 64 bytes takes its place, so that the
    // renderer is asked all the same.
    const auto deliver = [&](uint32_t type, uint32_t width, uint32_t height, int32_t missing = 0) {
        const KivVideoFormat format{.video_type = type, .width = width, .height = height};
        KivPtr<IKivVideoSample> sample;
        if (m_pool->GetSample(&format, sample.Out(), true) != ZEL_S_OK)
            m_pool->GetSampleBySize(64, sample.Out());
        uint32_t length = 0;
        sample->GetDataLength(&length);
        sample->SetDataLengthRaw(length - static_cast<uint32_t>(missing));
        return renderer->DeliverImage(sample.Get());
    };
    EXPECT_EQ(renderer->DeliverImage(nullptr), ZEL_E_INVALIDARG);
    // These types share colours between two columns, so an odd width is refused. I420 and YV12
    // share them between two rows as well, which is why YUY2 alone may be 481 high.
    for (const uint32_t type : {zel::ZelI420, zel::ZelYV12, zel::ZelYUY2}) {
        EXPECT_EQ(deliver(type, 641, 480), ZEL_E_INVALIDARG) << type;
        EXPECT_EQ(deliver(type, 640, 481), type == zel::ZelYUY2 ? ZEL_S_OK : ZEL_E_INVALIDARG) << type;
    }
    EXPECT_EQ(deliver(zel::ZelNV12, 641, 481), ZEL_S_OK);
    EXPECT_EQ(m_seen.description.biWidth, 640) << "whole colours only";
    EXPECT_EQ(m_seen.description.biHeight, 480);
    {
        // A sample of another maker, which says nothing of its planes.
        const RenderFrame frame = MakeRenderFrame(zel::ZelNV12, 33, 16);
        KivPtr<IKivVideoSample> sample;
        ASSERT_EQ(m_pool->GetSampleBySize(static_cast<uint32_t>(frame.data.size()), sample.Out()), ZEL_S_OK);
        uint8_t* data = nullptr;
        sample->GetDataPointer(&data);
        for (int row = 0; row < 24; ++row) std::memset(data + row * 33, row, 33);
        const KivVideoFormat format{.video_type = zel::ZelNV12, .width = 33, .height = 16};
        sample->SetVideoFormat(&format);
        for (uint32_t i = 0; i < 3; ++i) sample->SetPlanePointerRaw(nullptr, i);
        EXPECT_EQ(renderer->DeliverImage(sample.Get()), ZEL_S_OK);
        for (size_t row = 0; row < 24; ++row) ASSERT_EQ(m_seen.bytes[row * 32 + 31], row);
    }
    EXPECT_EQ(deliver(zel::ZelNV12, 1, 20), ZEL_E_INVALIDARG) << "of which nothing is left";
    EXPECT_EQ(deliver(zel::ZelRGB24, 32, 16), ZEL_E_NOTIMPL);
    EXPECT_EQ(deliver(zel::ZelNV21, 32, 16), ZEL_E_INVALIDARG);
    EXPECT_EQ(deliver(zel::ZelVideoTypeNone, 32, 16), ZEL_E_INVALIDARG);
    m_seen.pictures = 0;
    ASSERT_EQ(renderer->DeliverImage(MakeSample(*m_pool, good).Get()), ZEL_S_OK);
    // Three missing bytes reach into the picture even with 24 bits, where a row of 188 ends in 2
    // of filling: 185 of the last row's 186 are left.
    for (const uint32_t type : kAcceptedTypes) EXPECT_EQ(deliver(type, 62, 46, 3), ZEL_E_INVALIDARG) << type;
    EXPECT_EQ(m_seen.pictures, 1);
    EXPECT_EQ(renderer->Redraw(), ZEL_S_OK);
    EXPECT_EQ(m_seen.bytes, good.data);

    // Refusals of one kind are told of once in 30.
    KivTesting::KeepLog(0);
    // Any 60 refusals in a row give two lines, wherever in its 30 the count stood, so the one of
    // this type further up doesn't matter.
    for (int i = 0; i < 60; ++i) deliver(zel::ZelRGB24, 32, 16);
    const std::string log = KivTesting::TakeLog();
    EXPECT_EQ(std::count(log.begin(), log.end(), '\n'), 2) << log;
}

// A producer may take its sample back to its old layout, or crop the next picture in place, while this one
// still shows.
TEST_F(Delivery, AKeptPictureStaysAsItWasDelivered) {
    IKivVideoRenderer* const renderer = Start(DrawerKind::kGdi);
    const RenderFrame frame = MakeRenderFrame(zel::ZelI420, 48, 32);
    // With 16 rows cut off above, the original layout begins at other bytes than the picture
    // delivered.
    const KivPtr<IKivVideoSample> sample = MakeSample(*m_pool, frame, 0, {.top = 16});
    ASSERT_EQ(renderer->DeliverImage(sample.Get()), ZEL_S_OK);
    sample->RestoreOriginalLayout();
    m_seen.bytes.clear();
    EXPECT_EQ(renderer->Redraw(), ZEL_S_OK);
    EXPECT_EQ(m_seen.bytes, frame.data);
}

TEST_F(Delivery, WithoutATurnedPictureNothingIsDrawn) {
    IKivVideoRenderer* const renderer = Start(DrawerKind::kGdi);
    const RenderFrame frame = MakeRenderFrame(zel::ZelI420, 48, 32);
    ASSERT_EQ(renderer->DeliverImage(MakeSample(*m_pool, frame).Get()), ZEL_S_OK);
    m_seen.pictures = 0;
    // Unlike a refused sample, one that can't be turned takes the picture before with it: Redraw
    // fails too, until a good one is delivered.
    EXPECT_EQ(renderer->DeliverImage(MakeSample(*m_pool, frame, 45).Get()), ZEL_E_FAIL);
    EXPECT_EQ(renderer->Redraw(), ZEL_E_FAIL);
    EXPECT_EQ(m_seen.pictures, 0);
    ASSERT_EQ(renderer->DeliverImage(MakeSample(*m_pool, frame, 90).Get()), ZEL_S_OK);
    EXPECT_EQ(m_seen.description.biWidth, 32);
    EXPECT_EQ(m_seen.description.biHeight, 48);
}

TEST_F(Delivery, TheLogTellsOfThePaceEvery30Seconds) {
    KivTesting::SetTime(1'000'000);
    IKivVideoRenderer* const renderer = Start(DrawerKind::kGdi);
    const KivPtr<IKivVideoSample> sample = MakeSample(*m_pool, MakeRenderFrame(zel::ZelBGR24, 32, 16));
    KivTesting::KeepLog(2);
    for (int i = 0; i < 1800; ++i) {
        // 900 steps of 33.334 ms make 30.0006 seconds, just enough for a line, and 1800 make two;
        // with 33.333 ms it would be 29.9997. The clock stands still during a delivery, hence 0 ms
        // per frame.
        KivTesting::AdvanceTime(33'334);
        renderer->DeliverImage(sample.Get());
    }
    const std::string log = KivTesting::TakeLog(),
                      line = "elapsed time = 0 ms per frame,  frame count is 900 [this=";
    const size_t first = log.find(line);
    ASSERT_NE(first, log.npos) << log;
    EXPECT_NE(log.find(line, first + 1), log.npos) << log;
    EXPECT_EQ(std::count(log.begin(), log.end(), '\n'), 2) << log;
}

// The longest way of a picture: copied, turned or converted, in two steps.
TEST_F(Delivery, ARunningStreamTakesNoMemory) {
    for (const uint32_t rotation : {0u, 90u}) {
        for (const uint32_t type : kAcceptedTypes) {
            SCOPED_TRACE(testing::Message() << "type " << type << " rotation " << rotation);
            IKivVideoRenderer* const renderer = Start(DrawerKind::kDirect3D9Ex);
            m_seen.keeps_bytes = false;
            m_seen.refuses = type == zel::ZelYUY2 || rotation != 0 ? KivFourCC("I420") : KivFourCC("NV12");
            std::vector<KivPtr<IKivVideoSample>> samples;
            for (int i = 0; i < 3; ++i)
                samples.push_back(MakeSample(*m_pool, MakeRenderFrame(type, 320, 240), rotation, {.gap = 16}));
            // Each sample goes through once before the counting starts, so that buffers the
            // renderer keeps for later pictures are there by then.
            for (const auto& sample : samples) ASSERT_EQ(renderer->DeliverImage(sample.Get()), ZEL_S_OK);
            const uint64_t before = GetAllocationCount();
            // The samples take turns, so the one delivered is never the one of the call before.
            for (int i = 0; i < 30; ++i) renderer->DeliverImage(samples[static_cast<size_t>(i) % 3].Get());
            EXPECT_EQ(GetAllocationCount() - before, 0u);
        }
    }
}

}  // namespace
}  // namespace kivtest
