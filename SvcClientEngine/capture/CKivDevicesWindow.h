#pragma once

#include <deque>
#include <memory>

#include "CKivHostLink.h"
#include "IKivVideoCapDevice.h"
#include "KivString.h"

namespace torva {

// A hidden window that the system tells of cameras. All of it, but for Close, happens on the thread that made
// it.
class CKivDevicesWindow {
public:
    using Sink = CKivHostLink<IKivVideoCapDevicesNotifierSink>;

    static CKivDevicesWindow* Create(std::shared_ptr<Sink> sink);  // null: the system refuses
    // The last call. Another thread's is carried out when the window's looks for messages.
    void Close();

private:
    struct Change {
        uint32_t event;  // KivDeviceEvent
        KivWString device;
    };

    explicit CKivDevicesWindow(std::shared_ptr<Sink> sink) : m_sink(std::move(sink)) {}
    ~CKivDevicesWindow();
    CKivDevicesWindow(const CKivDevicesWindow&) = delete;
    CKivDevicesWindow& operator=(const CKivDevicesWindow&) = delete;

    bool Open();
    bool Register();
    static LRESULT CALLBACK WndProc(HWND window, UINT message, WPARAM wparam, LPARAM lparam);
    void QueueDeviceChange(WPARAM event, LPARAM record);
    void DeliverNotification();
    void Deliver(const Change& change);

    const std::shared_ptr<Sink> m_sink;
    KivWString m_class_name;
    bool m_has_class = false;
    HWND m_window = nullptr;
    void* m_registration = nullptr;
    std::deque<Change> m_changes;
    bool m_delivering = false;
    bool m_closed = false;  // in a delivery, which ends this object when it is done
};

}  // namespace torva
