#pragma once

#include <mfxvideo.h>

// The interface's version, which tests set as "MFXQueryVersion".
mfxVersion GetMfxVersion();
