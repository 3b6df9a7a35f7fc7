/*
 * Supplies the common part of DirectShow filters, so that a derived class adds little beyond its
 * pins and its work on samples. Pins settle a media type when they connect, and an output pin also
 * needs an allocator and the receiver's IMemInputPin. Samples then go from one filter's output pin
 * to Receive of the next filter's input pin; the in-place and renderer pins keep a typed pointer
 * to their filter, whose own Receive leads to Transform or DoRenderSample. Filters and pins keep
 * bare pointers to a lock they do not own, so it must outlive their use of it.
 */
#pragma once

// The base classes for filters of one's own. They are not part of the operating system but of its development
// kit: platform/strmbase has those that are used, for every system.

#include <dshow.h>
#include <dvdmedia.h>

#include <atomic>
#include <memory>
#include <mutex>

// Recursive.
class CCritSec {
public:
    CCritSec() { InitializeCriticalSection(&m_CritSec); }
    // Windows ties a critical section to its address, so one that was copied or moved could not be
    // used.
    CCritSec(const CCritSec&) = delete;
    CCritSec& operator=(const CCritSec&) = delete;
    ~CCritSec() { DeleteCriticalSection(&m_CritSec); }
    // Each Lock needs an Unlock from the same thread: after two Locks the section stays taken
    // until the second Unlock.
    void Lock() { EnterCriticalSection(&m_CritSec); }
    void Unlock() { LeaveCriticalSection(&m_CritSec); }

private:
    CRITICAL_SECTION m_CritSec;
};
// Holds the section until the end of the scope, on early returns and exceptions too. The pointer
// must not be null, and the object needs a name: a temporary would unlock at the end of its own
// statement.
class CAutoLock {
public:
    explicit CAutoLock(CCritSec* section) : m_pLock(section) { m_pLock->Lock(); }
    CAutoLock(const CAutoLock&) = delete;
    CAutoLock& operator=(const CAutoLock&) = delete;
    ~CAutoLock() { m_pLock->Unlock(); }

private:
    CCritSec* const m_pLock;
};

// Media types with a format block of their own. Null may be deleted.
HRESULT CopyMediaType(AM_MEDIA_TYPE* target, const AM_MEDIA_TYPE* source);
void FreeMediaType(AM_MEDIA_TYPE& type);  // the block, not the record
AM_MEDIA_TYPE* CreateMediaType(const AM_MEDIA_TYPE* source);
// For records from CreateMediaType. A CMediaType must not be passed, since its destructor frees
// the format block itself.
void DeleteMediaType(AM_MEDIA_TYPE* type);

// Owns its format block. It adds neither fields nor virtual functions, so its address can go
// wherever an AM_MEDIA_TYPE pointer is wanted.
class CMediaType : public AM_MEDIA_TYPE {
public:
    // Zeroes the whole record, so an unused type has a null format pointer when the destructor
    // runs.
    CMediaType() : AM_MEDIA_TYPE{} {}
    CMediaType(const AM_MEDIA_TYPE& other) : CMediaType() { CopyMediaType(this, &other); }
    // The cast selects the constructor above; without it this one would delegate to itself. An
    // implicit copy would share pbFormat, and two destructors would free one block.
    CMediaType(const CMediaType& other) : CMediaType(static_cast<const AM_MEDIA_TYPE&>(other)) {}
    ~CMediaType() { FreeMediaType(*this); }
    CMediaType& operator=(const CMediaType& other);
    bool operator==(const CMediaType& other) const;

    const GUID* Type() const { return &majortype; }
    const GUID* Subtype() const { return &subtype; }
    const GUID* FormatType() const { return &formattype; }
    // The block stays this object's and can be written even through a const one. Check FormatType
    // and FormatLength before casting it to a format structure.
    BYTE* Format() const { return pbFormat; }
    ULONG FormatLength() const { return cbFormat; }
};

// Counts references, from 0 on. Objects are never parts of others here, so the calls of their interfaces lead
// straight to these.
class CUnknown {
public:
    // Both arguments are dropped: an outer object has no effect on identity or counting.
    CUnknown(LPCSTR, LPUNKNOWN) {}
    CUnknown(const CUnknown&) = delete;
    CUnknown& operator=(const CUnknown&) = delete;
    virtual ~CUnknown() = default;
    virtual HRESULT NonDelegatingQueryInterface(REFIID id, void** out);  // knows none
    virtual ULONG NonDelegatingAddRef();
    virtual ULONG NonDelegatingRelease();

private:
    // A new object has no reference yet. Its maker must take one before handing it out, or the
    // first user's AddRef and Release would go from 0 to 1 and back, which ends it.
    std::atomic<ULONG> m_cRef{0};
};
// Hands out an interface with a reference.
HRESULT GetInterface(LPUNKNOWN object, void** out);

