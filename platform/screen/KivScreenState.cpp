#include "KivScreenState.h"

#include <algorithm>
#include <map>
#include <memory>
#include <mutex>
#include <utility>

#include "KivScreen.h"

std::atomic<uint32_t> KivDrawingObject::s_count{0};

namespace {

struct WindowPicture {
    std::mutex lock;  // guards the next three, while somebody draws
    std::vector<uint32_t> pixels;
    int32_t width = 0, height = 0;
    std::atomic<uint32_t> association{0};
};

struct Screen {
    std::mutex lock;  // guards all below
    std::vector<KivMonitor> monitors;
    std::vector<std::string> adapters;
    std::map<HWND, std::shared_ptr<WindowPicture>> pictures;
};

// Never destroyed: threads may still draw while the process ends.
Screen& GetScreen() {
    static Screen& screen = *[] {
        auto* made = new Screen;
        made->monitors = {{{0, 0, 1920, 1080}, 0, reinterpret_cast<HMONITOR>(1)}};
        made->adapters = {"Graphics adapter"};
        return made;
    }();
    return screen;
}

std::atomic<bool> g_draws{true};

std::shared_ptr<WindowPicture> GetPicture(HWND window) {
    Screen& screen = GetScreen();
    std::lock_guard lock(screen.lock);
    std::erase_if(screen.pictures, [](const auto& picture) { return !IsWindow(picture.first); });
    auto& picture = screen.pictures[window];
    if (!picture) picture = std::make_shared<WindowPicture>();
    return picture;
}

int64_t Overlap(const RECT& a, const RECT& b) {
    const int64_t width = std::min(a.right, b.right) - std::max(a.left, b.left);
    const int64_t height = std::min(a.bottom, b.bottom) - std::max(a.top, b.top);
    return width > 0 && height > 0 ? width * height : 0;
}

// Between the nearest points of the two.
int64_t Distance(const RECT& a, const RECT& b) {
    const int64_t dx = std::max({0, a.left - b.right, b.left - a.right});
    const int64_t dy = std::max({0, a.top - b.bottom, b.top - a.bottom});
    return dx * dx + dy * dy;
}

}  // namespace

std::vector<KivMonitor> KivGetMonitors() {
    std::lock_guard lock(GetScreen().lock);
    return GetScreen().monitors;
}

std::vector<std::string> KivGetAdapters() {
    std::lock_guard lock(GetScreen().lock);
    return GetScreen().adapters;
}

uint64_t KivAdapterLuid(uint32_t adapter) {
    return 0x10000 + adapter;
}

bool KivDrawOnWindow(HWND window, const std::function<void(const KivCanvas&)>& draw) {
    RECT area;
    if (!GetClientRect(window, &area) || area.right <= 0 || area.bottom <= 0) return false;
    const auto picture = GetPicture(window);
    std::lock_guard lock(picture->lock);
    if (picture->width != area.right || picture->height != area.bottom) {
        std::vector<uint32_t> pixels(static_cast<size_t>(area.right) * static_cast<size_t>(area.bottom));
        for (int32_t y = 0; y < std::min<int32_t>(area.bottom, picture->height); y++) {
            std::copy_n(picture->pixels.data() + ptrdiff_t{y} * picture->width,
                        std::min(area.right, picture->width), pixels.data() + ptrdiff_t{y} * area.right);
        }
        picture->pixels = std::move(pixels);
        picture->width = area.right;
        picture->height = area.bottom;
    }
    draw({reinterpret_cast<uint8_t*>(picture->pixels.data()), ptrdiff_t{4} * picture->width, picture->width,
          picture->height});
    return true;
}

void KivSetWindowAssociation(HWND window, uint32_t flags) {
    GetPicture(window)->association = flags;
}

bool KivIsDrawing() {
    return g_draws;
}

HMONITOR MonitorFromRect(const RECT* rect, DWORD flags) {
    const std::vector<KivMonitor> monitors = KivGetMonitors();
    if (monitors.empty()) return nullptr;
    const auto covered = std::max_element(monitors.begin(), monitors.end(), [&](const auto& a, const auto& b) {
        return Overlap(*rect, a.place) < Overlap(*rect, b.place);
    });
    if (Overlap(*rect, covered->place) > 0) return covered->handle;
    if (flags == MONITOR_DEFAULTTONULL) return nullptr;
    if (flags == MONITOR_DEFAULTTOPRIMARY) return monitors.front().handle;
    return std::min_element(monitors.begin(), monitors.end(),
                            [&](const auto& a, const auto& b) {
                                return Distance(*rect, a.place) < Distance(*rect, b.place);
                            })
        ->handle;
}

HMONITOR MonitorFromWindow(HWND window, DWORD flags) {
    RECT place{};
    GetWindowRect(window, &place);
    return MonitorFromRect(&place, flags);
}

BOOL GetMonitorInfoW(HMONITOR handle, LPMONITORINFO info) {
    const std::vector<KivMonitor> monitors = KivGetMonitors();
    const auto found = std::find_if(monitors.begin(), monitors.end(),
                                    [&](const KivMonitor& monitor) { return monitor.handle == handle; });
    if (found == monitors.end() || info->cbSize < sizeof(MONITORINFO)) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return FALSE;
    }
    info->rcMonitor = info->rcWork = found->place;
    info->dwFlags = found == monitors.begin() ? MONITORINFOF_PRIMARY : 0;
    return TRUE;
}

namespace KivTesting {

void SetMonitors(std::vector<Monitor> monitors, std::vector<std::string> adapters) {
    std::lock_guard lock(GetScreen().lock);
    GetScreen().adapters = std::move(adapters);
    GetScreen().monitors.clear();
    for (const Monitor& monitor : monitors) {
        const RECT place{monitor.left, monitor.top, monitor.left + monitor.width, monitor.top + monitor.height};
        const auto handle = reinterpret_cast<HMONITOR>(GetScreen().monitors.size() + 1);
        GetScreen().monitors.push_back({place, monitor.adapter, handle});
    }
}

std::vector<uint32_t> TakeWindowPicture(HWND window, int32_t* width, int32_t* height) {
    std::vector<uint32_t> pixels;
    *width = *height = 0;
    KivDrawOnWindow(window, [&](const KivCanvas& picture) {
        *width = picture.width;
        *height = picture.height;
        pixels.resize(static_cast<size_t>(picture.width) * static_cast<size_t>(picture.height));
        KivCopy({reinterpret_cast<uint8_t*>(pixels.data()), ptrdiff_t{4} * picture.width, picture.width,
                 picture.height},
                picture);
    });
    for (uint32_t& pixel : pixels) pixel |= 0xFF000000;  // no window is transparent
    return pixels;
}

uint32_t GetWindowAssociation(HWND window) {
    return GetPicture(window)->association;
}

uint32_t CountDrawingObjects() {
    return KivDrawingObject::Count();
}

void SwitchDrawing(bool on) {
    g_draws = on;
}

}  // namespace KivTesting
