/*
 * Declares the decoding side of the codec: a class that meets the ikiv_jbig2Dec interface and
 * keeps one region object from call to call. RegionCoder is a private base, so callers reach its
 * log setting only through SetLogCallback.
 */
#pragma once

#include <span>

#include "GenericRegion.h"
#include "RegionCoder.h"
#include "ikiv_jbig2.h"

class kiv_libJbig2Dec : public kivLjbig2::ikiv_jbig2Dec, private kivLjbig2::RegionCoder {
public:
    int32_t init(int32_t maxWidth, int32_t maxHeight, int32_t allow8bit) override;
    void SetLogCallback(kivLjbig2::LogCallback callback) override { SetLog(callback); }
    int32_t decodeOneGenericRegion(const uint8_t* jbig2Data, uint32_t jbig2Size, void* image,
                                   int32_t outputImgType, int32_t headerType, int32_t templType) override;
    int32_t Uninit() override;
    uint32_t GetVersion() override { return kivLjbig2::kVersion; }

private:
    // Leaves the coded pixels of a stream that is whole.
    bool CheckStream(std::span<const uint8_t>& stream, bool with_header) const;

    kivLjbig2::GenericRegion m_region;
};
