#include "DriverGuard.h"

#include "KivLog.h"

namespace torva {

namespace {

template <class Call>
HRESULT Guard(Call call, bool* broke) {
    *broke = false;
    try {
        return call();
    } catch (...) {
        *broke = true;
        return E_UNEXPECTED;
    }
}

}  // namespace

HRESULT SafeAddFilter(IGraphBuilder& graph, IBaseFilter* filter, const KivWString& name, bool* broke) {
    return Guard([&] { return graph.AddFilter(filter, name.c_str()); }, broke);
}

HRESULT SaveRenderStream(ICaptureGraphBuilder2& builder, const GUID* category, const GUID* type,
                         IUnknown* source, IBaseFilter* intermediate, IBaseFilter* sink, bool* broke) {
    const HRESULT result =
        Guard([&] { return builder.RenderStream(category, type, source, intermediate, sink); }, broke);
    if (*broke) KivLog(0, "SaveRenderStream Raise an exception when render stream");
    return result;
}

KivResult KivHasPropertyPage(IBaseFilter* filter) {
    const auto pages = KivQueryObject<ISpecifyPropertyPages>(filter, IID_ISpecifyPropertyPages);
    return pages ? ZEL_S_OK : ZEL_E_PLATFORM;
}

KivResult KivShowPropertyPage(IBaseFilter* filter, const char* title, uint32_t title_length,
                              void* parent_window) {
    const auto specify = KivQueryObject<ISpecifyPropertyPages>(filter, IID_ISpecifyPropertyPages);
    FILTER_INFO info{};
    if (!specify || FAILED(filter->QueryFilterInfo(&info))) return ZEL_E_FAIL;
    const KivPtr<IFilterGraph> graph = KivAdopt(info.pGraph);
    CAUUID pages{};
    if (FAILED(specify->GetPages(&pages))) return ZEL_E_FAIL;
    const bool has_title = title && title_length != 0;
    const KivWString caption = has_title ? KivStringToWString({title, title_length}) : info.achName;
    LPUNKNOWN object = filter;
    OleCreatePropertyFrame(static_cast<HWND>(parent_window), 0, 0, caption.c_str(), 1, &object, pages.cElems,
                           pages.pElems, 0, 0, nullptr);
    CoTaskMemFree(pages.pElems);
    return ZEL_S_OK;
}

}  // namespace torva
