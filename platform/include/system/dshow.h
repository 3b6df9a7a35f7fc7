/*
 * Declares the part of DirectShow that finds capture devices, builds graphs and passes samples
 * between filters. A device enumerator gives monikers for the filters, which join a graph and are
 * connected pin to pin. Two pins first agree on a media type and an allocator; then the output pin
 * takes buffers from the allocator, fills them and hands them to the input pin's Receive.
 * IMediaControl starts and stops the whole, while filters report events through IMediaEventSink
 * that the program fetches from IMediaEvent. Many methods answer a question with S_OK or S_FALSE,
 * which both pass SUCCEEDED.
 */
#pragma once

// Graphs of filters that media flow through. Interfaces that somebody here implements have all their methods,
// the others those that are called.

#include "olectl.h"

using REFERENCE_TIME = LONGLONG;  // in 100 ns
using OAEVENT = LONG_PTR;
using OAHWND = LONG_PTR;

// A success: the sample has a start time but no end.
constexpr HRESULT VFW_S_NO_STOP_TIME = 0x00040270;
constexpr HRESULT VFW_E_INVALIDMEDIATYPE = static_cast<HRESULT>(0x80040200);
constexpr HRESULT VFW_E_ALREADY_CONNECTED = static_cast<HRESULT>(0x80040204);
constexpr HRESULT VFW_E_NO_ACCEPTABLE_TYPES = static_cast<HRESULT>(0x80040207);
constexpr HRESULT VFW_E_INVALID_DIRECTION = static_cast<HRESULT>(0x80040208);
constexpr HRESULT VFW_E_NOT_CONNECTED = static_cast<HRESULT>(0x80040209);
constexpr HRESULT VFW_E_NO_ALLOCATOR = static_cast<HRESULT>(0x8004020A);
constexpr HRESULT VFW_E_BUFFER_OVERFLOW = static_cast<HRESULT>(0x8004020D);
constexpr HRESULT VFW_E_BADALIGN = static_cast<HRESULT>(0x8004020E);
constexpr HRESULT VFW_E_ALREADY_COMMITTED = static_cast<HRESULT>(0x8004020F);
constexpr HRESULT VFW_E_BUFFERS_OUTSTANDING = static_cast<HRESULT>(0x80040210);
// What GetBuffer gives before Commit and after Decommit; for a streaming thread this is the sign
// to stop.
constexpr HRESULT VFW_E_NOT_COMMITTED = static_cast<HRESULT>(0x80040211);
constexpr HRESULT VFW_E_SIZENOTSET = static_cast<HRESULT>(0x80040212);
constexpr HRESULT VFW_E_NOT_FOUND = static_cast<HRESULT>(0x80040216);
constexpr HRESULT VFW_E_CANNOT_CONNECT = static_cast<HRESULT>(0x80040217);
constexpr HRESULT VFW_E_NOT_STOPPED = static_cast<HRESULT>(0x80040224);
constexpr HRESULT VFW_E_WRONG_STATE = static_cast<HRESULT>(0x80040227);
constexpr HRESULT VFW_E_START_TIME_AFTER_END = static_cast<HRESULT>(0x80040228);
constexpr HRESULT VFW_E_TYPE_NOT_ACCEPTED = static_cast<HRESULT>(0x8004022A);
// With AM_GBF_NOWAIT it means that no buffer is free at the moment.
constexpr HRESULT VFW_E_TIMEOUT = static_cast<HRESULT>(0x8004022E);
constexpr HRESULT VFW_E_SAMPLE_TIME_NOT_SET = static_cast<HRESULT>(0x80040249);
constexpr HRESULT VFW_E_MEDIA_TIME_NOT_SET = static_cast<HRESULT>(0x80040251);
constexpr HRESULT VFW_E_NOT_IN_GRAPH = static_cast<HRESULT>(0x8004025F);
constexpr HRESULT VFW_E_NO_TRANSPORT = static_cast<HRESULT>(0x80040266);

