/*
 * Declares the encoding side of the codec, a class that meets the ikiv_jbig2Enc interface and
 * keeps its region object between calls.
 */
#pragma once

#include "GenericRegion.h"
#include "RegionCoder.h"
#include "ikiv_jbig2.h"

class kiv_libJbig2Enc : public kivLjbig2::ikiv_jbig2Enc, private kivLjbig2::RegionCoder {
public:
    int32_t init(int32_t maxWidth, int32_t maxHeight, int32_t allow8bit) override;
    void SetLogCallback(kivLjbig2::LogCallback callback) override { SetLog(callback); }
    // Encode refuses a smaller buffer, so callers ask here first. An image of 1728 by 2200 needs
    // 475200 + 64 = 475264 bytes.
    uint32_t GetOutBufSize(uint32_t width, uint32_t height) override { return width * height / 8 + 64; }
    int32_t encodeOneGenericRegion(uint8_t* encData, uint32_t* encSize, const void* image, int32_t thrValue,
                                   int32_t inputImgType, int32_t headerType, int32_t templType) override;
    int32_t Uninit() override;
    uint32_t GetVersion() override { return kivLjbig2::kVersion; }

private:
    // The bytes written; 0 when the image cannot be coded or does not fit.
    uint32_t Encode(uint8_t* data, uint32_t capacity, const void* image, int32_t threshold, int32_t image_type,
                    bool with_header);

    kivLjbig2::GenericRegion m_region;
};
