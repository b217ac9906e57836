// External libraries in the link graph. A unit's code refers to a function. The function refers to its library, and has
// an address while the library is loaded.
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
    void* Address() const { return m_address; }      // null if the library isn't loaded, or lacks the function
    void* Find(const std::string& function) const;   // another function of the library, or null
    void SetLibrary(OrNull<ExtLib_t*> library);      // null when the library is unloaded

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

// Returns whether the context's target lets units run although an external library is missing.
bool IgnoresMissingLibraries(OrNull<JQContext*> context);

LinkIdentity LibraryOf(const LinkIdentity& function);  // the library is in the folder of the function's path

// Returns the loaded library, or loads it. Returns null after an error, with the reason in *err: kNotFoundErr if there
// is no such library.
ExtLibObj* LoadExtLibObj(MgErr* err, const LinkIdentity& identity, OrNull<LoadState*> load);
// Makes the function's link object and loads its library. ExtFuncName.h explains the form of the name. The object has
// no address if the library lacks the function. If the library was found elsewhere, the object gets the path and name
// that were found.
ExtFuncLinkObj* ExtFuncLinkObj_Load(MgErr* err, const LinkIdentity& identity, OrNull<LoadState*> load);