// In a media type it means that this part is left open.
inline constexpr GUID GUID_NULL{};
// Types made from four letters differ in the first field alone, which holds the letters with the
// first in the lowest byte; the rest is the same for all of them.
inline constexpr GUID MEDIATYPE_Video{0x73646976, 0, 0x10, {0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71}};
inline constexpr GUID MEDIATYPE_Interleaved{0x73766169, 0, 0x10, {0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71}};
// 0x59, 0x56, 0x31, 0x32 from the lowest byte up are the letters Y, V, 1, 2. YV12 has three
// planes, with V before U; NV12 has two, the second with U and V in turns.
inline constexpr GUID MEDIASUBTYPE_YV12{0x32315659, 0, 0x10, {0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71}};
inline constexpr GUID MEDIASUBTYPE_NV12{0x3231564E, 0, 0x10, {0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71}};
inline constexpr GUID MEDIASUBTYPE_YUY2{0x32595559, 0, 0x10, {0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71}};
inline constexpr GUID MEDIASUBTYPE_UYVY{0x59565955, 0, 0x10, {0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71}};
inline constexpr GUID MEDIASUBTYPE_MJPG{0x47504A4D, 0, 0x10, {0x80, 0, 0, 0xAA, 0, 0x38, 0x9B, 0x71}};
inline constexpr GUID MEDIASUBTYPE_RGB24{
    0xE436EB7D, 0x524F, 0x11CE, {0x9F, 0x53, 0x00, 0x20, 0xAF, 0x0B, 0xA7, 0x70}};
// The format block is a VIDEOINFOHEADER. Before casting, check the type, that cbFormat is at least
// 88 and that pbFormat isn't null.
inline constexpr GUID FORMAT_VideoInfo{
    0x05589F80, 0xC356, 0x11CE, {0xBF, 0x01, 0x00, 0xAA, 0x00, 0x55, 0x59, 0x5A}};
// Has a longer header, in which bmiHeader lies elsewhere, so the block can't be read as a
// VIDEOINFOHEADER.
inline constexpr GUID FORMAT_VideoInfo2{
    0xF72A76A0, 0xEB0A, 0x11D0, {0xAC, 0xE4, 0x00, 0x00, 0xC0, 0xCC, 0x16, 0xBA}};
inline constexpr GUID PIN_CATEGORY_CAPTURE{
    0xFB6C4281, 0x0353, 0x11D1, {0x90, 0x5F, 0x00, 0x00, 0xC0, 0xCC, 0x16, 0xBA}};
inline constexpr GUID PIN_CATEGORY_ANALOGVIDEOIN{
    0xFB6C4283, 0x0353, 0x11D1, {0x90, 0x5F, 0x00, 0x00, 0xC0, 0xCC, 0x16, 0xBA}};
// The property set by which a pin tells its category through IKsPropertySet::Get.
inline constexpr GUID AMPROPSETID_Pin{
    0x9B00F101, 0x1567, 0x11D1, {0xB3, 0xF1, 0x00, 0xAA, 0x00, 0x37, 0x61, 0xC5}};
// Goes to ICreateDevEnum::CreateClassEnumerator to list cameras and capture cards.
inline constexpr CLSID CLSID_VideoInputDeviceCategory{
    0x860BB310, 0x5D01, 0x11D0, {0xBD, 0x3B, 0x00, 0xA0, 0xC9, 0x11, 0xCE, 0x86}};
inline constexpr CLSID CLSID_SystemDeviceEnum{
    0x62BE5D10, 0x60EB, 0x11D0, {0xBD, 0x3B, 0x00, 0xA0, 0xC9, 0x11, 0xCE, 0x86}};
inline constexpr CLSID CLSID_FilterGraph{
    0xE436EBB3, 0x524F, 0x11CE, {0x9F, 0x53, 0x00, 0x20, 0xAF, 0x0B, 0xA7, 0x70}};
inline constexpr CLSID CLSID_CaptureGraphBuilder2{
    0xBF87B6E1, 0x8C27, 0x11D0, {0xB3, 0xF0, 0x00, 0xAA, 0x00, 0x37, 0x61, 0xC5}};

// A media type and, behind it, a block whose layout the format type names.
struct AM_MEDIA_TYPE {
    // The record owns pbFormat, memory from CoTaskMemAlloc, and a reference in pUnk if that isn't
    // null. Copying the record alone makes two owners: a real copy needs a block of its own and an
    // AddRef.
    GUID majortype;
    GUID subtype;
    BOOL bFixedSizeSamples;
    BOOL bTemporalCompression;
    ULONG lSampleSize;
    GUID formattype;
    IUnknown* pUnk;
    ULONG cbFormat;
    BYTE* pbFormat;
};
// Holds for 8 byte pointers: formattype ends at 60 and cbFormat at 76, with 4 bytes of padding
// after each.
static_assert(sizeof(AM_MEDIA_TYPE) == 88);
struct VIDEOINFOHEADER {
    RECT rcSource;
    RECT rcTarget;
    DWORD dwBitRate;
    DWORD dwBitErrorRate;
    // In units of 100 ns: 25 frames a second are 10,000,000 / 25 = 400,000. It may be 0, so check
    // before dividing by it.
    REFERENCE_TIME AvgTimePerFrame;
    // For RGB a positive biHeight means that the lowest row comes first in memory, a negative one
    // the topmost.
    BITMAPINFOHEADER bmiHeader;
};
static_assert(sizeof(VIDEOINFOHEADER) == 88);

