/*
 * Takes the allocator that gives a camera's filter its buffers through its life in a graph:
 * properties, Commit, GetBuffer, Decommit. Each buffer is a DirectShow sample whose memory belongs
 * to an engine sample from a pool, so the engine sees the very bytes that the filter wrote. The
 * order is strict: no commit without good properties, no new properties while it is committed or a
 * buffer is out, no buffer without a commit. The later tests hold one buffer and check what its
 * sample keeps, refuses and forgets.
 */
#include <cstring>
#include <thread>

#include "CMyGrabSampleAllocator.h"
#include "CameraHost.h"
#include "DShowTypes.h"
#include "HostPools.h"

namespace kivtest {
namespace {

using torva::IKivVideoSample;
using torva::KivQueryObject;

// A pool that can run dry.
class DryPool final : public HostPool {
public:
    DryPool() : HostPool(64) {}
    // The allocator is expected to get its memory by size, so this way is closed.
    KivResult GetSampleEx(const torva::KivVideoFormatEx*, IKivVideoSample**, bool) override {
        return ZEL_E_NOTIMPL;
    }
    KivResult GetSampleBySize(uint32_t size, IKivVideoSample** out) override {
        // Kept even when the pool is dry. Tests read from it how much the allocator asks for with
        // prefix and alignment.
        asked = size;
        return is_dry ? ZEL_E_OUTOFMEMORY : HostPool::GetSampleBySize(size, out);
    }

    bool is_dry = false;
    uint32_t asked = 0;
};

// As the filter of a camera uses it.
class GrabAllocatorTest : public testing::Test {
protected:
    using Buffer = KivPtr<IMediaSample>;

    GrabAllocatorTest() { KivTesting::KeepLog(-1); }

