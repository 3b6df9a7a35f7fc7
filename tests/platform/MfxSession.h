#pragma once

#include <gtest/gtest.h>

#include <array>
#include <memory>
#include <optional>

#include <mfxvideo.h>

#include "MovingPicture.h"
#include "windows.h"

// A caller of the Intel runtime: one session and both codecs' records.
namespace mfx_test {

using namespace kivtest;

class Runtime {
public:
    Runtime() : m_module(LoadLibraryW(u"libmfxhw64.dll")) {
        mfxVersion version{};
        version.Major = 1;
        version.Minor = 3;
        EXPECT_EQ(Find<decltype(&MFXInit)>("MFXInit")(MFX_IMPL_HARDWARE_ANY, &version, &m_session),
                  MFX_ERR_NONE);
    }
    Runtime(const Runtime&) = delete;
    ~Runtime() {
        if (m_session) Call<decltype(&MFXClose)>("MFXClose");
        FreeLibrary(m_module);
    }

    template <class Proc, class... Arguments>
    mfxStatus Call(const char* name, Arguments... arguments) const {
        return Find<Proc>(name)(m_session, arguments...);
    }
    mfxStatus Wait(mfxSyncPoint sync_point, mfxU32 milliseconds = 6000) const {
        return Call<decltype(&MFXVideoCORE_SyncOperation)>("MFXVideoCORE_SyncOperation", sync_point,
                                                           milliseconds);
    }
    void LeaveOpen() { m_session = nullptr; }

private:
    template <class Proc>
    Proc Find(const char* name) const {
        return reinterpret_cast<Proc>(GetProcAddress(m_module, name));
    }

    HMODULE m_module;
    mfxSession m_session = nullptr;
};

#define MFX_CALL(runtime, entry, ...) (runtime).Call<decltype(&entry)>(#entry __VA_OPT__(, ) __VA_ARGS__)

inline mfxU16 Align(int side) {
    return static_cast<mfxU16>((side + 15) & ~15);
}

// A picture in system memory, whose planes have room to the right and below.
struct Surface {
    Surface(int width, int height) : pixels(Align(width) * Align(height) * 3 / 2, 0x55) {
        record.Info.Width = record.Info.CropW = Align(width);
        record.Info.Height = record.Info.CropH = Align(height);
        record.Data.Pitch = Align(width);
        record.Data.Y = pixels.data();
        record.Data.UV = pixels.data() + Align(width) * Align(height);
    }
    explicit Surface(const Picture& picture, mfxU64 time_stamp = 0) : Surface(picture.width, picture.height) {
        record.Data.TimeStamp = time_stamp;
        for (int y = 0; y < picture.height; ++y) {
            std::copy_n(picture.Plane(0) + y * picture.width, picture.width, Luma(y));
        }
        ForChroma(picture.width, picture.height, [&](uint8_t* pair, int place) {
            pair[0] = picture.Plane(1)[place];
            pair[1] = picture.Plane(2)[place];
        });
    }
    Surface(const Surface&) = delete;

    Picture Read() {
        Picture picture(record.Info.CropW, record.Info.CropH);
        for (int y = 0; y < picture.height; ++y) {
            std::copy_n(Luma(y), picture.width, picture.Plane(0) + y * picture.width);
        }
        ForChroma(picture.width, picture.height, [&](const uint8_t* pair, int place) {
            picture.Plane(1)[place] = pair[0];
            picture.Plane(2)[place] = pair[1];
        });
        return picture;
    }