// Describes a range of sizes rather than one: from MinOutputSize to MaxOutputSize in steps of the
// granularity. Widths from 160 to 640 in steps of 160 are 160, 320, 480 and 640. A granularity of
// 0 would keep a loop over them from ending.
struct VIDEO_STREAM_CONFIG_CAPS {
    GUID guid;
    ULONG VideoStandard;
    SIZE InputSize;
    SIZE MinCroppingSize;
    SIZE MaxCroppingSize;
    int CropGranularityX;
    int CropGranularityY;
    int CropAlignX;
    int CropAlignY;
    SIZE MinOutputSize;
    SIZE MaxOutputSize;
    int OutputGranularityX;
    int OutputGranularityY;
    int StretchTapsX;
    int StretchTapsY;
    int ShrinkTapsX;
    int ShrinkTapsY;
    // The shortest interval is the highest frame rate: 333,333 stands for about 30 frames a
    // second.
    LONGLONG MinFrameInterval;
    LONGLONG MaxFrameInterval;
    LONG MinBitsPerSecond;
    LONG MaxBitsPerSecond;
};
static_assert(sizeof(VIDEO_STREAM_CONFIG_CAPS) == 128);

// cbPrefix bytes lie in front of the address that a sample gives and aren't counted in cbBuffer.
// An alignment of 1 asks for nothing special; 0 isn't valid.
struct ALLOCATOR_PROPERTIES {
    LONG cBuffers;
    LONG cbBuffer;
    LONG cbAlign;
    LONG cbPrefix;
};
static_assert(sizeof(ALLOCATOR_PROPERTIES) == 16);

constexpr DWORD AM_SAMPLE_SPLICEPOINT = 0x1;
constexpr DWORD AM_SAMPLE_PREROLL = 0x2;
constexpr DWORD AM_SAMPLE_DATADISCONTINUITY = 0x4;
constexpr DWORD AM_SAMPLE_TYPECHANGED = 0x8;
// The start time counts only with this flag, and the end only with AM_SAMPLE_STOPVALID as well; a
// sample with both has 0x110.
constexpr DWORD AM_SAMPLE_TIMEVALID = 0x10;
constexpr DWORD AM_SAMPLE_STOPVALID = 0x100;
// cbData says how many bytes of the record count. lActual is the data in use and cbBuffer the room
// there is.
struct AM_SAMPLE2_PROPERTIES {
    DWORD cbData;
    DWORD dwTypeSpecificFlags;
    DWORD dwSampleFlags;
    LONG lActual;
    REFERENCE_TIME tStart;
    REFERENCE_TIME tStop;
    DWORD dwStreamId;
    AM_MEDIA_TYPE* pMediaType;
    BYTE* pbBuffer;
    LONG cbBuffer;
};
static_assert(sizeof(AM_SAMPLE2_PROPERTIES) == 64);

