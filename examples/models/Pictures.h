#pragma once

#include <string>

#include "DrawnPerson.h"

// What the example does with pictures besides drawing on them.

using kivtest::BgrPicture;
using kivtest::Rgb;

BgrPicture ReadPicture(const std::string& path);  // PNG or JPEG; throws
void WritePng(const BgrPicture& picture, const std::string& path);

BgrPicture Scale(const BgrPicture& picture, int width, int height);
// With its own proportions, as large as the room allows.
BgrPicture ScaleInto(const BgrPicture& picture, int width, int height);
void Paste(const BgrPicture& picture, int left, int top, BgrPicture& onto);

class Font {
public:
    explicit Font(int size);  // even, 4 to 20
    ~Font();
    Font(const Font&) = delete;
    Font& operator=(const Font&) = delete;

    // Wraps the text where it reaches that width. Gives the height of it all.
    int Measure(const std::string& text, int width) const;
    int Print(const std::string& text, int left, int top, int width, const Rgb& ink, BgrPicture& onto) const;

private:
    struct L_Bmf* m_font;
};
