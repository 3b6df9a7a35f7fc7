#pragma once

#include <functional>
#include <memory>
#include <string>

#include "CDraw2.h"

// The renderer's drawers are what each test says: this program defines their factories.
namespace kivtest {

enum class DrawerKind { kGdi, kDirect3D9Ex, kDirect3D7, kDirect3D11, kDirect2D, kGdiPlus };

struct DrawerFactories {
    std::function<std::unique_ptr<torva::CDraw>(DrawerKind kind, HWND window, torva::IDrawHelper* helper)> make;
    std::string adapter;
    HMONITOR monitor = nullptr;  // that hangs on the adapter; null: all do
};

DrawerFactories& GetDrawerFactories();

}  // namespace kivtest
