/*
 * Calls the library's exported functions as a host would and checks their return codes,
 * out-pointers and log text. One table of calls that fail or give a fixed answer is run three
 * times around TorvaKivInit and TorvaKivUninit. The other tests make real objects, draw into a
 * window, fake the machine's values or put a host's own cameras in place. The library keeps state
 * between calls, such as the folders, the inject hook and the registered decoder factory, so the
 * tests that install a hook or factory take it back. Tests that read the log call KeepLog first,
 * then TakeLog after the calls in question.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "EngineHost.h"
#include "IKivAIBasedContentDetectionEngine.h"
#include "IKivImageDecoder.h"
#include "IKivPortraitFilter.h"
#include "IKivVideoCapDevice.h"
#include "IKivVideoGestureFilter.h"
#include "IKivVideoProcessing.h"
#include "IKivVideoRenderer.h"
#include "IKivVideoSample.h"
#include "KivClientSettings.h"
#include "KivScreen.h"
#include "KivTesting.h"
#include "MakeAllocator.h"
#include "SilentDecoderSink.h"

namespace kivtest {
namespace {

// What a factory answers, or 0xBAD when it leaves something in the out-pointer although it made nothing.
template <class Interface, class Function>
int64_t Make(Function function) {
    // Starts at a non-null value that is never dereferenced. A factory that fails without touching
    // the out-pointer is therefore caught just like one that stores something; a null start would
    // hide the first kind.
    auto* object = reinterpret_cast<Interface*>(uintptr_t{1});
    // The lambdas passed in take auto**, so Interface alone decides which pointer type the factory
    // sees.
    const auto result = function(&object);
    return object ? 0xBAD : int64_t{result};
}

// Serves as a non-null handle that is no window, and as a non-null framework in the version 0
// case.
int g_window = 0;  // only its address is used

// The calls are plain function pointers, so their lambdas can't capture: what they need must be a
// constant, a local or a global such as g_window. Answers are widened to int64_t so that result
// codes, ints and bools fit one table, and a negative int stays negative.
struct ExportCase {
    const char* name;
    int64_t (*call)();
    int64_t expected;
};

constexpr int64_t kBadArgument = ZEL_E_INVALIDARG;
// The cast to int32_t comes before the widening, so a code with its top bit set becomes a negative
// int64_t, as it does when a function returns it as a signed 32-bit int. Without it the two sides
// could differ though their 32 bits agree.
constexpr int64_t kVPFailed = static_cast<int32_t>(ZEL_E_PLATFORM);

// Every function but the start's and the channels', with nothing where something belongs; and what isn't made
// yet.
const ExportCase kCases[] = {
    {"engine", [] { return int64_t{TorvaKivCreateEngine(nullptr)}; }, kBadArgument},
    {"transcoder", [] { return int64_t{KivCreateTranscoderEngine(nullptr)}; }, kBadArgument},
    {"pool", [] { return int64_t{CreateVideoSampleAllocator(64, nullptr)}; }, kBadArgument},
    {"pool 2", [] { return int64_t{CreateVideoSampleAllocator2(64, nullptr, 0, 0)}; }, kBadArgument},
    {"GPU pool", [] { return int64_t{CreateVideoSampleGpuAllocator({}, nullptr)}; }, kBadArgument},
    {"GPU pool 2", [] { return int64_t{CreateVideoSampleGpuAllocator2({}, nullptr, 0, 0)}; }, kBadArgument},
    {"GPU pool on an adapter that isn't there",
     [] {
         // An empty adapter id is accepted further down, so it is {7, 7} that makes this one fail.
         // Make also demands that the out-pointer is nulled.
         return Make<IKivVideoSampleAllocator>([](auto** out) {
             return CreateVideoSampleGpuAllocator({7, 7}, out);
         });
     },
     ZEL_E_PLATFORM},
    {"camera", [] { return int64_t{TorvaKivCreateVideoCapEngine(nullptr, nullptr, nullptr, nullptr)}; },
     kBadArgument},
    {"camera that isn't there",
     [] {
         // Here the out-pointer is good and the device is missing, so the refusal must also clear
         // what the caller passed in.
         return Make<IKivVideoCapEngine>(
             [](auto** out) { return TorvaKivCreateVideoCapEngine(nullptr, nullptr, nullptr, out); });
     },
     kBadArgument},
    {"cameras", [] { return int64_t{TorvaKivCreateEnumVideoCapDevice(0, nullptr)}; }, kBadArgument},
    {"camera notifier", [] { return int64_t{TorvaKivCreateVideoCapDevicesNotifier(0, nullptr, nullptr)}; },
     kBadArgument},
    {"renderer", [] { return int64_t{TorvaKivCreateVideoRenderer(&g_window, nullptr)}; }, kBadArgument},
    {"renderer without a window",
     [] {
         // Only the return code counts here. Through Make, an out-pointer left as it was would
         // turn the answer into 0xBAD.
         IKivVideoRenderer* renderer = nullptr;
         return int64_t{TorvaKivCreateVideoRenderer(nullptr, &renderer)};
     },
     kBadArgument},
    {"renderer for what is no window",
     [] {
         // The address isn't null, so this gets past the check for a missing window and ends in
         // ZEL_E_FAIL instead of kBadArgument.
         return Make<IKivVideoRenderer>([](auto** out) { return TorvaKivCreateVideoRenderer(&g_window, out); });
     },
     ZEL_E_FAIL},
    {"window-less renderer", [] { return int64_t{TorvaKivCreateWindowLessVideoRenderer(nullptr)}; },
     kBadArgument},
    {"processing", [] { return int64_t{TorvaKivCreateVideoProcessing(0, nullptr, nullptr, false)}; },
     kBadArgument},
    {"composite", [] { return int64_t{TorvaKivCreateMultiVideoProcessing(0, nullptr, nullptr)}; },
     kBadArgument},
    {"portrait", [] { return int64_t{TorvaKivCreatePortraitFilter(nullptr, false)}; }, kBadArgument},
    {"gesture", [] { return int64_t{TorvaKivCreateGestureFilter(nullptr)}; }, kBadArgument},
    {"image decoder", [] { return int64_t{TorvaKivCreateImageDecoder(nullptr, 0, false)}; }, kBadArgument},
    {"content detection",
     [] { return int64_t{KivCreateAiBasedContentDetectionEngine(nullptr, nullptr, nullptr, 0)}; },
     kBadArgument},
    {"converter", [] { return int64_t{TorvaKivCreateColorspaceConverter(nullptr)}; }, kBadArgument},
    {"controller",
     [] { return int64_t{TorvaKivCreateEncodeController(nullptr, KIV_ENCODE_CONTROLLER_SIMULCAST)}; },
     kBadArgument},
    {"controller of an unknown type",
     [] {
         // A type outside the known ones is answered with ZEL_E_OUTOFMEMORY, not kBadArgument, and
         // the out-pointer must still come back null.
         return Make<IKivEncodeController>(
             [](auto** out) { return TorvaKivCreateEncodeController(out, KivEncodeControllerType{7}); });
     },
     ZEL_E_OUTOFMEMORY},
    {"encoder",
     [] { return int64_t{TorvaKivCreateVideoEncoder(nullptr, nullptr, nullptr, nullptr) != nullptr}; }, 0},
    {"decoder of an unknown codec",
     [] { return int64_t{TorvaKivCreateVideoDecoder(0, 99, 0, nullptr, nullptr) != nullptr}; }, 0},
    {"ending no codec",
     [] {
         // Ending null must do nothing, whether or not the library is running; the case passes by
         // getting to its return.
         TorvaKivDestroyVideoEncoder(nullptr);
         TorvaKivDestroyVideoDecoder(nullptr);
         return int64_t{0};
     },
     0},
    {"pixel framework", [] { return int64_t{KivCreateVP(nullptr, 0x8101)}; }, kVPFailed},
    {"ending no framework", [] { return int64_t{KivDestroyVP(nullptr, 0x8101)}; }, 0},
    {"ending no table", [] { return int64_t{KivDestroyVP(nullptr, 0x0101)}; }, 0},
    {"ending a framework of version 0", [] { return int64_t{KivDestroyVP(&g_window, 0)}; }, -2},
    {"mask decoder", [] { return int64_t{createKivJbig2Dec(nullptr)}; }, -1},
    {"mask encoder", [] { return int64_t{createKivJbig2Enc(nullptr)}; }, -1},
    {"ending no mask decoder", [] { return int64_t{deleteKivJbig2Dec(nullptr)}; }, -1},
    {"ending no mask encoder", [] { return int64_t{deleteKivJbig2Enc(nullptr)}; }, -1},
    {"no host decoder", [] { return int64_t{RegisterHWMediaCodec(nullptr)}; }, ZEL_E_FAIL},
    {"taking back no host decoder", [] { return int64_t{UnRegisterHWMediaCodec(nullptr)}; }, ZEL_E_FAIL},
    {"dump folder", [] { return int64_t{TorvaKivSetDataDumpPath(nullptr, 3)}; }, kBadArgument},
    {"dump flag", [] { return int64_t{TorvaKivSetDataDumpFlag(0)}; }, 0},
    {"log folder", [] { return int64_t{TorvaKivSetClientLogPath(nullptr, 3)}; }, kBadArgument},
    {"log folder without a length", [] { return int64_t{TorvaKivSetClientLogPath("a", 0)}; }, kBadArgument},
    {"effects folder", [] { return int64_t{TorvaKivSetFenwaLibPath(nullptr, 3)}; }, kBadArgument},
    {"network folder", [] { return int64_t{TorvaKivSetVRKDirPath(nullptr, 3)}; }, kBadArgument},
    {"asking for it", [] { return int64_t{TorvaKivGetVRKDirPath(nullptr, 3)}; }, kBadArgument},
    {"effects version", [] { return int64_t{TorvaKivGetFenwaVersion(nullptr, 5)}; }, kBadArgument},
    {"error callback", [] { return int64_t{TorvaKivSetFenwaSDKUnrecoverableErrorCallback(nullptr)}; },
     kBadArgument},
    {"virtual camera", [] { return int64_t{TorvaKivSetEnableVirtualCamera(true)}; }, 0},
    {"framework record",
     [] {
         TorvaKivVideoCapFramework(nullptr);
         return int64_t{0};
     },
     0},
    {"hardware H.264", [] { return int64_t{TorvaKivCheckHardwareAcceleratorSupportH264()}; }, 0},
    {"hardware AV1", [] { return int64_t{TorvaKivCheckHardwareAcceleratorSupportAV1()}; }, 0},
    {"hardware decoders", [] { return int64_t{TorvaKivCheckHardwareAcceleratorDecoderSupport(~0u)}; }, 0},
    {"rotation received", [] { return int64_t{TorvaKivDeviceSupportCVORecv()}; }, 1},
    {"rotation sent", [] { return int64_t{TorvaKivDeviceSupportCVOSend()}; }, 0},
    {"buffer pool", [] { return int64_t{TorvaKivGetSystemBufferPool()}; }, 0},
    {"set buffer pool", [] { return int64_t{TorvaKivSetSystemBufferPool()}; }, 0},
    {"screen capture", [] { return int64_t{TorvaKivSetIOSScreenCapture()}; }, 0},
    {"external camera", [] { return int64_t{TorvaKivSetExternalCamera()}; }, ZEL_E_NOTIMPL},
    {"session", [] { return int64_t{TorvaKivSetPlexoSession()}; }, ZEL_E_NOTIMPL},
    {"work folder", [] { return int64_t{TorvaKivSetWorkPath()}; }, ZEL_E_NOTIMPL},
    {"camera information", [] { return int64_t{TorvaKivUpdateCameraDeviceInfo()}; }, ZEL_E_NOTIMPL},
};

// The answers may not depend on whether the library is started. Since the whole table runs three
// times in one process, a new case must leave nothing behind that changes its own answer or
// another's in the next round.
TEST(Exports, AnswerTheSameBeforeDuringAndAfterTheLibraryRuns) {
    const KivTestScope scope;
    const auto check_all = [](const char* when) {
        // EXPECT lets the remaining cases run after a failure, and the message names both the case
        // and the round.
        for (const ExportCase& one : kCases) EXPECT_EQ(one.call(), one.expected) << one.name << ", " << when;
    };
    check_all("before start-up");
    ASSERT_EQ(TorvaKivInit(0), ZEL_S_OK);
    check_all("started");
    ASSERT_EQ(TorvaKivUninit(), ZEL_S_OK);
    check_all("after shut-down");
}

// Whoever made a thing ends it: the leak checker would see the rest.
TEST(Exports, WhatHasAFunctionToEndItIsMadeAndEnded) {
    const KivTestScope scope;
    // Both versions are made for real, and each framework is ended with the version it was made
    // with, because KivDestroyVP takes the version as well as the pointer.
    for (const uint32_t version : {0x8101u, 0x0101u}) {
        void* framework = nullptr;
        ASSERT_EQ(KivCreateVP(&framework, version), 0);
        EXPECT_NE(framework, nullptr);
        EXPECT_EQ(KivDestroyVP(framework, version), 0);
    }
    kivLjbig2::ikiv_jbig2Dec* mask_decoder = nullptr;
    // ASSERT stops here if nothing was made, as deleting a null decoder answers -1 and would only
    // add a second, misleading failure. The encoder below follows the same pattern.
    ASSERT_EQ(createKivJbig2Dec(&mask_decoder), 0);
    EXPECT_EQ(deleteKivJbig2Dec(mask_decoder), 0);
    kivLjbig2::ikiv_jbig2Enc* mask_encoder = nullptr;
    ASSERT_EQ(createKivJbig2Enc(&mask_encoder), 0);
    EXPECT_EQ(deleteKivJbig2Enc(mask_encoder), 0);

    // Declared before the decoder is made, so it is still there for as long as the decoder may
    // call it.
    SilentDecoderSink sink;
    IKivDecoder* const decoder =
        TorvaKivCreateVideoDecoder(zel::ZelI420, KIV_CODEC_H264, 0, &sink, MakeAllocator().Get());
    ASSERT_NE(decoder, nullptr);
    // The extra reference keeps the decoder readable after it is destroyed. The count goes from 1
    // to 2 here, back to 1 in TorvaKivDestroyVideoDecoder and to 0 in Release. If destroying gave
    // up no reference, Release would answer 1.
    decoder->AddRef();
    TorvaKivDestroyVideoDecoder(decoder);
    EXPECT_EQ(decoder->Release(), 0u);
    KivPtr<IKivVideoSampleAllocator> pool, same_pool;
    EXPECT_EQ(CreateVideoSampleGpuAllocator({}, pool.Out()), ZEL_S_OK);
    EXPECT_EQ(CreateVideoSampleGpuAllocator2({}, same_pool.Out(), 0, 0), ZEL_S_OK);
    // Both functions must hand out one shared pool for the same adapter, not a new one per call.
    EXPECT_EQ(pool, same_pool);
    EXPECT_EQ(TorvaKivCreateVideoDecoder(zel::ZelNV12, KIV_CODEC_H264, 0, &sink, pool.Get()), nullptr)
        << "the engine couldn't write into the adapter's memory";
    KivPtr<IKivVideoColorspaceConverter> converter;
    EXPECT_EQ(TorvaKivCreateColorspaceConverter(converter.Out()), ZEL_S_OK);
    KivPtr<IKivVideoProcessing> processing;
    EXPECT_EQ(TorvaKivCreateVideoProcessing(zel::ZelI420, nullptr, processing.Out(), false), ZEL_S_OK);
    KivPtr<IKivVideoGestureFilter> gestures;
    EXPECT_EQ(TorvaKivCreateGestureFilter(gestures.Out()), ZEL_S_OK);
    KivPtr<IKivPortraitFilter> portrait;
    ASSERT_EQ(TorvaKivCreatePortraitFilter(portrait.Out(), false), ZEL_S_OK);
    // Detach gives the reference to the caller, so this Release is the one that ends the filter.
    // An answer of 0 shows that the factory returned exactly one reference and that nobody else
    // kept one.
    EXPECT_EQ(portrait.Detach()->Release(), 0u);
    KivPtr<IKivEncodeController> controller;
    EXPECT_EQ(TorvaKivCreateEncodeController(controller.Out(), KIV_ENCODE_CONTROLLER_SIMULCAST), ZEL_S_OK);
    KivPtr<IKivAIBasedContentDetectionEngine> detection;
    // Null for the two middle arguments is fine here, so it is the null out-pointer that earns
    // this function kBadArgument in the table.
    EXPECT_EQ(KivCreateAiBasedContentDetectionEngine(detection.Out(), nullptr, nullptr, 0), ZEL_S_OK);
    EXPECT_EQ(detection->ContentAIDetection(nullptr), ZEL_E_INVALIDARG);
    EXPECT_EQ(detection.Detach()->Release(), 0u);
    // The element type is deduced from the first entry, which is why only that one spells out
    // std::pair. The kind follows from the image type alone: it must be the same with and without
    // media_library.
    for (const auto& [image_type, kind] :
         {std::pair{1, kKivStillImage}, {23, kKivAnimatedImage}, {24, kKivVideoFile}}) {
        for (const bool media_library : {false, true}) {
            KivPtr<IKivImageDecoder> image;
            ASSERT_EQ(TorvaKivCreateImageDecoder(image.Out(), image_type, media_library), ZEL_S_OK);
            EXPECT_EQ(image->GetDecoderKind(), kind);
            EXPECT_EQ(KivQuery<IKivImageDecoder>(image.Get()), image);
        }
    }
}

TEST(Exports, RenderersDrawInWindowsAndWhereHostsPaint) {
    const KivTestScope scope;
    WNDCLASSW description{};
    description.lpfnWndProc = DefWindowProcW;
    description.lpszClassName = u"exports";
    RegisterClassW(&description);
    const HWND window =
        CreateWindowExW(0, u"exports", nullptr, 0, 0, 0, 64, 48, nullptr, nullptr, nullptr, nullptr);
    KivPtr<IKivVideoRenderer> renderer, painter;
    ASSERT_EQ(TorvaKivCreateVideoRenderer(window, renderer.Out()), ZEL_S_OK);
    // The sample is square while the window is 4:3, so the check below can tell a picture that
    // fills the window from one with bars beside it.
    const KivVideoFormat format{.video_type = zel::ZelBGR24, .width = 16, .height = 16};
    KivPtr<IKivVideoSample> sample;
    ASSERT_EQ(MakeAllocator()->GetSample(&format, sample.Out(), true), ZEL_S_OK);
    uint8_t* pixels = nullptr;
    sample->GetDataPointer(&pixels);
    // 16 x 16 pixels of 3 bytes are 768 bytes. With the same value in each byte, the grey doesn't
    // depend on channel order, and scaling can't change it.
    std::memset(pixels, 0x77, 16 * 16 * 3);
    EXPECT_EQ(renderer->DeliverImage(sample.Get()), ZEL_S_OK);
    int32_t width = 0, height = 0;
    // All 64 x 48 = 3072 window pixels must carry the sample's grey with an opaque alpha of 0xFF,
    // so the 16 x 16 picture has to be stretched over the whole window.
    EXPECT_EQ(KivTesting::TakeWindowPicture(window, &width, &height),
              std::vector<uint32_t>(64 * 48, 0xFF777777));
    // The renderer goes first, as it was made for this window and would otherwise outlive its
    // handle.
    renderer.Reset();
    DestroyWindow(window);

    ASSERT_EQ(TorvaKivCreateWindowLessVideoRenderer(painter.Out()), ZEL_S_OK);
    EXPECT_TRUE(KivQuery<IKivVideoRenderWindowLess>(painter.Get()));
}

TEST(Exports, FoldersAreKeptAsTheirReadersWantThem) {
    const KivTestScope scope;
    // One separator, slash or backslash, is cut from the end for the VRK and Fenwa folders, but a
    // lone one stays. The log folder gets a backslash unless it already ends in one; a slash
    // doesn't count, so "/opt/vrk/" becomes "/opt/vrk/\".
    const struct {
        std::string given;
        const char* without;  // separator at the end
        const char* with;
    } cases[] = {{"C:\\vrk", "C:\\vrk", "C:\\vrk\\"},
                 {"C:\\vrk\\", "C:\\vrk", "C:\\vrk\\"},
                 {"C:\\vrk\\\\", "C:\\vrk\\", "C:\\vrk\\\\"},
                 {"/opt/vrk/", "/opt/vrk", "/opt/vrk/\\"},
                 {"\\", "\\", "\\"}};
    for (const auto& one : cases) {
        SCOPED_TRACE(one.given);
        KivTesting::KeepLog(2);
        const std::string longer = one.given + "more";  // only the length counts
        // For "C:\vrk" the length is 6 while the text runs on as "C:\vrkmore". A function that
        // read up to the terminating zero would keep the wrong folder.
        const auto length = static_cast<uint32_t>(one.given.size());
        EXPECT_EQ(TorvaKivSetVRKDirPath(longer.data(), length), ZEL_S_OK);
        EXPECT_EQ(TorvaKivSetFenwaLibPath(longer.data(), length), ZEL_S_OK);
        EXPECT_EQ(TorvaKivSetClientLogPath(longer.data(), length), ZEL_S_OK);
        const std::string without = one.without;
        const std::string log = KivTesting::TakeLog();
        for (const std::string& line :
             {"TorvaKivSetVRKDirPath path = " + without, "TorvaKivSetFenwaLibPath path = " + without,
              std::string("TorvaKivSetClientLogPath path = ") + one.with}) {
            // The newline makes the match exact: without it, "path = C:\vrk" would also be found
            // in a line that ends in "C:\vrk\" or "C:\vrkmore".
            EXPECT_NE(log.find("2 KIV " + line + "\n"), log.npos) << line << " isn't in " << log;
        }
        // One byte more than the path. For "C:\vrk", a size of 6 leaves the buffer untouched yet
        // still answers ZEL_S_OK, and 7 gives the path with its zero. A caller can't learn from
        // the code that its buffer was too small.
        std::string buffer(without.size() + 1, '#');
        EXPECT_EQ(TorvaKivGetVRKDirPath(buffer.data(), static_cast<uint32_t>(without.size())), ZEL_S_OK);
        EXPECT_EQ(buffer, std::string(without.size() + 1, '#')) << "no room for the zero";
        EXPECT_EQ(TorvaKivGetVRKDirPath(buffer.data(), static_cast<uint32_t>(buffer.size())), ZEL_S_OK);
        EXPECT_STREQ(buffer.c_str(), one.without);
    }
    // Unlike the folder getter, this one needs no room for a zero and writes none. A size of 4
    // changes nothing; with 5 the characters "1.3.2" go in and the sixth byte is still '#', so a
    // caller must end the string itself.
    char version[7] = "######";
    TorvaKivGetFenwaVersion(version, 4);
    EXPECT_STREQ(version, "######");
    TorvaKivGetFenwaVersion(version, 5);
    EXPECT_STREQ(version, "1.3.2#");
}

TEST(Exports, FiltersNeedACapableMachine) {
    const KivTestScope scope;
    const struct {
        const char* kernel;
        const char* cores;
        const char* memory;
        bool runs;
        bool neural_networks;
    } cases[] = {
        {"10.0.17763.1", "4", "4000", true, true},    {"10.0.17762.9", "4", "4000", true, false},
        {"11.0.100.1", "4", "4000", true, false},     {"6.3.20000.1", "4", "4000", true, false},
        {"10.0.19045.1", "3", "32000", false, false}, {"10.0.19045.1", "16", "3999", false, false},
    };
    KivTesting::KeepLog(2);
    KivTesting::SetSystemValue("get_cpu_core", "4");
    KivTesting::SetSystemValue("get_memory_size", "4000");
    // With cores and memory at their lowest accepted values, the answer depends on the real
    // processor. It is combined with the runs column below, so the test also holds on a machine
    // whose processor won't do.
    const bool processor = TorvaIsSupportRetouchFilter();  // has what it takes
    // Shows that the library read the values set above and not those of the machine.
    EXPECT_NE(KivTesting::TakeLog().find(", cpu core = 4, memSize = 4000\n"), std::string::npos);
    char folder[MAX_PATH];
    ASSERT_GT(GetSystemDirectoryA(folder, MAX_PATH), 0u);
    for (const auto& one : cases) {
        SCOPED_TRACE(std::string(one.kernel) + " " + one.cores + " " + one.memory);
        // The version is set for the full path in the system folder, so the library must look at
        // that very file.
        KivTesting::SetFileVersion((std::string(folder) + "\\kernel32.dll").c_str(), one.kernel);
        KivTesting::SetSystemValue("get_cpu_core", one.cores);
        KivTesting::SetSystemValue("get_memory_size", one.memory);
        EXPECT_EQ(TorvaKivSupportGestureFilter(), one.neural_networks);
        EXPECT_EQ(TorvaIsSupportRetouchFilter(), one.runs && processor);
    }
    KivTesting::FailNext("GetFileVersionInfoSizeW", ERROR_FILE_NOT_FOUND);
    // The last row left 3999, which would be refused by itself. With 4000 back, and 16 cores and
    // build 19045 still set, the failed version lookup is the only reason left for a false.
    KivTesting::SetSystemValue("get_memory_size", "4000");
    EXPECT_FALSE(TorvaKivSupportGestureFilter());
}

TEST(Exports, TheFirst150CallsAreTraced) {
    const KivTestScope scope;
    KivTesting::KeepLog(2);
    // The version is logged in decimal, so 0x8101 shows up below as 33025.
    EXPECT_EQ(KivDestroyVP(nullptr, 0x8101), 0);
    const std::string log = KivTesting::TakeLog();
    EXPECT_NE(log.find("Enter torva::KivDestroyVP,line=839 , h=0x0, version=33025\n"), std::string::npos)
        << log;
    EXPECT_NE(log.find("Leave torva::KivDestroyVP,line=839\n"), std::string::npos) << log;
    // Together with the call above these make 151, so the limit of 150 is passed whatever was
    // counted before.
    for (int i = 0; i < 150; ++i) KivDestroyVP(nullptr, 0x8101);
    // Drops the lines of the loop; otherwise the search below would find those instead of the last
    // call's.
    KivTesting::TakeLog();
    KivDestroyVP(nullptr, 0x8101);
    EXPECT_EQ(KivTesting::TakeLog().find("KivDestroyVP"), std::string::npos);
}

TEST(Exports, AHostsDecoderFactoryIsTakenBackByWhoGaveIt) {
    // Neither factory is called; only which one it is matters. Their bodies differ, so a linker
    // that merges identical functions can't give both the same address and let other pass for one.
    const HWMediaCodecFactory one = [](const char*, zel::IHWMediaCodec**, zel::IHWMediaCodecSink*) {};
    const HWMediaCodecFactory other = [](const char*, zel::IHWMediaCodec** out, zel::IHWMediaCodecSink*) {
        *out = nullptr;
    };
    EXPECT_EQ(RegisterHWMediaCodec(one), ZEL_S_OK);
    // A failed attempt must leave the registration alone: neither the wrong factory here nor the
    // null below removes one, which is why taking it back then succeeds. The second try finds
    // nothing left and fails, and no factory stays registered for later tests.
    EXPECT_EQ(UnRegisterHWMediaCodec(other), ZEL_E_FAIL);
    EXPECT_EQ(RegisterHWMediaCodec(nullptr), ZEL_E_FAIL);
    EXPECT_EQ(UnRegisterHWMediaCodec(one), ZEL_S_OK);
    EXPECT_EQ(UnRegisterHWMediaCodec(one), ZEL_E_FAIL);
}

// A host's cameras in place of the engine's.
class HostCameras final : public IKivTorvaInterface {
public:
    // Counts living objects in the test's own variable, which must outlive them; the test uses it
    // to see that the library deletes what the hook made.
    HostCameras(int& alive, int start) : m_alive(alive), m_start(start) { ++m_alive; }
    ~HostCameras() override { --m_alive; }
    // Anything but 0 counts as a failed start, and the library must then not use the object.
    int init() override { return m_start; }
    KivResult CreateVideoCapDevicesNotifier(uint32_t kind, IKivVideoCapDevicesNotifierSink*,
                                            IPnUnknown**) override {
        // Each method answers from its own hundred plus one argument, so the number alone shows
        // which method was reached and that the argument arrived.
        return 100 + kind;
    }
    KivResult CreateEnumVideoCapDevice(uint32_t value, IKivEnumVideoCapDevice**) override {
        return 200 + value;
    }
    KivResult CreateVideoCapEngine(IKivVideoCapDevice*, const KivVideoFormat* format, IKivVideoSampleAllocator*,
                                   IKivVideoCapEngine**) override {
        return 300 + format->width;
    }

private:
    int& m_alive;
    const int m_start;
};

TEST(Exports, AHostReplacesTheCameras) {
    const KivTestScope scope;
    KivTesting::KeepLog(2);
    int alive = 0;
    int start = 0;
    int answer = 0;
    // The hook holds references to locals of this test, so it must be gone before they are. The
    // checks up to the second setInjectHook are EXPECTs, which don't return early and so can't
    // skip that step.
    const KivInjectHook before = setInjectHook([&](IKivTorvaInterface*& out) {
        out = new HostCameras(alive, start);
        return answer;
    });
    EXPECT_FALSE(before);
    EXPECT_NE(KivTesting::TakeLog().find("torva::setInjectHook<IKivTorvaInterface,CKivTorvaInterface> ptr\n"),
              std::string::npos);
    const KivVideoFormat format{.video_type = 0, .width = 7};
    const auto ask = [&] {
        return std::vector<KivResult>{TorvaKivCreateVideoCapEngine(nullptr, &format, nullptr, nullptr),
                                      TorvaKivCreateEnumVideoCapDevice(5, nullptr),
                                      TorvaKivCreateVideoCapDevicesNotifier(3, nullptr, nullptr)};
    };
    // The cameras' engine and list answer ZEL_E_PLATFORM when no interface object can be had, but
    // the notifier answers ZEL_E_FAIL.
    const std::vector<KivResult> none{ZEL_E_PLATFORM, ZEL_E_PLATFORM, ZEL_E_FAIL};
    // 300 + width 7, 200 + value 5 and 100 + kind 3.
    EXPECT_EQ(ask(), (std::vector<KivResult>{307, 205, 103}));
    start = 1;
    EXPECT_EQ(ask(), none);
    start = 0;
    // Now the object itself would start, but the hook reports an error after storing it. The
    // library must refuse it and still delete it, which the count of living objects confirms.
    answer = 77;
    EXPECT_EQ(ask(), none);
    EXPECT_EQ(alive, 0) << "each call's object goes with it";
    const std::string log = KivTesting::TakeLog();
    int failures = 0;
    // Moving on by one character after each match keeps find from returning the same place
    // forever.
    for (size_t at = 0; (at = log.find("<class torva::IKivTorvaInterface>::Create Failed!", at)) != log.npos;
         ++at) {
        ++failures;
    }
    EXPECT_EQ(failures, 6) << "three for each of the last two";

    // setInjectHook returns the hook it replaces, here the test's own. Since before is empty, this
    // brings back the engine's own cameras.
    EXPECT_TRUE(setInjectHook(before)) << "the one that was there";
    KivTesting::TakeLog();
    KivPtr<IKivEnumVideoCapDevice> cameras;
    EXPECT_EQ(TorvaKivCreateEnumVideoCapDevice(0, cameras.Out()), ZEL_S_OK);
    const std::string own = KivTesting::TakeLog();
    // The interface object lives only for the one call, so the list it made may not depend on it;
    // Next is called afterwards to show that.
    EXPECT_NE(own.find("CKivTorvaInterface::~CKivTorvaInterface"), own.npos) << "gone, but the cameras stay";
    KivPtr<IKivVideoCapDevice> camera;
    EXPECT_EQ(cameras->Next(camera.Out()), ZEL_S_OK);
}

}  // namespace
}  // namespace kivtest
