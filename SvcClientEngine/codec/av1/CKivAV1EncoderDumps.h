#pragma once

#include <string>

#include "CKivAV1Output.h"
#include "CKivDumpStream.h"
#include "IKivVideoSample.h"
#include "KivEncodedOutput.h"

namespace torva {

// What an AV1 encoder gets and gives, written out for diagnosis.
class CKivAV1EncoderDumps {
public:
    explicit CKivAV1EncoderDumps(const void* owner) : m_owner(owner) {}

    void DumpInput(IKivVideoSample* sample);
    void DumpOutput(const KivEncodedOutput& output);  // as an IVF file
    void Close();

private:
    std::string MakeName(const char* start) const;

    const void* const m_owner;
    CKivDumpStream m_input{KIV_DUMP_ENCODER_INPUT, {.pictures = 1000}};
    CKivDumpStream m_output{KIV_DUMP_ENCODED_TO_RTP, {}};
    CKivDataDumpFile* m_begun = nullptr;  // has its header
};

}  // namespace torva
