#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "ZelConfigHelper.h"
#include "windows.h"

// How tests steer the system under the engine. A KivTestScope in the fixture undoes it all between tests.
namespace KivTesting {

// Setting the time stops every clock at that moment. Advancing it returns when all that is due by then is
// through: timer callbacks, timed waits, events posted to the library's threads, and the work of threads that
// _beginthreadex began. Threads that are due at the same moment go one after the other, in the same order each
// time. Whoever waits himself, for a later time or for an event that isn't set, is left waiting; one that is
// held up by anything else holds the time for a real minute.
void SetTime(uint64_t microseconds);
void AdvanceTime(uint64_t microseconds);

// The next `count` calls of that name fail with the code. Known are the names that stand-ins ask KivTakeFault
// for. "Mfplat.dll" stands for loading a library of that file name, "GetProcAddress MFStartup" for looking up
// that entry point. KivHardware.h has codes for worse than failures.
void FailNext(const char* call, uint32_t code, uint32_t count = 1);

// Works off the messages and timers that wait for the calling thread, as its message loop would. Other threads
// wait for messages as they wait for events, and AdvanceTime treats both alike.
void PumpMessages();

// Keeps the log lines from now on, each as "<level> <tag> <text>\n".
void KeepLog(int32_t mask);
std::string TakeLog();

// What the machine says of itself, under the name of the call that tells it: "get_cpu_core", "get_memory_size",
// "VmrGetOSVersion", "GetVirtualEnvironmentType", "zel_get_devicemodel", "zel_get_process_name",
// "get_cpu_brand", "getNpuInfo" (a name), "getGpuInfo" (a line "<driver version> <name>" for each adapter). An
// empty text makes the last three fail. "MFXQueryVersion" is that of the Intel runtime ("1.35"). And the values
// of the debug file, under their keys. Null: the truth again.
void SetSystemValue(const char* name, const char* value);

// Whether that file's signature is found good, in this process.
void SetSigned(const char* path, bool is_signed);

// What was reported of other processes' crashes since the last time, each as "<tag> <dump path> <text>\n".
std::string TakeCrashReports();

// The configuration store: values for all calls, as a host sets them. Subscribers hear of them on another
// thread; SettleConfig returns when they have.
void SetFeatureToggle(zelStore::ZelFeatureToggleID id, const ConfigData& value);
void SetConfig(const char* key, const ConfigData& value, uint32_t group);
ConfigData GetConfig(const char* key, uint32_t group);
void SettleConfig();
void ForgetConfig();  // all values but those that the next run is to find

// The registry, settings and file versions lie in a folder of this test process's own; child processes share
// it.
void SetRegistryValue(HKEY root, const char* path, const char* name, uint32_t type, std::string_view data);
void SetFileVersion(const char* path, const char* version);  // "10.0.19045.1", for a file that need not exist
void ResetStores();                                          // part of Reset

// Undoes all of the above.
void Reset();

}  // namespace KivTesting

struct KivTestScope {
    KivTestScope() { KivTesting::Reset(); }
    ~KivTestScope() { KivTesting::Reset(); }
};
