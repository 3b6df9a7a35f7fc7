/*
 * Draws pictures whose memory borders on pages that can't be touched, so that a read beyond them
 * crashes the test. WithEach makes a renderer for each drawer and runs a check on it with each
 * accepted type; the check lays a picture out with Place, delivers it, calls the given draw and
 * compares the window with the scene. One test uses whole pictures, the other pictures one byte
 * short, which must be refused and leave the earlier one in view.
 */
#include <sys/mman.h>
#include <unistd.h>

#include "ScreenTest.h"

namespace kivtest {
namespace {

// Memory that a picture fills to its first or last byte. Whoever reads beyond it ends the program.
class GuardedMemory {
public:
    // Only whole pages can be protected, so the size is rounded up: with pages of 4096 bytes,
    // 18000 become 20480. At the end, the picture then starts 2480 bytes in and its last byte
    // touches the closed page behind. At the start, those 2480 bytes lie behind it and stay
    // readable, so each placement is exact on one side only.
    GuardedMemory(size_t size, bool at_end) : m_page(static_cast<size_t>(sysconf(_SC_PAGESIZE))) {
        m_inner = (size + m_page - 1) / m_page * m_page;
        m_whole = static_cast<uint8_t*>(
            mmap(nullptr, m_inner + 2 * m_page, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
        mprotect(m_whole + m_page, m_inner, PROT_READ | PROT_WRITE);
        m_begin = m_whole + m_page + (at_end ? m_inner - size : 0);
    }
    ~GuardedMemory() { munmap(m_whole, m_inner + 2 * m_page); }
    GuardedMemory(const GuardedMemory&) = delete;
    GuardedMemory& operator=(const GuardedMemory&) = delete;

    uint8_t* Get() const { return m_begin; }

private:
    const size_t m_page;
    size_t m_inner;
    uint8_t* m_whole;
    uint8_t* m_begin;
};

// How a frame's rows lie in a larger picture of the same type: what is around them is noise.
struct Layout {
    const char* name;
    int left, top, right, bottom;  // pixels around it
};
constexpr Layout kLayouts[]{{"tight", 0, 0, 0, 0}, {"padded", 0, 0, 16, 0}, {"cropped", 8, 6, 24, 10}};

class Memory : public ScreenTest {
protected:
    // The picture's memory, from its first byte to its last. `missing` bytes of it aren't there.
    struct Placed {
        // Declared first, so destroyed last: the sample points into this memory and must go before
        // it.
        std::unique_ptr<GuardedMemory> memory;
        KivPtr<IKivVideoSample> sample;
    };

    Placed Place(const RenderFrame& frame, const Layout& layout, bool at_end, uint32_t missing = 0) const {
        // Made for its offsets and pitches alone; its pixels are replaced by noise, so that a
        // wrong pitch or offset shows up in the drawn picture.
        const RenderFrame around = MakeRenderFrame(frame.type, frame.width + layout.left + layout.right,
                                                   frame.height + layout.top + layout.bottom);
        std::vector<uint8_t> bytes(around.data.size());
        for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<uint8_t>(i * 151 + i / 7);
        const bool planar = frame.planes.size() > 1;
        size_t begin = bytes.size(), end = 0;
        std::vector<size_t> starts;
        for (size_t i = 0; i < frame.planes.size(); ++i) {
            const RenderFrame::Plane &from = frame.planes[i], &to = around.planes[i];
            const bool halved = i > 0;
            const auto down = static_cast<size_t>(halved ? layout.top / 2 : layout.top);
            const size_t row_bytes = GetRowBytes(frame, i);
            // Pixels to the left become bytes by the plane's own row: 8 of 96 are 24 bytes in
            // BGR24, 8 in either plane of NV12 and 4 in a chroma plane of I420.
            const size_t across =
                static_cast<size_t>(layout.left) * row_bytes / static_cast<size_t>(frame.width);
            const size_t start = to.offset + down * to.pitch + across;
            for (size_t row = 0; row < static_cast<size_t>(from.rows); ++row) {
                std::memcpy(&bytes[start + row * to.pitch], &frame.data[from.offset + row * from.pitch],
                            row_bytes);
            }
            starts.push_back(start);
            begin = std::min(begin, start);
            // The last row counts without its padding, because a picture's memory may end right
            // after its last pixel.
            end = std::max(end, start + static_cast<size_t>(from.rows - 1) * to.pitch + row_bytes);
        }
        const size_t size = end - begin - missing;
        Placed placed{std::make_unique<GuardedMemory>(size, at_end), {}};
        uint8_t* const memory = placed.memory->Get();
        std::memcpy(memory, &bytes[begin], size);

        KivVideoFormatEx format{};
        format.format = {
            frame.type, static_cast<uint32_t>(frame.width), static_cast<uint32_t>(frame.height), 30, 0, 0, 0};
        EXPECT_EQ(m_pool->GetSampleEx(&format, placed.sample.Out(), true), ZEL_S_OK);
        IKivVideoSample& sample = *placed.sample;
        // The sample gets bare pointers and the shortened length, so a renderer can notice from
        // the length that a byte is missing.
        sample.SetDataPointerRaw(memory);
        sample.SetDataLengthRaw(static_cast<uint32_t>(size));
        if (!planar) sample.SetPitch(static_cast<uint32_t>(around.planes[0].pitch));
        for (uint32_t i = 0; planar && i < starts.size(); ++i) {
            sample.SetPlanePointerRaw(memory + starts[i] - begin, i);
            sample.SetPlaneStride(static_cast<uint32_t>(around.planes[i].pitch), i);
        }
        return placed;
    }

    // Passes each check a draw function, as the ways to paint differ: with a window, waiting
    // messages are handled and Redraw is called; without one, the picture goes to a device
    // context.
    template <class Check>
    void WithEach(Check check) {
        for (const DrawnBy& drawer : kWindowed) {
            SetLacking(drawer.lacks, true);
            HostWindow window(128, 96);
            const auto renderer = MakeRenderer(window, drawer.wanted);
            ASSERT_TRUE(renderer);
            for (const uint32_t type : kAcceptedTypes) {
                SCOPED_TRACE(testing::Message() << drawer.name << ", type " << type);
                const auto draw = [&] {
                    KivTesting::PumpMessages();
                    EXPECT_EQ(renderer->Redraw(), ZEL_S_OK);
                };
                check(*renderer, window, type, draw);
                // A drawer that failed could be replaced by another that shows the right picture,
                // so the mode must still be the one expected.
                EXPECT_EQ(GetMode(*renderer), drawer.reported) << "it didn't fail";
            }
            window.SetRenderer(nullptr);
            SetLacking(drawer.lacks, false);
        }
        const HostWindow window(128, 96);
        for (const DrawnBy& drawer : kWindowLess) {
            KivPtr<IKivVideoRenderer> renderer;
            ASSERT_EQ(TorvaKivCreateWindowLessVideoRenderer(renderer.Out()), ZEL_S_OK);
            KivQuery<IKivVideoRendererWinProfile>(renderer.Get())->SetRendererMode(drawer.wanted);
            for (const uint32_t type : kAcceptedTypes) {
                SCOPED_TRACE(testing::Message() << drawer.name << ", type " << type);
                const auto draw = [&] {
                    const HDC dc = GetDC(window.Get());
                    const KivRenderRect whole{0, 0, 128, 96};
                    EXPECT_EQ(KivQuery<IKivVideoRenderWindowLess>(renderer.Get())->Draw(dc, &whole), ZEL_S_OK);
                    ReleaseDC(window.Get(), dc);
                };
                check(*renderer, window, type, draw);
                EXPECT_EQ(GetMode(*renderer), drawer.reported) << "it didn't fail";
            }
        }
    }

private:
    // Bytes of picture in a row, without padding. A width of 96 gives 96 and 48 for I420, 192 for
    // YUY2 and 288 for BGR24; a type not named here counts as four bytes a pixel.
    static size_t GetRowBytes(const RenderFrame& frame, size_t plane) {
        const auto width = static_cast<size_t>(frame.width);
        if (frame.type == zel::ZelI420 || frame.type == zel::ZelYV12) return plane == 0 ? width : width / 2;
        if (frame.type == zel::ZelNV12) return width;
        if (frame.type == zel::ZelYUY2) return width * 2;
        return width * (frame.type == zel::ZelBGR24 || frame.type == zel::ZelBGR24Flip ? 3 : 4);
    }
};

TEST_F(Memory, OnlyThePictureIsRead) {
    WithEach([&](IKivVideoRenderer& renderer, const HostWindow& window, uint32_t type, const auto& draw) {
        for (const Layout& layout : kLayouts) {
            for (const bool at_end : {false, true}) {
                SCOPED_TRACE(layout.name);
                const Placed placed = Place(MakeRenderFrame(type, 96, 64), layout, at_end);
                window.Erase();
                EXPECT_EQ(Deliver(renderer, placed.sample.Get()), ZEL_S_OK);
                draw();
                EXPECT_TRUE(ShowsScene(window.TakePicture(), {96, 64, 128, 96}, 3, 2));
                // Comes before placed ends with the round and its memory is unmapped, so the
                // renderer has no picture left there to draw.
                renderer.ClearStream();
            }
        }
    });
}

TEST_F(Memory, ATooShortPictureLeavesTheOneBefore) {
    WithEach([&](IKivVideoRenderer& renderer, const HostWindow& window, uint32_t type, const auto& draw) {
        // Upright, while the short pictures are wide, so the window shows which of the two was
        // drawn.
        const auto good = MakeSample(*m_pool, MakeRenderFrame(type, 64, 96));
        EXPECT_EQ(Deliver(renderer, good.Get()), ZEL_S_OK);
        for (const Layout& layout : kLayouts) {
            SCOPED_TRACE(layout.name);
            const Placed placed = Place(MakeRenderFrame(type, 96, 64), layout, true, 1);
            EXPECT_EQ(Deliver(renderer, placed.sample.Get()), ZEL_E_INVALIDARG);
            window.Erase();
            draw();
            EXPECT_TRUE(ShowsScene(window.TakePicture(), {64, 96, 128, 96}, 3, 2));
        }
        renderer.ClearStream();
    });
}

}  // namespace
}  // namespace kivtest
