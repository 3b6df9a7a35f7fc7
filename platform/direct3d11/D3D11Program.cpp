#include "D3D11Program.h"

#include <algorithm>
#include <bit>
#include <cctype>
#include <cmath>
#include <cstring>

namespace {

enum Operation : uint32_t {
    kAdd = 0,
    kMultiplyAdd = 50,
    kMove = 54,
    kMultiply = 56,
    kReturn = 62,
    kSample = 69,
    kFirstDeclaration = 88,
    kLastDeclaration = 106,
};

constexpr uint32_t GetTag(const char (&name)[5]) {
    return static_cast<uint32_t>(name[0]) | static_cast<uint32_t>(name[1]) << 8 |
           static_cast<uint32_t>(name[2]) << 16 | static_cast<uint32_t>(name[3]) << 24;
}

size_t CountOperands(uint32_t operation) {  // 0: it isn't known
    switch (operation) {
        case kMove:
            return 2;
        case kAdd:
        case kMultiply:
            return 3;
        case kMultiplyAdd:
        case kSample:
            return 4;
        default:
            return 0;
    }
}

}  // namespace

// The file is a list of parts, each with a name and a size: what goes in, what comes out, the program itself.
std::optional<D3D11Program> D3D11Program::Read(const void* code, size_t size, Kind kind) {
    constexpr size_t kHeader = 8;  // in words: name, checksum, version, size, number of parts
    if (!code || size % 4 != 0 || size < kHeader * 4) return {};
    std::vector<uint32_t> words(size / 4);
    std::memcpy(words.data(), code, size);
    if (words[0] != GetTag("DXBC") || words[6] != size || words[7] > words.size() - kHeader) return {};
    D3D11Program program;
    bool complete = false;
    for (size_t i = 0; i < words[7]; i++) {
        const size_t begin = words[kHeader + i] / 4 + 2;
        if (begin > words.size() || words[begin - 1] / 4 > words.size() - begin) return {};
        const size_t end = begin + words[begin - 1] / 4;
        if (words[begin - 2] == GetTag("ISGN") && !program.ReadInputs(words, begin, end)) return {};
        if (words[begin - 2] != GetTag("SHDR")) continue;
        if (!program.ReadInstructions(words, begin, end, kind)) return {};
        complete = true;
    }
    if (!complete) return {};
    return program;
}

bool D3D11Program::ReadInputs(const std::vector<uint32_t>& words, size_t begin, size_t end) {
    constexpr size_t kWords = 6;  // name, its number, meaning, type, register, mask
    if (end - begin < 2 || words[begin] > (end - begin - 2) / kWords) return false;
    const char* const text = reinterpret_cast<const char*>(&words[begin]);
    const size_t length = (end - begin) * 4;
    for (size_t i = 0; i < words[begin]; i++) {
        const uint32_t* const input = &words[begin + 2 + i * kWords];
        if (input[0] >= length || input[4] >= kProgramRegisters) return false;
        std::string name(text + input[0], strnlen(text + input[0], length - input[0]));
        std::ranges::transform(name, name.begin(), [](unsigned char c) { return std::toupper(c); });
        m_inputs.push_back({std::move(name), input[1], input[4]});
    }
    return true;
}

bool D3D11Program::ReadInstructions(const std::vector<uint32_t>& words, size_t begin, size_t end, Kind kind) {
    if (end - begin < 2 || words[begin] >> 16 != static_cast<uint32_t>(kind)) return false;
    for (size_t at = begin + 2; at < end;) {
        const uint32_t word = words[at], operation = word & 0x7FF, length = word >> 24 & 0x7F;
        if (operation == kReturn) return true;
        const size_t next = at + length;
        if (length == 0 || next > end) return false;
        const size_t operands = CountOperands(operation);
        const bool declaration = operation >= kFirstDeclaration && operation <= kLastDeclaration;
        if (word >> 31 != 0 || (operands == 0 && !declaration)) return false;
        if (!declaration) {
            Instruction instruction{operation, (word & 1 << 13) != 0, {}};
            for (size_t i = 0, position = at + 1; i < operands; i++) {
                const auto operand = ReadOperand(words, position, next);
                if (!operand) return false;
                instruction.operands.push_back(*operand);
            }
            m_instructions.push_back(std::move(instruction));
        }
        at = next;
    }
    return false;
}

