#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "KivVideoDecoderFactory.h"
#include "MakeAllocator.h"
#include "SilentDecoderSink.h"

namespace kivtest {

using namespace torva;

// Does something in one of its calls, whichever that is.
class ActingSink final : public SilentDecoderSink {
public:
    KivResult OnDecoded(IKivVideoSample*, uint8_t) override { return Count(); }
    KivResult OnParsedNalUnit(const KivVideoFormat*, const uint8_t*, uint32_t, uint8_t) override {
        return Count();
    }
    KivResult OnKeyFrameLost() override { return Count(); }
    KivResult OnLTRMarking(const uint8_t*) override { return Count(); }
    KivResult OnErrorConcealment() override { return Count(); }
    KivResult OnDecodeContentChange(int32_t, uint32_t, uint32_t) override { return Count(); }
    KivResult OnDecodedSize(const KivDecodedSize*) override { return Count(); }
    KivResult SetSuperResSideData(uint64_t) override { return Count(); }
    KivResult ApplySuperResolutionStrategy(const CodecPictureInfo*, uint8_t* const*, uint32_t*, uint32_t*,
                                           VPPictureInfo*) override {
        return Count();
    }
    KivResult OnDecodeColorInfo(const KivColorDescription*) override { return Count(); }

    int calls = 0;
    int acts_in = -1;
    std::function<void()> act;

private:
    KivResult Count() {
        if (calls++ == acts_in) act();
        return ZEL_S_OK;
    }
};

// Ends, resets and gives back a decoder in each of the calls that a stream brings: the sink hears no more of
// the unit in work, and a decoder that was reset goes on with the key picture. `decode` makes one call.
template <class Unit, class Decode>
void EndInEachCall(uint32_t video_type, uint32_t codec_type, const std::vector<Unit>& stream,
                   const Unit& key_picture, Decode decode) {
    const auto make = [=](ActingSink& sink) {
        return KivAdopt(KivVideoDecoderFactory::GetInstance()->CreateVideoDecoder(
            video_type, codec_type, 0, &sink, MakeAllocator().Get(), 0));
    };
    ActingSink silent;
    for (auto decoder = make(silent); const Unit& unit : stream) decode(*decoder, unit);
    ASSERT_GT(silent.calls, 5);

    enum { kEnd, kReset, kEndAndInit, kGiveBack };
    for (const int what : {kEnd, kReset, kEndAndInit, kGiveBack}) {
        // Has the library loaded once, where that isn't left inside a call for good.
        const KivPtr<IKivDecoder> other = what == kReset || what == kEndAndInit ? make(silent) : nullptr;
        for (int call = 0; call < silent.calls; ++call) {
            SCOPED_TRACE(testing::Message() << video_type << " " << what << " in call " << call);
            ActingSink sink;
            KivPtr<IKivDecoder> decoder = make(sink);
            sink.acts_in = call;
            sink.act = [&] {
                if (what == kGiveBack) return decoder.Reset();
                if (what == kReset) {
                    EXPECT_EQ(decoder->Reset(video_type, codec_type, 0), ZEL_S_OK);
                    return;
                }
                decoder->Uninit();
                if (what == kEnd) return;
                EXPECT_EQ(decoder->Init(video_type, codec_type, 0, &sink), ZEL_S_OK);
            };
            for (size_t i = 0; i < stream.size() && sink.calls <= call; ++i) decode(*decoder, stream[i]);
            EXPECT_EQ(sink.calls, call + 1);
            if (what == kGiveBack) continue;
            EXPECT_EQ(decode(*decoder, key_picture) == ZEL_S_OK, what != kEnd);
            EXPECT_EQ(sink.calls > call + 1, what != kEnd);
        }
    }
}

}  // namespace kivtest
