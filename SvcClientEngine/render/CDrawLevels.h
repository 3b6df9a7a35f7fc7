#pragma once

#include <forward_list>
#include <memory>
#include <span>

#include "CDraw.h"
#include "KivRenderSettings.h"

namespace torva {

// A renderer's drawer: the best one that works. Levels get better with their number; one whose drawer fails is
// left, and tried again after half an hour. The renderer's lock guards all.
//
// Some drawers do part of their work, and end, on the window's thread alone. It is asked by a message.
class CDrawLevels final : private IDrawHelper {
public:
    struct Level {
        using Make = std::unique_ptr<CDraw> (*)(HWND window, IDrawHelper* helper);  // null: not to be had here
        uint32_t number;
        Make make;
        Make stand_in = nullptr;  // where a host asks for the level and it isn't to be had
    };

    // The levels from the lowest up. Whatever drawer comes gets the settings.
    CDrawLevels(std::span<const Level> levels, const KivRenderSettings& settings)
        : m_levels(levels), m_settings(settings) {}

    void SetWindow(HWND window, DWORD thread);  // once, before there is a drawer
    bool IsWindowThread() const { return GetCurrentThreadId() == m_thread; }

    CDraw* Get() const { return m_drawer.empty() ? nullptr : m_drawer.front().get(); }  // null: there is none
    uint32_t GetLevel() const { return m_level; }

    void SetWanted(uint32_t level) { m_level = m_nDrawLevel = level; }  // before there is a drawer
    void Renew();                                                       // from the wanted level down
    // Both give false when no drawer is left that could do it.
    bool Switch(uint32_t wanted);
    bool StepDown(const CDraw* failed);
    void RetryDrawLevel();

    // True: the drawer has done what it had asked for, and pictures had to wait.
    bool OnWindowMessage(WPARAM what);
    void DeleteReleased();  // on the window's thread
    void DeleteAll();       // for a renderer that nobody calls any more

    bool IsBusy() const { return Get() && Get()->IsBusy(); }
    bool IsAnyBusy() const;  // also one that was released

private:
    using Drawers = std::forward_list<std::unique_ptr<CDraw>>;
    enum WindowWork : WPARAM { kDrawerAction = 0, kDeleteDrawers = 1 };

    BOOL PostWindowThreadAction() override;
    const Level* Find(uint32_t number) const;
    const Level* GetLower(uint32_t number) const;  // null: it is the lowest
    void InitDrawContext();
    bool UpdateDrawContext(const Level& level);
    Drawers Create(Level::Make make);
    bool Use(Drawers drawer);  // false: there is none
    void ReleaseDraw();

    const std::span<const Level> m_levels;
    const KivRenderSettings& m_settings;
    HWND m_window = nullptr;
    DWORD m_thread = 0;

    Drawers m_drawer;           // one or none: it can join the others without new memory
    Drawers m_released;         // that couldn't be deleted at once
    uint32_t m_level = 0;       // of the drawer
    uint32_t m_nDrawLevel = 0;  // wanted
    DWORD m_made_time = 0;
    bool m_action_pending = false;
    DWORD m_action_time = 0;
};

}  // namespace torva
