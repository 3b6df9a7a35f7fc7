#pragma once

#include <memory>
#include <string>
#include <vector>

#include "Pictures.h"

// Places are parts of the picture's width and height.
struct Place {
    double left, top, width, height;
};

struct Findings {
    BgrPicture person;  // his mask, in gray
    std::vector<Place> faces, texts, films;
    std::vector<std::string> lines;
};

// Asks the engine's models about pictures: persons, faces, texts and films in the process that runs them, what
// the text says in this one.
class Models {
public:
    Models();  // throws when a part is missing
    ~Models();

    // `before` is the picture of a moment earlier: what moves is seen by it.
    Findings Look(const BgrPicture& picture, const BgrPicture& before);

private:
    BgrPicture FindPerson(const BgrPicture& picture) const;
    std::vector<Place> FindFaces(const BgrPicture& picture) const;
    void FindContents(const BgrPicture& picture, const BgrPicture& before, Findings& findings) const;
    std::vector<std::string> ReadText(const BgrPicture& picture);

    // The engine's client and its process go last, and also when something is missing.
    struct Library {
        ~Library();
    };
    const Library m_library;
    struct TextReader;
    const std::unique_ptr<TextReader> m_text_reader;
};
