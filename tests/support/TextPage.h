#pragma once

#include <climits>

#include "MovingPicture.h"

namespace kivtest {

// The bits of `shape` say which of a letter's fields are black.
void DrawLetter(Picture& page, int left, int top, int rows, uint32_t shape);

Picture MakeEmptyPage(int width, int height);

// So many letters that somebody has typed.
Picture MakeTextPage(int width, int height, int letters);

// A full page. Of its middle line only so many letters are written.
Picture MakePage(int width, int height, int number, int written = INT_MAX);

}  // namespace kivtest
