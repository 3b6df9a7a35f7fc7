#pragma once

#include <memory>
#include <vector>

#include "Messages.h"
#include "Vision.h"

// Finds what the effects need to know of a camera's picture, and remembers it: not every picture is analysed
// anew.
class CEffectsModel {
public:
    CEffectsModel();

    // The mask is always of this picture. `analyse`: the rest too.
    void Answer(const vision::Picture& picture, bool analyse, ipc::FenwaAnswer& answer);

private:
    void Analyse(const vision::Picture& picture, const uint8_t* mask);
    void FindGesture(const vision::Picture& picture);
    void FindPlace(const vision::Picture& picture, const uint8_t* mask);
    void FindLight(const vision::Picture& picture, const uint8_t* mask);

    const std::unique_ptr<ipc::FenwaAnswer> m_last;
    std::vector<uint8_t> m_last_mask;  // of the picture analysed last
    std::vector<uint8_t> m_gray;
    uint32_t m_analysed = 0;
};
