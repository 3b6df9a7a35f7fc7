#pragma once

#include <cstddef>
#include <cstdint>

// How the tests' own host is told what to do.
namespace kivtest {

// Begins each picture. Without anything else the host answers at once, and only as that picture wants it: the
// mask is the first byte of each pixel, a text its HashPicture.
struct PictureOrder {
    enum What : uint32_t {
        kAnswer,
        kReadLate,  // looks at the rest of the picture only after the wait
        kHold,      // answers nothing before it is ordered to "go on"
        kReport,    // says in the log that it has come
        kNotReady,  // answers that there is no result
        kKeepSilent,
        kSignalOnly,     // every 40 ms, without an answer
        kSayLength,      // the answer claims `length` bytes
        kForgetNumber,   // as hosts do that don't know it
        kSayNoNumber,    // where one is expected
        kWriteNonsense,  // over the lists, and the first message's lengths, for as long as it is to wait
        kExit,
    };
    uint32_t what;
    uint32_t milliseconds;  // to wait before
    uint32_t length;
};

constexpr uint64_t HashPicture(const uint8_t* data, size_t length) {
    uint64_t hash = 14695981039346656037u;
    for (size_t i = 0; i < length; i += 7) hash = (hash ^ data[i]) * 1099511628211u;
    return hash;
}

// Paths of this kind are orders: "ping", "crash", "log <length>", "detail", "half a line", "version <text>",
// "endless version", "mode <number>", "loaded <ms>", "go on".
constexpr uint32_t kOrderPath = 9;
constexpr uint32_t kLastWords = 50;  // log lines right before a crash

// The environment variable that orders what happens at the start: "exit", "deaf" or "wrong-id".
constexpr char kStartOrder[] = "KIV_SCRIPTED_HOST";

}  // namespace kivtest
