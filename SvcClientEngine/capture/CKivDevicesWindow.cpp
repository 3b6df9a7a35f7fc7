#include "CKivDevicesWindow.h"

#include <cstring>

#include "KivCatchNoMemory.h"
#include "KivDriverCall.h"
#include "KivLog.h"
#include "dbt.h"

namespace torva {

namespace {

constexpr UINT kDeliver = 0x9025;
constexpr UINT kClose = 0x9026;

constexpr GUID kVideoDevices{0x6994AD05, 0x93EF, 0x11D0, {0xA3, 0xCC, 0x00, 0xA0, 0xC9, 0x22, 0x31, 0x96}};
constexpr size_t kNameAt = offsetof(DEV_BROADCAST_DEVICEINTERFACE_W, dbcc_name);

// Older systems lack these two.
template <class Function>
Function* FindInUser32(const char* name) {
    const HMODULE library = GetModuleHandleW(KIV_W("user32.dll"));
    return library ? reinterpret_cast<Function*>(GetProcAddress(library, name)) : nullptr;
}

// Every window has a class of its own.
KivWString MakeClassName() {
    GUID guid{};
    CoCreateGuid(&guid);
    uint8_t bytes[sizeof(guid)];
    std::memcpy(bytes, &guid, sizeof(guid));
    KivWString name = KIV_W("VMR_VIDEONOTIFY_");
    for (const uint8_t byte : bytes) {
        constexpr char kDigits[] = "0123456789ABCDEF";
        name += static_cast<WCHAR>(kDigits[byte >> 4]);
        name += static_cast<WCHAR>(kDigits[byte & 15]);
    }
    return name;
}

}  // namespace

CKivDevicesWindow* CKivDevicesWindow::Create(std::shared_ptr<Sink> sink) {
    auto* const window = new CKivDevicesWindow(std::move(sink));
    if (window->Open() && window->Register()) return window;
    delete window;
    return nullptr;
}

bool CKivDevicesWindow::Open() {
    m_class_name = MakeClassName();
    WNDCLASSW description{};
    description.lpfnWndProc = &CKivDevicesWindow::WndProc;
    description.lpszClassName = m_class_name.c_str();
    m_has_class = RegisterClassW(&description) != 0;
    if (!m_has_class) return false;
    m_window = CreateWindowExW(0, m_class_name.c_str(), nullptr, WS_OVERLAPPEDWINDOW, CW_USEDEFAULT, 0,
                               CW_USEDEFAULT, 0, nullptr, nullptr, nullptr, this);
    return m_window != nullptr;
}

bool CKivDevicesWindow::Register() {
    const auto register_notification =
        FindInUser32<decltype(::RegisterDeviceNotificationW)>("RegisterDeviceNotificationW");
    if (!register_notification) return false;
    DEV_BROADCAST_DEVICEINTERFACE_W filter{};
    filter.dbcc_size = sizeof(filter);
    filter.dbcc_devicetype = DBT_DEVTYP_DEVICEINTERFACE;
    filter.dbcc_classguid = kVideoDevices;
    m_registration = register_notification(m_window, &filter, DEVICE_NOTIFY_WINDOW_HANDLE);
    return m_registration != nullptr;
}

CKivDevicesWindow::~CKivDevicesWindow() {
    const auto unregister_notification =
        FindInUser32<decltype(::UnregisterDeviceNotification)>("UnregisterDeviceNotification");
    if (m_registration && unregister_notification) unregister_notification(m_registration);
    if (m_window) DestroyWindow(m_window);
    if (m_has_class) UnregisterClassW(m_class_name.c_str(), nullptr);
}

void CKivDevicesWindow::Close() {
    if (GetWindowThreadProcessId(m_window, nullptr) != GetCurrentThreadId() &&
        PostMessageW(m_window, kClose, 0, 0)) {
        KivStayLoaded();  // that thread may look for messages long after the engine's end
        return;
    }
    // On its thread, or that one has ended and the window with it.
    if (m_delivering) {
        m_closed = true;
    } else {
        delete this;
    }
}

LRESULT CALLBACK CKivDevicesWindow::WndProc(HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
    auto* const self = reinterpret_cast<CKivDevicesWindow*>(GetWindowLongPtrW(window, GWLP_USERDATA));
    switch (message) {
        case WM_CREATE:
            SetWindowLongPtrW(
                window, GWLP_USERDATA,
                reinterpret_cast<LONG_PTR>(reinterpret_cast<CREATESTRUCTW*>(lparam)->lpCreateParams));
            return 0;
        case WM_DESTROY:
            SetWindowLongPtrW(window, GWLP_USERDATA, 0);
            return 0;
        case WM_DEVICECHANGE:
            if (self) {
                // The system takes no exceptions.
                KivCatchNoMemory([&] { self->QueueDeviceChange(wparam, lparam); });
            }
            break;
        case kDeliver:
            if (self) self->DeliverNotification();
            return 0;
        case kClose:
            if (self) self->Close();
            return 0;
        default:
            break;
    }
    return DefWindowProcW(window, message, wparam, lparam);
}

// The host isn't called in here: the system waits for the answer.
void CKivDevicesWindow::QueueDeviceChange(WPARAM event, LPARAM record) {
    const auto* const device = reinterpret_cast<const DEV_BROADCAST_DEVICEINTERFACE_W*>(record);
    if ((event != DBT_DEVICEARRIVAL && event != DBT_DEVICEREMOVECOMPLETE) || !device ||
        device->dbcc_devicetype != DBT_DEVTYP_DEVICEINTERFACE || device->dbcc_size < kNameAt + sizeof(WCHAR) ||
        !(device->dbcc_classguid == kVideoDevices))
        return;
    KivWString name((device->dbcc_size - kNameAt) / sizeof(WCHAR), 0);
    std::memcpy(name.data(), reinterpret_cast<const uint8_t*>(device) + kNameAt, name.size() * sizeof(WCHAR));
    name.resize(std::min(name.find(WCHAR{0}), name.size()));
    m_changes.push_back({event == DBT_DEVICEARRIVAL ? KIV_DEVICE_ADDED : KIV_DEVICE_REMOVED, std::move(name)});
    PostMessageW(m_window, kDeliver, 0, 0);
}

// The host may dispatch messages while it is told, so this may be called inside itself.
void CKivDevicesWindow::DeliverNotification() {
    if (m_delivering) return;
    m_delivering = true;
    while (!m_changes.empty() && !m_closed) {
        const Change change = std::move(m_changes.front());
        m_changes.pop_front();
        KivCatchNoMemory([&] { Deliver(change); });
    }
    m_delivering = false;
    if (m_closed) delete this;
}

void CKivDevicesWindow::Deliver(const Change& change) {
    const std::string name = KivWStringToString(change.device);
    const char* const event = change.event == KIV_DEVICE_ADDED ? "KIV_DEVICE_ADDED" : "KIV_DEVICE_REMOVED";
    m_sink->Call([&](IKivVideoCapDevicesNotifierSink& sink) {
        KivLog(2, "CKivVideoCapDevicesNotifier::DeliverNotification() m_pSink->OnCameraNotify(", event,
               ") begin.");
        sink.OnCameraNotify(name.c_str(), static_cast<uint32_t>(name.size()), change.event);
        KivLog(2, "CKivVideoCapDevicesNotifier::DeliverNotification() m_pSink->OnCameraNotify(", event,
               ") end, device = ", name);
    });
}

}  // namespace torva
