#include <algorithm>
#include <map>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "CMessageQueue.h"
#include "DeviceNews.h"
#include "KivFaults.h"
#include "KivLasting.h"
#include "KivString.h"

// The operating system's windows and messages: here, because threads wait for messages as they wait for events.

namespace {

struct Window {
    KivWString class_name;
    WNDPROC procedure;
    std::shared_ptr<CMessageQueue> messages;  // of the thread that made it
    RECT place;
    LONG_PTR user_data = 0;
};

struct Desktop {
    std::mutex lock;  // guards all below
    std::map<KivWString, WNDPROC> classes;
    std::map<HWND, Window> windows;
    std::map<HDEVNOTIFY, DeviceNews> device_news;
    uintptr_t last_device_news = 0;
    uintptr_t last_window = 0;
    std::map<KivWString, UINT> named_messages;
};

constexpr UINT kFirstNamedMessage = 0xC000;

Desktop& GetDesktop() {
    static KivLasting<Desktop> desktop;
    return *desktop;
}

// Calls `use` with the window under the lock. Gives its answer, or 0 and the last error for a window that is
// none.
template <class Use>
auto WithWindow(HWND handle, Use use) -> std::invoke_result_t<Use, Window&> {
    std::lock_guard lock(GetDesktop().lock);
    const auto window = GetDesktop().windows.find(handle);
    if (window != GetDesktop().windows.end()) return use(window->second);
    SetLastError(ERROR_INVALID_WINDOW_HANDLE);
    return {};
}

std::shared_ptr<CMessageQueue> GetMessages(HWND window) {
    return WithWindow(window, [](Window& found) { return found.messages; });
}

// For the window's own thread.
LRESULT Call(HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
    const WNDPROC procedure = WithWindow(window, [](Window& found) { return found.procedure; });
    return procedure ? procedure(window, message, wparam, lparam) : 0;
}

MSG MakeMessage(HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
    return {window, message, wparam, lparam, GetTickCount(), {}};
}

// Two numbers of 16 bits in one.
LONG Pack(LONG low, LONG high) {
    return static_cast<LONG>((static_cast<uint32_t>(low) & 0xFFFF) | static_cast<uint32_t>(high) << 16);
}

// A thread's windows end with it, untold.
struct ThreadEnd {
    ~ThreadEnd() {
        std::lock_guard lock(GetDesktop().lock);
        std::erase_if(GetDesktop().windows, [](const auto& window) { return window.second.messages->IsOwn(); });
    }
};

template <class Result = BOOL>
Result Fail(DWORD error) {
    SetLastError(error);
    return {};
}

}  // namespace

ATOM RegisterClassW(const WNDCLASSW* description) {
    if (const uint32_t fault = KivTakeFault("RegisterClassW")) return Fail<ATOM>(fault);
    if (!description || !description->lpfnWndProc || !description->lpszClassName)
        return Fail<ATOM>(ERROR_INVALID_PARAMETER);
    std::lock_guard lock(GetDesktop().lock);
    const bool added =
        GetDesktop().classes.try_emplace(description->lpszClassName, description->lpfnWndProc).second;
    return added ? 1 : Fail<ATOM>(ERROR_CLASS_ALREADY_EXISTS);
}

BOOL UnregisterClassW(LPCWSTR name, HINSTANCE) {
    Desktop& desktop = GetDesktop();
    std::lock_guard lock(desktop.lock);
    const auto found = desktop.classes.find(name ? name : u"");
    if (found == desktop.classes.end()) return Fail(ERROR_CLASS_DOES_NOT_EXIST);
    const bool used = std::any_of(desktop.windows.begin(), desktop.windows.end(),
                                  [&](const auto& window) { return window.second.class_name == found->first; });
    if (used) return Fail(ERROR_CLASS_HAS_WINDOWS);
    desktop.classes.erase(found);
    return TRUE;
}

HWND CreateWindowExW(DWORD extended_style, LPCWSTR class_name, LPCWSTR title, DWORD style, int x, int y,
                     int width, int height, HWND parent, HMENU menu, HINSTANCE module, LPVOID parameter) {
    if (const uint32_t fault = KivTakeFault("CreateWindowExW")) return Fail<HWND>(fault);
    const auto& messages = CMessageQueue::GetOwn();
    static thread_local const ThreadEnd thread_end;
    Desktop& desktop = GetDesktop();
    HWND window;
    {
        std::lock_guard lock(desktop.lock);
        const auto found = desktop.classes.find(class_name ? class_name : u"");
        if (found == desktop.classes.end()) return Fail<HWND>(ERROR_CANNOT_FIND_WND_CLASS);
        window = reinterpret_cast<HWND>(++desktop.last_window);
        const LONG left = x == CW_USEDEFAULT ? 0 : x, top = y == CW_USEDEFAULT ? 0 : y;
        const LONG right = left + (width == CW_USEDEFAULT ? 640 : std::max(width, 0));
        const LONG bottom = top + (height == CW_USEDEFAULT ? 480 : std::max(height, 0));
        desktop.windows[window] = {found->first, found->second, messages, {left, top, right, bottom}};
    }
    const CREATESTRUCTW creation{
        .lpCreateParams = parameter,
        .hInstance = module,
        .hMenu = menu,
        .hwndParent = parent,
        .cy = height,
        .cx = width,
        .y = y,
        .x = x,
        .style = static_cast<LONG>(style),
        .lpszName = title,
        .lpszClass = class_name,
        .dwExStyle = extended_style,
    };
    if (Call(window, WM_CREATE, 0, reinterpret_cast<LPARAM>(&creation)) != -1) return window;
    DestroyWindow(window);
    return nullptr;
}

