#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

#include "PrintedPage.h"
#include "ReceiveHost.h"

namespace kivtest {
namespace {

class TextRecorder final : public ListenRecorder {
public:
    KivResult OnOcrResult(uint32_t time_stamp, int32_t count, uint32_t request,
                          const KivOcrRecord* records) override {
        last_time_stamp = time_stamp;
        texts.assign(records, records + count);
        last_channel.Reset();
        return ListenRecorder::OnOcrResult(time_stamp, count, request, records);
    }
    uint32_t last_time_stamp = 0;
    std::vector<KivOcrRecord> texts;
    KivPtr<CKivVideoListenChannel> last_channel;  // which the host gives back in the call
};

bool IsEmpty(const KivOcrRecord& record) {
    const KivOcrRecord empty{};
    return std::memcmp(&record, &empty, sizeof(record)) == 0;
}

TEST(TextsTest, TheHostGetsTheTextsOfAPictureWithinItsCall) {
    const KivTestScope scope;
    TextRecorder heard;
    KivPtr<CKivVideoListenChannel> channel = MakeListenChannel(0);
    const PrintedPage page(400, 50, {"Please review the budget"});
    const KivVideoFormat format{.video_type = zel::ZelI420, .width = 400, .height = 50, .timestamp = 1234};
    KivPtr<IKivVideoSample> sample;
    ASSERT_EQ(MakeAllocator()->GetSample(&format, sample.Out(), true), ZEL_S_OK);
    page.DrawOn(PictureAccess(sample.Get()), kBlack, {255, 255, 255});

    EXPECT_EQ(channel->RunOcr(sample.Get(), 7), ZEL_S_OK);  // nobody hears it
    channel->SetNotifySink(&heard);
    EXPECT_EQ(channel->RunOcr(nullptr, 7), ZEL_E_INVALIDARG);
    EXPECT_EQ(channel->RunOcr(sample.Get(), 7), ZEL_S_OK);
    EXPECT_EQ(heard.Count("ocr 1 7"), 1);
    EXPECT_EQ(heard.last_time_stamp, 1234u);
    ASSERT_EQ(heard.texts.size(), 1u);
    EXPECT_STREQ(heard.texts[0].text, "Please review the budget");
    EXPECT_NEAR(heard.texts[0].left, page.lines[0].left, 2);
    EXPECT_NEAR(heard.texts[0].height, page.lines[0].bottom - page.lines[0].top, 3);

    EXPECT_EQ(channel->RunOcr(sample.Get(), kKivOcrCountOnly), ZEL_S_OK);
    ASSERT_EQ(heard.texts.size(), 1u);
    EXPECT_TRUE(IsEmpty(heard.texts[0]));

    page.DrawOn(PictureAccess(sample.Get()), kBlack, kBlack);
    EXPECT_EQ(channel->RunOcr(sample.Get(), 8), ZEL_S_OK);
    EXPECT_EQ(heard.Count("ocr 0 8"), 1);

    CKivVideoListenChannel* const ending = channel.Get();
    heard.last_channel = std::move(channel);
    EXPECT_EQ(ending->RunOcr(sample.Get(), 9), ZEL_S_OK);
    EXPECT_EQ(heard.Count("ocr 0 9"), 1);
}

TEST(TextsTest, ARecordHoldsWhatFits) {
    std::string text(600, 'x');
    tamsi::ResultItem item{};
    item.text = text.data();
    const struct {
        int32_t length;
        size_t told;
    } texts[]{{-1, 0}, {0, 0}, {1, 0}, {4, 3}, {512, 511}, {513, 0}};
    for (const auto& [length, told] : texts) {
        item.length = length;
        EXPECT_EQ(std::strlen(KivMakeOcrRecord(item).text), told) << length;
    }
    item = {.box = {10.9f, -3.7f, 1e10f, NAN},
            .reserved16 = {},
            .text = text.data(),
            .length = 513,
            .confidence = 1,
            .reserved40 = 5,
            .reserved44 = 0,
            .kind = 6};
    EXPECT_TRUE(IsEmpty(KivMakeOcrRecord(item)));
    item.length = 2;
    const KivOcrRecord record = KivMakeOcrRecord(item);
    EXPECT_EQ(std::vector({record.left, record.top, record.width, record.height}), std::vector({10, -3, 0, 0}));
    EXPECT_EQ(record.value, 5u);
    EXPECT_EQ(record.kind, 6u);
    item.text = nullptr;
    EXPECT_TRUE(IsEmpty(KivMakeOcrRecord(item)));
}

}  // namespace
}  // namespace kivtest
