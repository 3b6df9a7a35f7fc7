#pragma once

#include <string>

#include "MetadataTestData.h"

// A short stream as FFmpeg codes it, one element for each picture, and what FFmpeg's decoders make of one.

std::vector<ByteVector> CodeStream(const char* encoder, const char* options);

struct DecodedStream {
    std::vector<ByteVector> pictures;                // luma
    std::vector<std::vector<ByteVector>> user_data;  // of the pictures' SEI messages
    std::vector<std::string> warnings;
};
DecodedStream DecodeStream(const char* decoder, const std::vector<ByteVector>& stream);
