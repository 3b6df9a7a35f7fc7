/*
 * Keeps the table of cameras that are plugged in and lets tests change it. List and Find hand out
 * shared pointers, so a camera can outlive its place in the table; Unplug tells those who still
 * hold it. Plugging or unplugging one camera changes the table under the lock first and reports
 * the news after it.
 */
#include "CCamera.h"

#include <algorithm>
#include <mutex>

#include "DeviceNews.h"
#include "KivLasting.h"
#include "LocalFiles.h"
#include "PictureKind.h"

namespace {

using Cameras = std::vector<std::shared_ptr<CCamera>>;

// What programs find that set none.
KivTesting::Camera MakeOrdinaryCamera() {
    return {.formats = {{.subtype = FourLetters("YUY2"), .width = 640, .height = 480},
                        {.subtype = FourLetters("NV12"), .width = 640, .height = 360},
                        {.subtype = FourLetters("MJPG"), .width = 1280, .height = 720}}};
}

struct Table {
    std::mutex lock;
    // The ordinary camera is there until SetCameras or UnplugCamera takes it away.
    Cameras cameras{std::make_shared<CCamera>(MakeOrdinaryCamera())};  // guarded by lock
};

Table& GetTable() {
    static KivLasting<Table> table;
    return *table;
}

Cameras::iterator FindIn(Cameras& cameras, std::string_view instance) {
    return std::find_if(cameras.begin(), cameras.end(),
                        [&](const auto& camera) { return camera->GetDescription().instance == instance; });
}

// Report spells the same id out as text, so the two have to change together.
constexpr GUID kVideoClass{0x6994AD05, 0x93EF, 0x11D0, {0xA3, 0xCC, 0x00, 0xA0, 0xC9, 0x22, 0x31, 0x96}};

// As the system writes it in its news.
void Report(const std::string& instance, bool arrived) {
    std::string name = instance;
    // Only what precedes the last '#' is put in capitals: "usb#vid_1#7&a" becomes "USB#VID_1#7&a".
    // Without any '#', rfind gives npos and min makes that the whole name.
    const size_t end = std::min(name.rfind('#'), name.size());
    for (size_t i = 0; i < end; ++i)
        if (name[i] >= 'a' && name[i] <= 'z') name[i] = static_cast<char>(name[i] - 'a' + 'A');
    KivReportDevice(kVideoClass, KivWiden("\\\\?\\" + name + "#{6994ad05-93ef-11d0-a3cc-00a0c9223196}\\GLOBAL"),
                    arrived);
}

// The caller holds the lock. An unknown instance is no error.
void Remove(Cameras& cameras, std::string_view instance) {
    const auto found = FindIn(cameras, instance);
    if (found == cameras.end()) return;
    (*found)->Unplug();
    cameras.erase(found);
}

}  // namespace

std::vector<std::shared_ptr<CCamera>> CCamera::List() {
    std::lock_guard lock(GetTable().lock);
    // A copy, made while the lock is held; later changes to the table don't show in it.
    return GetTable().cameras;
}

std::shared_ptr<CCamera> CCamera::Find(std::string_view instance) {
    std::lock_guard lock(GetTable().lock);
    const auto found = FindIn(GetTable().cameras, instance);
    return found != GetTable().cameras.end() ? *found : nullptr;
}

void CCamera::Unplug() {
    m_plugged.store(false, std::memory_order_relaxed);
    // Sets m_driver_returns too, so that a wait on it doesn't outlast the camera.
    SetHanging(false);
}

void CCamera::SetHanging(bool hangs) {
    m_hangs = hangs;
    hangs ? ResetEvent(m_driver_returns) : SetEvent(m_driver_returns);
}

namespace KivTesting {

void SetCameras(std::vector<Camera> cameras) {
    std::lock_guard lock(GetTable().lock);
    // Holders of the old cameras have to learn that they are gone, since clearing the table only
    // drops its own references. No news is reported for this exchange.
    for (const auto& camera : GetTable().cameras) camera->Unplug();
    GetTable().cameras.clear();
    for (Camera& camera : cameras) GetTable().cameras.push_back(std::make_shared<CCamera>(std::move(camera)));
}

void PlugCamera(const Camera& camera) {
    {
        std::lock_guard lock(GetTable().lock);
        // A camera with the same instance is replaced, and only the arrival is reported.
        Remove(GetTable().cameras, camera.instance);
        GetTable().cameras.push_back(std::make_shared<CCamera>(camera));
    }
    // Outside the lock, as a listener that calls List or Find during the report would otherwise
    // wait for this very thread. By now the table shows the change.
    Report(camera.instance, true);
}

void UnplugCamera(const std::string& instance) {
    {
        std::lock_guard lock(GetTable().lock);
        Remove(GetTable().cameras, instance);
    }
    Report(instance, false);
}

void SilenceCamera(const std::string& instance, bool silent) {
    // Find has let go of the lock by now; the shared pointer keeps the camera alive during the
    // call. Unknown instances are ignored, as in the two functions below.
    if (const auto camera = CCamera::Find(instance)) camera->SetSilent(silent);
}

void CoverCamera(const std::string& instance, int32_t shutter) {
    if (const auto camera = CCamera::Find(instance)) camera->SetShutter(shutter);
}

void HangCamera(const std::string& instance, bool hangs) {
    if (const auto camera = CCamera::Find(instance)) camera->SetHanging(hangs);
}

}  // namespace KivTesting
