#include "CSvcDecoder.h"
#include "H264ParserTarget.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    CSvcDecoder parser;
    CodecDecoderOpenRecord record{};
    record.parse_only = 1;
    parser.Open(&record);
    KivFuzz::ParseAccessUnits(parser, {data, size});
    return 0;
}
