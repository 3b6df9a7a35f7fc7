/*
 * Checks how the renderer chooses among its drawers, falls back when one fails and later returns
 * to the better one. A Script says which drawers exist and what they answer, and gathers a trace
 * of makings, deletions and questions. The long test drives the renderer and a Model with the same
 * random steps and compares results, mode and trace after each; the other two follow fixed
 * sequences, one of them without a window. The test clock is set by hand, so hours pass at once,
 * and the Model must be given the same time in milliseconds.
 */
#include <array>
#include <random>
#include <stdexcept>

#include "RenderHost.h"

namespace kivtest {
namespace {

// ScriptedDrawer throws instead of returning this, so it must differ from every real answer in
// use.
constexpr int32_t kThrows = 7;

// What the drawers of each kind do at the moment.
struct Script {
    // Indexed by the value of DrawerKind: GDI, Direct3D 9Ex, Direct3D 7, Direct3D 11.
    std::array<bool, 4> is_there{true, true, true, true};
    std::array<int32_t, 4> answer{KIV_DRAWN, KIV_DRAWN, KIV_DRAWN, KIV_DRAWN};
    std::string calls;  // "+1" a drawer made, "-1" deleted, "1" asked to draw
    int alive = 0;

    void Note(const char* what, size_t kind) { calls += what + std::to_string(kind) + " "; }
};

class ScriptedDrawer final : public CDraw2<int> {
public:
    ScriptedDrawer(Script& script, size_t kind) : m_script(script), m_kind(kind) { ++m_script.alive; }
    ~ScriptedDrawer() override {
        m_script.Note("-", m_kind);
        --m_script.alive;
    }
    bool Init(HWND, IDrawHelper*) override { return true; }
    void UnInit() override {}
    int32_t Draw(const uint8_t*, const BITMAPINFOHEADER*, HDC, const RECT*, const RECT*) override {
        return Answer();
    }
    // Asked while there is no picture. A bool can't say why it failed, so a refused type counts as
    // a plain failure here.
    bool DrawBkgnd(HDC, const RECT*) override { return Answer() == KIV_DRAWN; }
    // False for the answer 0 alone, and neither noted nor thrown; Model::OnResize goes by the same
    // rule.
    bool UpdateDrawTargetRectangle(const RECT*) override { return m_script.answer[m_kind] != 0; }
    void ReleaseFrameResources() override {}

private:
    int32_t Answer() {
        m_script.Note("", m_kind);
        if (m_script.answer[m_kind] == kThrows) throw std::runtime_error("drawer");
        return m_script.answer[m_kind];
    }

    Script& m_script;
    const size_t m_kind;
};

// The rules of levels once more, in one piece.
class Model {
public:
    explicit Model(const Script& script) : m_script(script) {}

    std::string TakeCalls() { return std::exchange(m_calls, {}); }
    uint32_t GetMode() const { return std::array<uint32_t, 3>{1, 0, 3}[m_level]; }

