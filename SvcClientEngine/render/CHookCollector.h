#pragma once

#include <map>
#include <mutex>
#include <vector>

#include "windows.h"

namespace torva {

// Who draws on a window and hears of its own messages there. The window finds it without keeping it.
class IWindowGuest {
public:
    virtual bool TakeReference() = 0;  // false: the last one is gone
    virtual void GiveReference() = 0;
    virtual void OnWindowMessage(WPARAM what) = 0;  // on the window's thread

protected:
    ~IWindowGuest() = default;
};

// The windows that renderers draw on. Such a window has our procedure in front of the host's, from its first
// guest to its last, and every message reaches the host's once.
class CHookCollector {
public:
    static CHookCollector& Get();

    void Add(HWND window, IWindowGuest* guest);
    void Remove(HWND window, IWindowGuest* guest);

    // Has all guests of the window called on its thread. False: it can't be told.
    bool Post(HWND window, WPARAM what);

private:
    struct Hook {
        WNDPROC host_procedure = nullptr;
        std::vector<IWindowGuest*> guests;  // none: somebody else's procedure still calls ours
    };

    CHookCollector();
    ~CHookCollector();
    static LRESULT CALLBACK OnMessage(HWND window, UINT message, WPARAM wparam, LPARAM lparam);
    WNDPROC GetHostProcedure(HWND window);
    void Forget(HWND window);
    void TellGuests(HWND window, WPARAM what);

    const UINT m_message;
    std::mutex m_mutex;  // guards all below; a leaf
    std::map<HWND, Hook> m_hooks;
};

}  // namespace torva
