#pragma once

#include <vector>

#include "Pictures.h"

struct NamedPicture {
    std::string name;
    BgrPicture picture;
    BgrPicture before;  // a moment earlier: what moves is seen by it
};

// For those who have no pictures at hand.
std::vector<NamedPicture> DrawPictures();
