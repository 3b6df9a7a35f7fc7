#pragma once

#include <string>

// The caption of the settings pages that were shown last, and forgets it. Empty: none were.
std::u16string KivTakePropertyFrame();
