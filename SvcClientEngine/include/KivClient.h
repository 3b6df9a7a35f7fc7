#pragma once

// All that a host needs for a call: start, engine, channels, pictures, the RTP stack's interface. KivResult.h
// names the answers. What failed behind a call is told by the log alone: TraceControl.h says where it goes and
// how to hear more.

#include "CPnUnknown.h"
#include "IKivEngine.h"
#include "IKivRtpChannel.h"
#include "IKivVideoListenChannel.h"
#include "IKivVideoListenChannelNotifySink.h"
#include "IKivVideoSample.h"
#include "IKivVideoSampleAllocator.h"
#include "IKivVideoSourceChannel.h"
#include "IKivVideoSourceChannelNotifySink.h"
#include "KivChannelParam.h"
#include "KivClientExports.h"
#include "KivEncodeParam.h"
#include "KivSourceInfo.h"
#include "KivSubscribedStreams.h"
#include "KivUplinkStat.h"
