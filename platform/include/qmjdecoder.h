#pragma once

// The MJPEG decoder library, loaded at run time. Every call answers 0 for success.

#include <cstdint>

extern "C" {

// Reads a frame's header. `parameter` is for the decoding of this frame; `eight_rows` tells that heights are
// padded to multiples of 8 in place of 16.
uint32_t get_frame_properties(uint32_t size, const uint8_t* data, uint32_t* parameter, uint32_t* height,
                              uint32_t* width, uint32_t* components, uint32_t* subsampling,
                              uint32_t* eight_rows);

// Writes the picture as I420: tightly packed planes of the padded size, whose width is a multiple of 16.
uint32_t decode_frame(uint32_t size, const uint8_t* data, uint32_t parameter, uint8_t* picture);
}
