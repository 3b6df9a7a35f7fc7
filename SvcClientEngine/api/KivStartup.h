#pragma once

#include "IKivVideoSampleAllocator.h"

namespace torva {

// The pool that start-up made for the whole process. Never null: outside of start-up and shut-down each caller
// gets one of his own.
KivPtr<IKivVideoSampleAllocator> KivGetSystemSamplePool();

// What decides about the framework for cameras.
struct KivMachineFacts {
    bool media_foundation = false;
    bool camera_needs_media_foundation = false;  // the device is on the allow-list
    bool both_allowed = false;                   // by the host
    uint32_t system_version = 0;
    bool is_virtual = false;
};
// 1 DirectShow, 2 Media Foundation, 3 both; `current` where nothing speaks for one.
uint32_t KivChooseCapFramework(const KivMachineFacts& facts, uint32_t current);

}  // namespace torva
