#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "IKivVideoSample.h"
#include "windows.h"

namespace torva {

// Moves a time to the nearest picture of a steady frame rate.
KivResult KivAlignTimeToFrameRate(uint32_t time_ms, float frame_rate, uint32_t* aligned_ms);

// Which decoder reads a background of this media type: 1 and 2 still images, 3 video files.
uint32_t KivImageTypeToDecoderKind(uint32_t media_type);

std::string KivGuidToString(const KivIid& id);

// The characters written, or needed when there is no room given.
int32_t KivWideToUtf8(char* out, int32_t size, const WCHAR* text, int32_t length);
int32_t KivUtf8ToWide(WCHAR* out, int32_t size, const char* text, int32_t length);

// The trace mask for a codec library, from the debug file. The kind selects nothing.
uint32_t KivGetTraceLevelFromConfig(uint32_t kind);

// A text for a host's buffer, with its final zero. False: it was cut.
bool KivCopyText(std::string_view text, char* buffer, uint32_t size);

// Runs on the utility library's own thread: a Release that must not happen here, or any call. Without that
// thread nothing happens.
void KivPostInvokeEvent(IPnUnknown* object);
void KivPostInvokeEvent(std::function<void()> call);

}  // namespace torva
