#pragma once

#include <cstddef>
#include <string_view>

#include "dbt.h"

// Who wants to hear of a class of devices.
struct DeviceNews {
    HWND receiver;
    GUID device_class;
};

constexpr size_t kSmallestDeviceRecord = sizeof(DEV_BROADCAST_DEVICEINTERFACE_W);

// A device was plugged in or taken out.
void KivReportDevice(const GUID& device_class, std::u16string_view name, bool arrived);
