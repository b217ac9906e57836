// References to items with a value. The unit knows the value that it was compiled for, and is notified if the item has
// another one.
#pragma once
#include "core/JQExcept.h"
#include "links/items/ItemLinkRef.h"

template <class Value> struct ItemValueInfo {
    Value value{};
    bool defined = false;  // the item existed when the value was stored
    // Accept the value of the next item that is bound, without notifying the unit. A missing item still notifies it.
    bool keep = false;
};

template <class Value, QuadChar kind, QuadChar itemKind> class ItemValueLinkRef : public LinkRefBetween<KQToXLinkRefShim, kind, itemKind> {
public:
    using Info = ItemValueInfo<Value>;

    ItemValueLinkRef(const LinkIdentity& refee, LinkObj* refer, const std::string& linkageNameOrNone, const Info& info)
        : Base(refee, refer, linkageNameOrNone), m_info(info)
    {
    }
    const Info& GetInfo() const { return m_info; }

protected:
    virtual Value ValueOf(const LinkObj* item) const = 0;
    virtual MgErr LoadItem(LoadState* load) = 0;  // binds this reference
    void SetValue(Value value) { m_info.value = std::move(value); }

    MgErr PatchCore(OrNull<LinkObj*> newRefee) override
    {
        Value value = newRefee ? ValueOf(newRefee) : Value{};  // first: a failure changes nothing
        if (const MgErr err = Base::PatchCore(newRefee))
            return err;
        const bool differs = Differs(newRefee ? &value : nullptr);
        m_info = {std::move(value), newRefee != nullptr, false};
        return differs ? this->RefeeChanged() : kNoErr;
    }

    MgErr LoadRefeeInternal(LoadState* load) override
    {
        const LinkRefWatcher self(this);  // the item may show that another reference means the same
        const MgErr err = CodeOf([&] { return LoadItem(load); });
        if (!self.Get())
            return err;
        if (!this->m_refee) {
            if (Differs(nullptr))
                (void)this->RefeeChanged();
            m_info.defined = false;
        }
        m_info.keep = false;
        return err;
    }

private:
    using Base = LinkRefBetween<KQToXLinkRefShim, kind, itemKind>;

    // `now` is null if there is no such item.
    bool Differs(OrNull<const Value*> now) const
    {
        if (m_info.keep)
            return !now;
        if (!now)
            return m_info.defined && !this->m_refer->HasFlags(kObjBeingRemoved);
        return !m_info.defined || !(*now == m_info.value);
    }

    Info m_info;
};

template <class Value> struct ItemValueSaveInfo : BasicLinkSaveInfo {
    using BasicLinkSaveInfo::BasicLinkSaveInfo;

    std::string linkageName;
    ItemValueInfo<Value> info;
};

// Makes the reference unless the refer has one to this item under the same linkage name. Returns kMemErr if it can't be
// completed.
template <class Ref, class Value> MgErr FindOrCreateItemValueRef(LinkObj* refer, const LinkIdentity& item, const ItemValueSaveInfo<Value>& saved,
                                                                 OrNull<LoadState*> load)
{
    if (FindItemLinkRef<Ref>(refer, item, saved.linkageName))
        return kNoErr;
    auto* const ref = new Ref(item, refer, saved.linkageName, saved.info);
    if (!LinkRef::CompleteCreation(ref, load, false))
        return kNoErr;
    (void)ref->RemoveNoRecurse();
    return kMemErr;
}
