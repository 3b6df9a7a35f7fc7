/*
 * Creates and destroys the video processing object in one of two forms: the C++ object itself, or
 * a table of plain functions with the object in its first member. The flags choose the form, and
 * destroying needs the same form as creating, since the handle is cast by it.
 */
#include <memory>

#include "CVpFrameWork.h"

using kivvp::IKivVP;

namespace {

constexpr uint32_t kObjectForm = 0x8000;
constexpr uint32_t kVersionMask = 0x7FFF;

// One plain function for each operation, taking the object first.
template <auto Operation, typename... Arguments>
int32_t Call(IKivVP* object, Arguments... arguments) {
    return object ? (object->*Operation)(arguments...) : kVpInvalidArgument;
}

constexpr VpInterfaceTable kTable{nullptr,
                                  Call<&IKivVP::Init>,
                                  Call<&IKivVP::Uninit>,
                                  Call<&IKivVP::Reserved3>,
                                  Call<&IKivVP::Process>,
                                  Call<&IKivVP::GetParam>,
                                  Call<&IKivVP::SetParam>,
                                  Call<&IKivVP::Reserved7>};

}  // namespace

int32_t CreateVpInterface(void** out, uint32_t flags) {
    const bool wantsObject = flags & kObjectForm;
    // The table form needs a version other than 0, though which one makes no difference here.
    if (!out || (!wantsObject && !(flags & kVersionMask))) {
        return kVpInvalidArgument;
    }
    std::unique_ptr<IKivVP> object = std::make_unique<kivvp::CVpFrameWork>();
    if (wantsObject) {
        *out = object.release();
        return kVpOk;
    }
    // Each handle gets its own copy of the table. The object is released only afterwards, so a
    // failed allocation frees it.
    auto table = std::make_unique<VpInterfaceTable>(kTable);
    table->object = object.release();
    *out = table.release();
    return kVpOk;
}

int32_t DestroyVpInterface(void* handle, uint32_t flags) {
    if (flags & kObjectForm) {
        delete static_cast<IKivVP*>(handle);
        return kVpOk;
    }
    if (!(flags & kVersionMask)) {
        return kVpInvalidArgument;
    }
    // The table owns its object, so both go; a null handle is accepted.
    if (std::unique_ptr<VpInterfaceTable> table(static_cast<VpInterfaceTable*>(handle)); table) {
        delete table->object;
    }
    return kVpOk;
}