// One set of overrides serves every IUnknown that the class inherits by then. A derived class that
// adds a further interface as a base must use it again, as that base brings three pure functions
// of its own.
#define DECLARE_IUNKNOWN                                     \
    HRESULT QueryInterface(REFIID id, void** out) override { \
        return NonDelegatingQueryInterface(id, out);         \
    }                                                        \
    ULONG AddRef() override {                                \
        return NonDelegatingAddRef();                        \
    }                                                        \
    ULONG Release() override {                               \
        return NonDelegatingRelease();                       \
    }

class CBasePin;

// Keeps no list of pins: GetPinCount and GetPin, which the derived class supplies, are the base's
// only way to them.
class CBaseFilter : public CUnknown, public IBaseFilter {
public:
    DECLARE_IUNKNOWN

    CBaseFilter(LPCSTR name, LPUNKNOWN outer, CCritSec* lock, REFCLSID class_id);
    ~CBaseFilter() override;
    virtual int GetPinCount() = 0;
    virtual CBasePin* GetPin(int index) = 0;  // without a reference
    // Reads the state without the lock, so the answer may be outdated at once unless the caller
    // holds it.
    bool IsStopped() const { return m_State == State_Stopped; }

    HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override;
    HRESULT GetClassID(CLSID* class_id) override;
    HRESULT Stop() override;
    HRESULT Pause() override;
    // `start` is the clock time at which stream time 0 falls, in units of 100 ns: with 5,000,000,
    // a sample stamped 400,000 is due at 5,400,000.
    HRESULT Run(REFERENCE_TIME start) override;
    HRESULT GetState(DWORD milliseconds, FILTER_STATE* state) override;
    HRESULT SetSyncSource(IReferenceClock* clock) override;
    HRESULT GetSyncSource(IReferenceClock** clock) override;
    HRESULT EnumPins(IEnumPins** pins) override;
    HRESULT FindPin(LPCWSTR id, IPin** pin) override;
    HRESULT QueryFilterInfo(FILTER_INFO* info) override;
    // A null graph means that the filter leaves its graph.
    HRESULT JoinFilterGraph(IFilterGraph* graph, LPCWSTR name) override;
    HRESULT QueryVendorInfo(LPWSTR* info) override;

protected:
    // Calls each connected pin until one fails, which is then the answer.
    HRESULT ForConnectedPins(HRESULT (CBasePin::*call)());

    std::atomic<FILTER_STATE> m_State{State_Stopped};
    // DirectShow allows a filter to run without a clock, so null must be expected here.
    IReferenceClock* m_pClock = nullptr;
    IFilterGraph* m_pGraph = nullptr;  // not referenced: the graph owns its filters
    // If the lock is a member of the derived class, it does not exist yet in this class's
    // constructor and is gone in its destructor, so neither may take it.
    CCritSec* const m_pLock;

private:
    const CLSID m_clsid;
    WCHAR m_name[128] = {};
};

// References to a pin are references to its filter.
class CBasePin : public IPin {
public:
    CBasePin(CBaseFilter* filter, CCritSec* lock, LPCWSTR name, PIN_DIRECTION direction);
    CBasePin(const CBasePin&) = delete;
    CBasePin& operator=(const CBasePin&) = delete;
    virtual ~CBasePin();

    virtual HRESULT CheckMediaType(const CMediaType* type) = 0;
    // Positions count from 0. A pin with two types answers S_OK for 0 and 1 and S_FALSE for 2; as
    // S_FALSE passes SUCCEEDED, loops must compare with S_OK.
    virtual HRESULT GetMediaType(int position, CMediaType* type);  // those that it offers; S_FALSE past the end
    virtual HRESULT SetMediaType(const CMediaType* type);
    virtual HRESULT CheckConnect(IPin* pin);
    virtual HRESULT CompleteConnect(IPin* pin);
    virtual HRESULT BreakConnect();
    virtual HRESULT Active();    // the filter leaves its stop
    virtual HRESULT Inactive();  // it stops
    bool IsConnected() const { return m_Connected != nullptr; }
    // Adds no reference, unlike ConnectedTo, whose caller has to release the pin.
    IPin* GetConnected() const { return m_Connected; }
    const CMediaType& CurrentMediaType() const { return m_mt; }

