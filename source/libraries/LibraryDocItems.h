// Items that stand for something which the linker loads. Each reaches it by a reference of its library.
#pragma once
#include "core/JQExcept.h"
#include "libraries/LibraryFolder.h"
#include "libraries/LibraryRefs.h"

class LibraryDocItem : public LibraryItem {
public:
    static constexpr QuadChar kType = MakeQuadChar("LBDC");

    using LibraryItem::LibraryItem;
    ~LibraryDocItem() override;
    bool InheritsFrom(KindCode type) const override { return type == kType || LibraryItem::InheritsFrom(type); }
    std::string GetSimpleName() const override { return GetIdentity().FileName(); }
    MgErr Delete(bool loadIfMissing) override;  // which may make the library good

    LibraryLinkRef* GetLinkRef() const { return m_linkRef; }  // null: its making failed, or it was removed
    void ForgetLinkRef(const LibraryLinkRef* ref);
    const LinkIdentity& GetIdentity() const;  // of what it stands for; null without a reference
    // Once. What it stands for may be loaded at once.
    [[nodiscard]] virtual MgErr InitLinkRef(LoadState* load, const LinkIdentity& identity) = 0;

protected:
    template <class Ref> MgErr MakeLinkRef(LoadState* load, const LinkIdentity& identity)
    {
        return CodeOf([&] { return CompleteLinkRef(load, new Ref(identity, LibraryLinkObj(), this)); });
    }

    void RemoveLinkRef();  // for kinds whose references need what the kind adds

private:
    LinkObj* LibraryLinkObj() const;
    MgErr CompleteLinkRef(LoadState* load, LibraryLinkRef* ref);

    LibraryLinkRef* m_linkRef = nullptr;
};

// One class for each kind that only differs by its reference.
template <QuadChar code, class Ref, class Base = LibraryDocItem> class LibraryDocItemOf : public LinkKind<Base, code> {
public:
    using LinkKind<Base, code>::LinkKind;
    MgErr InitLinkRef(LoadState* load, const LinkIdentity& identity) override { return this->template MakeLinkRef<Ref>(load, identity); }
};

class LibraryFileItem final : public LibraryDocItemOf<kFileItem, LibToFileRef> {
public:
    using LibraryDocItemOf::LibraryDocItemOf;
    MgErr InitLinkRef(LoadState* load, const LinkIdentity& identity) override;  // the file belongs to the library by name, too
};
using LibraryVariableItem = LibraryDocItemOf<kVariableItem, LibToVariableRef>;

class LibrarySubLibItem final : public LibraryDocItemOf<kSubLibraryItem, LibToSubLibRef> {
public:
    LibrarySubLibItem(JQLibrary* library, const _GUID& guid, Scope scopeOrNone);
};

class LibraryAbstractKQItem : public LibraryDocItem {
public:
    static constexpr QuadChar kType = MakeQuadChar("LBAB");

    using LibraryDocItem::LibraryDocItem;
    bool InheritsFrom(KindCode type) const override { return type == kType || LibraryDocItem::InheritsFrom(type); }
    MgErr Delete(bool loadIfMissing) override;
    Gexon* GetKQ(bool load, bool search = false);  // null: it is not in memory
    Gexon* GetLoadedKQ() { return GetKQ(false); }
};
using LibraryKQItem = LibraryDocItemOf<kKQItem, LibToKQRef, LibraryAbstractKQItem>;

// Reads or writes a property of a class. Classes know how to refer to it; others cannot hold one.
class PropertyKQItem : public LibraryAbstractKQItem {
public:
    static constexpr QuadChar kType = MakeQuadChar("XIPr");

    using LibraryAbstractKQItem::LibraryAbstractKQItem;
    QuadChar GetType() const override { return kType; }
    bool InheritsFrom(KindCode type) const override { return type == kType || LibraryAbstractKQItem::InheritsFrom(type); }
    MgErr Delete(bool loadIfMissing) override;
    MgErr InitLinkRef(LoadState* load, const LinkIdentity& identity) override;  // kArgErr
};
