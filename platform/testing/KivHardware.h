#pragma once

#include <cstdint>

// The graphics adapters' runtimes. At the start, and after a KivTestScope, a machine has none.
namespace KivTesting {

// Puts one that was built ("libmfxhw64.dll", "amfrt64.dll") where the engine looks for it: into the system's
// folder, or into one like "%ProgramW6432%\\Intel\\Media SDK", whose variable this sets. Child processes find
// it too.
void InstallRuntime(const char* file, const char* folder = nullptr);
void RemoveRuntimes();  // part of Reset

// What a runtime may do in place of answering with a status; a code for FailNext with an entry point's name.
enum RuntimeFault : uint32_t {
    kRuntimeThrows = 0x7D000001,
    kRuntimeAborts = 0x7D000002,  // ends the process
    kRuntimeHangs = 0x7D000003,   // until EndHangs, then the call goes on; waits end by their own limit, too
    kRuntimeOnlyAnswers = 0x7D000004  // success, without doing anything
};
void EndHangs();  // part of Reset

// Calls `watch` when a thread begins to work for a runtime, in a call that has to do with pictures, and when it
// ends. Null: no more.
void WatchRuntimes(void (*watch)(bool begins));

}  // namespace KivTesting
