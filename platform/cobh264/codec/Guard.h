#pragma once

#include <exception>

#include "KivFaults.h"
#include "cobh264.h"

// The head of every call that can fail. Tests order failures by its name, that of an entry point or of an
// operation ("CodecEncoder::EncodePicture"), and no exception leaves the library.
template <class Call>
int32_t GuardCall(const char* name, Call call) {
    if (const uint32_t fault = KivTakeFault(name)) return static_cast<int32_t>(fault);
    try {
        return call();
    } catch (const std::exception&) {
        return CODEC_E_FAILED;
    }
}
