#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// Up to so many corners or pixels go through a program at once.
constexpr uint32_t kProgramSpan = 64;
// Four numbers of each of them.
using ProgramRegister = std::array<std::array<float, kProgramSpan>, 4>;
constexpr uint32_t kProgramRegisters = 8;
using ProgramRegisters = std::array<ProgramRegister, kProgramRegisters>;

class IProgramTextures {
public:
    // The colours of a texture at the places u, v.
    virtual void Sample(uint32_t texture, uint32_t sampler, const std::array<float, kProgramSpan>& u,
                        const std::array<float, kProgramSpan>& v, uint32_t count,
                        ProgramRegister& out) const = 0;

protected:
    ~IProgramTextures() = default;
};

// A compiled program of shader model 4, as far as straight arithmetic goes.
class D3D11Program {
public:
    enum class Kind { kPixel = 0, kVertex = 1 };
    struct Input {
        std::string semantic;  // in capitals
        uint32_t index;
        uint32_t place;  // its register
    };

    // None: it is broken, of another kind, or does what isn't known here.
    static std::optional<D3D11Program> Read(const void* code, size_t size, Kind kind);

    const std::vector<Input>& GetInputs() const { return m_inputs; }
    void Run(const ProgramRegisters& inputs, ProgramRegisters& outputs, uint32_t count,
             const IProgramTextures* textures) const;

private:
    enum class File { kTemporary = 0, kInput = 1, kOutput = 2, kNumber = 4, kSampler = 6, kTexture = 7 };
    struct Operand {
        File file = File::kTemporary;
        uint32_t place = 0;
        std::array<bool, 4> written{};
        std::array<uint8_t, 4> from{0, 1, 2, 3};  // which number stands for each
        bool negative = false;
        bool absolute = false;
        std::array<float, 4> numbers{};
    };
    struct Instruction {
        uint32_t operation;
        bool saturate;
        std::vector<Operand> operands;  // the first one is written
    };

    static std::optional<Operand> ReadOperand(const std::vector<uint32_t>& words, size_t& at, size_t end);
    bool ReadInputs(const std::vector<uint32_t>& words, size_t begin, size_t end);
    bool ReadInstructions(const std::vector<uint32_t>& words, size_t begin, size_t end, Kind kind);

    std::vector<Input> m_inputs;
    std::vector<Instruction> m_instructions;
};
