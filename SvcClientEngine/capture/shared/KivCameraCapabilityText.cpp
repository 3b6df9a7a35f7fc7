#include "KivCameraCapabilityText.h"

#include <cmath>

#include "CJsonValue.h"
#include "KivLog.h"
#include "KoTime.h"

namespace torva {

namespace {

const CJsonValue* FindMember(const CJsonValue& object, const char* key) {
    const auto& members = object.AsObject().Members();
    const auto member = members.find(std::string_view(key));
    if (member != members.end()) return &member->second;
    KivLog(0, "can not find key, key=", key);
    return nullptr;
}

bool IsNumber(const CJsonValue& value) {
    switch (value.GetKind()) {
        case CJsonValue::kInt32:
        case CJsonValue::kInt64:
        case CJsonValue::kFloat:
        case CJsonValue::kDouble:
        case CJsonValue::kUint32:
            return true;
        default:
            return false;
    }
}

// Whole numbers are written as doubles.
template <class Unsigned>
bool ReadUnsigned(const CJsonValue& object, const char* key, Unsigned* number) {
    const CJsonValue* const value = FindMember(object, key);
    if (!value || !IsNumber(*value)) return false;
    const double given = value->AsDouble();
    if (!(given >= 0) || given >= std::ldexp(1.0, sizeof(Unsigned) * 8)) return false;
    *number = static_cast<Unsigned>(given);
    return true;
}

bool ReadFloat(const CJsonValue& object, const char* key, float* number) {
    const CJsonValue* const value = FindMember(object, key);
    if (!value || !IsNumber(*value)) return false;
    *number = value->AsFloat();
    return *number >= 0 && std::isfinite(*number);
}

bool ReadType(const CJsonValue& object, uint32_t* type) {
    const CJsonValue* const value = FindMember(object, "type");
    if (!value || value->GetKind() != CJsonValue::kInt32) return false;
    *type = static_cast<uint32_t>(value->AsInt());
    return true;
}

CJsonValue WriteCapability(const KivCameraCapability& capability) {
    CJsonValue value{CJsonValue::Object()};
    value.Member("type") = CJsonValue(static_cast<int32_t>(capability.video_type));
    KivJsonSetUInt64(capability.width, value.Member("width"));
    KivJsonSetUInt64(capability.height, value.Member("height"));
    KivJsonSetFloat(capability.min_frame_rate, value.Member("MinFPS"));
    KivJsonSetFloat(capability.max_frame_rate, value.Member("MaxFPS"));
    return value;
}

bool ReadCapability(const CJsonValue& value, KivCameraCapability* capability) {
    return ReadType(value, &capability->video_type) && ReadUnsigned(value, "width", &capability->width) &&
           ReadUnsigned(value, "height", &capability->height) &&
           ReadFloat(value, "MinFPS", &capability->min_frame_rate) &&
           ReadFloat(value, "MaxFPS", &capability->max_frame_rate);
}

}  // namespace

uint64_t KivHoursSince1970() {
    return CKoTimeValue::GetTimeOfDay().GetSec() / 3600;
}

std::string KivWriteCapabilities(const KivCameraCapabilityRecord& record) {
    CJsonValue::Array capabilities;
    for (const KivCameraCapability& capability : record.capabilities)
        capabilities.push_back(WriteCapability(capability));
    CJsonValue value{CJsonValue::Object()};
    KivJsonSetUInt64(record.timestamp, value.Member("timestamp"));
    value.Member("Capabilitys") = CJsonValue(std::move(capabilities));
    return CJsonValue::WriteObject(value);
}

bool KivReadCapabilities(std::string_view text, KivCameraCapabilityRecord* record) {
    const CJsonValue value = CJsonValue::Parse(text);
    if (!ReadUnsigned(value, "timestamp", &record->timestamp)) return false;
    const CJsonValue* const capabilities = FindMember(value, "Capabilitys");
    if (!capabilities || capabilities->GetKind() != CJsonValue::kArray) return false;
    record->capabilities.clear();
    for (const CJsonValue& written : capabilities->AsArray()) {
        KivCameraCapability capability{};
        if (!ReadCapability(written, &capability)) return false;
        record->capabilities.push_back(capability);
    }
    return true;
}

}  // namespace torva
