#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace torva {

// What the system tells of its processor.
struct ProcessorFacts {
    uint32_t cores = 0;
    bool known = false;  // the three below were found in its name
    std::string model;   // "i7", "M", "m3"
    int32_t generation = 0;
    std::string product;  // "Core(TM)", "Xeon(R)"
};
ProcessorFacts AskProcessor();
bool IsFastProcessor(const ProcessorFacts& processor);  // for the model that takes 640x360 pictures

// Whether there is a neural processor whose name contains the lower-case keyword.
bool HasNeuralProcessor(const char* keyword);

// Whether the neural-network runtime suits the machine.
struct RuntimeChoice {
    bool enabled = false;
    bool valid = true;  // false: the machine didn't answer, so ask again later
};
RuntimeChoice ChooseRuntime(bool wanted);

struct ModelWishes {
    bool relighting = false;
    bool runtime = false;         // RuntimeChoice::enabled
    bool runtime_exists = false;  // its library lies in the folder
    bool neural_processor = false;
};
bool NeedsRuntime(const ModelWishes& wishes);
// The mode type for the host process, from what the program set or this function answered before.
uint32_t ChooseModel(uint32_t mode_type, const ModelWishes& wishes);
bool RunsOnRuntime(uint32_t mode_type);
uint32_t GetFrameworkType(uint32_t mode_type);  // what statistics call the model that runs; 0: none

// The driver of the first Intel adapter that is no older than `minimum`, by the last two of four numbers.
// Adapters without a name count too. Null: none.
const std::string* FindQualifiedIntelDriver(const std::vector<std::string>& names,
                                            const std::vector<std::string>& versions, const char* minimum);

}  // namespace torva
