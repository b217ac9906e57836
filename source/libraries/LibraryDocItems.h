// Library items that stand for documents: objects that the linker loads. The library has a reference to each document.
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
    MgErr Delete(bool loadIfMissing) override;  // the library may become good by this

    LibraryLinkRef* GetLinkRef() const { return m_linkRef; }  // null if it couldn't be made, or was removed
    void ForgetLinkRef(const LibraryLinkRef* ref);
    const LinkIdentity& GetIdentity() const;  // identity of the document; the null identity without a reference
    // Makes the reference to the document. Call once. The document may be loaded immediately.
    [[nodiscard]] virtual MgErr InitLinkRef(LoadState* load, const LinkIdentity& identity) = 0;

protected:
    template <class Ref> MgErr MakeLinkRef(LoadState* load, const LinkIdentity& identity)
    {
        return CodeOf([&] { return CompleteLinkRef(load, new Ref(identity, LibraryLinkObj(), this)); });
    }

    void RemoveLinkRef();  // for derived classes whose references use their members

private:
    LinkObj* LibraryLinkObj() const;
    MgErr CompleteLinkRef(LoadState* load, LibraryLinkRef* ref);

    LibraryLinkRef* m_linkRef = nullptr;
};

// A class for each kind of item that differs only in its reference.
template <QuadChar code, class Ref, class Base = LibraryDocItem> class LibraryDocItemOf : public LinkKind<Base, code> {
public:
    using LinkKind<Base, code>::LinkKind;
    MgErr InitLinkRef(LoadState* load, const LinkIdentity& identity) override { return this->template MakeLinkRef<Ref>(load, identity); }
};

class LibraryFileItem final : public LibraryDocItemOf<kFileItem, LibToFileRef> {
public:
    using LibraryDocItemOf::LibraryDocItemOf;
    MgErr InitLinkRef(LoadState* load, const LinkIdentity& identity) override;  // the file's identity also includes the library's name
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
    Gexon* GetKQ(bool load, bool search = false);  // null if it isn't in memory
    Gexon* GetLoadedKQ() { return GetKQ(false); }
};
using LibraryKQItem = LibraryDocItemOf<kKQItem, LibToKQRef, LibraryAbstractKQItem>;

// A unit that reads or writes a property of a class. Only class libraries can make its reference; in any other library
// InitLinkRef fails.
class PropertyKQItem : public LibraryAbstractKQItem {
public:
    static constexpr QuadChar kType = MakeQuadChar("XIPr");

    using LibraryAbstractKQItem::LibraryAbstractKQItem;
    QuadChar GetType() const override { return kType; }
    bool InheritsFrom(KindCode type) const override { return type == kType || LibraryAbstractKQItem::InheritsFrom(type); }
    MgErr Delete(bool loadIfMissing) override;
    MgErr InitLinkRef(LoadState* load, const LinkIdentity& identity) override;  // returns kArgErr
};