    HRESULT QueryInterface(REFIID id, void** out) override;
    // Whoever holds a pin keeps the whole filter alive. The last Release can destroy the filter
    // and this pin with it, so the pin must not be touched afterwards.
    ULONG AddRef() override { return m_pFilter->NonDelegatingAddRef(); }
    ULONG Release() override { return m_pFilter->NonDelegatingRelease(); }
    // Called on the output pin, which then calls ReceiveConnection on the other. The type may be
    // null, which leaves the choice to the pins.
    HRESULT Connect(IPin* receiver, const AM_MEDIA_TYPE* type) override;
    HRESULT ReceiveConnection(IPin* connector, const AM_MEDIA_TYPE* type) override;
    HRESULT Disconnect() override;
    HRESULT ConnectedTo(IPin** pin) override;
    HRESULT ConnectionMediaType(AM_MEDIA_TYPE* type) override;
    HRESULT QueryPinInfo(PIN_INFO* info) override;
    HRESULT QueryDirection(PIN_DIRECTION* direction) override;
    HRESULT QueryId(LPWSTR* id) override;
    // A refusal is S_FALSE, not a failure code.
    HRESULT QueryAccept(const AM_MEDIA_TYPE* type) override;
    HRESULT EnumMediaTypes(IEnumMediaTypes** types) override;
    // By the interface's rules this answer means that every input pin leads to every output pin.
    HRESULT QueryInternalConnections(IPin**, ULONG*) override { return E_NOTIMPL; }
    // These four accept the notice and do nothing; a pin that must act on it or pass it downstream
    // overrides them.
    HRESULT EndOfStream() override { return S_OK; }
    HRESULT BeginFlush() override { return S_OK; }
    HRESULT EndFlush() override { return S_OK; }
    HRESULT NewSegment(REFERENCE_TIME, REFERENCE_TIME, double) override { return S_OK; }

protected:
    HRESULT TryConnect(IPin* receiver, const CMediaType& type);

    // Not referenced: pins count on their filter, so a reference here would be the filter's on
    // itself, and its count could never return to 0.
    CBaseFilter* const m_pFilter;
    CCritSec* const m_pLock;
    IPin* m_Connected = nullptr;
    CMediaType m_mt;

private:
    const PIN_DIRECTION m_dir;
    WCHAR m_name[128] = {};
};

class CBaseOutputPin : public CBasePin {
public:
    CBaseOutputPin(CBaseFilter* filter, CCritSec* lock, LPCWSTR name);

    // An allocator may grant other values than those asked for, so an implementation should check
    // what SetProperties reports back.
    virtual HRESULT DecideBufferSize(IMemAllocator* allocator, ALLOCATOR_PROPERTIES* properties) = 0;
    // Takes the receiver's allocator. `allocator` gets a reference.
    virtual HRESULT DecideAllocator(IMemInputPin* receiver, IMemAllocator** allocator);
    // May block until a buffer is free. The caller releases the sample after delivering it;
    // Deliver does not use up that reference.
    virtual HRESULT GetDeliveryBuffer(IMediaSample** sample, DWORD flags);
    virtual HRESULT Deliver(IMediaSample* sample);
    HRESULT CheckConnect(IPin* pin) override;
    HRESULT CompleteConnect(IPin* pin) override;
    HRESULT BreakConnect() override;
    HRESULT Active() override;
    HRESULT Inactive() override;

protected:
    IMemAllocator* m_pAllocator = nullptr;
    // Another interface of the pin in m_Connected, kept so that delivery needs no query for each
    // sample.
    IMemInputPin* m_pInputPin = nullptr;  // whom it delivers to
};

class CBaseInputPin : public CBasePin, public IMemInputPin {
public:
    CBaseInputPin(CBaseFilter* filter, CCritSec* lock, LPCWSTR name);

    HRESULT BreakConnect() override;
    HRESULT Inactive() override;
    HRESULT QueryInterface(REFIID id, void** out) override;
    // IPin and IMemInputPin each bring their own IUnknown; the three overrides here serve both, so
    // either pointer counts on the filter.
    ULONG AddRef() override { return CBasePin::AddRef(); }
    ULONG Release() override { return CBasePin::Release(); }
    HRESULT GetAllocator(IMemAllocator** allocator) override;
    // The output pin has the last word: the allocator that comes here may differ from the one that
    // GetAllocator offered.
    HRESULT NotifyAllocator(IMemAllocator* allocator, BOOL read_only) override;
    HRESULT GetAllocatorRequirements(ALLOCATOR_PROPERTIES*) override { return E_NOTIMPL; }
    HRESULT Receive(IMediaSample* sample) override;  // only checks that it may come
    HRESULT ReceiveMultiple(IMediaSample** samples, LONG count, LONG* processed) override;
    // S_OK means yes, it may block; S_FALSE would promise that it does not.
    HRESULT ReceiveCanBlock() override { return S_OK; }

protected:
    IMemAllocator* m_pAllocator = nullptr;  // the one agreed on
};

// An allocator over plain memory.
HRESULT CreateMemoryAllocator(IMemAllocator** allocator);

// Passes samples on and may change them in place. If its pins have agreed on different allocators, it copies
// each sample first.
class CTransInPlaceFilter;
class CTransInPlaceInputPin : public CBaseInputPin {
public:
    CTransInPlaceInputPin(LPCSTR, CTransInPlaceFilter* filter, HRESULT*, LPCWSTR name);

