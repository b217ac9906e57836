// Outside libraries in the link graph. What a unit's code calls is a function; that refers to its library, and knows its
// own address while the library is loaded.
#pragma once
#include "external/ExtCode.h"
#include "linker/graph/LinkRef.h"
#include "linker/graph/RealLinkObj.h"

class ExternalLinkObj : public RealLinkObj {
public:
    int32_t CheckContainingLibrary(int32_t type, JQLibrary** library, const LinkIdentity** identity) override;

protected:
    explicit ExternalLinkObj(const LinkIdentity& identity) : RealLinkObj(identity, 1) {}
};

class ExtLibObj final : public ExternalLinkObj {
public:
    static constexpr QuadChar kType = MakeQuadChar("XLib");

    ExtLibObj(const LinkIdentity& identity, ExtLib_t* library) : ExternalLinkObj(identity), m_library(library) {}
    ExtLib_t* Library() const { return m_library; }

    bool InheritsFrom(QuadChar type) const override { return type == kType || ExternalLinkObj::InheritsFrom(type); }
    QuadChar GetType() const override { return kType; }

private:
    ~ExtLibObj() override { UnloadExternalLib(m_library); }

    ExtLib_t* const m_library;
};

class ExtFuncLinkObj final : public ExternalLinkObj {
public:
    static constexpr QuadChar kType = MakeQuadChar("XFun");

    explicit ExtFuncLinkObj(const LinkIdentity& identity) : ExternalLinkObj(identity) {}
    void* Address() const { return m_address; }      // null: the library is not there, or doesn't have it
    void* Find(const std::string& function) const;   // another one of the same library; null: there is none
    void SetLibrary(ExtLib_t* library);              // null: it is gone

    bool InheritsFrom(QuadChar type) const override { return type == kType || ExternalLinkObj::InheritsFrom(type); }
    QuadChar GetType() const override { return kType; }
    int32_t SetSelfErrorsCORE(LinkObjSet* ownErrorObjs, bool* secondary) const override;
    MgErr TellRefersThatSubObjStateChanged(LinkObj* subObj, LinkObjBadEnum state) override;

private:
    ExtLib_t* m_library = nullptr;
    void* m_address = nullptr;
};

class ExtFuncToLibRef final : public LinkRef {
public:
    static constexpr QuadChar kType = MakeQuadChar("XFXL");

    ExtFuncToLibRef(const LinkIdentity& library, ExtFuncLinkObj* refer) : LinkRef(library, refer), m_refer(refer) {}

    bool InheritsFrom(QuadChar type) const override { return type == kType || LinkRef::InheritsFrom(type); }
    QuadChar GetType() const override { return kType; }
    QuadChar GetRefeeType() const override { return ExtLibObj::kType; }
    LinkObj* GetRefer() const override { return m_refer; }
    LinkObj* GetRefee() const override { return m_refee; }
    int32_t LinkObjMatch(LinkObj* object, LoadState* load) const override;
    MgErr RefeeChanged() override { return kNoErr; }
    void UpdateNameCore(const LinkIdentity& newIdentity, LinkObj::ReferAction action) override;

protected:
    MgErr PatchCore(LinkObj* newRefee) override;
    MgErr LoadRefeeInternal(LoadState* load) override;

private:
    ExtFuncLinkObj* const m_refer;
    ExtLibObj* m_refee = nullptr;
};

// What is loaded already, or loaded now. Null: *err says why; kNotFoundErr: there is no such library.
ExtLibObj* LoadExtLibObj(MgErr* err, const LinkIdentity& identity, LoadState* load);
// The name is one of ExtFuncName.h. The function comes without an address when the library doesn't have it.
ExtFuncLinkObj* ExtFuncLinkObj_Load(MgErr* err, const LinkIdentity& identity, LoadState* load);
