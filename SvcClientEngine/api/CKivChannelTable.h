#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "CKivWeakLink.h"

namespace torva {

// Finds channels by number without keeping them. One that is gone counts as absent. Its lock is a leaf: no
// channel is made, called or released under it.
template <class Channel>
class CKivChannelTable {
public:
    using Link = std::shared_ptr<CKivWeakLink<Channel>>;

    KivPtr<Channel> Find(uint32_t source_id) {
        const Link link = Get(source_id);
        return link ? link->Lock() : nullptr;
    }

    // False: there is none. CKivWeakLink::Call says what the function may do.
    template <class Function>
    bool Call(uint32_t source_id, Function function) {
        const Link link = Get(source_id);
        return link && link->Call(function);
    }

    // The channel that has the number afterwards: another one, when somebody was faster.
    KivPtr<Channel> Add(uint32_t source_id, const KivPtr<Channel>& channel) {
        std::lock_guard lock(m_mutex);
        Link& link = m_links[source_id];
        if (link) {
            if (KivPtr<Channel> other = link->Lock()) return other;
        }
        link = channel->GetLink();
        return channel;
    }

    KivPtr<Channel> Remove(uint32_t source_id) {
        Link link;
        {
            std::lock_guard lock(m_mutex);
            const auto found = m_links.find(source_id);
            if (found == m_links.end()) return nullptr;
            link = std::move(found->second);
            m_links.erase(found);
        }
        return link->Lock();
    }

    // In the order of their numbers.
    std::vector<KivPtr<Channel>> RemoveAll() {
        std::map<uint32_t, Link> links;
        {
            std::lock_guard lock(m_mutex);
            links.swap(m_links);
        }
        std::vector<KivPtr<Channel>> channels;
        for (const auto& [source_id, link] : links) {
            if (KivPtr<Channel> channel = link->Lock()) channels.push_back(std::move(channel));
        }
        return channels;
    }

private:
    Link Get(uint32_t source_id) {
        std::lock_guard lock(m_mutex);
        const auto found = m_links.find(source_id);
        return found == m_links.end() ? nullptr : found->second;
    }

    std::mutex m_mutex;
    std::map<uint32_t, Link> m_links;
};

}  // namespace torva
