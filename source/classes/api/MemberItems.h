// The units that a class library lists: the members of the class, and the control that describes its private data.
#pragma once
#include "classes/api/MemberLinkRefs.h"
#include "libraries/LibraryDocItems.h"

class UDClassKQItem : public LibraryAbstractKQItem {
public:
    static constexpr QuadChar kType = MakeQuadChar("C_KQ");

    bool InheritsFrom(KindCode type) const override { return type == kType || LibraryAbstractKQItem::InheritsFrom(type); }
    UDClassLibrary* GetClassLibrary() const;  // null if the library isn't a class's

protected:
    using LibraryAbstractKQItem::LibraryAbstractKQItem;
    template <class Ref> MgErr MakeClassLinkRef(LoadState* load, const LinkIdentity& unit, UDClassLibToKQLinkRef::CreateOrLoad how);
};

class MemberKQItem final : public LinkKind<UDClassKQItem, kMemberItem> {
public:
    MemberKQItem(JQLibrary* library, const _GUID& guid) : LinkKind(library, guid) {}
    ~MemberKQItem() override { RemoveLinkRef(); }  // while the facts still exist, because the reference uses them

    MemberFacts& Facts() { return m_facts; }  // what the library's file says about the unit
    const MemberFacts& Facts() const { return m_facts; }
    bool IsStaticMethod() const { return m_facts.isStatic; }
    Scope GetMethodScope() const;  // scope in the class that introduces the method
    Scope SavedMethodScope() const { return m_methodScope; }
    void SetSavedMethodScope(Scope scope) { m_methodScope = scope; }
    bool MustOverride() const { return m_mustOverride; }      // child classes must override this method
    bool MustCallParent() const { return m_mustCallParent; }  // an overriding method must call this one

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
    // The identity's name isn't used: the control's name follows from that of the library.
    MgErr InitLinkRef(LoadState* load, const LinkIdentity& control) override;
};

// These return whether a member reads or writes a property. They check the connector pane of the unit or, if that isn't
// in memory, the one that the library's file records.
bool IsReadKQ(MemberKQItem* member);
bool IsWriteKQ(MemberKQItem* member);
bool IsReadAccessorShape(const TDR& connectorPane);   // classes/library
bool IsWriteAccessorShape(const TDR& connectorPane);