struct IMediaSample : IUnknown {
    virtual HRESULT GetPointer(BYTE** buffer) = 0;
    // The size of the buffer, whereas GetActualDataLength gives how much of it is filled. Readers
    // must go by the latter.
    virtual LONG GetSize() = 0;
    virtual HRESULT GetTime(REFERENCE_TIME* start, REFERENCE_TIME* end) = 0;
    // Null pointers take the times away again, after which GetTime gives
    // VFW_E_SAMPLE_TIME_NOT_SET.
    virtual HRESULT SetTime(REFERENCE_TIME* start, REFERENCE_TIME* end) = 0;
    // Answers S_OK or S_FALSE, as do IsPreroll and IsDiscontinuity. Compare with S_OK: SUCCEEDED
    // is true for both.
    virtual HRESULT IsSyncPoint() = 0;
    virtual HRESULT SetSyncPoint(BOOL is_sync_point) = 0;
    virtual HRESULT IsPreroll() = 0;
    virtual HRESULT SetPreroll(BOOL is_preroll) = 0;
    virtual LONG GetActualDataLength() = 0;
    virtual HRESULT SetActualDataLength(LONG length) = 0;
    // S_FALSE and null mean that the type is the same as before. Otherwise the caller gets a copy
    // that it must free with its format block.
    virtual HRESULT GetMediaType(AM_MEDIA_TYPE** type) = 0;
    virtual HRESULT SetMediaType(AM_MEDIA_TYPE* type) = 0;
    virtual HRESULT IsDiscontinuity() = 0;
    virtual HRESULT SetDiscontinuity(BOOL is_discontinuity) = 0;
    // Media times are positions in the stream, such as frame numbers, and independent of the times
    // that GetTime gives.
    virtual HRESULT GetMediaTime(LONGLONG* start, LONGLONG* end) = 0;
    virtual HRESULT SetMediaTime(LONGLONG* start, LONGLONG* end) = 0;

protected:
    ~IMediaSample() = default;
};
inline constexpr IID IID_IMediaSample{
    0x56A8689A, 0x0AD4, 0x11CE, {0xB0, 0x3A, 0x00, 0x20, 0xAF, 0x0B, 0xA7, 0x70}};

struct IMediaSample2 : IMediaSample {
    // Fills in no more than `size` bytes, so a caller may ask for the first fields alone.
    virtual HRESULT GetProperties(DWORD size, BYTE* properties) = 0;
    virtual HRESULT SetProperties(DWORD size, const BYTE* properties) = 0;

protected:
    ~IMediaSample2() = default;
};
inline constexpr IID IID_IMediaSample2{
    0x36B73884, 0xC2C8, 0x11CF, {0x8B, 0x46, 0x00, 0x80, 0x5F, 0x6C, 0xEF, 0x60}};

constexpr DWORD AM_GBF_NOWAIT = 4;
// The order is SetProperties, Commit, GetBuffer as often as needed, Decommit. Properties can't be
// changed while it is committed or buffers are still out.
struct IMemAllocator : IUnknown {
    // `actual` may differ from the request, so go on with what it says.
    virtual HRESULT SetProperties(ALLOCATOR_PROPERTIES* request, ALLOCATOR_PROPERTIES* actual) = 0;
    virtual HRESULT GetProperties(ALLOCATOR_PROPERTIES* properties) = 0;
    virtual HRESULT Commit() = 0;
    // Wakes threads that wait in GetBuffer, which then fails. Buffers still in use stay valid, and
    // the memory can go only when the last of them is back.
    virtual HRESULT Decommit() = 0;
    // Waits for a free buffer unless AM_GBF_NOWAIT is set. The sample comes with a reference, and
    // releasing the last one brings it back to the allocator.
    virtual HRESULT GetBuffer(IMediaSample** buffer, REFERENCE_TIME* start, REFERENCE_TIME* end,
                              DWORD flags) = 0;
    // Called by the sample when its last reference goes, not by those who use it.
    virtual HRESULT ReleaseBuffer(IMediaSample* buffer) = 0;

protected:
    ~IMemAllocator() = default;
};
inline constexpr IID IID_IMemAllocator{
    0x56A8689C, 0x0AD4, 0x11CE, {0xB0, 0x3A, 0x00, 0x20, 0xAF, 0x0B, 0xA7, 0x70}};

struct IMemAllocatorNotifyCallbackTemp : IUnknown {
    virtual HRESULT NotifyRelease() = 0;

protected:
    ~IMemAllocatorNotifyCallbackTemp() = default;
};
struct IMemAllocatorCallbackTemp : IMemAllocator {
    // The object given here is told whenever a buffer comes back; null ends that.
    virtual HRESULT SetNotify(IMemAllocatorNotifyCallbackTemp* notify) = 0;
    virtual HRESULT GetFreeCount(LONG* count) = 0;

protected:
    ~IMemAllocatorCallbackTemp() = default;
};
inline constexpr IID IID_IMemAllocatorCallbackTemp{
    0x379A0CF0, 0xC1DE, 0x11D2, {0xAB, 0xF5, 0x00, 0xA0, 0xC9, 0x05, 0xF3, 0x75}};

