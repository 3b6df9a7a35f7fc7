#pragma once

#include <cstdio>
#include <memory>
#include <string_view>

#include "KivString.h"

struct KivFileCloser {
    void operator()(FILE* file) const { std::fclose(file); }
};
using KivFile = std::unique_ptr<FILE, KivFileCloser>;

// Opens a file by its UTF-8 path. Null: errno says why.
inline KivFile KivOpenFile(std::string_view path, std::string_view mode) {
    return KivFile(_wfopen(KivStringToWString(path).c_str(), KivStringToWString(mode).c_str()));
}
