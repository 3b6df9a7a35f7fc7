/*
 * Joins a pretend camera, the sample grabber and a null renderer into a DirectShow graph and
 * checks what the grabber's callback gets and which formats its input takes. Graph puts the
 * filters in when it is made, Join connects them, and Play lets pictures flow to Viewer, which
 * counts them. Pool and accepted format must be set before Play, as the grabber refuses them
 * afterwards. Time stands still until a test moves it.
 */
#include "CBaseGraph.h"
#include "CMyNullVideoRenderer.h"
#include "CMyVideoSampleGrabber.h"
#include "CameraHost.h"
#include "DShowPins.h"
#include "DShowTypes.h"

namespace kivtest {
namespace {

using torva::CBaseGraph;
using torva::IMyVideoSampleGrabber;
using torva::KivOut;
using torva::KivQueryObject;

// Atomic, so the callback may count on another thread than the one on which the test reads.
struct Shown {
    std::atomic<int> pictures{0}, samples{0};
    std::atomic<uint32_t> bytes{0};
};

class Viewer final : public torva::IMVSGCallBack, public Shown {
public:
    bool IsFrameAccepted(const torva::CKivFrameDistances::Distances& distances) override {
        // The time since the picture before in milliseconds: 0 for the first, then 1000 / 30,
        // about 33. pictures goes up only in the callback below, so it is still 0 while the first
        // one is judged.
        EXPECT_NEAR(distances.sample_time, pictures == 0 ? 0 : 33, 1);
        return true;
    }
    void MVSGCallBack(const torva::MVSGFrameInfo& frame) override {
        ++pictures;
        samples += frame.sample != nullptr;
        bytes = frame.size;
    }
};

// The camera, the grabber and the renderer, joined by hand.
class Graph final : public CBaseGraph {
public:
    Graph() {
        KivPtr<ICreateDevEnum> devices;
        KivPtr<IEnumMoniker> monikers;
        KivPtr<IMoniker> moniker;
        // The first camera of the category is taken, so cameras must be set before a Graph is
        // made.
        CoCreateInstance(CLSID_SystemDeviceEnum, nullptr, CLSCTX_ALL, IID_ICreateDevEnum, KivOut(devices));
        devices->CreateClassEnumerator(CLSID_VideoInputDeviceCategory, monikers.Out(), 0);
        monikers->Next(1, moniker.Out(), nullptr);
        moniker->BindToObject(nullptr, nullptr, IID_IBaseFilter, KivOut(m_camera));
        // Has to come before the filters, which are added to m_pGraph.
        EXPECT_EQ(CreateGraph(), S_OK);
        m_pGraph->AddFilter(m_camera.Get(), KIV_W("Camera"));
        EXPECT_EQ(torva::CMyVideoSampleGrabber::CreateInstance(m_pGraph.Get(), m_filter.Out()), S_OK);
        EXPECT_EQ(torva::CMyNullVideoRenderer::CreateInstance(m_pGraph.Get(), m_renderer.Out()), S_OK);
        grabber = KivQueryObject<IMyVideoSampleGrabber>(m_filter.Get(), torva::IID_IMyVideoSampleGrabber);
    }
    ~Graph() override {
        // This body runs before the members are released, so the graph has stopped and is gone
        // while the three filters are still held.
        Stop();
        ReleaseGraph();
    }
    // Goes from the camera's capture pin through the grabber to the renderer. If it fails, some of
    // the filters may be left connected.
    HRESULT Join() {
        return m_builder->RenderStream(&PIN_CATEGORY_CAPTURE, &MEDIATYPE_Video, m_camera.Get(), m_filter.Get(),
                                       m_renderer.Get());
    }

    // Takes apart what hangs behind the camera. The filters stay in the graph, so Join can follow
    // again.
    void Part() { torva::NukeDownstream(m_pGraph.Get(), m_camera.Get()); }
    // Each connected filter counts 1: 0 is a parted graph, 3 a whole one, and anything between is
    // half joined.
    int CountJoined() const {
        return torva::IsFilterConnected(m_camera.Get()) + torva::IsFilterConnected(m_filter.Get()) +
               torva::IsFilterConnected(m_renderer.Get());
    }

