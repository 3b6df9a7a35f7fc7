#pragma once

namespace torva {

// By its UTF-8 path. A folder is no file.
bool FileExists(const char* path);

}  // namespace torva
