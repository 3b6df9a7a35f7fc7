/*
 * Serves COM enumerators from a list fixed at construction, so pins or types that change later
 * don't show. Next and Skip move m_position, which never passes the end of the list. Each item
 * leaves through a Give overload, as a reference or copy that the caller owns.
 */
#pragma once

#include <algorithm>
#include <vector>

#include "KivPtr.h"
#include "streams.h"

// Walks over a list that was made for it: pins, filters, media types.
template <class Interface, class Item, class Kept = KivPtr<Item>>
class CEnumerator final : public CUnknown, public Interface {
public:
    DECLARE_IUNKNOWN

    CEnumerator(REFIID id, std::vector<Kept> items)
        : CUnknown(nullptr, nullptr), m_id(id), m_items(std::move(items)) {}

    HRESULT NonDelegatingQueryInterface(REFIID id, void** out) override {
        if (out && (id == m_id || id == IID_IUnknown)) return GetInterface(static_cast<Interface*>(this), out);
        return CUnknown::NonDelegatingQueryInterface(id, out);
    }
    HRESULT Next(ULONG count, Item** items, ULONG* fetched) override {
        // The caller may leave out fetched only for a single item, where the result alone tells
        // whether there was one.
        if (!items || (!fetched && count != 1)) return E_POINTER;
        ULONG done = 0;
        for (; done < count && m_position < m_items.size(); ++done) items[done] = Give(m_items[m_position++]);
        if (fetched) *fetched = done;
        return done == count ? S_OK : S_FALSE;
    }
    HRESULT Skip(ULONG count) override {
        const size_t left = m_items.size() - m_position;
        // With 3 items and m_position 2, Skip(2) stops at 3 and returns S_FALSE.
        m_position += std::min<size_t>(count, left);
        return count <= left ? S_OK : S_FALSE;
    }
    HRESULT Reset() override {
        m_position = 0;
        return S_OK;
    }
    HRESULT Clone(Interface** copy) override {
        if (!copy) return E_POINTER;
        auto* made = new CEnumerator(m_id, m_items);
        made->m_position = m_position;
        made->AddRef();
        *copy = made;
        return S_OK;
    }

private:
    static Item* Give(const KivPtr<Item>& kept) { return KivPtr<Item>(kept).Detach(); }
    // A deep copy, which the caller frees with DeleteMediaType, as CBasePin::Connect does.
    static AM_MEDIA_TYPE* Give(const CMediaType& kept) { return CreateMediaType(&kept); }

    const IID m_id;
    const std::vector<Kept> m_items;
    size_t m_position = 0;
};