    bool InitAt(uint32_t level, uint64_t now) {
        m_wanted = level;
        return MakeFrom(level, now);
    }
    // A drawer already at that level stays, without a call, even if it came there as a fallback;
    // then just m_wanted changes, and with it the later attempts to go up.
    bool SetWanted(uint32_t level, uint64_t now) {
        m_wanted = level;
        return (m_level == level && m_kind >= 0) || (Drop(), MakeFrom(level, now));
    }
    // Makes a drawer anew even at the same level. The level wanted stays, although the window's
    // monitor may now have another adapter: that counts when automatic mode is next set.
    void OnDisplayChange(uint64_t now) {
        Drop();
        MakeFrom(m_wanted, now);
    }
    // A drawer that can't take the new size is replaced until one can; at level 0 this fails, but
    // the drawer stays. The result of the drawing isn't passed on, so a throwing drawer still
    // gives ZEL_S_OK.
    KivResult OnResize(uint64_t now) {
        while (m_kind >= 0 && m_script.answer[Kind()] == 0)
            if (!StepDown(now)) return ZEL_E_FAIL;
        Draw(true, now);
        return m_kind >= 0 ? ZEL_S_OK : ZEL_E_FAIL;
    }
    KivResult Deliver(bool is_yuv, uint64_t now) {
        m_has_frame = true;
        m_is_yuv = is_yuv;
        return Draw(false, now);
    }
    KivResult Draw(bool redraw, uint64_t now) {
        // Without a drawer a new attempt comes a second after the last one at the earliest, not
        // with every frame.
        if (m_kind < 0 && now - m_made >= 1000) {
            MakeFrom(m_wanted, now);
        } else if (m_kind >= 0 && m_level != m_wanted && now - m_made >= 1'800'000) {
            // Set even if nothing is found, so the next attempt comes 30 minutes later. The new
            // drawer is made before the old one goes, as in "+3 -1 ", and lower levels aren't
            // tried, so a failure costs nothing.
            m_made = now;
            if (const int kind = FindKind(m_wanted); kind >= 0) {
                Note("+", kind);
                Drop();
                m_level = m_wanted;
                m_kind = kind;
            }
        }
        if (m_kind < 0) return ZEL_E_FAIL;
        // First the drawer is asked to show what it has. If it needs the picture, the loop asks
        // the same one again. The result of StepDown isn't looked at: at level 0 the drawer stays
        // and gets a second chance, so a failing GDI drawer leaves "0 0 ".
        if (m_has_frame && redraw) {
            const int32_t answer = Ask();
            if (answer == kThrows) return ZEL_E_PLATFORM;
            if (answer == KIV_DRAWN) return ZEL_S_OK;
            if (answer != KIV_DRAW_NEEDS_PICTURE) StepDown(now);
        }
        // Ends after four questions at most: each round returns, goes down one of three levels or
        // converts the picture, which happens once.
        for (;;) {
            if (m_kind < 0) return ZEL_E_FAIL;
            const int32_t answer = Ask();
            if (answer == kThrows) return ZEL_E_PLATFORM;
            if (answer == KIV_DRAWN) return ZEL_S_OK;
            if (m_has_frame && answer == KIV_DRAW_TYPE_REFUSED) {
                // A refused YUV picture is converted and the same drawer asked again. It stays RGB
                // until the next delivery, so a second refusal is final and doesn't change the
                // level.
                if (!std::exchange(m_is_yuv, false)) return ZEL_E_FAIL;
                continue;
            }
            if (!StepDown(now)) return ZEL_E_FAIL;
        }
    }
    void Drop() {
        if (m_kind >= 0) Note("-", m_kind);
        m_kind = -1;
    }

private:
    size_t Kind() const { return static_cast<size_t>(m_kind); }
    void Note(const char* what, int kind) { m_calls += what + std::to_string(kind) + " "; }
    int32_t Ask() {
        Note("", m_kind);
        return m_script.answer[Kind()];
    }
    int FindKind(uint32_t level) const {
        if (level == 0) return m_script.is_there[0] ? 0 : -1;
        if (level == 2) return m_script.is_there[3] ? 3 : -1;
        return m_script.is_there[1] ? 1 : m_script.is_there[2] ? 2 : -1;
    }
    // Goes down from the level given to the first with a drawer. With GDI alone there, level 2
    // ends as "+0 " at level 0. If none is found, m_level is 0 and m_kind is -1, and m_made still
    // counts as an attempt.
    bool MakeFrom(uint32_t level, uint64_t now) {
        m_made = now;
        for (m_level = level;; --m_level) {
            m_kind = FindKind(m_level);
            if (m_kind >= 0) Note("+", m_kind);
            if (m_kind >= 0 || m_level == 0) return m_kind >= 0;
        }
    }
    // At level 0 it fails and keeps the drawer. Otherwise the old one goes before the next is
    // made, as in "-3 +1 ".
    bool StepDown(uint64_t now) {
        if (m_level == 0) return false;
        Drop();
        return MakeFrom(m_level - 1, now);
    }

    const Script& m_script;
    std::string m_calls;
    uint32_t m_level = 0, m_wanted = 0;
    int m_kind = -1;  // none
    uint64_t m_made = 0;
    bool m_has_frame = false, m_is_yuv = false;
};

class Levels : public RenderTest {
protected:
    Levels() {
        GetDrawerFactories().make = [this](DrawerKind kind, HWND, IDrawHelper*) {
            const auto index = static_cast<size_t>(kind);
            // Before the note, so a drawer that isn't there leaves no trace, as in the model. The
            // arrays hold four kinds, which are those asked for with a window.
            if (!m_script.is_there[index]) return std::unique_ptr<CDraw>();
            m_script.Note("+", index);
            return std::unique_ptr<CDraw>(new ScriptedDrawer(m_script, index));
        };
    }

