// References from program units. Those to other units watch what a caller was compiled for: the type of the callee, and
// whether its library lets the caller use it. A caller that no longer fits its callee is marked, and made bad or good again
// by the recalculation.
#pragma once
#include "linker/graph/LinkRef.h"
#include "linker/saved/SaveInfo.h"
#include "units/Gexon.h"
#include "units/graph/KQLinkObj.h"

class KQToXLinkRef : public LinkRef {
public:
    static constexpr QuadChar kType = kAnyItemRef;

    bool InheritsFrom(KindCode type) const override { return type == kType || LinkRef::InheritsFrom(type); }
    MgErr RefeeChanged() override { return kNoErr; }
    int32_t UpdateNamePreflightRef(LoadState* load) override { return GetRefer()->FinishPartialLoad(load); }
    virtual bool ClosesIllegalCircle() const { return false; }  // a call by which a unit would wait for itself

protected:
    using LinkRef::LinkRef;
};

class KQToKQBaseLinkRef : public KQToXLinkRef {
public:
    static constexpr QuadChar kType = kAnyKQRef;

    bool InheritsFrom(KindCode type) const override { return type == kType || KQToXLinkRef::InheritsFrom(type); }
    QuadChar GetRefeeType() const override { return kAnyKQLinkObjType; }
    LinkObj* GetRefee() const override { return m_refee; }
    Gexon* Caller() const { return m_refer->GetKQ(); }
    Gexon* Callee() const { return m_refee ? m_refee->GetKQ() : nullptr; }
    const KQLinkRefInfo& Info() const { return m_info; }

    virtual TDR GetDescriptor() const { return m_type; }  // of the callee, when the caller last looked
    virtual TDR GetRefeeDescriptor() const;               // what it is now; null while unbound
    bool DescriptorsEqual(const TDR& currentOrNone, const TDR& storedOrNone) const;
    virtual bool ShouldCheckForRecursionInRefeeChanged() const = 0;
    bool CheckInstInstMismatch() const;                   // true: the caller's code isn't for such a callee

    bool IsForOtherTerminals() const { return m_isForOtherTerminals; }

    bool PatchStatusBad() const override;
    MgErr RefeeChanged() override;
    MgErr RefeeAccessScopeChanged() override;
    void UpdateNameCore(const LinkIdentity& newIdentity, LinkObj::ReferAction action) override;

protected:
    KQToKQBaseLinkRef(const LinkIdentity& refee, KQLinkObj* refer, const TDR& typeOrNone, const KQLinkRefInfo& info)
        : KQToXLinkRef(refee, refer), m_refer(refer), m_type(typeOrNone), m_info(info), m_compiledFor(typeOrNone), m_hadAccess(HasAccess())
    {
    }
    // Which differences between descriptors count, as CmpTD takes them.
    virtual uint32_t CompareOptions(const TDR& currentOrNone) const;
    uint32_t TypedefOptions(const TDR& currentOrNone) const;  // those that go with the caller
    virtual bool FitsCallee() const { return !CheckInstInstMismatch(); }
    bool FitsDescriptor() const { return DescriptorsEqual(GetRefeeDescriptor(), m_compiledFor); }
    bool TakeCalleesState();                            // what a binding ends with. False: the caller doesn't fit
    void LoseCallee();                                  // the caller's code would call into nothing

    KQLinkObj* const m_refer;
    KQLinkObj* m_refee = nullptr;
    TDR m_type;
    KQLinkRefInfo m_info;

private:
    bool HasAccess() const { return m_info.infoVersion != KQLinkRefInfo::kOutOfScope; }
    void TellCaller();                   // it is marked, or no longer

    const TDR m_compiledFor;             // m_type follows the callee
    const bool m_hadAccess;              // when the caller was compiled
    bool m_isForOtherTerminals = false;  // the caller's code would write over memory
    bool m_lostCallee = false;
};

// The unit doesn't fit what it uses any more: whether it can run is computed again.
void MarkKQPersistFlags(Gexon* unit, KQPersistFlags1 flags);
// ... until its references are asked again, and none of them says so.
inline void MarkKQLinkChanged(Gexon* unit) { MarkKQPersistFlags(unit, kKQBadSubKQLink); }
// ... until it is loaded anew: its code was made for something else, and no reference will tell.
void MarkKQOutdated(Gexon* unit);

// Whether the callee's library lets the caller use it, and that library's version.
void UpdateKQAccessState(KQLinkRefInfo* info, Gexon* callee, OrNull<Gexon*> caller);
void RefreshKQLibVersion(KQLinkRefInfo* info, const Gexon* callee);
