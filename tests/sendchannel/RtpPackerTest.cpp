/*
 * Checks how encoded outputs become records for an RTP stack: OnOutputData walks the units of an
 * output and hands a record for each to the sink, and GetMetadataUnit answers when an encoder asks
 * what to put before a picture. The fixture's RtpStack copies whatever arrives, because a record's
 * pointers hold during the call alone. Some tests feed outputs made by hand and compare bytes,
 * counts and log lines; one puts a real encoder in front and decodes the result as receivers
 * would. Dump flags and the log are shared by the whole process, so tests set them anew.
 */
#include "CKivRtpPacker.h"

#include <unistd.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <numeric>

#include "AllocationCount.h"
#include "BrovAV1ParserContext.h"
#include "BrovH264ParserContext.h"
#include "CKivDataDumpManager.h"
#include "CodecSession.h"

namespace kivtest {
namespace {

struct SentUnit {
    KivEncodedUnit record;  // its pointers are stale
    // The record as bytes, so that gaps and fields that no test names are compared, too.
    std::array<uint8_t, sizeof(KivEncodedUnit)> raw;
    Bytes data;
    std::array<uint8_t, 255> vids;
};

// Reads everything that it is given.
class RtpStack final : public IKivRtpMedia {
public:
    KivResult SendMediaData(const KivEncodedUnit* unit) override {
        // Leaves before anything is copied, so a test that counts allocations doesn't count those
        // of this stack.
        if (!keeps) return ZEL_S_OK;
        SentUnit& copy = sent.emplace_back();
        copy.record = *unit;
        std::memcpy(copy.raw.data(), unit, copy.raw.size());
        copy.data.assign(unit->data, unit->data + unit->length);
        // Copies all 255 places whatever vid_count says, so the list behind a record must be
        // readable to its end.
        std::copy_n(unit->vids, copy.vids.size(), copy.vids.begin());
        if (on_unit) on_unit();
        return ZEL_E_FAIL;  // which changes nothing
    }
    void SetRecvSink(qrtp::IMediaDataRecvSink*) override {}

    std::vector<SentUnit> sent;
    std::function<void()> on_unit;
    bool keeps = true;
};

// An encoder's output with memory of exactly its size.
struct Output : KivEncodedOutput {
    // The members are set up in the order of their declaration: lengths takes over the argument
    // first, then bytes is sized from lengths. Declared the other way round, bytes would be sized
    // from a vector that doesn't exist yet.
    Output(std::vector<uint32_t> unit_lengths, uint32_t start_code)
        : KivEncodedOutput{},
          lengths(std::move(unit_lengths)),
          bytes(std::accumulate(lengths.begin(), lengths.end(), size_t{0})) {
        // Counts up from 1, so that a unit cut at a wrong place shows different bytes.
        std::iota(bytes.begin(), bytes.end(), uint8_t{1});
        bs_buf = bytes.data();
        nal_lengths = lengths.data();
        nal_count = static_cast<int32_t>(lengths.size());
        nTotalLen = static_cast<uint32_t>(bytes.size());
        start_code_len = start_code;
    }
    // bs_buf and nal_lengths point into this object's own vectors, and a copy would still point
    // into the first one's.
    Output(const Output&) = delete;

    std::vector<uint32_t> lengths;
    Bytes bytes;
};

// The stack is declared before the packer and so destroyed after it; the packer's sink stays valid
// for the packer's whole life.
class RtpPacker : public CallTest {
protected:
    RtpPacker() {
        KivTesting::KeepLog(0);
        m_packer.SetRecordSink(&m_stack);
    }

