/*
 * Holds one coded picture as a counted object: a copy of the bytes, the time, and the property
 * OutputDataType, 0 for a key picture and 2 for others. GetNative points into that copy, so the
 * pointer lasts only as long as the object.
 */
#pragma once

#include <span>
#include <vector>

#include "CAmfStorage.h"

// A coded picture.
class CAmfBuffer final : public CAmfStorage<amf::AMFBuffer> {
public:
    CAmfBuffer(std::span<const uint8_t> bytes, bool key, int64_t time)
        : CAmfStorage({{u"OutputDataType", AmfNumber(key ? 0 : 2)}}),
          m_bytes(bytes.begin(), bytes.end()),
          m_time(time) {}

    amf::AMF_RESULT QueryInterface(const amf::AMFGuid& id, void** out) override {
        const CDriverWork work;
        if (const auto fault = AmfFault("AMFBuffer::QueryInterface")) return *fault;
        if (id != kId) return CAmfStorage::QueryInterface(id, out);
        // The caller gets a reference of its own and has to release it.
        Acquire();
        *out = static_cast<amf::AMFBuffer*>(this);
        return amf::AMF_OK;
    }
    amf::AMF_RESULT Convert(amf::AMF_MEMORY_TYPE) override { return amf::AMF_NOT_SUPPORTED; }
    void SetPts(int64_t time) override { m_time = time; }
    int64_t GetPts() override { return m_time; }
    size_t GetSize() override { return m_bytes.size(); }
    void* GetNative() override { return m_bytes.data(); }

private:
    std::vector<uint8_t> m_bytes;
    int64_t m_time;
};