    // actual starts with nines, so a failed call has to clear the size and can't just leave it
    // alone. The result is handed back because several callers expect a failure.
    HRESULT Agree(LONG count, LONG size, LONG align = 1, LONG prefix = 0) {
        ALLOCATOR_PROPERTIES wanted{count, size, align, prefix}, actual{9, 9, 9, 9};
        const HRESULT result = allocator->SetProperties(&wanted, &actual);
        EXPECT_EQ(actual.cbBuffer, SUCCEEDED(result) ? size : 0);
        return result;
    }
    // With AM_GBF_NOWAIT an allocator whose buffers are all out answers VFW_E_TIMEOUT at once and
    // doesn't block the test.
    HRESULT Get(Buffer& buffer) { return allocator->GetBuffer(buffer.Out(), nullptr, nullptr, AM_GBF_NOWAIT); }
    // The buffer's proxy interface leads to the engine's sample behind it. Whoever keeps the
    // returned pointer keeps the memory, even after the buffer has gone back.
    static KivPtr<IKivVideoSample> GetEngineSample(const Buffer& buffer) {
        const auto proxy =
            KivQueryObject<torva::IKivVideoSampleProxy>(buffer.Get(), torva::IID_IKivVideoSampleProxy);
        KivPtr<IKivVideoSample> sample;
        EXPECT_EQ(proxy->GetVideoSample(sample.Out()), S_OK);
        return sample;
    }
    // How far the picture lies behind the start of its memory. The pool's own offset and the
    // allocator's prefix add up in it.
    static ptrdiff_t GetOffset(IKivVideoSample& sample) {
        uint8_t *data = nullptr, *memory = nullptr;
        sample.GetDataPointer(&data);
        sample.GetBufferPointer(&memory);
        return data - memory;
    }

private:
    // Declared ahead of the pool and the allocator, so it is destroyed after both.
    KivTestScope m_scope;

protected:
    const KivPtr<DryPool> pool{new DryPool};
    // Made from pool and so declared below it. It isn't const because one test lets go of it while
    // buffers are still out.
    KivPtr<IMemAllocator> allocator = torva::CMyGrabSampleAllocator::CreateInstance(pool.Get());
};

TEST_F(GrabAllocatorTest, BuffersLieInEngineSamples) {
    Buffer first, second, third;
    EXPECT_EQ(allocator->Commit(), VFW_E_SIZENOTSET);
    // An alignment of 0 is taken here and shows only at Commit, which fails as if no size had been
    // set.
    EXPECT_EQ(Agree(2, 100, 0), S_OK);
    EXPECT_EQ(allocator->Commit(), VFW_E_SIZENOTSET);
    EXPECT_EQ(Agree(2, 100, 7, 16), S_OK);
    EXPECT_EQ(Get(first), VFW_E_NOT_COMMITTED);
    EXPECT_EQ(allocator->Commit(), S_OK);
    EXPECT_EQ(Agree(2, 100), VFW_E_ALREADY_COMMITTED);
    // A try that fails for want of memory must not use up one of the two buffers: both can be had
    // afterwards, and only the third is refused.
    pool->is_dry = true;
    EXPECT_EQ(Get(first), E_OUTOFMEMORY);
    pool->is_dry = false;
    ASSERT_EQ(Get(first), S_OK);
    ASSERT_EQ(Get(second), S_OK);
    EXPECT_EQ(Get(third), VFW_E_TIMEOUT);
    // 100 bytes and the prefix of 16 make 116, and the next multiple of the alignment 7 is 119.
    EXPECT_EQ(pool->asked, 119u);

    BYTE* buffer = nullptr;
    ASSERT_EQ(first->GetPointer(&buffer), S_OK);
    const auto sample = GetEngineSample(first);
    uint8_t* data = nullptr;
    uint32_t length = 0;
    sample->GetDataPointer(&data);
    sample->GetDataLength(&length);
    EXPECT_EQ(buffer, data);
    // A sample straight from the pool shows the offset that the pool itself makes. The allocator's
    // must lie 16 further on, which is the prefix.
    KivPtr<IKivVideoSample> plain;
    pool->GetSampleBySize(1, plain.Out());
    EXPECT_EQ(GetOffset(*sample), GetOffset(*plain) + 16);
    // The length told is what was agreed, without the prefix and the bytes added by rounding up to
    // 119.
    EXPECT_EQ(length, 100u);
    EXPECT_EQ(first->GetSize(), 100);
    std::memset(buffer, 0x77, 100);

    // Whoever holds the engine's sample keeps the picture: the next one gets other memory.
    first.Reset();
    ASSERT_EQ(Get(first), S_OK);
    ASSERT_EQ(first->GetPointer(&buffer), S_OK);
    EXPECT_NE(buffer, data);
    // sample still holds the old memory, so data may be read although the buffer was returned and
    // handed out again.
    EXPECT_EQ(data[99], 0x77);
}

// A camera stops while its pictures are still with somebody.
TEST_F(GrabAllocatorTest, EndsWhileBuffersAreOut) {
    Agree(2, 100);
    allocator->Commit();
    Buffer first, second;
    Get(first);
    Get(second);
    HRESULT waited = S_OK;
    std::thread waiting([&] {
        Buffer third;
        waited = allocator->GetBuffer(third.Out(), nullptr, nullptr, 0);
    });
    // Gives the thread time to block in GetBuffer. If it comes later than Decommit, it gets the
    // same answer, so the test doesn't hang on the timing.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    EXPECT_EQ(allocator->Decommit(), S_OK);
    waiting.join();
    EXPECT_EQ(waited, VFW_E_NOT_COMMITTED);
    // Decommit doesn't wait for buffers that are out. Until the last is back, count and size stay
    // as they are.
    EXPECT_EQ(Agree(3, 50), VFW_E_BUFFERS_OUTSTANDING);

    // It may begin again before they are back.
    EXPECT_EQ(allocator->Commit(), S_OK);
    Buffer third;
    // The two buffers from before the new Commit still count, so none is free.
    EXPECT_EQ(Get(third), VFW_E_TIMEOUT);
    std::thread returning([&] { first.Reset(); });
    // Flags of 0 mean waiting, so this call gets the buffer that the other thread returns,
    // whichever of the two is first.
    EXPECT_EQ(allocator->GetBuffer(third.Out(), nullptr, nullptr, 0), S_OK);
    returning.join();
    allocator->Decommit();
    second.Reset();
    // second is back, but third is still out, and a single buffer is enough to refuse.
    EXPECT_EQ(Agree(3, 50), VFW_E_BUFFERS_OUTSTANDING);
    third.Reset();
    EXPECT_EQ(Agree(3, 50), S_OK);
    EXPECT_EQ(allocator->Commit(), S_OK);
    ASSERT_EQ(Get(first), S_OK);
    EXPECT_EQ(first->GetSize(), 50);
    EXPECT_EQ(Get(second), S_OK);
    EXPECT_EQ(Get(third), S_OK);

    // The last buffer outlives the graph.
    allocator.Reset();
    BYTE* buffer = nullptr;
    ASSERT_EQ(third->GetPointer(&buffer), S_OK);
    std::memset(buffer, 1, 50);
}

// Counts how often the allocator tells of a returned buffer. DECLARE_IUNKNOWN supplies the
// IUnknown methods that the callback interface leaves open.
class Listener final : public CUnknown, public IMemAllocatorNotifyCallbackTemp {
public:
    DECLARE_IUNKNOWN