    RtpStack m_stack;
    CKivRtpPacker m_packer;
};

// The lowest width bytes of value are copied to offset, which takes a little-endian machine for
// granted.
struct Field {
    size_t offset;
    size_t width;
    uint64_t value;
};

TEST_F(RtpPacker, WritesTheRecordThatStacksRead) {
    struct Case {
        const char* name;
        std::function<void(KivEncodedOutput&)> change;
        std::vector<Field> differences;
    };
    // Of the first of two units; offset 0x14 and 0x80 are the marker, which only the second has.
    const std::vector<Field> usual = {
        {0x00, 4, 2},    {0x04, 4, 1003}, {0x08, 4, 90270}, {0x10, 4, 100}, {0x18, 4, 20},   {0x40, 1, 2},
        {0x68, 4, 1280}, {0x6C, 4, 720},  {0x70, 1, 0x70},  {0x74, 4, 74},  {0x78, 4, 16},   {0x85, 1, 5},
        {0x87, 1, 0x87}, {0x88, 1, 0x88}, {0x89, 1, 0x89},  {0x8A, 1, 138}, {0x8E, 2, 4660}, {0x90, 2, 65535}};
    // Every case starts from the same P picture, changes it, and lists the fields that must then
    // differ from the usual ones. After 50000 seconds the product is 4500000000, which wraps in 32
    // bits to 205032704.
    const Case cases[] = {
        {"a P picture", [](auto&) {}, {}},
        {"an IDR picture", [](auto& o) { o.frame_type = KIV_FRAME_IDR; }, {{0x7E, 1, 1}, {0x86, 1, 1}}},
        {"an I picture", [](auto& o) { o.frame_type = KIV_FRAME_I; }, {}},
        {"a P picture that replaces a key frame",
         [](auto& o) { o.frame_idc = 8; },
         {{0x78, 4, 8}, {0x86, 1, 3}}},
        {"a picture that nobody needs", [](auto& o) { o.nal_ref_idc = 0; }, {{0x7D, 1, 1}}},
        {"scalable", [](auto& o) { o.codec_type = KIV_CODEC_H264_SCALABLE; }, {{0x10, 4, 101}}},
        {"AV1",
         [](auto& o) {
             o.codec_type = KIV_CODEC_AV1;
             o.start_code_len = 0;
             o.av1_key_picture = 1;
             o.tu_last = 1;
         },
         {{0x10, 4, 104}, {0x18, 4, 24}, {0x7E, 1, 1}}},
        {"unknown codec", [](auto& o) { o.codec_type = 7; }, {{0x10, 4, 0}}},
        {"after 50000 seconds",
         [](auto& o) { o.time_stamp = 50'000'000; },
         {{4, 4, 50'000'000}, {8, 4, 205'032'704}}},
        {"too many receivers", [](auto& o) { o.vid_count = 255; }, {{0x40, 1, 32}}},
    };
    for (const bool rotation : {false, true}) {
        m_packer.SetRotationInTimeStamp(rotation);
        for (const Case& c : cases) {
            SCOPED_TRACE(c.name);
            Output output({24, 8}, 4);
            output.time_stamp = 1003;
            output.width = 1280;
            output.height = 720;
            output.spare_flag = 0x70;
            output.resolution_idx = 74;
            output.frame_idc = 16;
            output.frame_type = KIV_FRAME_P;
            output.nal_ref_idc = 2;
            output.priority = 5;
            output.spatial_id = 0x87;
            output.temporal_id = 0x88;
            output.max_temporal_id = 0x89;
            output.max_spatial_id = 0x8A;
            output.frame_num = 0x1234;
            output.frame_counter2 = 0xFFFF;
            output.vcl = 1;
            output.vid_count = 2;
            output.vids[0] = 255;
            output.vids[1] = 7;
            c.change(output);
            m_stack.sent.clear();
            ASSERT_EQ(m_packer.OnOutputData(&output), ZEL_S_OK);
            ASSERT_EQ(m_stack.sent.size(), 2u);

            // Starts as zeros, so a field that isn't listed must be 0 in the record. Arrays of
            // different sizes can't be compared, so a record that isn't 152 bytes long fails to
            // build.
            std::array<uint8_t, 152> expected{};
            const auto put = [&](const Field& field) {
                std::memcpy(&expected[field.offset], &field.value, field.width);
            };
            std::ranges::for_each(usual, put);
            std::ranges::for_each(c.differences, put);
            if (rotation) {
                put({0x8B, 1, 1});
                // The lowest two bits of the time stamp are the quarter turns: 1003 % 4 is 3, and
                // 50000000 gives 0. Without the setting both bytes stay 0.
                put({0x8C, 1, output.time_stamp % 4});
            }
            for (const SentUnit& unit : m_stack.sent) {
                // The addresses change from run to run and are taken from the record itself, so
                // this merely fills the gap. Whether data points to the right place is checked
                // after the loop.
                put({0x20, 8, reinterpret_cast<uintptr_t>(unit.record.data)});
                put({0x48, 8, reinterpret_cast<uintptr_t>(unit.record.vids)});
                if (&unit == &m_stack.sent[1]) {
                    put({0x14, 1, 1});
                    // The second unit is 8 bytes long, which leaves 4 after a start code, or all 8
                    // for AV1, which has none here.
                    put({0x18, 4, 8 - output.start_code_len});
                    put({0x80, 4, output.tu_last ? 3u : 1u});
                }
                EXPECT_EQ(unit.raw, expected);
                EXPECT_EQ(unit.vids[0], 255);
                // The sum shows that nothing but the two receivers was written: the other 253
                // places must be 0, also where the count is cut to 32.
                EXPECT_EQ(std::accumulate(unit.vids.begin(), unit.vids.end(), 0), 255 + 7);
            }
            EXPECT_EQ(m_stack.sent[0].record.data, output.bs_buf + output.start_code_len);
            EXPECT_EQ(m_stack.sent[1].record.data, output.bs_buf + 24 + output.start_code_len);
        }
    }
}

// Hosts make outputs too.
TEST_F(RtpPacker, StaysWithinOutputsOfAnyShape) {
    // A fixed seed repeats the same 3000 outputs in each run, so a failure can be found again.
    std::minstd_rand random(1);
    const auto below = [&](uint32_t limit) { return static_cast<uint32_t>(random() % limit); };
    uint32_t oversize = 0;
    m_packer.SetMaxPayloadSize(30);
    for (int round = 0; round < 3000; ++round) {
        std::vector<uint32_t> lengths(below(12));
        // Two of three lengths are below 8, so many units are empty or shorter than their start
        // code; the rest go up to 49 and can pass the limit of 30.
        for (uint32_t& length : lengths) length = below(below(3) ? 8 : 50);
        Output output(lengths, below(5));
        output.vcl = below(2);
        output.vid_count = below(256);
        for (uint8_t& vid : output.vids) vid = below(256);
        m_stack.sent.clear();
        ASSERT_EQ(m_packer.OnOutputData(&output), ZEL_S_OK);

        std::vector<Bytes> expected;
        auto unit = output.bytes.begin();
        for (const uint32_t length : lengths) {
            // A unit shorter than its start code is left out, yet the next one still begins after
            // it. With lengths 3 and 9 and a start code of 4, one unit of 5 bytes goes out, taken
            // from byte 7 on. A unit that is all start code goes out empty.
            if (length >= output.start_code_len) {
                expected.emplace_back(unit + output.start_code_len, unit + length);
                // The start code counts towards the limit, so 31 bytes are too many even if 27 are
                // sent. Such a unit is counted and still goes out whole.
                oversize += length > 30;
            }
            unit += length;
        }
        ASSERT_EQ(m_stack.sent.size(), expected.size());
        for (size_t i = 0; i < expected.size(); ++i) {
            const KivEncodedUnit& record = m_stack.sent[i].record;
            ASSERT_EQ(m_stack.sent[i].data, expected[i]);
            // The marker belongs to the last unit that is really sent, even when shorter ones that
            // were left out follow it.
            ASSERT_EQ(record.marker, output.vcl && i + 1 == expected.size());
            ASSERT_EQ(record.marker_value, record.marker);
            ASSERT_EQ(record.vid_count, std::min<int>(output.vid_count, 32));
            ASSERT_TRUE(std::equal(output.vids, output.vids + record.vid_count, m_stack.sent[i].vids.begin()));
        }
    }
    EXPECT_GT(oversize, 0u);
    EXPECT_EQ(m_packer.GetOversizeCount(), oversize);
}

TEST_F(RtpPacker, RefusesWhatItCannotSendAndTellsWhatIsOdd) {
    KivTesting::KeepLog(1);
    Output output({10, 10}, 4);
    output.vid_count = 3;
    std::copy_n(std::begin({3, 5, 3}), 3, output.vids);
    m_packer.OnOutputData(&output);
    output.vid_count = 0;
    // Neither is a codec that the stack knows, but the log below has a line for 7 alone.
    for (const uint32_t unsupported : {2, 7}) {
        output.codec_type = unsupported;
        m_packer.OnOutputData(&output);
    }
    EXPECT_EQ(
        KivTesting::TakeLog(),
        "1 KIV CKivRtpPacker::OnOutputData Duplicated VID found. Number of VID is 3, duplicated VID is 3, "
        "vidArray is [0:3], [1:5], [2:3], \n"
        "1 KIV ConvertCodeType: Unsupported codec type = 7\n");
    m_stack.sent.clear();
    output.nal_count = -1;
    EXPECT_EQ(m_packer.OnOutputData(&output), ZEL_E_INVALIDARG);
    output.nal_count = 2;
    // The stack takes itself away from within its own call, while the packer is in the middle of
    // an output. The first unit is out by then, the second must not follow, and the output still
    // counts as done.
    m_stack.on_unit = [&] { m_packer.SetRecordSink(nullptr); };
    EXPECT_EQ(m_packer.OnOutputData(&output), ZEL_S_OK);
    // Without a sink every output is refused, and the log has to say why at least once.
    for (int i = 0; i < 300; ++i) EXPECT_EQ(m_packer.OnOutputData(&output), ZEL_E_POINTER);
    EXPECT_NE(KivTesting::TakeLog().find("there is no RTP channel"), std::string::npos);
    EXPECT_EQ(m_stack.sent.size(), 1u);
}

TEST_F(RtpPacker, TellsEachStreamInTimeWhatItShows) {
    constexpr MediaSourceInfo kBefore{4, 10, 0, 0, 3, 1, 0};
    constexpr MediaSourceInfo kAfter{4, 10, 0, 0, 3, 15, 0};
    struct Stream {
        uint32_t codec_type;
        int intra_picture;
        uint32_t intra_type;
        // Sharpness is told at intra pictures, at a change, and again 31 pictures after it was
        // last told: 0, 31, the change at 40, then 71. The source is told at intra pictures and at
        // its change at 50, without repeats. AV1 gets no sharpness.
        const char* told;  // the pictures before which the sharpness was told; then the source
    };
    const Stream streams[] = {
        {KIV_CODEC_H264, 80, KIV_FRAME_I, "0 31 40 71 80 | 0 50 80 "},
        {KIV_CODEC_H264_SCALABLE, 65, KIV_FRAME_IDR, "0 31 40 65 96 | 0 50 65 "},
        {KIV_CODEC_AV1, 65, KIV_FRAME_IDR, "| 0 50 65 "},
        {2, 65, KIV_FRAME_IDR, "| "},
    };
    BrovH264ParserContext h264;
    BrovAV1ParserContext av1;
    std::string told[std::size(streams)][2];
    for (int picture = 0; picture < 100; ++picture) {
        const uint8_t sharpness = picture < 40 ? 100 : 0;
        const MediaSourceInfo& source = picture < 50 ? kBefore : kAfter;
        m_packer.SetSharpness(sharpness);
        m_packer.SetMediaSourceInfo(source);
        for (uint32_t i = 0; i < std::size(streams); ++i) {
            KivEncodedOutput output{};
            output.stream_index = i;
            output.codec_type = streams[i].codec_type;
            output.frame_type = picture == 0                          ? KIV_FRAME_IDR
                                : picture == streams[i].intra_picture ? streams[i].intra_type
                                                                      : KIV_FRAME_P;
            for (const uint32_t kind : {KIV_METADATA_SHARPNESS, KIV_METADATA_SOURCE_INFO}) {
                // The length starts at 1, so a packer with nothing to tell has to set it to 0
                // itself.
                KivMetadataUnit unit{nullptr, 1, 1};
                EXPECT_EQ(m_packer.GetMetadataUnit(kind, &output, &unit), ZEL_S_OK);
                if (unit.length == 0) continue;
                // The kind serves as an index, so the two kinds must be 0 and 1, with sharpness
                // first as in the expected text.
                told[i][kind] += std::to_string(picture) + " ";
                Bytes bytes(unit.data, unit.data + unit.length);
                const bool is_av1 = output.codec_type == KIV_CODEC_AV1;
                EXPECT_EQ(unit.start_code_len, is_av1 ? 0u : 4u);
                if (is_av1) {
                    bytes.insert(bytes.begin(), {0, 0, 0, 1});  // as receivers keep them
                    av1.ParseMetadataOBU(bytes);
                } else {
                    h264.ParseSEI(bytes);
                }
                const FrameMetadata& found = is_av1 ? av1.Results() : h264.Results();
                EXPECT_EQ(found.has_content_info, kind == KIV_METADATA_SHARPNESS);
                EXPECT_EQ(found.has_media_source_info, kind == KIV_METADATA_SOURCE_INFO);
                EXPECT_TRUE(!found.has_content_info || found.content_info.m_iSharpnessValue == sharpness);
                EXPECT_TRUE(!found.has_media_source_info || found.media_source_info == source);
            }
        }
    }
    for (size_t i = 0; i < std::size(streams); ++i) EXPECT_EQ(told[i][0] + "| " + told[i][1], streams[i].told);

    KivMetadataUnit unit{nullptr, 1, 1};
    KivEncodedOutput output{};
    m_packer.GetMetadataUnit(2, &output, &unit);
    EXPECT_EQ(unit.length, 1u);  // not a question for the packer
    // No stream has this index, and the packer must answer with nothing instead of reaching past
    // the state it keeps for each stream.
    output.stream_index = kMaxEncodeStreams;
    m_packer.GetMetadataUnit(KIV_METADATA_SHARPNESS, &output, &unit);
    EXPECT_EQ(unit.length, 0u);
}

// A receiver of one stream: FFmpeg shows its pictures, those of the lower temporal layers also alone.
struct Receiver {
    // Takes the units of one picture, at least one, in their order. They are joined with start
    // codes into an access unit, since the stack gets them without.
    void Take(const std::vector<SentUnit>& units, const Picture& original) {
        Bytes access_unit;
        bool idr = false;
        for (const SentUnit& unit : units) {
            access_unit.insert(access_unit.end(), {0, 0, 0, 1});
            access_unit.insert(access_unit.end(), unit.data.begin(), unit.data.end());
            // The lowest five bits of the first byte are the type of an H.264 unit, and 5 is a
            // slice of an IDR picture: 0x65 is one, 0x41 isn't. The records of all units of the
            // picture must say the same, those of parameter sets included.
            idr |= (unit.data[0] & 0x1F) == 5;
        }
        for (const SentUnit& unit : units) {
            EXPECT_EQ(unit.record.marker, &unit == &units.back());
            EXPECT_EQ(unit.record.key_frame, idr);
            EXPECT_EQ(unit.record.key_picture, idr);
        }
        // The bits above the type tell whether other pictures refer to this one. 0x41 gives 2 and
        // is needed, 0x01 gives 0 and may be dropped.
        EXPECT_EQ(units.back().record.disposable, units.back().data[0] >> 5 == 0);
        const std::optional<Picture> shown = full.Decode(access_unit);
        ASSERT_TRUE(shown);
        EXPECT_GT(GetLumaPsnr(*shown, original), 28);
        const bool lower = units.back().record.temporal_id < 2;
        // The lean decoder never gets a picture of temporal layer 2 or above. If it still shows
        // exactly what the full one shows, no lower picture refers to one of those.
        EXPECT_TRUE(!lower || lean.Decode(access_unit) == shown);
        parser.ParseSEI(access_unit);
        EXPECT_TRUE(!idr || (parser.Results().has_content_info && parser.Results().has_media_source_info));
        pictures += 1;
        left_out += !lower;
        key_frames += idr;
    }

