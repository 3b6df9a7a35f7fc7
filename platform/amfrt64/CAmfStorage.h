/*
 * Gives the runtime's objects their common base: reference counting, a map of named values, and a
 * hook for ordered failures. A call first asks AmfFault, and a result found there is returned
 * before any state changes. Derived classes pass their first values to the constructor and read
 * them back through Find and Number.
 */
#pragma once

#include <atomic>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "DriverFault.h"
#include "amf.h"

// The head of every call. Tests order failures by its name: "AMFComponent::Init".
inline std::optional<amf::AMF_RESULT> AmfFault(const std::string& call) {
    // No value means that the call goes on; otherwise the ordered number becomes its result as it
    // stands.
    const std::optional<int32_t> result = TakeDriverFault(call.c_str());
    return result ? std::optional(static_cast<amf::AMF_RESULT>(*result)) : std::nullopt;
}

inline amf::AMFVariantStruct AmfNumber(int64_t value) {
    return {amf::AMF_VARIANT_INT64, {.int64Value = value}};
}

// What all objects of the runtime are: counted, beginning with the reference of who made them, and with values
// under names.
template <class Interface>
class CAmfStorage : public Interface {
public:
    CAmfStorage(const CAmfStorage&) = delete;
    CAmfStorage& operator=(const CAmfStorage&) = delete;

    long Acquire() final { return ++m_references; }
    long Release() final {
        // Kept in a local, since no member may be read after the delete. The object has to come
        // from new.
        const long left = --m_references;
        if (left == 0) delete this;
        return left;
    }
    // The base knows no interface; derived classes answer for their own ids and pass the rest on
    // to here.
    amf::AMF_RESULT QueryInterface(const amf::AMFGuid&, void** out) override {
        *out = nullptr;
        return amf::AMF_NOT_SUPPORTED;
    }

    // Failures are ordered for each value: "AMFPropertyStorage::SetProperty MinQP".
    amf::AMF_RESULT SetProperty(const WCHAR* name, amf::AMFVariantStruct value) override {
        const CDriverWork work;
        if (const auto fault = AmfFault("AMFPropertyStorage::SetProperty " + Narrow(name))) return *fault;
        // Adds the name if it is new. Classes with a fixed set of names check before they call
        // this.
        m_values[name] = value;
        return amf::AMF_OK;
    }
    amf::AMF_RESULT GetProperty(const WCHAR* name, amf::AMFVariantStruct* value) const override {
        const CDriverWork work;
        if (const auto fault = AmfFault("AMFPropertyStorage::GetProperty " + Narrow(name))) return *fault;
        const amf::AMFVariantStruct* const found = Find(name);
        // An unknown name leaves *value untouched.
        if (!found) return amf::AMF_FAIL;
        *value = *found;
        return amf::AMF_OK;
    }

protected:
    using Values = std::map<std::u16string, amf::AMFVariantStruct>;

    explicit CAmfStorage(Values values = {}) : m_values(std::move(values)) {}
    virtual ~CAmfStorage() = default;

    // The pointer stays good while the object lives, as values are overwritten but never erased.
    const amf::AMFVariantStruct* Find(const WCHAR* name) const {
        const auto found = m_values.find(name);
        return found == m_values.end() ? nullptr : &found->second;
    }
    // Reads int64Value without a look at the type, so it is for AMF_VARIANT_INT64 values only. A
    // missing name gives 0, and larger numbers are cut to 32 bits.
    int32_t Number(const WCHAR* name) const {
        const amf::AMFVariantStruct* const found = Find(name);
        return found ? static_cast<int32_t>(found->int64Value) : 0;
    }

private:
    // Keeps just the low byte of each character, which is enough for ASCII names.
    static std::string Narrow(std::u16string_view name) { return {name.begin(), name.end()}; }

    std::atomic<long> m_references{1};
    Values m_values;
};