    Script m_script;
    const KivPtr<IKivVideoSample> m_yuv = MakeSample(*m_pool, MakeRenderFrame(zel::ZelI420, 32, 16));
    const KivPtr<IKivVideoSample> m_rgb = MakeSample(*m_pool, MakeRenderFrame(zel::ZelBGR24, 32, 16));
};

// Drawers come and go, work or fail in every way, for hours: the renderer makes, asks and deletes the same ones
// as the model, gives the same answers, and never hangs.
TEST_F(Levels, FollowTheirRulesWhateverDrawersAnswer) {
    const HostWindow window;
    constexpr uint64_t kStart = 1'000'000'000;
    for (uint32_t seed = 0; seed < 300; ++seed) {
        SCOPED_TRACE(seed);
        // The standard fixes what mt19937 gives, but not its distributions; with the plain
        // remainder a seed that fails takes the same steps everywhere.
        std::mt19937 random(seed);
        const auto draw = [&](uint32_t limit) { return static_cast<uint32_t>(random() % limit); };
        uint64_t now = kStart;
        KivTesting::SetTime(now * 1000);
        m_script = {};
        Model model(m_script);
        uint32_t automatic = 0;  // by the adapter of the window's monitor
        const auto change_monitor = [&] {
            automatic = 1 + draw(2);
            GetDrawerFactories().adapter = automatic == 2 ? "Some nVidia card" : "Other";
        };
        change_monitor();
        const KivPtr<IKivVideoRenderer> renderer = MakeRenderer(window.Get());
        ASSERT_TRUE(renderer && model.InitAt(automatic, now));
        const auto profile = KivQuery<IKivVideoRendererWinProfile>(renderer.Get());
        for (int step = 0; step < 60; ++step) {
            KivResult result = ZEL_S_OK, expected = ZEL_S_OK;
            const uint32_t what = draw(10);
            if (what == 0) m_script.is_there[draw(4)] ^= true;
            if (what == 1 || what == 2) {
                constexpr int32_t kAnswers[] = {KIV_DRAWN, 0, -1, -2, -3, KIV_DRAWN, kThrows, KIV_DRAWN};
                m_script.answer[draw(4)] = kAnswers[draw(8)];
            }
            if (what == 3) {
                // The model counts in milliseconds and the test clock in microseconds, so both
                // have to move together.
                const uint64_t minutes = draw(40);
                now += minutes * 60'000;
                KivTesting::AdvanceTime(minutes * 60'000'000);
            }
            if (what == 4) {
                const std::array<uint32_t, 3> modes{KIV_RENDERER_AUTOMATIC, KIV_RENDERER_GDI,
                                                    KIV_RENDERER_DIRECT3D11};
                const uint32_t mode = draw(3);
                result = profile->SetRendererMode(modes[mode]);
                const std::array<uint32_t, 3> levels{automatic, 0, 2};
                expected = model.SetWanted(levels[mode], now) ? ZEL_S_OK : ZEL_E_FAIL;
            }
            if (what == 5) {
                change_monitor();
                profile->OnDisplayChange();
                model.OnDisplayChange(now);
            }
            if (what == 6) {
                result = profile->OnWindowPositionChange();
                expected = model.OnResize(now);
            }
            if (what == 7) {
                result = renderer->Redraw();
                expected = model.Draw(true, now);
            }
            if (what > 7) {
                result = renderer->DeliverImage((what == 8 ? m_yuv : m_rgb).Get());
                expected = model.Deliver(what == 8, now);
            }
            // No mode has this number, so a call that writes nothing is noticed.
            uint32_t mode = 99;
            profile->GetRendererMode(&mode);
            ASSERT_EQ(result, expected) << "step " << step << " " << what;
            ASSERT_EQ(mode, model.GetMode()) << "step " << step << " " << what;
            ASSERT_EQ(std::exchange(m_script.calls, {}), model.TakeCalls()) << "step " << step << " " << what;
            ASSERT_LE(m_script.alive, 1);
        }
    }
    EXPECT_EQ(m_script.alive, 0);
}

// Direct2D and GDI+, which takes over within the same call.
TEST_F(Levels, WithoutAWindowThereAreTwo) {
    KivTesting::SetTime(1'000'000);
    // Direct2D is noted as 2 and GDI+ as 0. No "+" is noted here, so the traces below hold just
    // questions and deletions.
    GetDrawerFactories().make = [&](DrawerKind kind, HWND window, IDrawHelper*) -> std::unique_ptr<CDraw> {
        EXPECT_EQ(window, nullptr);
        const size_t index = kind == DrawerKind::kDirect2D ? 2 : 0;
        if (!m_script.is_there[index]) return nullptr;
        return std::make_unique<ScriptedDrawer>(m_script, index);
    };
    KivPtr<IKivVideoRenderer> renderer;
    ASSERT_EQ(CreateWindowLessVideoRenderer(renderer.Out()), ZEL_S_OK);
    const auto painter = KivQuery<IKivVideoRenderWindowLess>(renderer.Get());
    const auto profile = KivQuery<IKivVideoRendererWinProfile>(renderer.Get());
    const HDC dc = GetDC(nullptr);
    const KivRenderRect area{0, 0, 10, 10};
    const auto draw = [&] {
        EXPECT_EQ(painter->Draw(dc, &area), ZEL_S_OK);
        uint32_t mode = 0;
        profile->GetRendererMode(&mode);
        return std::exchange(m_script.calls, {}) + "mode " + std::to_string(mode);
    };
    EXPECT_EQ(renderer->DeliverImage(m_yuv.Get()), ZEL_S_OK);
    EXPECT_EQ(m_script.calls, "") << "nothing is drawn before the host paints";
    EXPECT_EQ(draw(), "2 mode 2");
    m_script.answer[2] = KIV_DRAW_FAILED;
    EXPECT_EQ(draw(), "2 -2 0 mode 1");
    m_script.answer[2] = KIV_DRAWN;
    KivTesting::AdvanceTime(uint64_t{29} * 60'000'000);
    EXPECT_EQ(draw(), "0 mode 1");
    KivTesting::AdvanceTime(uint64_t{1} * 60'000'000);
    // 29 minutes and 1 make the 30 after which Direct2D is tried again.
    EXPECT_EQ(draw(), "-0 2 mode 2");
    EXPECT_EQ(profile->SetRendererMode(KIV_RENDERER_DIRECT3D11), ZEL_E_INVALIDARG);
    EXPECT_EQ(profile->SetRendererMode(KIV_RENDERER_GDI), ZEL_S_OK);
    EXPECT_EQ(draw(), "-2 0 mode 1");
    m_script.is_there[2] = false;
    EXPECT_EQ(profile->SetRendererMode(KIV_RENDERER_DIRECT2D), ZEL_S_OK);
    // The first 0 is the old GDI+ drawer being deleted, the second a new one being asked. The mode
    // told is the one set, unlike after a failed drawing, where it became 1.
    EXPECT_EQ(draw(), "-0 0 mode 2") << "GDI+ stands in for it";
    m_script.answer[0] = KIV_DRAW_FAILED;
    EXPECT_EQ(painter->Draw(dc, &area), ZEL_E_FAIL) << "there is no other";
    ReleaseDC(nullptr, dc);
}

TEST_F(Levels, ModesAndTypesAreToldAsHostsKnowThem) {
    const HostWindow window;
    const KivPtr<IKivVideoRenderer> renderer = MakeRenderer(window.Get());
    const auto profile = KivQuery<IKivVideoRendererWinProfile>(renderer.Get());
    uint32_t value = 0;
    EXPECT_EQ(profile->SetRendererMode(2), ZEL_E_INVALIDARG);
    EXPECT_EQ(profile->SetRendererMode(4), ZEL_E_INVALIDARG);
    EXPECT_EQ(profile->GetRendererMode(nullptr), ZEL_E_INVALIDARG);
    EXPECT_EQ(profile->GetRenderedVideoType(nullptr), ZEL_E_INVALIDARG);
    EXPECT_EQ(profile->GetRenderedVideoType(&value), ZEL_S_OK);
    EXPECT_EQ(value, 0u);
    const auto draw = [&](uint32_t type) {
        EXPECT_EQ(renderer->DeliverImage(MakeSample(*m_pool, MakeRenderFrame(type, 32, 16)).Get()), ZEL_S_OK);
        EXPECT_EQ(profile->GetRenderedVideoType(&value), ZEL_S_OK);
        return value;
    };
    EXPECT_EQ(draw(zel::ZelNV12), zel::ZelNV12);
    EXPECT_EQ(draw(zel::ZelBGRA32), zel::ZelBGRA32) << "also without its alpha";
    renderer->ClearStream();
    profile->GetRenderedVideoType(&value);
    EXPECT_EQ(value, 0u);

    KivTesting::SetMonitors({{}, {1920, 0, 1920, 1080, 0}}, {"one"});
    MoveWindow(window.Get(), 2000, 0, 100, 100, TRUE);
    GetDrawerFactories().adapter = "NVIDIA";
    // The name now belongs to the second monitor alone, which begins at 1920 and has the window at
    // 2000. Direct3D 11 is thus chosen only if the renderer asks about the window's own monitor,
    // which setting the mode makes it do.
    GetDrawerFactories().monitor = MonitorFromWindow(window.Get(), MONITOR_DEFAULTTONULL);
    profile->SetRendererMode(KIV_RENDERER_AUTOMATIC);
    profile->GetRendererMode(&value);
    EXPECT_EQ(value, KIV_RENDERER_DIRECT3D11);

    GetDrawerFactories().make = {};
    KivPtr<IKivVideoRenderer> none;
    EXPECT_EQ(CreateVideoRenderer(window.Get(), none.Out()), ZEL_E_FAIL) << "nothing to draw with";
    EXPECT_EQ(CreateVideoRenderer(nullptr, none.Out()), ZEL_E_FAIL);
    EXPECT_EQ(CreateVideoRenderer(window.Get(), nullptr), ZEL_E_INVALIDARG);
    EXPECT_FALSE(none);
}

}  // namespace
}  // namespace kivtest