    KivPtr<IMyVideoSampleGrabber> grabber;

private:
    KivPtr<IBaseFilter> m_camera, m_filter, m_renderer;
};

class GrabberTest : public testing::Test {
protected:
    GrabberTest() {
        KivTesting::KeepLog(-1);
        KivTesting::SetTime(1'000'000'000);
        // With a single format the tests know what must be agreed on. No instance is given, so the
        // camera has the default one, by which the last test unplugs it.
        KivTesting::SetCameras({{.formats = {{.subtype = Letters("YUY2"), .width = 64, .height = 48}}}});
    }

private:
    KivTestScope m_scope;

protected:
    // The graphs that get its address are locals of the tests and so are gone before it.
    Viewer viewer;
};

// Without a pool the pictures stay in the camera's memory.
TEST_F(GrabberTest, ShowsPicturesWithAndWithoutAPool) {
    for (const bool has_pool : {false, true}) {
        Graph graph;
        // One viewer serves both rounds. With pictures back at 0, the new graph's first picture
        // may again have a distance of 0.
        viewer.pictures = viewer.samples = 0;
        graph.grabber->SetCallback(&viewer);
        // The pointer from MakeAllocator lasts only for this statement, so the grabber needs a
        // reference of its own to keep the pool.
        EXPECT_EQ(graph.grabber->SetVideoSampleAllocator(has_pool ? MakeAllocator().Get() : nullptr), S_OK);
        ASSERT_EQ(graph.Join(), S_OK);
        EXPECT_EQ(graph.Play(), S_OK);
        EXPECT_EQ(graph.grabber->SetVideoSampleAllocator(nullptr), E_FAIL);
        EXPECT_EQ(graph.grabber->SetAcceptedMediaType(0, 0, {}), E_FAIL);
        KivTesting::AdvanceTime(500'000);
        graph.Stop();
        // Half a second at 30 a second makes 15 pictures, and one may be missing at the edge.
        EXPECT_GE(viewer.pictures, 14);
        EXPECT_EQ(viewer.samples, has_pool ? viewer.pictures.load() : 0);
        EXPECT_EQ(viewer.bytes, 64u * 48 * 2);
    }
}

TEST_F(GrabberTest, TakesWhatItWasTold) {
    // A size of 0 and an empty list of subtypes leave the choice open. One side that differs, such
    // as 65 for the camera's 64, is enough to keep the graph from joining.
    const struct {
        uint32_t width, height;
        std::vector<GUID> subtypes;
        bool joins;
    } cases[] = {{0, 0, {}, true},
                 {64, 48, {MEDIASUBTYPE_RGB24, MEDIASUBTYPE_YUY2}, true},
                 {64, 48, {MEDIASUBTYPE_RGB24}, false},
                 {65, 0, {}, false},
                 {0, 47, {}, false}};
    for (const auto& one : cases) {
        Graph graph;
        EXPECT_EQ(graph.grabber->SetAcceptedMediaType(one.width, one.height, one.subtypes), S_OK);
        EXPECT_EQ(SUCCEEDED(graph.Join()), one.joins) << one.width << "x" << one.height;
        // Nothing is agreed on unless the graph was joined; then the call fails and width stays 0.
        uint32_t width = 0;
        EXPECT_EQ(SUCCEEDED(graph.grabber->GetAcceptedMediaType(&width, nullptr, nullptr, nullptr)), one.joins);
        EXPECT_EQ(width, one.joins ? 64u : 0u);
    }
    // Half pictures, or a format that is cut.
    Graph graph;
    const auto filter = KivQueryObject<IBaseFilter>(graph.grabber.Get(), IID_IBaseFilter);
    KivPtr<IPin> input;
    ASSERT_EQ(filter->FindPin(KIV_W("Input"), input.Out()), S_OK);
    VIDEOINFOHEADER2 info{};
    info.bmiHeader.biWidth = 64;
    // A negative height means rows from the top down. It still counts as 48.
    info.bmiHeader.biHeight = -48;
    AM_MEDIA_TYPE type{};
    type.majortype = MEDIATYPE_Video;
    type.subtype = MEDIASUBTYPE_YUY2;
    type.formattype = FORMAT_VideoInfo2;
    type.pbFormat = reinterpret_cast<BYTE*>(&info);
    type.cbFormat = sizeof(info);
    graph.grabber->SetAcceptedMediaType(64, 48, {});
    EXPECT_EQ(input->QueryAccept(&type), S_OK);
    info.dwInterlaceFlags = 1;
    EXPECT_EQ(input->QueryAccept(&type), S_FALSE);
    // Put back, so only the format block, now one byte short, can be the reason for the last
    // refusal.
    info.dwInterlaceFlags = 0;
    type.cbFormat -= 1;
    EXPECT_EQ(input->QueryAccept(&type), S_FALSE);
}

// What a failed attempt has joined stands in the way of the next one.
TEST_F(GrabberTest, GraphCanBeJoinedAnew) {
    Graph graph;
    EXPECT_EQ(graph.CountJoined(), 0);
    // The second round shows that Part leaves nothing behind that would stop Join. While the graph
    // is joined, another Join has to fail.
    for (int i = 0; i < 2; ++i) {
        ASSERT_EQ(graph.Join(), S_OK);
        EXPECT_EQ(graph.CountJoined(), 3);
        EXPECT_NE(graph.Join(), S_OK);
        graph.Part();
        EXPECT_EQ(graph.CountJoined(), 0);
    }
}

TEST_F(GrabberTest, GraphTellsOfALostCamera) {
    Graph graph;
    LONG_PTR first = 0, second = 0;
    ASSERT_EQ(graph.Join(), S_OK);
    graph.Play();
    // An empty queue gives kNoEvent. Asking before the camera is unplugged shows that playing
    // alone doesn't report a loss.
    EXPECT_EQ(graph.GetGraphEvent(&first, &second), CBaseGraph::kNoEvent);
    KivTesting::UnplugCamera(KivTesting::Camera{}.instance);
    KivTesting::AdvanceTime(100'000);
    ASSERT_EQ(graph.GetGraphEvent(&first, &second), CBaseGraph::kDeviceLost);
    EXPECT_NE(first, 0);
    // The event's values go back just as they came. The loss is told once, so the queue is empty
    // afterwards.
    graph.FreeGraphEvent(CBaseGraph::kDeviceLost, first, second);
    EXPECT_EQ(graph.GetGraphEvent(&first, &second), CBaseGraph::kNoEvent);
}

}  // namespace
}  // namespace kivtest