struct IMemInputPin : IUnknown {
    virtual HRESULT GetAllocator(IMemAllocator** allocator) = 0;
    // The output pin has the last word on the allocator. With read_only set, the input pin must
    // not change the buffers, because others may read them too.
    virtual HRESULT NotifyAllocator(IMemAllocator* allocator, BOOL read_only) = 0;
    virtual HRESULT GetAllocatorRequirements(ALLOCATOR_PROPERTIES* properties) = 0;
    // The sample is lent for the call: whoever keeps it longer needs an AddRef. S_FALSE means that
    // no more samples are wanted, for example during a flush.
    virtual HRESULT Receive(IMediaSample* sample) = 0;
    // `processed` tells how many were taken, which counts when it stops early.
    virtual HRESULT ReceiveMultiple(IMediaSample** samples, LONG count, LONG* processed) = 0;
    // S_FALSE promises that Receive won't block; S_OK means that it might.
    virtual HRESULT ReceiveCanBlock() = 0;

protected:
    ~IMemInputPin() = default;
};
inline constexpr IID IID_IMemInputPin{
    0x56A8689D, 0x0AD4, 0x11CE, {0xB0, 0x3A, 0x00, 0x20, 0xAF, 0x0B, 0xA7, 0x70}};

struct IEnumMediaTypes : IUnknown {
    // S_OK only if all `count` were delivered; S_FALSE at the end. `fetched` may be null only for
    // a count of 1. Each type belongs to the caller, who frees the record and its format block.
    virtual HRESULT Next(ULONG count, AM_MEDIA_TYPE** types, ULONG* fetched) = 0;
    virtual HRESULT Skip(ULONG count) = 0;
    virtual HRESULT Reset() = 0;
    // The copy starts at the place that the original has reached.
    virtual HRESULT Clone(IEnumMediaTypes** copy) = 0;

protected:
    ~IEnumMediaTypes() = default;
};
inline constexpr IID IID_IEnumMediaTypes{
    0x89C31040, 0x846B, 0x11CE, {0x97, 0xD3, 0x00, 0xAA, 0x00, 0x55, 0x59, 0x5A}};

enum PIN_DIRECTION { PINDIR_INPUT, PINDIR_OUTPUT };
struct IBaseFilter;
struct PIN_INFO {
    IBaseFilter* pFilter;  // with a reference
    PIN_DIRECTION dir;
    // With the closing zero, so longer names must be cut to 127 characters.
    WCHAR achName[128];
};
struct IPin : IUnknown {
    // Called on the output pin, which then calls ReceiveConnection on the input pin. The type may
    // be null or have parts left open with GUID_NULL.
    virtual HRESULT Connect(IPin* receiver, const AM_MEDIA_TYPE* type) = 0;
    virtual HRESULT ReceiveConnection(IPin* connector, const AM_MEDIA_TYPE* type) = 0;
    // Undoes just this pin's side; the other pin needs a call of its own. The filter must be
    // stopped, else VFW_E_NOT_STOPPED.
    virtual HRESULT Disconnect() = 0;
    virtual HRESULT ConnectedTo(IPin** pin) = 0;
    // Fills the caller's record, but with a format block that the caller has to free.
    virtual HRESULT ConnectionMediaType(AM_MEDIA_TYPE* type) = 0;
    virtual HRESULT QueryPinInfo(PIN_INFO* info) = 0;
    virtual HRESULT QueryDirection(PIN_DIRECTION* direction) = 0;
    // IBaseFilter::FindPin takes this id back. The string is freed by the caller with
    // CoTaskMemFree.
    virtual HRESULT QueryId(LPWSTR* id) = 0;
    // S_FALSE is a no, so test for S_OK.
    virtual HRESULT QueryAccept(const AM_MEDIA_TYPE* type) = 0;
    virtual HRESULT EnumMediaTypes(IEnumMediaTypes** types) = 0;
    // E_NOTIMPL is a regular answer: each input pin leads to all output pins.
    virtual HRESULT QueryInternalConnections(IPin** pins, ULONG* count) = 0;
    // Comes in order with the samples, after the last of them.
    virtual HRESULT EndOfStream() = 0;
    // Comes from another thread than the samples do. From here to EndFlush Receive turns samples
    // away, and a thread that waits inside it must be set free, or the flush would hang.
    virtual HRESULT BeginFlush() = 0;
    virtual HRESULT EndFlush() = 0;
    // Times of the samples that follow are counted from `start`.
    virtual HRESULT NewSegment(REFERENCE_TIME start, REFERENCE_TIME stop, double rate) = 0;

protected:
    ~IPin() = default;
};
inline constexpr IID IID_IPin{0x56A86891, 0x0AD4, 0x11CE, {0xB0, 0x3A, 0x00, 0x20, 0xAF, 0x0B, 0xA7, 0x70}};

