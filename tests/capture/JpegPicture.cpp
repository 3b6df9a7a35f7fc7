#include "JpegPicture.h"

#include <cmath>
#include <cstdio>
#include <cstdlib>

// Needs what cstdio declares.
#include <jpeglib.h>

namespace kivtest {

std::vector<uint8_t> MakeJpeg(int width, int height, const Subsampling& chroma, int components) {
    jpeg_compress_struct coder;
    jpeg_error_mgr errors;
    coder.err = jpeg_std_error(&errors);
    jpeg_create_compress(&coder);
    unsigned char* bytes = nullptr;
    unsigned long size = 0;
    jpeg_mem_dest(&coder, &bytes, &size);
    coder.image_width = width;
    coder.image_height = height;
    coder.input_components = components;
    coder.in_color_space = components == 1 ? JCS_GRAYSCALE : JCS_YCbCr;
    jpeg_set_defaults(&coder);
    jpeg_set_quality(&coder, 90, TRUE);
    coder.comp_info[0].h_samp_factor = chroma.across;
    coder.comp_info[0].v_samp_factor = chroma.down;
    jpeg_start_compress(&coder, TRUE);
    std::vector<uint8_t> row(width * components);
    for (int y = 0; y < height; ++y) {
        for (int x = 0; x < width; ++x)
            for (int c = 0; c < components; ++c)
                row[x * components + c] =
                    static_cast<uint8_t>(128 + 60 * std::sin((x + c * 9) / 11.0) * std::cos(y / 7.0));
        uint8_t* rows[] = {row.data()};
        jpeg_write_scanlines(&coder, rows, 1);
    }
    jpeg_finish_compress(&coder);
    jpeg_destroy_compress(&coder);
    std::vector<uint8_t> jpeg(bytes, bytes + size);
    std::free(bytes);
    return jpeg;
}

std::vector<uint8_t> DecodeJpeg(const std::vector<uint8_t>& jpeg) {
    jpeg_decompress_struct decoder;
    jpeg_error_mgr errors;
    decoder.err = jpeg_std_error(&errors);
    jpeg_create_decompress(&decoder);
    jpeg_mem_src(&decoder, jpeg.data(), jpeg.size());
    jpeg_read_header(&decoder, TRUE);
    const bool grey = decoder.num_components == 1;
    decoder.out_color_space = grey ? JCS_GRAYSCALE : JCS_YCbCr;
    decoder.do_fancy_upsampling = FALSE;
    jpeg_start_decompress(&decoder);
    const size_t stride = decoder.output_width * decoder.output_components;
    std::vector<uint8_t> pixels(stride * decoder.output_height);
    while (decoder.output_scanline < decoder.output_height) {
        uint8_t* rows[] = {pixels.data() + stride * decoder.output_scanline};
        jpeg_read_scanlines(&decoder, rows, 1);
    }
    jpeg_finish_decompress(&decoder);
    jpeg_destroy_decompress(&decoder);
    if (!grey) return pixels;
    std::vector<uint8_t> full;
    for (uint8_t luma : pixels) full.insert(full.end(), {luma, 128, 128});
    return full;
}

}  // namespace kivtest
