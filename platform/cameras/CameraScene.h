#pragma once

#include <span>

#include "KivCameras.h"

// What a camera sees if the test paints nothing: grey stripes that wander over a field of colours. It is the
// same scene in every subtype.
void PaintMovingPicture(const KivTesting::CameraPicture& picture, std::span<uint8_t> room);

void Clear(std::span<uint8_t> bytes);

// Up to the last byte that isn't 0.
size_t GetLengthWithoutZeros(std::span<const uint8_t> bytes);
