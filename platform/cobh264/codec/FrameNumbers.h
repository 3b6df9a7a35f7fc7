#pragma once

#include <cstdint>
#include <span>
#include <vector>

// x264 numbers its pictures with so few bits that they soon start again. After an outage of just one such round
// a receiver would take the next picture for the one that it waits for. These make the numbers one byte longer,
// which leaves all bits behind them at their places in a byte. Units are unescaped.

// `sps` with room for the longer numbers.
std::vector<uint8_t> LengthenFrameNumbers(std::span<const uint8_t> sps);
// Puts the number's upper byte in front of the bits that x264 wrote.
void LengthenFrameNumber(std::vector<uint8_t>& slice, uint8_t upper);
