#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "windows.h"

// The screen, as tests set and see it. At the start, and after a KivTestScope, one monitor of 1920x1080 hangs
// on one adapter.
namespace KivTesting {

struct Monitor {
    int32_t left = 0, top = 0, width = 1920, height = 1080;
    uint32_t adapter = 0;  // its place in the list of adapters
};

void SetMonitors(std::vector<Monitor> monitors, std::vector<std::string> adapters);

// What the window shows: rows from the top, pixels 0xAARRGGBB. Empty: it is no window, or has no size.
std::vector<uint32_t> TakeWindowPicture(HWND window, int32_t* width, int32_t* height);

// What DXGI leaves alone of the window, whose chain was made last; 0: Alt+Enter makes a full screen of it.
uint32_t GetWindowAssociation(HWND window);

uint32_t CountDrawingObjects();  // devices, surfaces, bitmaps ... that nobody has given back
void SwitchDrawing(bool on);     // off for benchmarks: calls do everything but touch pixels

}  // namespace KivTesting
