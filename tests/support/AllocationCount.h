#pragma once

#include <cstdint>

// How often the calling thread has taken memory by operator new, in any library.
uint64_t GetAllocationCount();
