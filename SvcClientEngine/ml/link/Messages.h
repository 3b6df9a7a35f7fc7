#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

// What engine and host process tell each other. The host may be somebody else's program, so sizes and places
// are fixed, and all that is read here is checked before it is used: the other side may write at any time.

namespace ipc {

// Engine to host, through "C".
struct Command {
    enum Id : uint32_t { kStart = 0, kPath = 2, kModeType = 3, kAutoSkip = 4, kPong = 5 };
    enum PathKind : uint32_t { kVrkFolder = 0, kFenwaModel = 1 };
    static constexpr size_t kTextSize = 256;

    uint32_t id;
    uint32_t first;   // kStart: 1; kModeType: the mode; kAutoSkip: 0
    uint32_t second;  // kStart: 0; kModeType: the device's capacity; kAutoSkip: 1
    union {
        char text[kTextSize];  // kPath: ends with a zero
        uint32_t process_id;   // kStart: the engine's
        uint8_t flag;          // kAutoSkip
    };
    uint32_t path_kind;
};
static_assert(sizeof(Command) == 272 && offsetof(Command, text) == 12 && offsetof(Command, path_kind) == 268);

// Host to engine, through "E".
struct Event {
    enum Kind : uint32_t { kInitConfirm = 0, kPing = 1, kModelVersion = 3, kModeType = 4, kModelLoadTime = 5 };
    static constexpr size_t kTextSize = 256;

    struct InitConfirm {
        uint16_t version[4];
        uint32_t unused;
        uint32_t process_id;
    };

    uint32_t kind;
    union {
        InitConfirm init;
        char text[kTextSize];  // kModelVersion
    };
    uint32_t mode_type;
    uint32_t model_load_time;
};
static_assert(sizeof(Event) == 268 && offsetof(Event, text) == 4 && offsetof(Event, mode_type) == 260);
static_assert(offsetof(Event::InitConfirm, process_id) == 12);

// In the top byte of a request's number, so that nothing else that lies there is taken for one.
constexpr uint32_t kNumberMark = 0xA5000000;
constexpr uint32_t kNumberBits = 0x00FFFFFF;

// After one side's reset a slot may be filled anew that the other still has in its hands. So a number is
// written after all else in its message, and read before it: whoever finds a number finds what belongs to it.
inline void WriteNumber(uint32_t& place, uint32_t number) {
    std::atomic_ref(place).store(number, std::memory_order_release);
}
// Also for lengths: what is read once can't change between the check and the use.
inline uint32_t ReadOnce(uint32_t& place) {
    return std::atomic_ref(place).load(std::memory_order_acquire);
}

// A picture that is asked about, or an answer in bytes.
template <size_t N>
struct FrameHolder {
    enum TaskKind : uint32_t { kFaces = 0, kPerson = 1, kContentBoxes = 2, kScreenRoi = 4 };
    static constexpr size_t kCapacity = N;

    uint32_t reserved1;
    uint32_t width;
    uint32_t height;
    uint32_t reserved2[2];
    uint32_t length;  // of what `data` holds
    uint32_t number;  // of the request, with kNumberMark; hosts that know it repeat it in the answer
    uint32_t taskKind;
    uint8_t data[N];
    uint8_t resultReady;
    uint8_t requestOption;  // effects model; padding follows
};

// The effects model's answer, through "LA".
template <size_t N>
struct FenwaResultHolder {
    uint32_t reserved1[5];
    uint32_t maskLength;
    uint32_t number;  // as above
    float motionIoU;
    uint32_t auxValue;
    float gestureTensor[9 * 16 * 1439];
    float gestureScores[9];
    uint8_t mask[N];
    float relightingLut[3 * 33 * 33 * 33];
    float relightingCurves[3 * 33];
    float relightingDetectorScore;
    float sceneConfidence;
};

// A piece of a log line, through "L".
template <size_t N>
struct Chunk {
    enum Flags : uint32_t { kFirst = 1, kLast = 2 };
    static constexpr size_t kCapacity = N - 9;  // one more byte is the engine's

    uint32_t flags;
    uint32_t length;
    uint8_t data[N - 8];
};

using Frame = FrameHolder<921600>;
using FaceAnswer = FrameHolder<255>;
using ContentAnswer = FrameHolder<2000>;
using ScreenRoiAnswer = FrameHolder<786432>;
using FenwaAnswer = FenwaResultHolder<921600>;
using LogChunk = Chunk<512>;

static_assert(sizeof(Frame) == 921636 && sizeof(ScreenRoiAnswer) == 786468);
static_assert(sizeof(ContentAnswer) == 2036 && sizeof(FaceAnswer) == 292);
static_assert(offsetof(Frame, length) == 20 && offsetof(Frame, taskKind) == 28 && offsetof(Frame, data) == 32);
static_assert(offsetof(FaceAnswer, resultReady) == 32 + 255);
static_assert(sizeof(FenwaAnswer) == 2182184 && offsetof(FenwaAnswer, maskLength) == 20);
static_assert(offsetof(FenwaAnswer, gestureTensor) == 36 && offsetof(FenwaAnswer, gestureScores) == 828900);
static_assert(offsetof(FenwaAnswer, mask) == 828936 && offsetof(FenwaAnswer, relightingLut) == 1750536);
static_assert(sizeof(LogChunk) == 512 && LogChunk::kCapacity == 503);

}  // namespace ipc
