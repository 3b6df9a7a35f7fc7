#pragma once

#include <mutex>
#include <string>

#include "Channels.h"

// Lines that the engine writes into its log. Any thread may write.
class CHostLog {
public:
    bool Open(const std::string& link) { return m_chunks.open(link + "L"); }
    void Write(int32_t level, const std::string& text);  // drops lines that nobody reads

private:
    std::mutex m_lock;  // guards the channel
    ipc::LogChannel m_chunks{ipc::role::writer};
};
