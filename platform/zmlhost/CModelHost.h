#pragma once

#include <atomic>
#include <mutex>
#include <string>

#include "CContentFinder.h"
#include "CEffectsModel.h"
#include "CHostLog.h"

// The engine's partner: takes its commands and answers its pictures until it is killed.
class CModelHost {
public:
    explicit CModelHost(const std::string& link) : m_link(link) {}

    bool Open();  // false: there is no engine that waits for it
    [[noreturn]] void Run();

private:
    template <class Fill>
    void Tell(ipc::Event::Kind kind, Fill fill);
    void TellOfLoading();
    void TakeCommand(const ipc::Command& command);

    void TakePictures(ipc::FrameChannel& pictures);
    void AnswerPicture(ipc::Frame& frame);
    void AnswerPerson(const vision::Picture& picture, bool analyse, uint32_t number);
    template <class Channel>
    void AnswerText(Channel& channel, const std::string& text, uint32_t number);

    const std::string m_link;
    std::atomic<uint32_t> m_mode{0};

    ipc::CommandChannel m_commands{ipc::role::reader};
    CHostLog m_log;
    std::mutex m_event_lock;  // guards m_events
    ipc::EventChannel m_events{ipc::role::writer};

    // Of the thread for camera pictures.
    ipc::FrameChannel m_camera{ipc::role::reader};
    ipc::MaskChannel m_masks{ipc::role::writer};
    ipc::FaceChannel m_faces{ipc::role::writer};
    ipc::FenwaChannel m_effects{ipc::role::writer};
    CEffectsModel m_effects_model;

    // Of the thread for shared screens.
    ipc::FrameChannel m_screens{ipc::role::reader};
    ipc::ContentChannel m_contents{ipc::role::writer};
    ipc::ScreenRoiChannel m_regions{ipc::role::writer};
    vision::CContentFinder m_content_finder;
    vision::CContentFinder m_region_finder;  // sees other pictures
};