std::optional<D3D11Program::Operand> D3D11Program::ReadOperand(const std::vector<uint32_t>& words, size_t& at,
                                                               size_t end) {
    if (at >= end) return {};
    const uint32_t word = words[at++];
    Operand operand;
    operand.file = static_cast<File>(word >> 12 & 0xFF);
    const uint32_t selection = word >> 2 & 3;
    for (uint32_t i = 0; i < 4; i++) {
        operand.written[i] = selection == 0 && (word >> 4 >> i & 1) != 0;
        if (selection == 1) operand.from[i] = word >> 4 >> i * 2 & 3;
        if (selection == 2) operand.from[i] = word >> 4 & 3;
    }
    if (word >> 31 != 0) {
        if (at >= end) return {};
        const uint32_t modifier = words[at++] >> 6 & 0xFF;
        operand.negative = (modifier & 1) != 0;
        operand.absolute = (modifier & 2) != 0;
    }
    if (operand.file == File::kNumber) {
        const size_t count = (word & 3) == 2 ? 4 : 1;
        if (end - at < count) return {};
        for (size_t i = 0; i < 4; i++)
            operand.numbers[i] = std::bit_cast<float>(words[at + std::min(i, count - 1)]);
        if (count == 1) operand.from = {};
        at += count;
        return operand;
    }
    const bool known = operand.file == File::kTemporary || operand.file == File::kInput ||
                       operand.file == File::kOutput || operand.file == File::kSampler ||
                       operand.file == File::kTexture;
    // One number says which register.
    if (!known || (word >> 20 & 3) != 1 || at >= end || words[at] >= kProgramRegisters) return {};
    operand.place = words[at++];
    return operand;
}

void D3D11Program::Run(const ProgramRegisters& inputs, ProgramRegisters& outputs, uint32_t count,
                       const IProgramTextures* textures) const {
    using Numbers = std::array<float, kProgramSpan>;
    ProgramRegisters temporary;
    // One of an operand's four numbers, for each corner or pixel. `room` is for those that lie nowhere.
    const auto get = [&](const Operand& operand, size_t part, Numbers& room) -> const Numbers& {
        const uint8_t from = operand.from[part];
        if (operand.file == File::kNumber) {
            std::fill_n(room.begin(), count, operand.numbers[from]);
            return room;
        }
        const Numbers& numbers = (operand.file == File::kInput ? inputs : temporary)[operand.place][from];
        if (!operand.absolute && !operand.negative) return numbers;
        for (uint32_t i = 0; i < count; i++) {
            const float number = operand.absolute ? std::abs(numbers[i]) : numbers[i];
            room[i] = operand.negative ? -number : number;
        }
        return room;
    };
    Numbers rooms[3];
    ProgramRegister result;
    for (const Instruction& instruction : m_instructions) {
        const std::vector<Operand>& operands = instruction.operands;
        const Operand& target = operands[0];
        if (instruction.operation == kSample) {
            ProgramRegister colors{};
            if (textures)
                textures->Sample(operands[2].place, operands[3].place, get(operands[1], 0, rooms[0]),
                                 get(operands[1], 1, rooms[1]), count, colors);
            for (size_t part = 0; part < 4; part++) result[part] = colors[operands[2].from[part]];
        }
        for (size_t part = 0; part < 4 && instruction.operation != kSample; part++) {
            if (!target.written[part]) continue;
            const Numbers& a = get(operands[1], part, rooms[0]);
            const Numbers& b = operands.size() > 2 ? get(operands[2], part, rooms[1]) : a;
            const Numbers& c = operands.size() > 3 ? get(operands[3], part, rooms[2]) : a;
            Numbers& out = result[part];
            for (uint32_t i = 0; i < count; i++) {
                switch (instruction.operation) {
                    case kAdd:
                        out[i] = a[i] + b[i];
                        break;
                    case kMultiply:
                        out[i] = a[i] * b[i];
                        break;
                    case kMultiplyAdd:
                        out[i] = a[i] * b[i] + c[i];
                        break;
                    default:
                        out[i] = a[i];
                        break;
                }
            }
        }
        ProgramRegister& written = (target.file == File::kOutput ? outputs : temporary)[target.place];
        for (size_t part = 0; part < 4; part++) {
            if (!target.written[part]) continue;
            if (instruction.saturate)
                for (uint32_t i = 0; i < count; i++) result[part][i] = std::clamp(result[part][i], 0.0f, 1.0f);
            std::copy_n(result[part].begin(), count, written[part].begin());
        }
    }
}
