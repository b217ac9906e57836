// Outside libraries in the link graph. What a unit's code calls is a function; that refers to its library, and knows its
// own address while the library is loaded.
#pragma once
#include "external/ExtCode.h"
#include "linker/graph/LinkKinds.h"
#include "linker/graph/RealLinkObj.h"

class ExtLibObj final : public LinkKind<LooseLinkObj, kExtLibLinkObjType> {
public:
    ExtLibObj(const LinkIdentity& identity, OrNull<ExtLib_t*> libraryGivenAway) : LinkKind(identity), m_library(libraryGivenAway) {}
    ExtLib_t* Library() const { return m_library; }

private:
    ~ExtLibObj() override { UnloadExternalLib(m_library); }

    ExtLib_t* const m_library;
};

class ExtFuncLinkObj final : public LinkKind<LooseLinkObj, kExtFuncLinkObjType> {
public:
    explicit ExtFuncLinkObj(const LinkIdentity& identity) : LinkKind(identity) {}
    void* Address() const { return m_address; }      // null: the library is not there, or doesn't have it
    void* Find(const std::string& function) const;   // another one of the same library; null: there is none
    void SetLibrary(OrNull<ExtLib_t*> library);      // null: it is gone

    int32_t SetSelfErrorsCORE(OrNull<LinkObjSet*> ownErrorObjs, OrNull<bool*> secondary) const override;
    MgErr TellRefersThatSubObjStateChanged(LinkObj* subObj, LinkObjBadEnum state) override;

private:
    ExtLib_t* m_library = nullptr;
    void* m_address = nullptr;
};

class ExtFuncToLibRef final : public LinkRefBetween<LinkRef, MakeQuadChar("XFXL"), ExtLibObj::kType, ExtLibObj, ExtFuncLinkObj> {
public:
    ExtFuncToLibRef(const LinkIdentity& library, ExtFuncLinkObj* refer) : LinkRefBetween(library, refer) {}
    MgErr RefeeChanged() override { return kNoErr; }
    void UpdateNameCore(const LinkIdentity& newIdentity, LinkObj::ReferAction action) override;

protected:
    MgErr PatchCore(OrNull<LinkObj*> newRefee) override;
    MgErr LoadRefeeInternal(LoadState* load) override;
};

// Some targets let units run although a library is not there.
bool IgnoresMissingLibraries(OrNull<JQContext*> context);

LinkIdentity LibraryOf(const LinkIdentity& function);  // which lies in the folder of the function's path

// What is loaded already, or loaded now. Null: *err says why; kNotFoundErr: there is no such library.
ExtLibObj* LoadExtLibObj(MgErr* err, const LinkIdentity& identity, OrNull<LoadState*> load);
// The name is one of ExtFuncName.h. The function comes without an address when the library doesn't have it, and with the
// library's path, and its name, when that was found elsewhere.
ExtFuncLinkObj* ExtFuncLinkObj_Load(MgErr* err, const LinkIdentity& identity, OrNull<LoadState*> load);  // identity: named as ExtFuncName.h says