    Listener() : CUnknown(nullptr, nullptr) {}
    HRESULT NotifyRelease() override {
        ++calls;
        return S_OK;
    }

    int calls = 0;
};

TEST_F(GrabAllocatorTest, TellsOfBuffersThatAreBack) {
    const auto notifying =
        KivQueryObject<IMemAllocatorCallbackTemp>(allocator.Get(), IID_IMemAllocatorCallbackTemp);
    const KivPtr<Listener> listener(new Listener);
    ASSERT_TRUE(notifying);
    Agree(2, 100);
    allocator->Commit();
    notifying->SetNotify(listener.Get());
    LONG free = 0;
    Buffer buffer;
    Get(buffer);
    EXPECT_EQ(notifying->GetFreeCount(&free), S_OK);
    // Two were agreed and one is out. Taking a buffer changes this number but calls nobody; only a
    // return does.
    EXPECT_EQ(free, 1);
    EXPECT_EQ(listener->calls, 0);
    buffer.Reset();
    EXPECT_EQ(listener->calls, 1);
    notifying->GetFreeCount(&free);
    EXPECT_EQ(free, 2);
    // From here on returns are silent, so the count of calls stays at 1.
    notifying->SetNotify(nullptr);
    Get(buffer);
    buffer.Reset();
    EXPECT_EQ(listener->calls, 1);
}

// Has one buffer agreed, committed and taken, with its sample interface and memory at hand. As
// there is only one, a test that wants the next picture must release both buffer and sample first.
class MediaSampleTest : public GrabAllocatorTest {
protected:
    MediaSampleTest() {
        Agree(1, 100);
        allocator->Commit();
        Get(buffer);
        sample = KivQueryObject<IMediaSample2>(buffer.Get(), IID_IMediaSample2);
        sample->GetPointer(&memory);
    }
    AM_SAMPLE2_PROPERTIES Read() {
        AM_SAMPLE2_PROPERTIES record{};
        EXPECT_EQ(sample->GetProperties(sizeof(record), reinterpret_cast<BYTE*>(&record)), S_OK);
        return record;
    }
    // size is what the caller says it hands over, while record.cbData is what the record says of
    // itself. Tests spoil them separately.
    HRESULT Write(const AM_SAMPLE2_PROPERTIES& record, DWORD size = sizeof(AM_SAMPLE2_PROPERTIES)) {
        return sample->SetProperties(size, reinterpret_cast<const BYTE*>(&record));
    }

