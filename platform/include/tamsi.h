#pragma once

// The text recognition SDK, tamsi/Tamsi-controller.dll beside the program. It is loaded at run time; its
// functions are found by name.

#include <cstddef>
#include <cstdint>

#include "windows.h"

namespace tamsi {

struct Frame {
    uint16_t width;
    uint16_t height;
    uint16_t channels;    // 3
    const uint8_t* data;  // red, green and blue: a tight plane for each
    uint8_t reserved;
};

// One region of text. Whoever holds the results frees the text.
struct ResultItem {
    float box[4];  // left, top, width, height
    uint32_t reserved16[2];
    char* text;      // UTF-8, from malloc
    int32_t length;  // with the zero at its end
    float confidence;
    uint32_t reserved40;
    float reserved44;
    uint32_t kind;  // 1: a line
};
static_assert(sizeof(ResultItem) == 56 && offsetof(ResultItem, text) == 24 &&
              offsetof(ResultItem, length) == 32 && offsetof(ResultItem, reserved40) == 40 &&
              offsetof(ResultItem, kind) == 48);

struct Results {
    ResultItem* items = nullptr;  // from malloc
    uint32_t count = 0;
    uint32_t kind = 3;
};

}  // namespace tamsi

extern "C" {

void setVRKPath(const WCHAR* library);                            // the neural-network runtime
void setPluginModelPath(uint32_t count, const WCHAR* libraries);  // with commas between them
void setLogPath(const WCHAR* file);

void* initTask(uint32_t task_type, uint32_t engine_type, uint32_t device_type);
void uninitTask(void* task);
uint32_t getTaskType(void* task);
uint32_t getEngineType(void* task);
uint32_t getDeviceType(void* task);
// Fills empty results. False: the picture couldn't be read.
bool runTask(void* task, uint32_t task_type, const tamsi::Frame* frame, tamsi::Results* results);
}
