#pragma once

#include <vector>

#include "DShowTypes.h"

namespace torva {

// The inputs of a capture card that can be shown. Hosts' indices are positions in this list; there is one
// output.
class CKivCrossbar {
public:
    // Null: the camera has none.
    static std::shared_ptr<CKivCrossbar> ProcessCrossBar(IBaseFilter* camera);

    KivResult GetCrossBarInput(int32_t index, char* name, uint32_t* length) const;
    KivResult GetCrossBarOutput(int32_t index, char* name, uint32_t* length) const;
    KivResult ConnectCrossBar(int32_t input, int32_t output) const;
    KivResult GetCrossBarConnectedTo(int32_t* input, int32_t* output) const;

private:
    bool ListInputs(LONG count);
    bool HasInput(int32_t index) const { return index >= 0 && static_cast<size_t>(index) < m_inputs.size(); }

    KivPtr<IAMCrossbar> m_crossbar;
    LONG m_output = -1;  // the one that leads to the camera
    std::vector<LONG> m_inputs;
};

}  // namespace torva
