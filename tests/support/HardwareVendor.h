#pragma once

#include <gtest/gtest.h>

#include <string>
#include <string_view>
#include <vector>

#include "KivHardware.h"
#include "KivHardwareRuntimes.h"
#include "KivProcessState.h"
#include "KivTesting.h"

namespace kivtest {

// Whose graphics a machine has, for tests that hold for all of them.
struct HardwareVendor {
    const char* name;
    const char* runtime;
    bool (*find)();  // as the engine's start-up looks for it
    std::atomic<bool> torva::KivProcessState::*exists;
    uint32_t max_temporal_layers;

    // Calls that KivTesting can make fail, and what they may answer then.
    std::vector<const char*> start_calls;  // that nothing but an encoder's start makes
    std::vector<const char*> calls;
    std::vector<std::string_view> restart_calls;  // those of them that begin another size
    std::vector<uint32_t> failures;
    const char* submit;       // takes a picture
    const char* device_call;  // answers so when the device is lost
    uint32_t device_lost;
};

inline const HardwareVendor kIntelGraphics{
    .name = "Intel",
    .runtime = "libmfxhw64.dll",
    .find = [] { return torva::KivIntelMediaInit() != 0; },
    .exists = &torva::KivProcessState::intel_runtime_exists,
    .max_temporal_layers = 3,
    .start_calls = {"MFXInit", "MFXQueryVersion"},
    .calls = {"MFXVideoENCODE_Query", "MFXVideoENCODE_QueryIOSurf", "MFXVideoENCODE_Init",
              "MFXVideoENCODE_Reset", "MFXVideoENCODE_EncodeFrameAsync", "MFXVideoCORE_SyncOperation",
              "MFXVideoENCODE_Close", "MFXClose"},
    .restart_calls = {"MFXVideoENCODE_Init"},
    .failures = {static_cast<uint32_t>(-1), static_cast<uint32_t>(-17), 2},  // unknown, device failed, busy
    .submit = "MFXVideoENCODE_EncodeFrameAsync",
    .device_call = "MFXVideoCORE_SyncOperation",
    .device_lost = static_cast<uint32_t>(-13)};

inline const HardwareVendor kAmdGraphics{
    .name = "AMD",
    .runtime = "amfrt64.dll",
    .find = torva::KivAmfMediaInit,
    .exists = &torva::KivProcessState::amd_runtime_exists,
    .max_temporal_layers = 2,
    .start_calls = {"AMFFactory::CreateContext", "AMFContext::InitDX11", "AMFComponent::GetCaps"},
    .calls = {"AMFFactory::CreateComponent", "AMFPropertyStorage::SetProperty FrameRate", "AMFComponent::Init",
              "AMFContext::AllocSurface", "AMFData::Convert", "AMFComponent::SubmitInput",
              "AMFComponent::QueryOutput", "AMFBuffer::QueryInterface",
              "AMFPropertyStorage::GetProperty OutputDataType", "AMFComponent::Flush",
              "AMFComponent::Terminate", "AMFContext::Terminate"},
    .restart_calls = {"AMFFactory::CreateComponent", "AMFPropertyStorage::SetProperty FrameRate",
                      "AMFComponent::Init"},
    .failures = {1, 25},  // unknown, input full
    .submit = "AMFComponent::SubmitInput",
    .device_call = "AMFComponent::QueryOutput",
    .device_lost = 1};

inline void PrintTo(const HardwareVendor& vendor, std::ostream* out) {
    *out << vendor.name;
}
inline std::string GetVendorName(const testing::TestParamInfo<HardwareVendor>& info) {
    return info.param.name;
}

// Start-up on such a machine. A KivTestScope has to surround it.
class HardwareMachine {
public:
    explicit HardwareMachine(const HardwareVendor& vendor)
        : m_exists(torva::KivGetProcessState().*vendor.exists) {
        KivTesting::InstallRuntime(vendor.runtime);
        m_exists = vendor.find();
        EXPECT_TRUE(m_exists) << vendor.name;
    }
    ~HardwareMachine() {
        KivTesting::EndHangs();
        KivTesting::AdvanceTime(0);  // until those have ended who were left behind
        torva::KivIntelMediaUninit();
        m_exists = false;
    }

private:
    std::atomic<bool>& m_exists;
};

}  // namespace kivtest