    Buffer buffer;
    KivPtr<IMediaSample2> sample;
    BYTE* memory = nullptr;
};

TEST_F(MediaSampleTest, KeepsWhatACameraTells) {
    REFERENCE_TIME start = 5, end = 9, told_start = 0, told_end = 0;
    EXPECT_EQ(sample->GetTime(&told_start, &told_end), VFW_E_SAMPLE_TIME_NOT_SET);
    // A start without an end gets one made up: start + 1, here 6, with a result that says so.
    sample->SetTime(&start, nullptr);
    EXPECT_EQ(sample->GetTime(&told_start, &told_end), VFW_S_NO_STOP_TIME);
    EXPECT_EQ(told_end, 6);
    sample->SetTime(&start, &end);
    EXPECT_EQ(sample->GetTime(&told_start, &told_end), S_OK);
    EXPECT_EQ(told_end, 9);
    EXPECT_EQ(sample->GetMediaTime(&told_start, &told_end), VFW_E_MEDIA_TIME_NOT_SET);
    // Too large for 32 bits, so an end kept as a short distance from the start would come back
    // wrong.
    end = int64_t{1} << 40;
    sample->SetMediaTime(&start, &end);
    EXPECT_EQ(sample->GetMediaTime(&told_start, &told_end), S_OK);
    EXPECT_EQ(told_end, end);

    // One byte more than the buffer has is refused, and the length stays at 100.
    EXPECT_EQ(sample->SetActualDataLength(101), VFW_E_BUFFER_OVERFLOW);
    EXPECT_EQ(sample->GetActualDataLength(), 100);
    EXPECT_EQ(sample->SetActualDataLength(30), S_OK);
    sample->SetSyncPoint(TRUE);
    sample->SetPreroll(TRUE);
    sample->SetPreroll(FALSE);
    sample->SetDiscontinuity(TRUE);
    EXPECT_EQ(sample->IsSyncPoint(), S_OK);
    EXPECT_EQ(sample->IsPreroll(), S_FALSE);
    EXPECT_EQ(sample->IsDiscontinuity(), S_OK);
    const AM_SAMPLE2_PROPERTIES record = Read();
    EXPECT_EQ(record.cbData, sizeof(record));
    // The sum of sync point 0x1, discontinuity 0x4, valid start 0x10 and valid stop 0x100.
    // Preroll, 0x2, was set and taken back.
    EXPECT_EQ(record.dwSampleFlags, 0x115u);  // the media time isn't told there
    EXPECT_EQ(record.lActual, 30);
    EXPECT_EQ(record.tStart, 5);
    EXPECT_EQ(record.pbBuffer, memory);
    EXPECT_EQ(record.cbBuffer, 100);
    // An older caller's record is shorter.
    AM_SAMPLE2_PROPERTIES part{};
    // 12 bytes cover cbData and the two fields of flags. lActual comes right behind them, so its
    // -7 must survive, and cbData tells 12, the part that was filled.
    part.lActual = -7;
    EXPECT_EQ(sample->GetProperties(12, reinterpret_cast<BYTE*>(&part)), S_OK);
    EXPECT_EQ(part.cbData, 12u);
    EXPECT_EQ(part.dwSampleFlags, 0x115u);
    EXPECT_EQ(part.lActual, -7);

    // Nothing of it is left for the next picture.
    AM_MEDIA_TYPE type{};
    // Gives the sample a type, so that there is one to forget.
    sample->SetMediaType(&type);
    // This too is a reference to the only buffer. If it were kept, the next Get would fail.
    sample.Reset();
    buffer.Reset();
    ASSERT_EQ(Get(buffer), S_OK);
    sample = KivQueryObject<IMediaSample2>(buffer.Get(), IID_IMediaSample2);
    EXPECT_EQ(Read().pMediaType, nullptr);
    EXPECT_EQ(buffer->IsSyncPoint(), S_FALSE);
    EXPECT_EQ(buffer->GetActualDataLength(), 100);
    EXPECT_EQ(buffer->GetTime(&told_start, &told_end), VFW_E_SAMPLE_TIME_NOT_SET);
}

TEST_F(MediaSampleTest, TakesAWholeRecordOrNothing) {
    GUID block{7, 7, 7, {}};
    AM_MEDIA_TYPE type{};
    type.majortype = MEDIATYPE_Video;
    type.cbFormat = sizeof(block);
    type.pbFormat = reinterpret_cast<BYTE*>(&block);
    // Starts from what the sample tells, so cbData, pbBuffer and cbBuffer are right and each case
    // below spoils just one thing.
    AM_SAMPLE2_PROPERTIES good = Read();
    good.dwTypeSpecificFlags = 3;
    good.dwSampleFlags =
        AM_SAMPLE_SPLICEPOINT | AM_SAMPLE_TYPECHANGED | AM_SAMPLE_TIMEVALID | AM_SAMPLE_STOPVALID;
    good.lActual = 60;
    good.tStart = 11;
    good.tStop = 12;
    good.dwStreamId = 4;
    good.pMediaType = &type;

    BYTE elsewhere = 0;
    // 65 is one byte more than the record takes with 8-byte pointers. A cbData of 24 ends behind
    // tStart, so the flags promise a stop time that the record doesn't hold. A cbBuffer of 0 means
    // "not told", and the length is still measured against the real 100.
    const struct {
        const char* name;
        HRESULT result;
        std::function<void(AM_SAMPLE2_PROPERTIES&)> spoil;
        DWORD size = sizeof(AM_SAMPLE2_PROPERTIES);
    } cases[] = {
        {"record too long", E_INVALIDARG, [](auto& record) { record.cbData = 65; }},
        {"size too long", E_INVALIDARG, [](auto&) {}, 65},
        {"unknown flag", E_INVALIDARG, [](auto& record) { record.dwSampleFlags |= 0x200; }},
        {"media time", E_INVALIDARG, [](auto& record) { record.dwSampleFlags |= 0x20; }},
        {"time without its end", E_INVALIDARG, [](auto& record) { record.cbData = 24; }},
        {"other memory", E_INVALIDARG, [&](auto& record) { record.pbBuffer = &elsewhere; }},
        {"other size", E_INVALIDARG, [](auto& record) { record.cbBuffer = 99; }},
        {"longer than the buffer", E_INVALIDARG, [](auto& record) { record.lActual = 101; }},
        {"longer, size not told", E_INVALIDARG,
         [](auto& record) {
             record.lActual = 101;
             record.cbBuffer = 0;
         }},
        {"no type", E_POINTER, [](auto& record) { record.pMediaType = nullptr; }},
    };
    for (const auto& one : cases) {
        // The second, zeroed element lies behind the first, so a size of 65 still names memory
        // that belongs to the test.
        AM_SAMPLE2_PROPERTIES bad[2] = {good};
        one.spoil(bad[0]);
        EXPECT_EQ(Write(bad[0], one.size), one.result) << one.name;
        const AM_SAMPLE2_PROPERTIES now = Read();
        // The good fields of a refused record, such as stream 4 and length 60, must not have been
        // taken either.
        EXPECT_TRUE(now.dwSampleFlags == 0 && now.lActual == 100 && now.dwStreamId == 0 && !now.pMediaType)
            << one.name;
    }
    // 3 bytes don't even cover cbData, which takes 4. That isn't an error, but nothing changes.
    EXPECT_EQ(Write(good, 3), S_OK);  // tells nothing
    EXPECT_EQ(Read().dwStreamId, 0u);

    EXPECT_EQ(Write(good), S_OK);
    type.cbFormat = 0;  // the sample has a copy
    const AM_SAMPLE2_PROPERTIES now = Read();
    EXPECT_EQ(now.dwSampleFlags, good.dwSampleFlags);
    EXPECT_EQ(now.dwTypeSpecificFlags, 3u);
    EXPECT_EQ(now.lActual, 60);
    EXPECT_EQ(now.tStart, 11);
    EXPECT_EQ(now.tStop, 12);
    EXPECT_EQ(now.dwStreamId, 4u);
    AM_MEDIA_TYPE* found = nullptr;
    ASSERT_EQ(sample->GetMediaType(&found), S_OK);
    EXPECT_EQ(found->cbFormat, sizeof(block));
    // GetMediaType gives the caller a copy of its own, which has to be freed with its format
    // block.
    DeleteMediaType(found);

    // A short record leaves the rest as it was, the type too.
    AM_SAMPLE2_PROPERTIES part{};
    // The 12 bytes include the flags, which are 0, so the sync point and both times are gone. The
    // flag for a changed type stays because the type does, and lActual lies beyond the part and
    // stays 60.
    part.cbData = 12;
    EXPECT_EQ(Write(part), S_OK);
    EXPECT_EQ(Read().dwSampleFlags, AM_SAMPLE_TYPECHANGED);
    EXPECT_EQ(Read().lActual, 60);
    // Taking the type away also clears its flag, the last one that was left.
    EXPECT_EQ(sample->SetMediaType(nullptr), S_OK);
    EXPECT_EQ(sample->GetMediaType(&found), S_FALSE);
    EXPECT_EQ(Read().dwSampleFlags, 0u);
}

}  // namespace
}  // namespace kivtest
