#pragma once

#include <functional>

#include "KivCanvas.h"

// What the other drawing interfaces need of GDI: device contexts over pictures of theirs, and the pictures
// behind device contexts.

// For a surface that hands out its pixels as a device context. DeleteDC ends it.
HDC KivCreateCanvasDC(const KivCanvas& canvas);

// Calls `draw` with what the device context draws on: a window, a bitmap, a surface. False: nothing.
bool KivDrawOnDC(HDC dc, const std::function<void(const KivCanvas&)>& draw);

// The rows of a picture in memory that a header describes. Without rows: it isn't of 24 or 32 bits.
KivCanvas KivCanvasOfRows(const BITMAPINFOHEADER& header, const void* rows);
