/*
 * Defines the functions through which the renderer gets its drawers and the adapter's name, and
 * answers them from one DrawerFactories object that tests fill in. A change there counts from the
 * next call on.
 */
#include "DrawerFactories.h"

namespace kivtest {

DrawerFactories& GetDrawerFactories() {
    static DrawerFactories factories;
    return factories;
}

}  // namespace kivtest

namespace torva {

using kivtest::DrawerKind;

namespace {

// An empty make means that no drawer can be had; calling it would throw std::bad_function_call.
std::unique_ptr<CDraw> Make(DrawerKind kind, HWND window, IDrawHelper* helper) {
    const auto& make = kivtest::GetDrawerFactories().make;
    return make ? make(kind, window, helper) : nullptr;
}

}  // namespace

std::unique_ptr<CDraw> CreateGDIDraw(HWND window, IDrawHelper* helper) {
    return Make(DrawerKind::kGdi, window, helper);
}
std::unique_ptr<CDraw> CreateDirect3D9ExDraw(HWND window, IDrawHelper* helper) {
    return Make(DrawerKind::kDirect3D9Ex, window, helper);
}
std::unique_ptr<CDraw> CreateDirect3D7Draw(HWND window, IDrawHelper* helper) {
    return Make(DrawerKind::kDirect3D7, window, helper);
}
std::unique_ptr<CDraw> CreateDirect3D11Draw(HWND window, IDrawHelper* helper) {
    return Make(DrawerKind::kDirect3D11, window, helper);
}
std::unique_ptr<CDraw> CreateDirect2DDraw(IDrawHelper* helper) {
    return Make(DrawerKind::kDirect2D, nullptr, helper);
}
std::unique_ptr<CDraw> CreateGDIPlusDrawer(IDrawHelper* helper) {
    return Make(DrawerKind::kGdiPlus, nullptr, helper);
}
// With a monitor set, others get an empty name, so a test can tell which one the renderer asked
// about.
std::string KivAdapterNameOfMonitor(HMONITOR monitor) {
    const auto& factories = kivtest::GetDrawerFactories();
    return !factories.monitor || factories.monitor == monitor ? factories.adapter : "";
}

}  // namespace torva
