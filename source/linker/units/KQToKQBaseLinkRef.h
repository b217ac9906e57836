// References from program units. Those to other units watch what a caller was compiled for: the type of the callee, and
// whether its library lets the caller use it. A caller that no longer fits its callee is marked, and made bad or good again
// by the recalculation.
#pragma once
#include "linker/graph/LinkRef.h"
#include "linker/saved/SaveInfo.h"
#include "linker/units/KQLinkObj.h"
#include "units/Gexon.h"

class KQToXLinkRef : public LinkRef {
public:
    static constexpr QuadChar kType = kAnyItemRef;

    bool InheritsFrom(QuadChar type) const override { return type == kType || LinkRef::InheritsFrom(type); }
    MgErr RefeeChanged() override { return kNoErr; }
    int32_t UpdateNamePreflightRef(LoadState* load) override { return GetRefer()->FinishPartialLoad(load); }

protected:
    using LinkRef::LinkRef;
};

class KQToKQBaseLinkRef : public KQToXLinkRef {
public:
    static constexpr QuadChar kType = kAnyKQRef;

    bool InheritsFrom(QuadChar type) const override { return type == kType || KQToXLinkRef::InheritsFrom(type); }
    QuadChar GetRefeeType() const override { return kAnyKQLinkObjType; }
    LinkObj* GetRefee() const override { return m_refee; }
    Gexon* Caller() const { return m_refer->GetKQ(); }
    Gexon* Callee() const { return m_refee ? m_refee->GetKQ() : nullptr; }
    const KQLinkRefInfo& Info() const { return m_info; }

    virtual TDR GetDescriptor() const { return m_type; }  // of the callee, when the caller last looked
    virtual TDR GetRefeeDescriptor() const;               // what it is now; null while unbound
    bool DescriptorsEqual(const TDR& current, const TDR& stored) const;
    virtual bool ShouldCheckForRecursionInRefeeChanged() const = 0;
    bool CheckInstInstMismatch() const;                   // true: the caller no longer fits

    bool PatchStatusBad() const override { return (m_refee && m_isForOtherTerminals) || KQToXLinkRef::PatchStatusBad(); }
    MgErr RefeeChanged() override;
    MgErr RefeeAccessScopeChanged() override;
    void UpdateNameCore(const LinkIdentity& newIdentity, LinkObj::ReferAction action) override;

protected:
    KQToKQBaseLinkRef(const LinkIdentity& refee, KQLinkObj* refer, const TDR& type, const KQLinkRefInfo& info)
        : KQToXLinkRef(refee, refer), m_refer(refer), m_type(type), m_info(info)
    {
    }
    // Which differences between descriptors count, as CmpTD takes them.
    virtual uint32_t CompareOptions(const TDR& current) const;
    uint32_t TypedefOptions(const TDR& current) const;  // those that go with the caller
    bool FitsCallee();                                  // asked once for each binding, and remembered: m_type follows the callee
    void TakeCalleesState();                            // what a binding ends with

    KQLinkObj* const m_refer;
    KQLinkObj* m_refee = nullptr;
    TDR m_type;
    KQLinkRefInfo m_info;

private:
    bool m_isForOtherTerminals = false;  // the caller's code would write over memory
};

// The unit doesn't fit what it uses any more: whether it can run is computed again.
void MarkKQPersistFlags(Gexon* unit, KQPersistFlags1 flags);
inline void MarkKQLinkChanged(Gexon* unit) { MarkKQPersistFlags(unit, kKQBadSubKQLink); }

// Whether the callee's library lets the caller use it, and that library's version. A caller for which it changed is marked.
void UpdateKQAccessState(KQLinkRefInfo* info, Gexon* callee, Gexon* caller);
void RefreshKQLibVersion(KQLinkRefInfo* info, const Gexon* callee);
