/*
 * Feeds transcoders and turns what they give back into pictures that a test can look at. MakeParam
 * and MakeTranscoder set one up, and GivePicture feeds it raw pictures or GiveUnits encoded ones.
 * Its output goes to a UnitRecorder, from which Take removes it for Decode, and At reads single
 * pixels of the result. EncodeFlat goes the first half of this way with a transcoder of its own,
 * to make encoded input for another.
 */
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <mutex>
#include <vector>

#include "H264Judge.h"
#include "IKivTranscoder.h"
#include "IKivTranscoderEngine.h"
#include "IKivVideoTransport.h"
#include "KivClientExports.h"
#include "KivTesting.h"
#include "KivTranscoderParam.h"

// Hosts of transcoders. What encoded streams they need, another transcoder makes.
namespace kivtest {

using namespace torva;

// Owns a copy of its bytes, which carry no start code; Decode adds one.
struct Unit {
    KivVideoFormat format;
    Bytes data;
    uint32_t flags;
};

class UnitRecorder final : public IKivTranscoderSink {
public:
    KivResult OnTranscodedUnit(uint32_t kind, const KivVideoFormat* format, const uint8_t* data,
                               uint32_t length, uint32_t flags) override {
        EXPECT_EQ(kind, 0u);
        {
            const std::lock_guard guard(m_lock);
            m_units.push_back({*format, Bytes(data, data + length), flags});
        }
        // Called with the lock released, so it may call Take. Set it before units can arrive,
        // since it is read without the lock.
        if (on_unit) on_unit();
        return ZEL_S_OK;
    }
    // Leaves the list empty, so the next call returns just what came since.
    std::vector<Unit> Take() {
        const std::lock_guard guard(m_lock);
        return std::exchange(m_units, {});
    }

