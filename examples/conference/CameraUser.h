/*
 * Finds a camera by its friendly name, starts a capture engine on it and has that engine deliver
 * to the consumer. Run drives this: called again and again, it drops an engine that was reported
 * lost and tries to open a new one. The engine's callbacks come on other threads and at most set
 * m_lost, so the engine and the camera change only on the thread that calls Run and
 * OnCameraNotify.
 */
#pragma once

#include <atomic>
#include <string>

#include "IKivVideoCapDevice.h"
#include "IKivVideoCapEngine.h"
#include "KivClient.h"

// Keeps a camera's pictures coming to a consumer, also after somebody pulled out its plug. On one thread, which
// is one that cameras may be used on.
class CameraUser final : private torva::IKivVideoCapEngineSink {
public:
    CameraUser(std::string name, const torva::KivVideoFormat& wanted, torva::IKivVideoDeliverer& consumer,
               torva::IKivVideoSampleAllocator& pool)
        : m_name(std::move(name)), m_wanted(wanted), m_consumer(&consumer), m_pool(&pool) {}
    ~CameraUser() { Close(); }

    void Run(uint64_t now) {
        if (m_lost.exchange(false)) Close();
        if (m_engine || now < m_next_try) return;
        // Set before the try, so a failed one waits too: after a failure at 12'000 the next is due
        // at 15'000.
        m_next_try = now + 3000;
        if (!Open()) Close();
    }
    void OnCameraNotify(const char* name, uint32_t length, uint32_t event) {
        // The next Run without an engine then tries at once instead of waiting out the three
        // seconds.
        if (event == torva::KIV_DEVICE_ADDED) m_next_try = 0;
        if (event == torva::KIV_DEVICE_REMOVED && m_camera && m_camera->IsSameDevice(name, length) == ZEL_S_OK)
            Close();
    }

private:
    bool Open() {
        KivPtr<torva::IKivEnumVideoCapDevice> cameras;
        if (TorvaKivCreateEnumVideoCapDevice(0, cameras.Out()) != ZEL_S_OK) return false;
        // The search ends at a match or when Next has no more to give. After a failure m_camera
        // may hold a camera of another name, which Run's Close lets go.
        do {
            if (cameras->Next(m_camera.Out()) != ZEL_S_OK) return false;
        } while (!HasName(*m_camera));
        if (TorvaKivCreateVideoCapEngine(m_camera.Get(), &m_wanted, m_pool.Get(), m_engine.Out()) != ZEL_S_OK)
            return false;
        m_engine->SetSink(this);
        m_engine->AppendVideoDeliverer(m_consumer.Get());
        // A start that isn't finished counts as opened. If it fails later, OnStartResult sets
        // m_lost and the next Run closes the engine.
        const KivResult result = m_engine->Start(false);
        return result == ZEL_S_OK || result == ZEL_E_PLATFORM;  // it is under way
    }
    bool HasName(torva::IKivVideoCapDevice& camera) const {
        char name[256];
        // Goes in as the size of the room and is read afterwards as the length of the name.
        uint32_t length = sizeof(name);
        return camera.GetFriendlyName(name, &length) == ZEL_S_OK && m_name == std::string_view(name, length);
    }
    void Close() {
        if (m_engine) m_engine->Stop();
        m_engine.Reset();
        m_camera.Reset();
    }

    // On threads of the engine's.
    void OnStartResult(torva::IKivVideoCapDevice*, KivResult result) override {
        if (result != ZEL_S_OK) m_lost = true;
    }
    void OnKeepAliveTimeout(torva::IKivVideoCapDevice*, uint32_t) override { m_lost = true; }
    void OnCaptureAccessDenied(torva::IKivVideoCapDevice*) override { m_lost = true; }
    void OnPictureSizeChanged(uint32_t, uint32_t) override {}
    void OnVideoTypeChanged(uint32_t) override {}
    void OnCaptureEvent(const torva::KivCaptureEvent*) override {}

    const std::string m_name;
    const torva::KivVideoFormat m_wanted;
    const KivPtr<torva::IKivVideoDeliverer> m_consumer;
    const KivPtr<torva::IKivVideoSampleAllocator> m_pool;
    KivPtr<torva::IKivVideoCapDevice> m_camera;
    KivPtr<torva::IKivVideoCapEngine> m_engine;
    uint64_t m_next_try = 0;
    std::atomic<bool> m_lost{false};
};
