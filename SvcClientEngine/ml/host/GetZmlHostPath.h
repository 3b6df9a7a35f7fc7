#pragma once

#include <string>

namespace torva {

// Where the program that runs the models lies: beside the engine, or in its folder "x64". Empty: the engine's
// own place can't be told.
std::string GetZmlHostPath();

}  // namespace torva