BOOL DestroyWindow(HWND window) {
    const auto messages = GetMessages(window);
    if (!messages) return FALSE;
    if (!messages->IsOwn()) return Fail(ERROR_ACCESS_DENIED);
    Call(window, WM_DESTROY, 0, 0);
    Call(window, WM_NCDESTROY, 0, 0);
    std::lock_guard lock(GetDesktop().lock);
    GetDesktop().windows.erase(window);
    return TRUE;
}

BOOL IsWindow(HWND window) {
    return GetMessages(window) != nullptr;
}

DWORD GetWindowThreadProcessId(HWND window, LPDWORD process) {
    const auto messages = GetMessages(window);
    if (!messages) return 0;
    if (process) *process = GetCurrentProcessId();
    return messages->GetThreadId();
}

LONG_PTR GetWindowLongPtrW(HWND window, int index) {
    if (index == GWLP_WNDPROC) {
        return WithWindow(window, [](Window& found) { return reinterpret_cast<LONG_PTR>(found.procedure); });
    }
    if (index != GWLP_USERDATA) return Fail<LONG_PTR>(ERROR_INVALID_INDEX);
    return WithWindow(window, [](Window& found) { return found.user_data; });
}

LONG_PTR SetWindowLongPtrW(HWND window, int index, LONG_PTR value) {
    if (index == GWLP_WNDPROC) {
        return WithWindow(window, [&](Window& found) {
            return reinterpret_cast<LONG_PTR>(std::exchange(found.procedure, reinterpret_cast<WNDPROC>(value)));
        });
    }
    if (index != GWLP_USERDATA) return Fail<LONG_PTR>(ERROR_INVALID_INDEX);
    return WithWindow(window, [&](Window& found) { return std::exchange(found.user_data, value); });
}

LRESULT CallWindowProcW(WNDPROC procedure, HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
    return procedure(window, message, wparam, lparam);
}

UINT RegisterWindowMessageW(LPCWSTR text) {
    if (!text || !*text) return Fail<UINT>(ERROR_INVALID_PARAMETER);
    std::lock_guard lock(GetDesktop().lock);
    auto& messages = GetDesktop().named_messages;
    return messages.try_emplace(text, kFirstNamedMessage + static_cast<UINT>(messages.size())).first->second;
}

BOOL GetWindowRect(HWND window, LPRECT rect) {
    return WithWindow(window, [&](Window& found) {
        *rect = found.place;
        return TRUE;
    });
}

BOOL GetClientRect(HWND window, LPRECT rect) {
    if (!GetWindowRect(window, rect)) return FALSE;
    return OffsetRect(rect, -rect->left, -rect->top);
}

// Tells the window, and waits for it as the system does.
BOOL MoveWindow(HWND window, int x, int y, int width, int height, BOOL) {
    const RECT place{x, y, x + std::max(width, 0), y + std::max(height, 0)};
    RECT before;
    const BOOL found = WithWindow(window, [&](Window& moved) {
        before = std::exchange(moved.place, place);
        return TRUE;
    });
    if (!found) return FALSE;
    if (before.left != place.left || before.top != place.top)
        SendMessageW(window, WM_MOVE, 0, Pack(place.left, place.top));
    const LONG new_width = place.right - place.left, new_height = place.bottom - place.top;
    if (before.right - before.left != new_width || before.bottom - before.top != new_height)
        SendMessageW(window, WM_SIZE, 0, Pack(new_width, new_height));
    return TRUE;
}

int MapWindowPoints(HWND from, HWND to, LPPOINT points, UINT count) {
    RECT source{}, target{};
    if ((from && !GetWindowRect(from, &source)) || (to && !GetWindowRect(to, &target))) return 0;
    const LONG dx = source.left - target.left, dy = source.top - target.top;
    for (UINT i = 0; i < count; i++) points[i] = {points[i].x + dx, points[i].y + dy};
    return Pack(dx, dy);
}

