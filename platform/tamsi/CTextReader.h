#pragma once

#include <tesseract/baseapi.h>

#include "tamsi.h"

// Reads one picture at a time. Making one takes a tenth of a second.
class CTextReader {
public:
    CTextReader();
    bool IsReady() const { return m_ready; }
    // Gives one item for each line of text.
    bool Read(const tamsi::Frame& frame, tamsi::Results& results);

private:
    tesseract::TessBaseAPI m_engine;
    bool m_ready;
};
