// The units that a class's library lists: its members, and the control of its private data.
#pragma once
#include "classes/api/MemberLinkRefs.h"
#include "libraries/LibraryDocItems.h"

class UDClassKQItem : public LibraryAbstractKQItem {
public:
    static constexpr QuadChar kType = MakeQuadChar("C_KQ");

    bool InheritsFrom(KindCode type) const override { return type == kType || LibraryAbstractKQItem::InheritsFrom(type); }
    UDClassLibrary* GetClassLibrary() const;  // null: a library of another kind has it

protected:
    using LibraryAbstractKQItem::LibraryAbstractKQItem;
    template <class Ref> MgErr MakeClassLinkRef(LoadState* load, const LinkIdentity& unit, UDClassLibToKQLinkRef::CreateOrLoad how);
};

class MemberKQItem final : public LinkKind<UDClassKQItem, kMemberItem> {
public:
    MemberKQItem(JQLibrary* library, const _GUID& guid) : LinkKind(library, guid) {}
    ~MemberKQItem() override { RemoveLinkRef(); }  // which still asks for the facts

    MemberFacts& Facts() { return m_facts; }  // what its library's file says of the unit
    const MemberFacts& Facts() const { return m_facts; }
    bool IsStaticMethod() const { return m_facts.isStatic; }
    Scope GetMethodScope() const;  // of the class that introduces the method
    Scope SavedMethodScope() const { return m_methodScope; }
    void SetSavedMethodScope(Scope scope) { m_methodScope = scope; }
    bool MustOverride() const { return m_mustOverride; }      // children have to
    bool MustCallParent() const { return m_mustCallParent; }  // ... and to call this one

    MgErr LoadAttribute(const std::string& name, const JqVariant& value) override;
    void StartAgain() override;
    MgErr InitLinkRef(LoadState* load, const LinkIdentity& unit) override { return InitLinkRef(load, unit, UDClassLibToKQLinkRef::kLoaded); }
    [[nodiscard]] MgErr InitLinkRef(LoadState* load, const LinkIdentity& unit, UDClassLibToKQLinkRef::CreateOrLoad how);

private:
    MgErr ReadConnectorPane(const JqVariant& value);

    MemberFacts m_facts;
    Scope m_methodScope = kNoScope;
    bool m_mustOverride = false, m_mustCallParent = false;
};

class PrivateDataCtlItem final : public LinkKind<UDClassKQItem, kPrivateDataItem> {
public:
    PrivateDataCtlItem(JQLibrary* library, const _GUID& guid) : LinkKind(library, guid) {}
    // The control has one name only, which the library gives it.
    MgErr InitLinkRef(LoadState* load, const LinkIdentity& control) override;
};

// Whether a member reads, or writes, a property. By its connector pane: that of the unit, or, when that isn't in memory, the
// one that the library remembers.
bool IsReadKQ(MemberKQItem* member);
bool IsWriteKQ(MemberKQItem* member);
bool IsReadAccessorShape(const TDR& connectorPane);   // classes/library
bool IsWriteAccessorShape(const TDR& connectorPane);
