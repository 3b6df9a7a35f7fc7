#pragma once

#include <memory>
#include <span>

#include "CKivDataDumpFile.h"
#include "CModelPictures.h"
#include "ContentBox.h"

namespace torva {

// Writes down the pictures that content detection asks about and the boxes that come back, while the host wants
// it. Its flag goes after 1000 pictures, or 300 where dumps are limited. One thread.
class CKivContentDetectDump {
public:
    // Both counts are the filter's: pictures since the last answer, and refusals because of such.
    void DumpFrame(const ModelPicture& picture, uint32_t feeds, uint32_t refusals);
    void DumpContentBoxList(std::span<const ContentBox> boxes);

private:
    void EndAtLimit(std::unique_ptr<CKivDataDumpFile>* file);

    std::unique_ptr<CKivDataDumpFile> m_frames;
    std::unique_ptr<CKivDataDumpFile> m_boxes;
    uint32_t m_frame_index = 0;  // stays as it is after a picture without an answer
};

}  // namespace torva
