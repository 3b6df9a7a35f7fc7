#pragma once

#include <new>

// Runs a function for a caller to whom a failed allocation is a result and never an exception.
template <class Result, class Function>
Result KivCatchNoMemory(Result no_memory, Function function) {
    try {
        return function();
    } catch (const std::bad_alloc&) {
        return no_memory;
    }
}

// For a caller who goes on without what the function would have done.
template <class Function>
void KivCatchNoMemory(Function function) {
    try {
        function();
    } catch (const std::bad_alloc&) {
    }
}