    std::function<void()> on_unit;

private:
    std::mutex m_lock;
    std::vector<Unit> m_units;
};

// The pictures of each width, as FFmpeg shows them.
inline std::map<uint32_t, std::vector<Picture>> Decode(const std::vector<Unit>& units) {
    // A decoder depends on the pictures before, so each width has its own. Streams are told apart
    // by width alone, and two of the same width would be mixed up.
    std::map<uint32_t, Judge> judges;
    std::map<uint32_t, Bytes> frames;
    std::map<uint32_t, std::vector<Picture>> pictures;
    for (const Unit& unit : units) {
        Bytes& frame = frames[unit.format.width];
        frame.insert(frame.end(), {0, 0, 0, 1});
        frame.insert(frame.end(), unit.data.begin(), unit.data.end());
        // Units gather until one ends the frame. Those after the last such unit give no picture.
        if ((unit.flags & KIV_TRANSPORT_END_OF_FRAME) == 0) continue;
        // A frame from which the judge gets no picture is left out, so the list can be shorter
        // than the number of frames.
        if (auto picture = judges[unit.format.width].Decode(frame)) {
            pictures[unit.format.width].push_back(std::move(*picture));
        }
        frame.clear();
    }
    return pictures;
}

inline KivTranscoderParam MakeParam(std::vector<std::pair<uint32_t, uint32_t>> sizes, bool passes = false) {
    KivTranscoderParam param{};
    param.stream_count = static_cast<uint32_t>(sizes.size());
    KivPtr<IKivTranscoderEngine> engine;
    KivPtr<IKivTranscoder> any;
    KivCreateTranscoderEngine(engine.Out());
    engine->CreateTranscoder(any.Out());
    // A transcoder is made just to ask for its defaults. Sizes and bitrates are written
    // afterwards, so the defaults can't replace them.
    any->GetDefaultConfig(&param);
    for (size_t i = 0; i < sizes.size(); ++i) {
        param.streams[i].width = sizes[i].first;
        param.streams[i].height = sizes[i].second;
        param.streams[i].bitrate = 1'000'000;
    }
    // With `passes` the default compose mode stays.
    if (!passes) param.layout.compose_mode = KIV_COMPOSE_STREAMS;
    param.layout.thumb_height = sizes[0].second / 4;
    // The rest of the height, so that both parts add up to the first stream's height despite
    // rounding: 360 gives 90 and 270, and 362 gives 90 and 272. There must be at least one size.
    param.layout.main_height = sizes[0].second - param.layout.thumb_height;
    return param;
}

// The sink is passed as a plain pointer, so it has to outlive the transcoder. A failed step is
// reported to the test without ending it.
inline KivPtr<IKivTranscoder> MakeTranscoder(const KivTranscoderParam& param, IKivTranscoderSink* sink) {
    KivPtr<IKivTranscoderEngine> engine;
    KivPtr<IKivTranscoder> transcoder;
    EXPECT_EQ(KivCreateTranscoderEngine(engine.Out()), ZEL_S_OK);
    EXPECT_EQ(engine->CreateTranscoder(transcoder.Out()), ZEL_S_OK);
    EXPECT_EQ(transcoder->Init(&param, sink), ZEL_S_OK);
    return transcoder;
}

// Leaves the result to the caller to check, unlike GiveUnits.
inline KivResult GivePicture(IKivTranscoder& transcoder, uint32_t stream, const Picture& picture, uint32_t time,
                             uint32_t rotation = 0, uint32_t flags = 0) {
    const KivVideoFormat format{.video_type = zel::ZelI420,
                                .width = static_cast<uint32_t>(picture.width),
                                .height = static_cast<uint32_t>(picture.height),
                                .frame_rate = 30,
                                .timestamp = time,
                                .rotation = rotation};
    return transcoder.FrameDataIndication(stream, &format, picture.data.data(),
                                          static_cast<uint32_t>(picture.data.size()), flags);
}

inline Picture Flat(int width, int height, uint8_t luma) {
    Picture picture(width, height);
    // Neutral chroma everywhere first, then the luma plane at the start is overwritten, which
    // leaves a grey picture.
    std::fill(picture.data.begin(), picture.data.end(), 128);
    std::fill_n(picture.data.begin(), width * height, luma);
    return picture;
}

inline uint32_t TimeOf(int picture) {
    // Multiplies before it divides, so rounding doesn't add up: 1000, 1033, 1066, 1100.
    return 1000 + picture * 100 / 3;
}

// `count` flat pictures as another transcoder's host gets them.
inline std::vector<Unit> EncodeFlat(uint32_t width, uint32_t height, uint8_t luma, int count) {
    // Declared before the transcoder, so it is destroyed after it.
    UnitRecorder sink;
    const KivPtr<IKivTranscoder> camera = MakeTranscoder(MakeParam({{width, height}}, true), &sink);
    camera->AddInputStream(1, zel::ZelI420);
    const Picture picture = Flat(width, height, luma);
    for (int i = 0; i < count; ++i) GivePicture(*camera, 1, picture, TimeOf(i));
    // Taken right after the last picture without waiting, so this counts on units reaching the
    // sink before GivePicture returns.
    return sink.Take();
}

// The units that belong to a time.
inline void GiveUnits(IKivTranscoder& transcoder, uint32_t stream, const std::vector<Unit>& units,
                      uint32_t time) {
    for (const Unit& unit : units) {
        // Units of other times are passed over and the rest keep their order. If none has this
        // time, nothing is given and nothing reported.
        if (unit.format.timestamp != time) continue;
        EXPECT_EQ(transcoder.FrameDataIndication(stream, &unit.format, unit.data.data(),
                                                 static_cast<uint32_t>(unit.data.size()), unit.flags),
                  ZEL_S_OK);
    }
}

// Reads luma, whose plane comes first in the data; x and y must lie within the picture.
inline int At(const Picture& picture, int x, int y) {
    return picture.data[y * picture.width + x];
}

}  // namespace kivtest