    HRESULT CheckMediaType(const CMediaType* type) override;
    HRESULT Receive(IMediaSample* sample) override;
    // Without a reference; lets the filter compare the allocators of its two pins.
    IMemAllocator* PeekAllocator() const { return m_pAllocator; }

protected:
    CTransInPlaceFilter* const m_pTIPFilter;
};
class CTransInPlaceOutputPin : public CBaseOutputPin {
public:
    CTransInPlaceOutputPin(LPCSTR, CTransInPlaceFilter* filter, HRESULT*, LPCWSTR name);

    HRESULT CheckMediaType(const CMediaType* type) override;
    HRESULT GetMediaType(int position, CMediaType* type) override;  // what comes in
    HRESULT DecideBufferSize(IMemAllocator* allocator, ALLOCATOR_PROPERTIES* properties) override;
    HRESULT DecideAllocator(IMemInputPin* receiver, IMemAllocator** allocator) override;
    IMemAllocator* PeekAllocator() const { return m_pAllocator; }

protected:
    CTransInPlaceFilter* const m_pTIPFilter;
};

class CTransInPlaceFilter : public CBaseFilter {
public:
    CTransInPlaceFilter(LPCSTR name, LPUNKNOWN outer, REFCLSID class_id, HRESULT* result,
                        bool modifies_data = true);

    virtual HRESULT CheckInputType(const CMediaType* type) = 0;
    // S_FALSE also passes SUCCEEDED, so only a comparison with S_OK tells whether to deliver.
    virtual HRESULT Transform(IMediaSample* sample) = 0;  // S_FALSE: the sample ends here
    HRESULT Receive(IMediaSample* sample);
    // GetPin stays pure in this class, so the derived class has to create both pins there.
    int GetPinCount() override { return 2; }
    HRESULT Stop() override;

protected:
    friend class CTransInPlaceInputPin;
    friend class CTransInPlaceOutputPin;

    bool UsingDifferentAllocators() const;

    // Both locks stand before the pins because members are destroyed in reverse order: the pins go
    // first.
    CCritSec m_csFilter;
    // A thread that holds this one and then waits for m_csFilter could deadlock with one that
    // takes them in the proper order.
    CCritSec m_csReceive;                             // taken after m_csFilter
    std::unique_ptr<CTransInPlaceInputPin> m_pInput;  // made by GetPin
    std::unique_ptr<CTransInPlaceOutputPin> m_pOutput;

private:
    HRESULT Copy(IMediaSample* source, IMediaSample** copy);
};

// Shows samples at their times.
class CBaseVideoRenderer;
// Each override below has a namesake in the renderer, reached through m_pRenderer.
class CRendererInputPin : public CBaseInputPin {
public:
    CRendererInputPin(CBaseVideoRenderer* renderer, HRESULT*, LPCWSTR name);

    HRESULT CheckMediaType(const CMediaType* type) override;
    HRESULT SetMediaType(const CMediaType* type) override;
    HRESULT CompleteConnect(IPin* pin) override;
    HRESULT BreakConnect() override;
    HRESULT Receive(IMediaSample* sample) override;

protected:
    CBaseVideoRenderer* const m_pRenderer;
};
class CBaseVideoRenderer : public CBaseFilter {
public:
    CBaseVideoRenderer(REFCLSID class_id, LPCSTR name, LPUNKNOWN outer, HRESULT* result);

    virtual HRESULT CheckMediaType(const CMediaType* type) = 0;
    virtual HRESULT SetMediaType(const CMediaType*) { return S_OK; }
    virtual HRESULT CompleteConnect(IPin*) { return S_OK; }
    virtual HRESULT BreakConnect() { return S_OK; }
    virtual HRESULT DoRenderSample(IMediaSample* sample) = 0;
    virtual void OnReceiveFirstSample(IMediaSample*) {}
    // S_OK: it is shown now. S_FALSE: when its time comes. A failure: not at all.
    virtual HRESULT GetSampleTimes(IMediaSample* sample, REFERENCE_TIME* start, REFERENCE_TIME* end);
    // Times are in units of 100 ns: a start of 400,000 at stream time 300,000 is 10 ms early. By
    // default nothing waits.
    virtual HRESULT ShouldDrawSampleNow(IMediaSample*, REFERENCE_TIME*, REFERENCE_TIME*) { return S_OK; }
    HRESULT Receive(IMediaSample* sample);
    int GetPinCount() override { return 1; }
    HRESULT Pause() override;

protected:
    friend class CRendererInputPin;

    CCritSec m_InterfaceLock;
    std::unique_ptr<CRendererInputPin> m_pInputPin;  // made by GetPin

private:
    std::atomic<bool> m_is_first{true};
};