struct IEnumPins : IUnknown {
    virtual HRESULT Next(ULONG count, IPin** pins, ULONG* fetched) = 0;
    virtual HRESULT Skip(ULONG count) = 0;
    virtual HRESULT Reset() = 0;
    virtual HRESULT Clone(IEnumPins** copy) = 0;

protected:
    ~IEnumPins() = default;
};
inline constexpr IID IID_IEnumPins{
    0x56A86892, 0x0AD4, 0x11CE, {0xB0, 0x3A, 0x00, 0x20, 0xAF, 0x0B, 0xA7, 0x70}};

struct IReferenceClock : IUnknown {
    virtual HRESULT GetTime(REFERENCE_TIME* time) = 0;

protected:
    ~IReferenceClock() = default;
};

enum FILTER_STATE { State_Stopped, State_Paused, State_Running };
// A filter goes from stopped to running by way of paused, where it already has its resources and
// may receive samples.
struct IMediaFilter : IPersist {
    virtual HRESULT Stop() = 0;
    virtual HRESULT Pause() = 0;
    // The clock's time at which stream time is 0: with a start of 5,000,000 a sample of time
    // 400,000 is due at 5,400,000.
    virtual HRESULT Run(REFERENCE_TIME start) = 0;
    virtual HRESULT GetState(DWORD milliseconds, FILTER_STATE* state) = 0;
    // A null clock is allowed; samples then needn't wait for their times.
    virtual HRESULT SetSyncSource(IReferenceClock* clock) = 0;
    virtual HRESULT GetSyncSource(IReferenceClock** clock) = 0;

protected:
    ~IMediaFilter() = default;
};
inline constexpr IID IID_IMediaFilter{
    0x56A86899, 0x0AD4, 0x11CE, {0xB0, 0x3A, 0x00, 0x20, 0xAF, 0x0B, 0xA7, 0x70}};

struct IFilterGraph;
struct FILTER_INFO {
    WCHAR achName[128];
    IFilterGraph* pGraph;  // with a reference
};
struct IBaseFilter : IMediaFilter {
    virtual HRESULT EnumPins(IEnumPins** pins) = 0;
    virtual HRESULT FindPin(LPCWSTR id, IPin** pin) = 0;
    virtual HRESULT QueryFilterInfo(FILTER_INFO* info) = 0;
    // The filter keeps the graph without a reference: the graph already holds one on the filter,
    // and a circle would keep both alive for ever. A null graph means that the filter leaves.
    virtual HRESULT JoinFilterGraph(IFilterGraph* graph, LPCWSTR name) = 0;
    virtual HRESULT QueryVendorInfo(LPWSTR* info) = 0;

protected:
    ~IBaseFilter() = default;
};
inline constexpr IID IID_IBaseFilter{
    0x56A86895, 0x0AD4, 0x11CE, {0xB0, 0x3A, 0x00, 0x20, 0xAF, 0x0B, 0xA7, 0x70}};

struct IEnumFilters : IUnknown {
    // Each filter comes with a reference. If the graph changes meanwhile, the enumeration fails
    // until Reset.
    virtual HRESULT Next(ULONG count, IBaseFilter** filters, ULONG* fetched) = 0;
    virtual HRESULT Skip(ULONG count) = 0;
    virtual HRESULT Reset() = 0;
    virtual HRESULT Clone(IEnumFilters** copy) = 0;

protected:
    ~IEnumFilters() = default;
};
inline constexpr IID IID_IEnumFilters{
    0x56A86893, 0x0AD4, 0x11CE, {0xB0, 0x3A, 0x00, 0x20, 0xAF, 0x0B, 0xA7, 0x70}};

struct IFilterGraph : IUnknown {
    virtual HRESULT AddFilter(IBaseFilter* filter, LPCWSTR name) = 0;
    virtual HRESULT RemoveFilter(IBaseFilter* filter) = 0;
    virtual HRESULT EnumFilters(IEnumFilters** filters) = 0;
    // Disconnects this pin alone, so a connection takes two calls, one for each end.
    virtual HRESULT Disconnect(IPin* pin) = 0;

protected:
    ~IFilterGraph() = default;
};
inline constexpr IID IID_IFilterGraph{
    0x56A8689F, 0x0AD4, 0x11CE, {0xB0, 0x3A, 0x00, 0x20, 0xAF, 0x0B, 0xA7, 0x70}};

