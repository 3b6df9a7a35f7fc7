#include "CMediaFile.h"

#include <dlfcn.h>

namespace {

using OpenMedia = CMediaFile*(const std::string* path, std::vector<uint8_t>* bytes);

// FFmpeg brings some 130 libraries along, which most who could play a film never need.
OpenMedia* LoadReader() {
    Dl_info here{};
    dladdr(reinterpret_cast<void*>(&LoadReader), &here);
    const std::string path = here.dli_fname ? here.dli_fname : "";
    void* const library =
        dlopen((path.substr(0, path.rfind('/') + 1) + "libkiv_mediareader.so").c_str(), RTLD_NOW | RTLD_LOCAL);
    return library ? reinterpret_cast<OpenMedia*>(dlsym(library, "KivOpenMedia")) : nullptr;
}

OpenMedia* GetReader() {
    static OpenMedia* const open = LoadReader();
    return open;
}

}  // namespace

std::unique_ptr<CMediaFile> CMediaFile::OpenPath(const std::string& path) {
    OpenMedia* const open = GetReader();
    return std::unique_ptr<CMediaFile>(open ? open(&path, nullptr) : nullptr);
}
std::unique_ptr<CMediaFile> CMediaFile::OpenBytes(std::vector<uint8_t> bytes) {
    OpenMedia* const open = GetReader();
    return std::unique_ptr<CMediaFile>(open ? open(nullptr, &bytes) : nullptr);
}
