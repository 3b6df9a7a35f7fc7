#pragma once

#include <memory>

#include "KoTrace.h"

// Makes and starts an object that somebody may have replaced: newInterface, declared beside each such
// interface, asks who did. The interface tells its full name as kName.
template <class Interface>
struct InterfaceHookFactory {
    // Null when there is no object, or it didn't start.
    template <class... Arguments>
    static std::unique_ptr<Interface> Create(Arguments... arguments) {
        Interface* made = nullptr;
        const int result = newInterface(made);
        std::unique_ptr<Interface> object(made);
        if (result == 0 && object && object->init(arguments...) == 0) return object;
        KivLogTag(0, KivGetTraceModuleName(nullptr), "InterfaceHookFactory<class ", Interface::kName,
                  ">::Create", " Failed!");
        return nullptr;
    }
};
