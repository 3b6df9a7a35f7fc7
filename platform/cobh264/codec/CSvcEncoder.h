#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "CChangeMeter.h"
#include "CMetadataUnits.h"
#include "CPictureScaler.h"
#include "CStreamCoder.h"
#include "CTrace.h"
#include "cobh264.h"

// Codes each picture in up to four sizes and gathers the units of all of them.
class CSvcEncoder final : public CodecEncoder {
public:
    int32_t Open(const CodecEncodeParam* param) override;
    int32_t Close() override;
    int32_t EncodePicture(const CodecSourcePicture* picture, CodecFrameBSInfo* output) override;
    int32_t ForceIntraPicture(int32_t idr, int32_t spatial_layer) override;
    int32_t SetParam(int32_t option, const void* value) override;
    int32_t GetParam(int32_t option, void* value) override;

private:
    struct Layer {
        CStreamCoder coder;
        CStreamCoder::Picture picture{};
        int32_t waiting = 0;  // pictures to leave out before the next one
        bool coded = false;
    };

    int32_t Configure(const CodecEncodeParam& param);

    bool EncodeLayers(const PictureView& picture, int64_t time_stamp);
    void WriteOutput(CodecFrameBSInfo& output);
    void AddGroup(CodecFrameBSInfo& output, int32_t index, const UnitGroup& group, bool coded_data);
    void GatherMetadata();
    void GatherParameterSets();
    void UpdateStatistics(int64_t start_us, int64_t end_us);

    int32_t ApplyOption(int32_t option, const void* value);
    int32_t ReadOption(int32_t option, void* value);
    void RequestKeyPictures(int32_t spatial_layer);
    void OnFeedback(int32_t option, const uint8_t* message);
    int32_t SetRegions(CodecROIRecord record);
    int32_t FillStatistics(CodecLayerStatistics& statistics) const;

    CTrace m_trace;
    bool m_open = false;
    bool m_seiOnly = false;
    bool m_started = false;              // a picture was coded
    bool m_sharedParameterSets = false;  // as metadata, they are meant for every layer

    std::array<Layer, kCodecMaxSpatialLayers> m_layers{
        {{.coder{0, m_trace}}, {.coder{1, m_trace}}, {.coder{2, m_trace}}, {.coder{3, m_trace}}}};
    int32_t m_layerCount = 0;
    CPictureScaler m_scaler;
    CChangeMeter m_changeMeter;

    std::array<CodecRect, kCodecMaxRegions> m_regions{};  // of the next picture
    uint32_t m_regionCount = 0;
    CMetadataUnits m_metadata;
    std::vector<uint8_t> m_sei;
    std::vector<int32_t> m_seiLengths;
    std::vector<uint8_t> m_parameterSets;  // of all layers
    std::vector<int32_t> m_parameterSetLengths;

    CodecEncoderStatistics m_statistics{};
};