    Bytes pixels;
    mfxFrameSurface1 record{};

private:
    uint8_t* Luma(int row) { return record.Data.Y + row * record.Data.Pitch; }
    template <class Use>
    void ForChroma(int width, int height, Use use) {
        for (int i = 0; i < width * height / 4; ++i) {
            use(record.Data.UV + i / (width / 2) * record.Data.Pitch + i % (width / 2) * 2, i);
        }
    }
};

class Encoder {
public:
    Encoder(const Runtime& runtime, int width, int height, int temporal_layers = 1) : m_runtime(runtime) {
        layers.Header = {MFX_EXTBUFF_AVC_TEMPORAL_LAYERS, sizeof(layers)};
        for (int i = 0; i < temporal_layers; ++i) layers.Layer[i].Scale = static_cast<mfxU16>(1 << i);
        quantisers.Header = {MFX_EXTBUFF_CODING_OPTION2, sizeof(quantisers)};
        param.AsyncDepth = 1;
        param.IOPattern = MFX_IOPATTERN_IN_SYSTEM_MEMORY;
        param.mfx.CodecId = MFX_CODEC_AVC;
        param.mfx.CodecProfile = MFX_PROFILE_AVC_BASELINE;
        param.mfx.RateControlMethod = MFX_RATECONTROL_CBR;
        param.mfx.TargetKbps = 1500;
        param.mfx.GopPicSize = 10000;
        param.mfx.NumSlice = 4;
        param.mfx.FrameInfo.FrameRateExtN = 30;
        param.mfx.FrameInfo.FrameRateExtD = 1;
        param.mfx.FrameInfo.ChromaFormat = MFX_CHROMAFORMAT_YUV420;
        param.mfx.FrameInfo.PicStruct = MFX_PICSTRUCT_PROGRESSIVE;
        param.ExtParam = m_buffers.data();
        param.NumExtParam = static_cast<mfxU16>(m_buffers.size());
        SetSize(width, height);
    }
    Encoder(const Encoder&) = delete;

    void SetSize(int width, int height) {
        mfxFrameInfo& frame = param.mfx.FrameInfo;
        frame.Width = Align(width);
        frame.Height = Align(height);
        frame.CropW = static_cast<mfxU16>(width);
        frame.CropH = static_cast<mfxU16>(height);
    }
    mfxStatus Query() { return MFX_CALL(m_runtime, MFXVideoENCODE_Query, &param, &param); }
    mfxStatus Init() { return MFX_CALL(m_runtime, MFXVideoENCODE_Init, &param); }
    mfxStatus Reset() { return MFX_CALL(m_runtime, MFXVideoENCODE_Reset, &param); }
    mfxStatus Close() { return MFX_CALL(m_runtime, MFXVideoENCODE_Close); }

    mfxStatus Begin(Surface& surface, mfxSyncPoint& sync_point, bool key = false) {
        output = {};
        output.Data = m_data.data();
        output.MaxLength = static_cast<mfxU32>(m_data.size());
        control.FrameType = key ? MFX_FRAMETYPE_I | MFX_FRAMETYPE_REF | MFX_FRAMETYPE_IDR : 0;
        return MFX_CALL(m_runtime, MFXVideoENCODE_EncodeFrameAsync, &control, &surface.record, &output,
                        &sync_point);
    }
    Bytes Encode(const Picture& picture, int time_ms, bool key = false) {
        Surface surface(picture, time_ms * 90);
        mfxSyncPoint sync_point = nullptr;
        EXPECT_EQ(Begin(surface, sync_point, key), MFX_ERR_NONE);
        EXPECT_EQ(m_runtime.Wait(sync_point), MFX_ERR_NONE);
        return GetOutput();
    }
    Bytes GetOutput() const { return {output.Data, output.Data + output.DataLength}; }

    mfxVideoParam param{};
    mfxExtAvcTemporalLayers layers{};
    mfxExtCodingOption2 quantisers{};
    mfxEncodeCtrl control{};
    mfxBitstream output{};

private:
    const Runtime& m_runtime;
    std::array<mfxExtBuffer*, 2> m_buffers = {&layers.Header, &quantisers.Header};
    Bytes m_data = Bytes(1 << 20);
};

// Feeds access units, or any pieces of them, as decoders are meant to be fed.
class Decoder {
public:
    explicit Decoder(const Runtime& runtime) : m_runtime(runtime) {
        m_param.AsyncDepth = 1;
        m_param.IOPattern = MFX_IOPATTERN_OUT_SYSTEM_MEMORY;
        m_param.mfx.CodecId = MFX_CODEC_AVC;
    }
    Decoder(const Decoder&) = delete;
    ~Decoder() { Close(); }

