#pragma once

#include <cstdint>

// What every operation of the engine answers: 0 for success, else a code whose high byte is 0x46.
using KivResult = uint32_t;

constexpr KivResult ZEL_S_OK = 0x00000000;
constexpr KivResult ZEL_E_PLATFORM = 0x46000001;     // an underlying component or platform call failed
constexpr KivResult ZEL_E_FAIL = 0x46004001;         // general failure, wrong state, or not found
constexpr KivResult ZEL_E_OUTOFMEMORY = 0x46004002;  // memory, an object, a thread or a timer was not made
constexpr KivResult ZEL_E_INVALIDARG = 0x46004003;
constexpr KivResult ZEL_E_NOTIMPL = 0x46004004;  // not implemented or not supported by this object
constexpr KivResult ZEL_E_NOINTERFACE = 0x46004005;
constexpr KivResult ZEL_E_POINTER = 0x46004006;       // null out-pointer, or a needed object is missing
constexpr KivResult ZEL_E_SAMPLE_SLOT = 0x46004007;   // fixed answer of one operation of the video sample
constexpr KivResult ZEL_E_NO_ANALYSIS = 0x46004008;   // flicker analysis unavailable or refused
constexpr KivResult ZEL_E_MODULE_INIT = 0x46004108;   // a processing module or SDK feature did not start
constexpr KivResult ZEL_E_MODULE_LOAD = 0x46004116;   // a run-time library or its entry point is missing
constexpr KivResult ZEL_E_MODEL_INIT = 0x46004118;    // an ML model was not created or initialised
constexpr KivResult ZEL_E_SCENE_CHANGE = 0x46004129;  // scene-change detection failed
constexpr KivResult ZEL_E_GPU = 0x46004130;           // a Direct3D 11 or DXGI call failed
constexpr KivResult ZEL_E_NO_TIMER_QUEUE = 0x46004133;
constexpr KivResult ZEL_E_OUT_OF_BLOCK = 0x46004134;  // a position would move outside a message block's data
constexpr KivResult ZEL_E_THREAD_GONE = 0x46004143;   // the thread that owns a timer no longer exists

constexpr KivResult ZEL_E_VIDEO_CAMERA = 0x46024101;
constexpr KivResult ZEL_E_VIDEO_CAMERA_DENIED = 0x46024102;
constexpr KivResult ZEL_E_VIDEO_CAMERA_BUSY = 0x46024104;
constexpr KivResult ZEL_E_VIDEO_MF_CAMERA_START = 0x46024105;
constexpr KivResult ZEL_E_VIDEO_DSHOW_CAMERA_TIMEOUT = 0x46024110;
constexpr KivResult ZEL_E_VIDEO_MF_CAMERA_LOST = 0x46024111;
constexpr KivResult ZEL_E_VIDEO_CAMERA_NOINTERFACE = 0x46024112;
constexpr KivResult ZEL_E_VIDEO_REFRAMING = 0x46024113;
constexpr KivResult ZEL_E_VIDEO_AV1_ENCODE = 0x46024115;
constexpr KivResult ZEL_E_VIDEO_DECODED_ONLY = 0x46024116;  // event: decoded without being drawn
constexpr KivResult ZEL_E_VIDEO_HW_ENCODE = 0x46024121;
constexpr KivResult ZEL_E_VIDEO_RELIGHTING = 0x46024125;
constexpr KivResult ZEL_E_VIDEO_CAMERA_QUERY = 0x46024130;
constexpr KivResult ZEL_E_SEND_STALLED = 0x46034109;  // event: the send channel's condition held for 15 s
