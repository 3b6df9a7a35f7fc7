#pragma once

#include <cstdint>

// How often the calling thread has taken memory, in any library: by malloc and its kin, on which every operator
// new rests.
uint64_t GetAllocationCount();
// How often any thread has taken room for a picture's plane of 640x360 or more.
uint64_t GetLargeAllocationCount();
