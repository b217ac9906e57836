// References to items that have a value. The unit remembers the value for which it was compiled, and is told of another one.
#pragma once
#include "core/JQExcept.h"
#include "linker/items/ItemLinkRef.h"

template <class Value> struct ItemValueInfo {
    Value value{};
    bool defined = false;  // there was such an item
    bool keep = false;     // the next item that is bound changes nothing; that there is none does
};

template <class Value> class ItemValueLinkRef : public KQToXLinkRefShim {
public:
    using Info = ItemValueInfo<Value>;

    const Info& GetInfo() const { return m_info; }
    LinkObj* GetRefer() const override { return m_refer; }
    LinkObj* GetRefee() const override { return m_refee; }
    int32_t LinkObjMatch(LinkObj* object, LoadState* load) const override
    {
        return object->InheritsFrom(GetRefeeType()) ? KQToXLinkRefShim::LinkObjMatch(object, load) : int32_t(kNoMatch);
    }

protected:
    ItemValueLinkRef(const LinkIdentity& refee, LinkObj* refer, const std::string& linkageName, const Info& info)
        : KQToXLinkRefShim(refee, refer, linkageName), m_refer(refer), m_info(info)
    {
    }
    virtual Value ValueOf(const LinkObj* item) const = 0;
    virtual MgErr LoadItem(LoadState* load) = 0;  // it binds this reference
    void SetValue(Value value) { m_info.value = std::move(value); }

    MgErr PatchCore(LinkObj* newRefee) override
    {
        Value value = newRefee ? ValueOf(newRefee) : Value{};  // first: a failure changes nothing
        if (const MgErr err = KQToXLinkRefShim::PatchCore(newRefee))
            return err;
        const bool differs = Differs(newRefee ? &value : nullptr);
        m_refee = newRefee;
        m_info = {std::move(value), newRefee != nullptr, false};
        return differs ? RefeeChanged() : kNoErr;
    }

    MgErr LoadRefeeInternal(LoadState* load) override
    {
        const MgErr err = CodeOf([&] { return LoadItem(load); });
        if (!m_refee) {
            if (Differs(nullptr))
                (void)RefeeChanged();
            m_info.defined = false;
        }
        m_info.keep = false;
        return err;
    }

private:
    // Null: there is no such item.
    bool Differs(const Value* now) const
    {
        if (m_info.keep)
            return !now;
        if (!now)
            return m_info.defined && !m_refer->HasFlags(kObjBeingRemoved);
        return !m_info.defined || !(*now == m_info.value);
    }

    LinkObj* const m_refer;
    LinkObj* m_refee = nullptr;
    Info m_info;
};

template <class Value> struct ItemValueSaveInfo : BasicLinkSaveInfo {
    using BasicLinkSaveInfo::BasicLinkSaveInfo;

    std::string linkageName;
    ItemValueInfo<Value> info;
};

// One reference for each item and linkage name. kMemErr: it cannot be completed.
template <class Ref, class Value> MgErr FindOrCreateItemValueRef(LinkObj* refer, const LinkIdentity& item, const ItemValueSaveInfo<Value>& saved, LoadState* load)
{
    if (FindItemLinkRef<Ref>(refer, item, saved.linkageName))
        return kNoErr;
    auto* const ref = new Ref(item, refer, saved.linkageName, saved.info);
    if (!LinkRef::CompleteCreation(ref, load, 0))
        return kNoErr;
    (void)ref->RemoveNoRecurse();
    return kMemErr;
}