BOOL OffsetRect(LPRECT rect, int dx, int dy) {
    *rect = {rect->left + dx, rect->top + dy, rect->right + dx, rect->bottom + dy};
    return TRUE;
}

LRESULT DefWindowProcW(HWND window, UINT message, WPARAM, LPARAM) {
    if (message == WM_CLOSE) DestroyWindow(window);
    return 0;
}

BOOL PostMessageW(HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
    if (const uint32_t fault = KivTakeFault("PostMessageW")) return Fail(fault);
    const auto messages = window ? GetMessages(window) : CMessageQueue::GetOwn();
    if (!messages) return FALSE;
    return messages->Post(MakeMessage(window, message, wparam, lparam)) ? TRUE : Fail(ERROR_NOT_ENOUGH_QUOTA);
}

LRESULT SendMessageW(HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
    const auto messages = GetMessages(window);
    if (!messages) return 0;
    return messages->IsOwn() ? Call(window, message, wparam, lparam)
                             : messages->Send(MakeMessage(window, message, wparam, lparam));
}

void PostQuitMessage(int exit_code) {
    CMessageQueue::GetOwn()->PostLate(MakeMessage(nullptr, WM_QUIT, static_cast<WPARAM>(exit_code), 0));
}

BOOL GetMessageW(LPMSG message, HWND window, UINT first, UINT last) {
    if (window && !IsWindow(window)) return -1;
    CMessageQueue& messages = *CMessageQueue::GetOwn();
    while (!messages.Take(*message, window, first, last, true)) messages.Wait();
    return message->message != WM_QUIT;
}

BOOL PeekMessageW(LPMSG message, HWND window, UINT first, UINT last, UINT remove) {
    return CMessageQueue::GetOwn()->Take(*message, window, first, last, (remove & PM_REMOVE) != 0);
}

// There is no keyboard whose messages could become characters.
BOOL TranslateMessage(const MSG*) {
    return FALSE;
}

LRESULT DispatchMessageW(const MSG* message) {
    if (message->message != WM_TIMER || message->lParam == 0)
        return Call(message->hwnd, message->message, message->wParam, message->lParam);
    const auto procedure = reinterpret_cast<TIMERPROC>(message->lParam);
    procedure(message->hwnd, WM_TIMER, message->wParam, GetTickCount());
    return 0;
}

HDEVNOTIFY RegisterDeviceNotificationW(HANDLE receiver, LPVOID filter, DWORD flags) {
    if (const uint32_t fault = KivTakeFault("RegisterDeviceNotificationW")) return Fail<HDEVNOTIFY>(fault);
    const auto* wanted = static_cast<const DEV_BROADCAST_DEVICEINTERFACE_W*>(filter);
    if (flags != DEVICE_NOTIFY_WINDOW_HANDLE || !wanted || wanted->dbcc_size < kSmallestDeviceRecord ||
        wanted->dbcc_devicetype != DBT_DEVTYP_DEVICEINTERFACE || !IsWindow(static_cast<HWND>(receiver)))
        return Fail<HDEVNOTIFY>(ERROR_INVALID_PARAMETER);
    Desktop& desktop = GetDesktop();
    std::lock_guard lock(desktop.lock);
    const auto handle = reinterpret_cast<HDEVNOTIFY>(++desktop.last_device_news);
    desktop.device_news[handle] = {static_cast<HWND>(receiver), wanted->dbcc_classguid};
    return handle;
}

BOOL UnregisterDeviceNotification(HDEVNOTIFY notification) {
    std::lock_guard lock(GetDesktop().lock);
    return GetDesktop().device_news.erase(notification) != 0 ? TRUE : Fail(ERROR_INVALID_HANDLE);
}

// Windows of other threads hear of it when those look for messages, and the caller waits for that.
void KivReportDevice(const GUID& device_class, std::u16string_view name, bool arrived) {
    std::vector<HWND> receivers;
    {
        std::lock_guard lock(GetDesktop().lock);
        for (const auto& [handle, news] : GetDesktop().device_news)
            if (news.device_class == device_class) receivers.push_back(news.receiver);
    }
    const size_t size = kSmallestDeviceRecord + name.size() * sizeof(WCHAR);
    const auto memory = std::make_unique<uint64_t[]>((size + 7) / 8);
    auto* record = reinterpret_cast<DEV_BROADCAST_DEVICEINTERFACE_W*>(memory.get());
    record->dbcc_size = static_cast<DWORD>(size);
    record->dbcc_devicetype = DBT_DEVTYP_DEVICEINTERFACE;
    record->dbcc_classguid = device_class;
    std::copy(name.begin(), name.end(), record->dbcc_name);
    for (const HWND receiver : receivers) {
        SendMessageW(receiver, WM_DEVICECHANGE, arrived ? DBT_DEVICEARRIVAL : DBT_DEVICEREMOVECOMPLETE,
                     reinterpret_cast<LPARAM>(record));
    }
}
