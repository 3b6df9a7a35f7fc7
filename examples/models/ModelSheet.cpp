// Shows what the models find in pictures, as a contact sheet. Beside each picture, with boxes around faces
// (yellow), texts (green) and films (red), it has the person cut out and the text that was read.
// Usage: ModelSheet [picture.png or .jpg ...]; writes model-sheet.png. Without pictures it draws some.

#include <cstdio>
#include <exception>
#include <filesystem>

#include "DrawnPictures.h"
#include "Models.h"

namespace {

constexpr int kCell = 480, kGap = 16;
constexpr Rgb kPaper{38, 40, 44}, kWriting{225, 225, 220}, kBehindPerson{120, 190, 150};
constexpr Rgb kFaces{255, 210, 0}, kTexts{0, 170, 90}, kFilms{255, 70, 60};

void DrawBoxes(const std::vector<Place>& places, const Rgb& color, BgrPicture& picture) {
    constexpr int kLine = 2;
    for (const Place& place : places) {
        const int left = static_cast<int>(place.left * picture.width);
        const int top = static_cast<int>(place.top * picture.height);
        const int width = static_cast<int>(place.width * picture.width);
        const int height = static_cast<int>(place.height * picture.height);
        picture.Fill(left, top, width, kLine, color);
        picture.Fill(left, top + height - kLine, width, kLine, color);
        picture.Fill(left, top, kLine, height, color);
        picture.Fill(left + width - kLine, top, kLine, height, color);
    }
}

BgrPicture CutOut(const BgrPicture& picture, const BgrPicture& person) {
    const BgrPicture mask = Scale(person, picture.width, picture.height);
    BgrPicture cut(picture.width, picture.height, kBehindPerson);
    for (size_t i = 0; i < cut.data.size(); ++i) {
        const int share = mask.data[i];
        cut.data[i] = static_cast<uint8_t>((picture.data[i] * share + cut.data[i] * (255 - share)) / 255);
    }
    return cut;
}

// The picture with its boxes, the person, the text.
BgrPicture MakeRow(const NamedPicture& source, const Findings& findings) {
    const Font heading(8), small(4);
    BgrPicture picture = ScaleInto(source.picture, kCell, kCell);
    const int top = heading.Measure(source.name, kCell) + kGap;
    int text_height = 0;
    for (const std::string& line : findings.lines) text_height += small.Measure(line, kCell);
    BgrPicture row(3 * (kCell + kGap) + kGap, top + std::max(picture.height, text_height) + kGap, kPaper);
    const auto get_left = [](int cell) { return kGap + cell * (kCell + kGap); };

    heading.Print(source.name, get_left(0), kGap / 2, kCell, kWriting, row);
    Paste(CutOut(picture, findings.person), get_left(1), top, row);
    DrawBoxes(findings.texts, kTexts, picture);
    DrawBoxes(findings.films, kFilms, picture);
    DrawBoxes(findings.faces, kFaces, picture);
    Paste(picture, get_left(0), top, row);
    int line_top = top;
    for (const std::string& line : findings.lines)
        line_top += small.Print(line, get_left(2), line_top, kCell, kWriting, row);
    return row;
}

BgrPicture Stack(const std::vector<BgrPicture>& rows) {
    int height = 0;
    for (const BgrPicture& row : rows) height += row.height;
    BgrPicture sheet(rows[0].width, height, kPaper);
    int top = 0;
    for (const BgrPicture& row : rows) {
        Paste(row, 0, top, sheet);
        top += row.height;
    }
    return sheet;
}

}  // namespace

int main(int count, char** paths) try {
    std::vector<NamedPicture> pictures;
    for (int i = 1; i < count; ++i) {
        const BgrPicture picture = ReadPicture(paths[i]);
        pictures.push_back({std::filesystem::path(paths[i]).filename(), picture, picture});
    }
    if (pictures.empty()) pictures = DrawPictures();
    Models models;
    std::vector<BgrPicture> rows;
    for (const NamedPicture& picture : pictures)
        rows.push_back(MakeRow(picture, models.Look(picture.picture, picture.before)));
    WritePng(Stack(rows), "model-sheet.png");
    std::puts("see model-sheet.png");
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
}
