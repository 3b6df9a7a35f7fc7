#pragma once

#include <memory>

#include "SystemObject.h"

// An event that processes share. Null and a last error: it can't be had, or is of a kind that nobody needs.
std::shared_ptr<SystemObject> KivOpenNamedEvent(const char* name, bool manual_reset, bool signalled);