    Judge full;
    Judge lean;
    BrovH264ParserContext parser;
    int pictures = 0;
    int left_out = 0;
    int key_frames = 0;
};

TEST_F(RtpPacker, ReceiversShowEachStreamAndKnowItsSource) {
    const KivEncodeParam record = MakeRecord({{160, 90, 200000}, {320, 180, 500000}, {640, 360, 1500000}});
    const CKivEncoderCreateParam software_only{};
    uint32_t ware_type = KIV_ENCODER_MULTI_SIMUL;
    const KivPtr<IKivEncoder> encoder = KivAdopt(KivVideoEncoderFactory::GetInstance()->CreateVideoEncoder(
        &record, &ware_type, &m_owner, &software_only));
    ASSERT_TRUE(encoder);
    // From here Encode leads through the packer into m_stack before it returns, so the units can
    // be sorted by stream right after it.
    encoder->SetDataSink(&m_packer);
    SetSource(*encoder, KIV_SOURCE_VIDEO);
    std::array<Receiver, 3> receivers;
    MediaSourceInfo source{4, 10, 0, 0, 3, 1, 0};
    uint8_t sharpness = 100;
    for (int time = 0; time < 60; ++time) {
        if (time == 20) sharpness = 0;
        if (time == 30) source.frame_tag = 2;
        // Asks for a key picture on stream 1, which must therefore end with two and the others
        // with the one they began with.
        if (time == 40) encoder->EncodeKeyFrame(1, 1);
        m_packer.SetSharpness(sharpness);
        m_packer.SetMediaSourceInfo(source);
        m_stack.sent.clear();
        const Picture picture = MakePicture(640, 360, time);
        ASSERT_EQ(Encode(*encoder, picture, time), ZEL_S_OK);
        const Picture originals[] = {Halve(Halve(picture)), Halve(picture), picture};
        for (size_t i = 0; i < receivers.size(); ++i) {
            SCOPED_TRACE(testing::Message() << "picture " << time << ", stream " << i);
            std::vector<SentUnit> units;
            std::ranges::copy_if(m_stack.sent, std::back_inserter(units), [&](const SentUnit& unit) {
                return unit.record.resolution_idx == record.resolution_idx[i];
            });
            if (units.empty()) continue;  // rate control
            for (const SentUnit& unit : units) {
                EXPECT_EQ(unit.record.codec, KIV_RTP_H264);
                EXPECT_EQ(unit.record.rtp_time_stamp, TimeOf(time) * 90);
                EXPECT_EQ(unit.record.vid_count, 1);
                EXPECT_EQ(unit.vids[0], 20 + i);
            }
            receivers[i].Take(units, originals[i]);
            const FrameMetadata& known = receivers[i].parser.Results();
            // Checked at every picture that arrives, though the packer tells the values now and
            // then; the parser has to keep what it was told earlier.
            EXPECT_EQ(known.content_info.m_iSharpnessValue, sharpness);
            EXPECT_EQ(known.media_source_info, source);
        }
    }
    for (size_t i = 0; i < receivers.size(); ++i) {
        EXPECT_GT(receivers[i].pictures, 40);
        EXPECT_GT(receivers[i].left_out, 10);
        EXPECT_EQ(receivers[i].key_frames, i == 1 ? 2 : 1);
    }
}

TEST_F(RtpPacker, AsksForNoMemoryOnceItRuns) {
    m_stack.keeps = false;
    Output output({24, 8, 1200}, 4);
    output.vcl = 1;
    uint64_t before = 0;
    for (uint32_t picture = 0; picture < 100; ++picture) {
        // The first two pictures, one P and one IDR, may still ask for memory. Stream 2 has its
        // first picture after this point, so a stream's first use must not ask for any, either.
        if (picture == 2) before = GetAllocationCount();
        output.stream_index = picture % 3;
        output.frame_type = picture % 2 ? KIV_FRAME_IDR : KIV_FRAME_P;
        m_packer.SetSharpness(picture);
        // Sharpness and source change with every picture, so both are told each time and the path
        // that writes them runs a hundred times.
        m_packer.SetMediaSourceInfo({4, 0, 0, 0, 0, picture, 0});  // zeros that need an escape
        KivMetadataUnit unit{};
        for (const uint32_t kind : {KIV_METADATA_SHARPNESS, KIV_METADATA_SOURCE_INFO}) {
            m_packer.GetMetadataUnit(kind, &output, &unit);
            EXPECT_NE(unit.length, 0u);
        }
        m_packer.OnOutputData(&output);
    }
    // A counter that counts nothing would make the comparison below pass for no reason.
    EXPECT_NE(before, 0u);
    EXPECT_EQ(GetAllocationCount(), before);
}

TEST_F(RtpPacker, DumpsEachStreamForFiveSeconds) {
    // The process number keeps test runs at the same time out of each other's files.
    const std::filesystem::path folder = testing::TempDir() + "RtpPackerTest" + std::to_string(getpid());
    std::filesystem::create_directories(folder);
    CKivDataDumpManager::SetDataDumpPath(folder.string());
    const auto read = [&](const char* name) {
        std::ifstream file(folder / name, std::ios::binary);
        return Bytes(std::istreambuf_iterator<char>(file), {});
    };
    Output h264({24, 8}, 4);
    // The values 3 to 10 are all different, so two fields that change places in the dump show up
    // below.
    h264.time_stamp = 1003;
    h264.stream_count = 2;
    h264.width = 1280;
    h264.height = 720;
    h264.nal_ref_idc = 3;
    h264.spatial_id = 4;
    h264.temporal_id = 5;
    h264.max_temporal_id = 6;
    h264.frame_type = 7;
    h264.frame_idc = 8;
    h264.priority = 9;
    h264.lowest_priority = 10;
    Output av1({30}, 0);
    av1.stream_index = 1;
    m_packer.SetStackCodec(KIV_RTP_H264);
    KivTesting::SetTime(1'000'000);
    CKivDataDumpManager::SetDataDumpFlag(KIV_DUMP_ENCODED_TO_RTP);
    m_packer.OnOutputData(&h264);
    CKivDataDumpManager::SetDataDumpFlag(0);  // as another channel does whose five seconds are over
    m_packer.OnOutputData(&h264);
    KivTesting::AdvanceTime(10'000'000);
    for (int dump = 0; dump < 2; ++dump) {
        CKivDataDumpManager::SetDataDumpFlag(KIV_DUMP_ENCODED_TO_RTP | KIV_DUMP_LIMITED);
        // AV1 comes first in each second. Seconds 0 to 5 are within the limit for both; in second
        // 6 its picture is written and ends the dump, before H.264 has its turn. That makes 7
        // pictures against 6. The second round gives the same sizes, so a new dump starts its
        // files afresh.
        for (int second = 0; second < 8; ++second) {
            m_packer.OnOutputData(&av1);
            m_packer.OnOutputData(&h264);
            KivTesting::AdvanceTime(1'000'000);
        }
        // What comes first after the five seconds is the last.
        EXPECT_EQ(read("Encode2RTP_layer0_dump.data").size(), 6u * 32);
        EXPECT_EQ(read("Encode2RTP_layer1_dump.data").size(), 7u * (4 + 30));
    }
    const Bytes info = read("Encode2RTP_layer0_dump.info");
    std::vector<uint32_t> words(info.size() / 4);
    std::memcpy(words.data(), info.data(), info.size());
    // Keeps the entry of the first unit. Its second word is the time in milliseconds: 1 second at
    // the start, 10 skipped and 8 of the first round make 19000.
    words.resize(17);
    EXPECT_EQ(words,
              (std::vector<uint32_t>{0, 19000, 24, 100, 1003, 2, 0, 1280, 720, 3, 4, 5, 6, 7, 8, 9, 10}));

    CKivDataDumpManager::SetDataDumpFlag(KIV_DUMP_ENCODED_TO_RTP);
    m_packer.SetStackCodec(KIV_RTP_AV1);
    m_packer.OnOutputData(&h264);
    // While the stack is set to AV1, an H.264 output leaves the earlier file as it was, neither
    // longer nor started again.
    EXPECT_EQ(read("Encode2RTP_layer0_dump.data").size(), 6u * 32);
    std::filesystem::remove_all(folder);
    // The folder is gone now, so the file can't be opened. The first attempt must say so in the
    // log.
    m_packer.SetStackCodec(KIV_RTP_H264);
    KivTesting::KeepLog(0);
    m_packer.OnOutputData(&h264);
    EXPECT_NE(KivTesting::TakeLog(), "");
    m_packer.OnOutputData(&h264);
    EXPECT_EQ(KivTesting::TakeLog(), "");  // not tried again
    // The flag belongs to the whole process and would make later tests write dumps.
    CKivDataDumpManager::SetDataDumpFlag(0);
}

}  // namespace
}  // namespace kivtest
