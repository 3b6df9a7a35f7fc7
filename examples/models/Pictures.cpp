#include "Pictures.h"

#include <leptonica/allheaders.h>

#include <cstring>
#include <memory>
#include <stdexcept>

namespace {

// The fonts know no others.
std::string ToPlainLetters(std::string text) {
    constexpr const char* kOthers[][2] = {{"\u2018", "'"}, {"\u2019", "'"}, {"\u201C", "\""}, {"\u201D", "\""},
                                          {"\u2013", "-"}, {"\u2014", "-"}, {"\uFB01", "fi"}, {"\uFB02", "fl"}};
    for (const auto& [other, plain] : kOthers) {
        for (size_t at; (at = text.find(other)) != std::string::npos;)
            text.replace(at, std::strlen(other), plain);
    }
    for (char& letter : text) {
        if (letter < ' ' || letter > '~') letter = '?';
    }
    return text;
}

struct PixDeleter {
    void operator()(Pix* pix) const { pixDestroy(&pix); }
};
using PixPtr = std::unique_ptr<Pix, PixDeleter>;

PixPtr Check(Pix* pix, const std::string& complaint) {
    if (!pix) throw std::runtime_error(complaint);
    return PixPtr(pix);
}

PixPtr ToPix(const BgrPicture& picture) {
    PixPtr pix = Check(pixCreate(picture.width, picture.height, 32), "no memory");
    const uint8_t* from = picture.data.data();
    for (int y = 0; y < picture.height; ++y) {
        l_uint32* const row = pixGetData(pix.get()) + size_t{1} * y * pixGetWpl(pix.get());
        for (int x = 0; x < picture.width; ++x, from += 3) composeRGBPixel(from[2], from[1], from[0], &row[x]);
    }
    return pix;
}

BgrPicture FromPix(Pix* pix) {
    BgrPicture picture(pixGetWidth(pix), pixGetHeight(pix), {});
    for (int y = 0; y < picture.height; ++y) {
        const l_uint32* const row = pixGetData(pix) + size_t{1} * y * pixGetWpl(pix);
        for (int x = 0; x < picture.width; ++x) {
            Rgb color;
            extractRGBValues(row[x], &color.red, &color.green, &color.blue);
            picture.Set(x, y, color);
        }
    }
    return picture;
}

}  // namespace

BgrPicture ReadPicture(const std::string& path) {
    const PixPtr file = Check(pixRead(path.c_str()), path + " can't be read");
    const PixPtr opaque = Check(pixRemoveAlpha(file.get()), "no memory");
    return FromPix(Check(pixConvertTo32(opaque.get()), path + " has unknown colours").get());
}

void WritePng(const BgrPicture& picture, const std::string& path) {
    if (pixWrite(path.c_str(), ToPix(picture).get(), IFF_PNG) != 0)
        throw std::runtime_error(path + " can't be written");
}

BgrPicture Scale(const BgrPicture& picture, int width, int height) {
    return FromPix(Check(pixScaleToSize(ToPix(picture).get(), width, height), "no memory").get());
}

BgrPicture ScaleInto(const BgrPicture& picture, int width, int height) {
    const double scale = std::min(1.0 * width / picture.width, 1.0 * height / picture.height);
    return Scale(picture, std::max(static_cast<int>(std::lround(picture.width * scale)), 1),
                 std::max(static_cast<int>(std::lround(picture.height * scale)), 1));
}

void Paste(const BgrPicture& picture, int left, int top, BgrPicture& onto) {
    for (int y = 0; y < picture.height; ++y) {
        std::copy_n(&picture.data[size_t{3} * y * picture.width], picture.width * 3,
                    &onto.data[(size_t{1} * (top + y) * onto.width + left) * 3]);
    }
}

Font::Font(int size) : m_font(bmfCreate(nullptr, size)) {
    if (!m_font) throw std::runtime_error("no font");
}
Font::~Font() {
    bmfDestroy(&m_font);
}

int Font::Measure(const std::string& text, int width) const {
    l_int32 height = 0;
    Sarray* lines = bmfGetLineStrings(m_font, ToPlainLetters(text).c_str(), width, 0, &height);
    sarrayDestroy(&lines);
    return height + m_font->vertlinesep;
}

int Font::Print(const std::string& text, int left, int top, int width, const Rgb& ink, BgrPicture& onto) const {
    const int height = Measure(text, width);
    // Lines may get a little longer than they should.
    const int columns = std::min(width + m_font->lineheight, onto.width - left);
    const int rows = std::min(height + m_font->lineheight, onto.height - top);
    const PixPtr printed = Check(pixCreate(columns, rows, 1), "no memory");
    pixSetTextblock(printed.get(), m_font, ToPlainLetters(text).c_str(), 1, 0, m_font->baselinetab['A'], width,
                    0, nullptr);
    for (int y = 0; y < rows; ++y) {
        const l_uint32* const row = pixGetData(printed.get()) + size_t{1} * y * pixGetWpl(printed.get());
        for (int x = 0; x < columns; ++x) {
            if (GET_DATA_BIT(row, x)) onto.Set(left + x, top + y, ink);
        }
    }
    return height;
}
