#pragma once

#include <memory>
#include <vector>

#include "CKivOCRWrapper.h"
#include "KivOcrRecord.h"

namespace torva {

// The texts in pictures, as the host gets them. Used by one of the host's threads at a time.
class CPictureTexts {
public:
    std::vector<KivOcrRecord> Read(IKivVideoSample* sample, uint32_t request);

private:
    std::unique_ptr<CKivOCRWrapper> m_reader;  // made by the first request
};

// Empty, if the text doesn't fit.
KivOcrRecord KivMakeOcrRecord(const tamsi::ResultItem& item);

}  // namespace torva
