#pragma once

#include <functional>

#include "Iinit.h"
#include "KivResult.h"

namespace torva {

class IKivEnumVideoCapDevice;
class IKivVideoCapDevice;
class IKivVideoCapDevicesNotifierSink;
class IKivVideoCapEngine;
class IKivVideoSampleAllocator;
class IPnUnknown;
struct KivVideoFormat;

// Where cameras come from. Each TorvaKivCreate... call for one makes such an object, starts it by init, asks it
// once and deletes it; what it made lives on.
class IKivTorvaInterface : public Iinit<> {
public:
    static constexpr const char* kName = "torva::IKivTorvaInterface";

    virtual KivResult CreateVideoCapDevicesNotifier(uint32_t kind, IKivVideoCapDevicesNotifierSink* sink,
                                                    IPnUnknown** out) = 0;
    virtual KivResult CreateEnumVideoCapDevice(uint32_t reserved, IKivEnumVideoCapDevice** out) = 0;
    // Format and allocator may be null: the engine chooses.
    virtual KivResult CreateVideoCapEngine(IKivVideoCapDevice* device, const KivVideoFormat* format,
                                           IKivVideoSampleAllocator* allocator, IKivVideoCapEngine** out) = 0;
};

// Fills the reference and answers 0, or anything else when it can't.
using KivInjectHook = std::function<int(IKivTorvaInterface*&)>;

// Replaces the engine's own cameras by the host's; empty: its own again. Gives the hook that was there before.
KivInjectHook setInjectHook(KivInjectHook hook);
int newInterface(IKivTorvaInterface*& out);

}  // namespace torva
