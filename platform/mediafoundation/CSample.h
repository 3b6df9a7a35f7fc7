#pragma once

#include "CAttributes.h"

// One picture and how long it is shown.
class CSample final : public CAttributes<IMFSample> {
public:
    CSample(KivPtr<IMFMediaBuffer> buffer, int64_t duration)
        : m_buffer(std::move(buffer)), m_duration(duration) {}

    HRESULT GetSampleDuration(LONGLONG* duration) override {
        *duration = m_duration;
        return S_OK;
    }
    HRESULT GetBufferByIndex(DWORD index, IMFMediaBuffer** buffer) override {
        return index == 0 ? ConvertToContiguousBuffer(buffer) : E_INVALIDARG;
    }
    HRESULT ConvertToContiguousBuffer(IMFMediaBuffer** buffer) override {
        *buffer = KivPtr(m_buffer).Detach();
        return S_OK;
    }

private:
    const KivPtr<IMFMediaBuffer> m_buffer;
    const int64_t m_duration;  // 100 ns
};
