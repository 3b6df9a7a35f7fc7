#include "CHookCollector.h"

#include "CDrawingLock.h"
#include "KivCatchNoMemory.h"
#include "KivDriverCall.h"
#include "KivLog.h"
#include "KivString.h"

namespace torva {

namespace {

WNDPROC GetProcedure(HWND window) {
    return reinterpret_cast<WNDPROC>(GetWindowLongPtrW(window, GWLP_WNDPROC));
}

void SetProcedure(HWND window, WNDPROC procedure) {
    SetWindowLongPtrW(window, GWLP_WNDPROC, reinterpret_cast<LONG_PTR>(procedure));
}

}  // namespace

CHookCollector& CHookCollector::Get() {
    static CHookCollector hooks;
    return hooks;
}

CHookCollector::CHookCollector()
    : m_message(RegisterWindowMessageW(KIV_W("CKivVideoRenderer_CustomMessage"))) {}

// Our procedure goes with the library.
CHookCollector::~CHookCollector() {
    bool forgotten = false;
    for (const auto& [window, hook] : m_hooks) {
        forgotten |= !hook.guests.empty();
        if (GetProcedure(window) == &OnMessage) SetProcedure(window, hook.host_procedure);
    }
    if (forgotten) KivLog(0, "CHookCollector::Uninit. !IsEmpty()! means some hook was forgot to delete!");
}

void CHookCollector::Add(HWND window, IWindowGuest* guest) {
    const std::lock_guard lock(m_mutex);
    Hook& hook = m_hooks[window];
    hook.guests.push_back(guest);
    // The host may have put its own procedure back, past ours.
    if (hook.host_procedure && GetProcedure(window) != hook.host_procedure) return;
    hook.host_procedure = GetProcedure(window);
    SetProcedure(window, &OnMessage);
}

void CHookCollector::Remove(HWND window, IWindowGuest* guest) {
    {
        const std::lock_guard lock(m_mutex);
        const auto found = m_hooks.find(window);
        if (found == m_hooks.end() || std::erase(found->second.guests, guest) == 0) return;
        if (!found->second.guests.empty()) return;
        const WNDPROC now = GetProcedure(window);  // the host may have put its own back, past ours
        if (!IsWindow(window) || now == &OnMessage || now == found->second.host_procedure) {
            SetProcedure(window, found->second.host_procedure);
            m_hooks.erase(found);
            return;
        }
    }
    KivStayLoaded();  // who has put a procedure in front of ours goes on calling it
}

bool CHookCollector::Post(HWND window, WPARAM what) {
    return window && PostMessageW(window, m_message, what, 0);
}

LRESULT CALLBACK CHookCollector::OnMessage(HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
    CHookCollector& hooks = Get();
    if (message == hooks.m_message) hooks.TellGuests(window, wparam);
    const WNDPROC host_procedure = hooks.GetHostProcedure(window);
    const CDrawingLock::Pause pause;
    const LRESULT answer = CallWindowProcW(host_procedure, window, message, wparam, lparam);
    // Not before, as the host may still send it messages there. Later its handle may be another window's.
    if (message == WM_NCDESTROY) hooks.Forget(window);
    return answer;
}

WNDPROC CHookCollector::GetHostProcedure(HWND window) {
    for (;;) {
        {
            const std::lock_guard lock(m_mutex);
            const auto found = m_hooks.find(window);
            if (found != m_hooks.end()) return found->second.host_procedure;
        }
        // The last guest has left since the system called us. Ours again: another one has come.
        const WNDPROC now = GetProcedure(window);
        if (now != &OnMessage) return now ? now : &DefWindowProcW;
    }
}

void CHookCollector::Forget(HWND window) {
    const std::lock_guard lock(m_mutex);
    m_hooks.erase(window);
}

void CHookCollector::TellGuests(HWND window, WPARAM what) {
    std::vector<IWindowGuest*> guests;
    // Without memory nobody is told. Messages may get lost: who waits for one sends another.
    KivCatchNoMemory([&] {
        const std::lock_guard lock(m_mutex);
        const auto found = m_hooks.find(window);
        if (found == m_hooks.end()) return;
        guests.reserve(found->second.guests.size());  // before anybody gives a reference
        for (IWindowGuest* const guest : found->second.guests)
            if (guest->TakeReference()) guests.push_back(guest);
    });
    for (IWindowGuest* const guest : guests) {
        guest->OnWindowMessage(what);
        guest->GiveReference();
    }
}

}  // namespace torva