    mfxStatus Open(const Bytes& unit) {
        mfxBitstream bitstream = MakeBitstream(unit, 0, true);
        const mfxStatus status = MFX_CALL(m_runtime, MFXVideoDECODE_DecodeHeader, &bitstream, &m_param);
        if (status != MFX_ERR_NONE) return status;
        mfxFrameAllocRequest request{};
        EXPECT_EQ(MFX_CALL(m_runtime, MFXVideoDECODE_Query, &m_param, &m_param), MFX_ERR_NONE);
        EXPECT_EQ(MFX_CALL(m_runtime, MFXVideoDECODE_QueryIOSurf, &m_param, &request), MFX_ERR_NONE);
        m_surfaces.clear();
        for (int i = 0; i < request.NumFrameSuggested; ++i) {
            m_surfaces.push_back(std::make_unique<Surface>(request.Info.Width, request.Info.Height));
        }
        return MFX_CALL(m_runtime, MFXVideoDECODE_Init, &m_param);
    }
    mfxStatus Close() { return MFX_CALL(m_runtime, MFXVideoDECODE_Close); }

    struct Output {
        Picture picture;
        mfxU64 time_stamp;
        bool operator==(const Output&) const = default;
    };

    // Adds the pictures that come out; the status that ended it.
    mfxStatus Decode(const Bytes& piece, mfxU64 time_stamp, bool complete, std::vector<Output>& outputs) {
        mfxBitstream bitstream = MakeBitstream(piece, time_stamp, complete);
        const mfxStatus status = Decode(&bitstream, outputs);
        EXPECT_EQ(bitstream.DataLength, status == MFX_ERR_MORE_DATA ? 0 : piece.size());
        return status;
    }
    mfxStatus Flush(std::vector<Output>& outputs) { return Decode(nullptr, outputs); }

private:
    mfxStatus Decode(mfxBitstream* bitstream, std::vector<Output>& outputs) {
        while (true) {
            const auto surface =
                std::ranges::find(m_surfaces, 0, [](const auto& each) { return each->record.Data.Locked; });
            mfxSyncPoint sync_point = nullptr;
            const mfxStatus status = Begin(bitstream, **surface, sync_point);
            if (status < 0) return status;
            if (status > 0) continue;  // a new size
            EXPECT_EQ(m_runtime.Wait(sync_point), MFX_ERR_NONE);
            outputs.push_back({(*surface)->Read(), (*surface)->record.Data.TimeStamp});
            // The next picture is made from it.
            EXPECT_EQ(Begin(nullptr, **surface, sync_point), MFX_ERR_MORE_SURFACE);
        }
    }
    mfxStatus Begin(mfxBitstream* bitstream, Surface& surface, mfxSyncPoint& sync_point) {
        mfxFrameSurface1* output = nullptr;
        const mfxStatus status = MFX_CALL(m_runtime, MFXVideoDECODE_DecodeFrameAsync, bitstream,
                                          &surface.record, &output, &sync_point);
        EXPECT_EQ(output, status == MFX_ERR_NONE ? &surface.record : nullptr);
        return status;
    }

    static mfxBitstream MakeBitstream(const Bytes& data, mfxU64 time_stamp, bool complete) {
        mfxBitstream bitstream{};
        bitstream.Data = const_cast<mfxU8*>(data.data());
        bitstream.DataLength = bitstream.MaxLength = static_cast<mfxU32>(data.size());
        bitstream.TimeStamp = time_stamp;
        bitstream.DataFlag = complete ? MFX_BITSTREAM_COMPLETE_FRAME : 0;
        return bitstream;
    }

    const Runtime& m_runtime;
    mfxVideoParam m_param{};
    std::vector<std::unique_ptr<Surface>> m_surfaces;
};

}  // namespace mfx_test
