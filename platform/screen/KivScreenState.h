#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <vector>

#include "KivCanvas.h"

// The desktop's monitors, the graphics adapters behind them, and what each window shows.

struct KivMonitor {
    RECT place;
    uint32_t adapter;  // its place in the list of adapters
    HMONITOR handle;
};

std::vector<KivMonitor> KivGetMonitors();
std::vector<std::string> KivGetAdapters();  // their names
uint64_t KivAdapterLuid(uint32_t adapter);  // never 0

// Calls `draw` with a window's picture, which has the size of its client area and keeps what was drawn before.
// Two threads draw on one window one after the other. False: it is no window, or has no size.
bool KivDrawOnWindow(HWND window, const std::function<void(const KivCanvas&)>& draw);

// What DXGI leaves alone of a window that has a chain: the flags of MakeWindowAssociation.
void KivSetWindowAssociation(HWND window, uint32_t flags);

// Off for benchmarks: calls do everything but touch pixels.
bool KivIsDrawing();

// Every object of a drawing interface has one as a member, so that tests see what was left behind.
class KivDrawingObject {
public:
    KivDrawingObject() { s_count++; }
    KivDrawingObject(const KivDrawingObject&) { s_count++; }
    KivDrawingObject& operator=(const KivDrawingObject&) = default;
    ~KivDrawingObject() { s_count--; }

    static uint32_t Count() { return s_count; }

private:
    static std::atomic<uint32_t> s_count;
};
