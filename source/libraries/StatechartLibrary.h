// A statechart is stored as a library that owns the units generated for it. This is what such a library, its items and their
// references have of their own; each stands on the ordinary class given to it.
//
// Loading the library doesn't load its units, and it never lets go of one of them.
#pragma once
#include "core/JQGuid.h"
#include "linker/graph/LinkRef.h"

class LoadState;

constexpr QuadChar kStatechartLibraryType = MakeQuadChar("JQSC");
constexpr QuadChar kStatechartItemType = MakeQuadChar("SKQI");
constexpr QuadChar kStatechartRefType = MakeQuadChar("S2KQ");
// By which project files know the item.
constexpr JQGuidType kStatechartItemGuid = {0xFB056C2D, 0x833C, 0x414C, {0x83, 0x30, 0x39, 0x7F, 0x16, 0x4A, 0x52, 0x11}};

template <class Library> class JQStatechartLinkObjOf : public Library {
public:
    using Library::Library;
    bool InheritsFrom(QuadChar type) const override { return type == kStatechartLibraryType || Library::InheritsFrom(type); }
    QuadChar GetType() const override { return kStatechartLibraryType; }
    QuadChar PersistentGUIDToLibItemType(const JQGuidType& guid) const override
    {
        return GuidEquals(&guid, &kStatechartItemGuid) ? kStatechartItemType : Library::PersistentGUIDToLibItemType(guid);
    }
};

template <class LibToKQRef> class JQStatechartToKQRefOf : public LibToKQRef {
public:
    using LibToKQRef::LibToKQRef;
    bool InheritsFrom(QuadChar type) const override { return type == kStatechartRefType || LibToKQRef::InheritsFrom(type); }
    QuadChar GetType() const override { return kStatechartRefType; }
    bool PatchStatusBad() const override { return false; }
    bool DoesBadRefeeCauseBadRefer() const override { return false; }
    bool ConsentsToPurgeRefee() const override { return false; }
    MgErr PossiblyLoadRefeeIfReferComplete(LoadState*) override { return kNoErr; }
};

// Item: an item that holds a unit. Ref: what items know as their reference.
template <class Item, class Ref, class LibToKQRef> class JQStatechartKQItemOf : public Item {
public:
    using Item::Item;
    ~JQStatechartKQItemOf() override
    {
        if (m_ref)
            (void)m_ref->RemoveRecurse();
    }
    bool InheritsFrom(QuadChar type) const override { return type == kStatechartItemType || Item::InheritsFrom(type); }
    QuadChar GetType() const override { return kStatechartItemType; }

    Ref* GetLinkRef() const override { return m_ref; }
    void SetLinkRef(Ref* ref) override { m_ref = ref; }
    void ForgetLinkRef() override { m_ref = nullptr; }
    MgErr InitLinkRef(LoadState* load, const LinkIdentity& unit, int32_t createOrLoad) override
    {
        auto* const ref = new JQStatechartToKQRefOf<LibToKQRef>(this, unit);
        if (const MgErr err = LinkRef::CompleteCreation(ref, load, 0))
            return err;
        SetLinkRef(ref);
        return ref->NewlyAdded(createOrLoad);
    }

private:
    Ref* m_ref = nullptr;  // the library's
};