struct IGraphBuilder : IFilterGraph {
protected:
    ~IGraphBuilder() = default;
};
inline constexpr IID IID_IGraphBuilder{
    0x56A868A9, 0x0AD4, 0x11CE, {0xB0, 0x3A, 0x00, 0x20, 0xAF, 0x0B, 0xA7, 0x70}};

// SetFiltergraph comes before the others, so that streams are built in the program's own graph.
struct ICaptureGraphBuilder2 : IUnknown {
    virtual HRESULT SetFiltergraph(IGraphBuilder* graph) = 0;
    virtual HRESULT FindInterface(const GUID* category, const GUID* type, IBaseFilter* filter, REFIID id,
                                  void** out) = 0;
    // Connects from the source's pin through the intermediate filter, which may be null, to the
    // sink, adding filters in between where types don't fit.
    virtual HRESULT RenderStream(const GUID* category, const GUID* type, IUnknown* source,
                                 IBaseFilter* intermediate, IBaseFilter* sink) = 0;
    // With `unconnected` set, pins already in use are passed over. The index counts matching pins
    // from 0.
    virtual HRESULT FindPin(IUnknown* source, PIN_DIRECTION direction, const GUID* category, const GUID* type,
                            BOOL unconnected, int index, IPin** pin) = 0;

protected:
    ~ICaptureGraphBuilder2() = default;
};
inline constexpr IID IID_ICaptureGraphBuilder2{
    0x93E5A4E0, 0x2D50, 0x11D2, {0xAB, 0xFA, 0x00, 0xA0, 0xC9, 0xC6, 0xE3, 0x8D}};

struct IMediaControl : IUnknown {
    // May return S_FALSE while filters are still on their way to running.
    virtual HRESULT Run() = 0;
    virtual HRESULT Stop() = 0;  // returns when no filter is working any more

protected:
    ~IMediaControl() = default;
};
inline constexpr IID IID_IMediaControl{
    0x56A868B1, 0x0AD4, 0x11CE, {0xB0, 0x3A, 0x00, 0x20, 0xAF, 0x0B, 0xA7, 0x70}};

constexpr LONG EC_COMPLETE = 0x01;
constexpr LONG EC_USERABORT = 0x02;
constexpr LONG EC_ERRORABORT = 0x03;
constexpr LONG EC_BUFFERING_DATA = 0x11;
constexpr LONG EC_DEVICE_LOST = 0x1F;  // the device, with a reference; 0 removed, 1 there again
struct IMediaEvent : IUnknown {
    // The parameters may own references or strings, depending on the code, so each event that is
    // fetched must go to FreeEventParams.
    virtual HRESULT GetEvent(LONG* code, LONG_PTR* first, LONG_PTR* second, LONG milliseconds) = 0;
    virtual HRESULT FreeEventParams(LONG code, LONG_PTR first, LONG_PTR second) = 0;

protected:
    ~IMediaEvent() = default;
};
struct IMediaEventEx : IMediaEvent {
    // The message only says that there are events. Fetch with a timeout of 0 until GetEvent fails,
    // as one message may stand for several. Window 0 ends it, which is needed before the window
    // goes away.
    virtual HRESULT SetNotifyWindow(OAHWND window, LONG message, LONG_PTR data) = 0;

protected:
    ~IMediaEventEx() = default;
};
inline constexpr IID IID_IMediaEventEx{
    0x56A868C0, 0x0AD4, 0x11CE, {0xB0, 0x3A, 0x00, 0x20, 0xAF, 0x0B, 0xA7, 0x70}};

// Where filters report what happens; it takes over what the parameters own.
struct IMediaEventSink : IUnknown {
    virtual HRESULT Notify(LONG code, LONG_PTR first, LONG_PTR second) = 0;

protected:
    ~IMediaEventSink() = default;
};
inline constexpr IID IID_IMediaEventSink{
    0x56A868A2, 0x0AD4, 0x11CE, {0xB0, 0x3A, 0x00, 0x20, 0xAF, 0x0B, 0xA7, 0x70}};

struct ICreateDevEnum : IUnknown {
    // With no device in the category it gives S_FALSE and a null enumerator, so compare with S_OK
    // before using it.
    virtual HRESULT CreateClassEnumerator(REFCLSID category, IEnumMoniker** monikers, DWORD flags) = 0;

protected:
    ~ICreateDevEnum() = default;
};
inline constexpr IID IID_ICreateDevEnum{
    0x29840822, 0x5B84, 0x11D0, {0xBD, 0x3B, 0x00, 0xA0, 0xC9, 0x11, 0xCE, 0x86}};

