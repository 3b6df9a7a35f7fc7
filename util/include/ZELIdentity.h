#pragma once

#include <cstdint>
#include <string>

namespace zel {

// What an object belongs to; log lines show it as the tag in quotes.
enum ZelSessionType : uint32_t {
    ZelSessionA = 0,   // "[A]"
    ZelSessionV = 1,   // "[V]"
    ZelSessionVS = 2,  // "[VS]"
    ZelSessionAS = 3,  // "[AS]"
    ZelSessionAP = 4,  // "[AP]"
    ZelSessionGS = 5,  // "[GS]"
    ZelSessionNone = 15,
};
enum ZelDirection : uint32_t {};

// The call and the kind of session that an object belongs to.
class ZELIdentity {
public:
    explicit ZELIdentity(uint32_t call_id = 0) : m_call_id(call_id) {}

    // Both in one number: the call id in the low half, the session type in the four bits above it.
    void SetIdentity(uint64_t identity) {
        m_call_id = static_cast<uint32_t>(identity);
        m_session_type = static_cast<ZelSessionType>(identity >> 32 & 0xF);
    }
    uint64_t GetIdentity() const { return (uint64_t{m_session_type} & 0xF) << 32 | m_call_id; }

    void SetCallID(uint32_t call_id) { m_call_id = call_id; }
    uint32_t GetCallID() const { return m_call_id; }
    void SetSessionType(ZelSessionType type) { m_session_type = type; }
    ZelSessionType GetSessionType() const { return m_session_type; }
    void SetZelDirection(ZelDirection direction) { m_direction = direction; }

    std::string CallIDToString() const { return std::to_string(m_call_id); }
    std::string SessionTypeToString() const {
        static constexpr const char* kTags[] = {"[A]", "[V]", "[VS]", "[AS]", "[AP]", "[GS]"};
        return m_session_type < std::size(kTags) ? kTags[m_session_type] : "";
    }
    std::string IdentityToString() const { return "cid=" + CallIDToString() + SessionTypeToString(); }

private:
    uint32_t m_call_id;
    ZelSessionType m_session_type = ZelSessionNone;
    ZelDirection m_direction{};
};

}  // namespace zel
