#pragma once

#include <string>
#include <string_view>

// The same text in the other form; what is malformed becomes replacement characters.
std::u16string KivWiden(std::string_view text);
std::string KivNarrow(std::u16string_view wide);

// The engine writes paths with backslashes; otherwise they are this system's own.
std::string KivLocalPath(std::string_view path);
std::string KivForeignPath(std::string_view local_path);

// What outlives the process lies here: the folder named by KIV_PLATFORM_HOME, else one of the user's.
std::string KivPlatformHome();
std::string KivSharedFolder();  // what running processes share

// Small files as a whole. Writing replaces the file at once: nobody ever finds half of one, not even after a
// kill.
bool KivReadFile(const std::string& path, std::string& content);
bool KivWriteFile(const std::string& path, std::string_view content);