// What a capture pin can deliver, and what it does.
struct IAMStreamConfig : IUnknown {
    virtual HRESULT SetFormat(AM_MEDIA_TYPE* type) = 0;
    virtual HRESULT GetFormat(AM_MEDIA_TYPE** type) = 0;
    // `size` is what GetStreamCaps writes to its buffer: 128 for VIDEO_STREAM_CONFIG_CAPS. Check
    // it first, as a larger record would overrun the caller's.
    virtual HRESULT GetNumberOfCapabilities(int* count, int* size) = 0;
    // Indices run from 0 to count - 1. The type belongs to the caller and can be changed and given
    // to SetFormat.
    virtual HRESULT GetStreamCaps(int index, AM_MEDIA_TYPE** type, BYTE* capabilities) = 0;

protected:
    ~IAMStreamConfig() = default;
};
inline constexpr IID IID_IAMStreamConfig{
    0xC6E13340, 0x30AC, 0x11D0, {0xA1, 0x8C, 0x00, 0xA0, 0xC9, 0x11, 0x89, 0x56}};

struct IAMCameraControl : IUnknown {
    virtual HRESULT Get(LONG property, LONG* value, LONG* flags) = 0;

protected:
    ~IAMCameraControl() = default;
};
inline constexpr IID IID_IAMCameraControl{
    0xC6E13370, 0x30AC, 0x11D0, {0xA1, 0x8C, 0x00, 0xA0, 0xC9, 0x11, 0x89, 0x56}};

// The inputs and outputs of a capture card and which leads to which.
struct IAMCrossbar : IUnknown {
    // Outputs come first, here as in Route and CanRoute.
    virtual HRESULT get_PinCounts(LONG* outputs, LONG* inputs) = 0;
    // S_FALSE means that this input can't lead to this output.
    virtual HRESULT CanRoute(LONG output, LONG input) = 0;
    virtual HRESULT Route(LONG output, LONG input) = 0;
    virtual HRESULT get_IsRoutedTo(LONG output, LONG* input) = 0;
    // `related` is the pin that goes along with this one, such as the sound that belongs to a
    // picture.
    virtual HRESULT get_CrossbarPinInfo(BOOL is_input, LONG index, LONG* related, LONG* physical_type) = 0;

protected:
    ~IAMCrossbar() = default;
};
inline constexpr IID IID_IAMCrossbar{
    0xC6E13380, 0x30AC, 0x11D0, {0xA1, 0x8C, 0x00, 0xA0, 0xC9, 0x11, 0x89, 0x56}};

struct IKsPropertySet : IUnknown {
    virtual HRESULT Set(REFGUID set, DWORD id, LPVOID instance, DWORD instance_size, LPVOID data,
                        DWORD size) = 0;
    // `returned` gives the number of bytes written, which may be less than `size`.
    virtual HRESULT Get(REFGUID set, DWORD id, LPVOID instance, DWORD instance_size, LPVOID data, DWORD size,
                        DWORD* returned) = 0;
    virtual HRESULT QuerySupported(REFGUID set, DWORD id, DWORD* support) = 0;

protected:
    ~IKsPropertySet() = default;
};
inline constexpr IID IID_IKsPropertySet{
    0x31EFAC30, 0x515C, 0x11D0, {0xA9, 0xAA, 0x00, 0xAA, 0x00, 0x61, 0xBE, 0x93}};

// Only asked for, to tell kinds of devices apart.
inline constexpr IID IID_IAMExtTransport{
    0xA03CD5F0, 0x3045, 0x11CF, {0x8C, 0x44, 0x00, 0xAA, 0x00, 0x6B, 0x68, 0x14}};
// Asking means QueryInterface: success alone is the answer, but it brings a reference that must be
// released.
inline constexpr IID IID_IAMAnalogVideoDecoder{
    0xC6E13350, 0x30AC, 0x11D0, {0xA1, 0x8C, 0x00, 0xA0, 0xC9, 0x11, 0x89, 0x56}};
inline constexpr IID IID_IAMVfwCaptureDialogs{
    0xD8D715A0, 0x6E5E, 0x11D0, {0xB3, 0xF0, 0x00, 0xAA, 0x00, 0x37, 0x61, 0xC5}};
inline constexpr IID IID_IAMAudioInputMixer{
    0x54C39221, 0x8380, 0x11D0, {0xB3, 0xF0, 0x00, 0xAA, 0x00, 0x37, 0x61, 0xC5}};
