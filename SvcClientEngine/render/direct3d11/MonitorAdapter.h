#pragma once

#include "CD3D11Log.h"
#include "KivGraphicsDevice.h"

namespace torva {

KivPtr<IDXGIAdapter1> FindAdapterForMonitor(HMONITOR monitor);  // the first one that drives it, or null

void EnumerateAdapters(const CD3D11Log& log);  // writes what there is

}  // namespace torva
