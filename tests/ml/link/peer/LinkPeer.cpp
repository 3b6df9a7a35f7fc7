#include <chrono>
#include <cstdlib>
#include <random>
#include <string>

#include "NumberedPackets.h"
#include "windows.h"

// The other process in tests of the link: LinkPeer read <name> <packets> <pauses>, or scribble <name> <size>
// <ms>

namespace {

using namespace kivtest;

// Reads numbers, and then writes how many came right.
int Read(const std::string& name, uint32_t count, uint32_t pauses) {
    NumberedChannel numbers(ipc::role::reader);
    NumberedChannel answers(ipc::role::writer);
    if (!numbers.open(name) || !answers.open(name + "answer")) return 1;
    const uint32_t right = ReadNumbers(numbers, count, Pauses(pauses));
    answers.write([&](Numbered& packet) { packet.number = right; }, kLongest);
    return 0;
}

// Writes anything all over a ring's lists and links, and signals as it likes.
int Scribble(const std::string& name, uint32_t size, uint32_t milliseconds) {
    const HANDLE mapping = OpenFileMappingA(FILE_MAP_ALL_ACCESS, FALSE, (name + "_shm").c_str());
    auto* const words = static_cast<uint32_t*>(MapViewOfFile(mapping, FILE_MAP_ALL_ACCESS, 0, 0, size));
    if (!words) return 1;
    const HANDLE events[] = {CreateEventA(nullptr, FALSE, FALSE, (name + "_evt_avl").c_str()),
                             CreateEventA(nullptr, FALSE, FALSE, (name + "_evt_fld").c_str())};
    std::minstd_rand random(1);
    using Clock = std::chrono::steady_clock;
    for (const auto end = Clock::now() + std::chrono::milliseconds(milliseconds); Clock::now() < end;) {
        for (int i = 0; i < 100; ++i) {
            const auto value = static_cast<uint32_t>(random());
            const uint32_t near = value % 40 - 4;  // often a slot
            std::atomic_ref(words[random() % (size / 4)]).store(value & 0x10000 ? near : value << 4 ^ value);
        }
        SetEvent(events[random() % 2]);
    }
    return 0;
}

}  // namespace

int main(int count, char** arguments) {
    if (count < 5) return 2;
    const auto number = [&](int index) { return static_cast<uint32_t>(std::atoi(arguments[index])); };
    const std::string what = arguments[1];
    std::_Exit(what == "read" ? Read(arguments[2], number(3), number(4))
                              : Scribble(arguments[2], number(3), number(4)));  // with all that is open
}
