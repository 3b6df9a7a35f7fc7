#pragma once

#include <atomic>
#include <memory>
#include <string_view>
#include <vector>

#include "KivCameras.h"
#include "windows.h"

// One camera as long as somebody knows it, also after it was unplugged. Plugged in again it is another object.
class CCamera {
public:
    static std::vector<std::shared_ptr<CCamera>> List();
    static std::shared_ptr<CCamera> Find(std::string_view instance);  // null: it isn't plugged in

    explicit CCamera(KivTesting::Camera description) : m_description(std::move(description)) {}
    ~CCamera() { CloseHandle(m_driver_returns); }
    CCamera(const CCamera&) = delete;
    CCamera& operator=(const CCamera&) = delete;

    const KivTesting::Camera& GetDescription() const { return m_description; }
    bool IsPlugged() const { return m_plugged.load(std::memory_order_relaxed); }
    int32_t GetShutter() const { return m_shutter.load(std::memory_order_relaxed); }
    bool SendsPictures() const {
        return !m_silent.load(std::memory_order_relaxed) && GetShutter() != 1 &&
               !m_hangs.load(std::memory_order_relaxed);
    }
    // At the head of each call that its driver answers: there it may hang.
    void EnterDriver() { WaitForSingleObject(m_driver_returns, INFINITE); }

    // Whoever takes its pictures has it alone.
    bool Take() { return !m_taken.exchange(true); }
    void GiveBack() { m_taken.store(false); }

    void Unplug();
    void SetHanging(bool hangs);
    void SetSilent(bool silent) { m_silent.store(silent, std::memory_order_relaxed); }
    void SetShutter(int32_t shutter) { m_shutter.store(shutter, std::memory_order_relaxed); }

private:
    const KivTesting::Camera m_description;
    std::atomic<bool> m_plugged{true};
    std::atomic<bool> m_silent{false};
    std::atomic<bool> m_hangs{false};
    const HANDLE m_driver_returns = CreateEventW(nullptr, TRUE, TRUE, nullptr);
    std::atomic<bool> m_taken{false};
    std::atomic<int32_t> m_shutter{0};
};
