#include <cstdlib>
#include <string>

#include "KivString.h"
#include "windows.h"

// The other process in tests of what processes share: PlatformPeer <what it does> <name> <rounds>

namespace {

// Counts in shared memory, each time when it is told to.
int Count(const std::string& name, int rounds) {
    const HANDLE mapping = OpenFileMappingA(FILE_MAP_ALL_ACCESS, FALSE, name.c_str());
    auto* const count = static_cast<int*>(MapViewOfFile(mapping, FILE_MAP_ALL_ACCESS, 0, 0, sizeof(int)));
    const HANDLE go = CreateEventA(nullptr, FALSE, FALSE, (name + "go").c_str());
    const HANDLE done = CreateEventA(nullptr, FALSE, FALSE, (name + "done").c_str());
    for (; count && rounds > 0; --rounds) {
        WaitForSingleObject(go, INFINITE);
        ++*count;
        SetEvent(done);
    }
    return 0;
}

// Has shared memory open until it is killed.
int Hold(const std::string& name) {
    CreateFileMappingA(INVALID_HANDLE_VALUE, nullptr, PAGE_READWRITE, 0, 4096, name.c_str());
    SetEvent(CreateEventA(nullptr, FALSE, FALSE, (name + "held").c_str()));
    return WaitForSingleObject(CreateEventW(nullptr, FALSE, FALSE, nullptr), INFINITE);
}

// Has a child that does so.
int HoldByChild(const std::string& program, const std::string& name) {
    KivWString line = KivStringToWString(program + " hold " + name);
    STARTUPINFOW startup{};
    PROCESS_INFORMATION child{};
    CreateProcessW(nullptr, line.data(), nullptr, nullptr, FALSE, 0, nullptr, nullptr, &startup, &child);
    return WaitForSingleObject(child.hProcess, INFINITE);
}

}  // namespace

int main(int count, char** arguments) {
    if (count < 3) return 2;
    const std::string what = arguments[1];
    if (what == "count") std::_Exit(Count(arguments[2], std::atoi(arguments[3])));  // with all that is open
    if (what == "hold") return Hold(arguments[2]);
    return HoldByChild(arguments[0], arguments[2]);
}
