// Compiles the programs of an HLSL file into a header of bytes:
//     Compile <source> <header> {<profile>:<program>}
// It runs where there is a d3dcompiler_47.dll.

#include <windows.h>
// after it
#include <d3dcompiler.h>

#include <cstdio>
#include <cstring>
#include <fstream>
#include <iterator>
#include <string>

// Returns 2 if arguments, source text or compiler are lacking, 1 if a program doesn't compile or
// the header can't be written, and 0 otherwise.
int main(int count, char** arguments) {
    if (count < 4) return 2;
    std::ifstream file(arguments[1], std::ios::binary);
    const std::string source{std::istreambuf_iterator<char>(file), {}};
    const auto compile = reinterpret_cast<pD3DCompile>(
        reinterpret_cast<void*>(GetProcAddress(LoadLibraryA("d3dcompiler_47.dll"), "D3DCompile")));
    if (source.empty() || !compile) return 2;

    std::ofstream header(arguments[2], std::ios::binary);
    header << "#pragma once\n\n// Made by programs/make-programs from VideoPrograms.hlsl.\n\n"
              "#include <cstdint>\n\nnamespace torva {\n";
    for (int i = 3; i < count; i++) {
        // For "ps_4_0:Rgb" the name starts at offset 7, and the profile takes the 7 - 1 = 6
        // characters before the colon. The name is both the entry point and, after a k, the name
        // of the array.
        const char* const name = std::strchr(arguments[i], ':') + 1;
        const std::string profile(arguments[i], static_cast<size_t>(name - 1 - arguments[i]));
        ID3DBlob* code = nullptr;
        ID3DBlob* errors = nullptr;
        const HRESULT result = compile(source.data(), source.size(), arguments[1], nullptr, nullptr, name,
                                       profile.c_str(), 0, 0, &code, &errors);
        // Warnings come this way too, so there may be text although the compilation succeeded.
        if (errors) std::fprintf(stderr, "%s\n", static_cast<const char*>(errors->GetBufferPointer()));
        if (FAILED(result)) {
            std::fprintf(stderr, "%s: 0x%lx\n", name, result);
            return 1;
        }
        header << "\ninline constexpr uint32_t k" << name << "[]{" << std::hex;
        const auto* const bytes = static_cast<const char*>(code->GetBufferPointer());
        for (size_t at = 0; at < code->GetBufferSize(); at += 4) {
            uint32_t word;
            // Copied in the machine's byte order, so that the array in memory equals the bytecode
            // again: on a little-endian machine the bytes 01 02 03 04 are written as 0x4030201.
            std::memcpy(&word, bytes + at, 4);
            header << (at != 0 ? ", 0x" : "0x") << word;
        }
        header << "};\n";
    }
    header << "\n}  // namespace torva\n";
    return header.good() ? 0 : 1;
}
