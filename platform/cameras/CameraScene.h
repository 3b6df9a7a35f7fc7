#pragma once

#include <span>

#include "KivCameras.h"

// What a camera sees if the test paints nothing: grey stripes that wander over a field of colours. It is the
// same scene in every subtype.
void PaintMovingPicture(const KivTesting::CameraPicture& picture, std::span<uint8_t> room);

// Room for a compressed picture, which ends with its last byte that isn't 0.
void ClearRoom(std::span<uint8_t> room);
size_t GetCompressedLength(std::span<const uint8_t> room);
