// References from program units. A reference to another unit checks what the caller was compiled for: the type of the
// callee, and whether the callee's library lets the caller use it. A caller that no longer fits its callee is marked as
// bad, and checked again whenever the callee changes.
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

    virtual TDR GetDescriptor() const { return m_type; }  // the callee's type when it was last checked
    virtual TDR GetRefeeDescriptor() const;               // the callee's type now; null while unbound
    bool DescriptorsEqual(const TDR& currentOrNone, const TDR& storedOrNone) const;
    virtual bool ShouldCheckForRecursionInRefeeChanged() const = 0;
    bool CheckInstInstMismatch() const;                   // returns true if the caller's code doesn't fit the callee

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
    // Returns the options for CmpTD that say which differences between descriptors count.
    virtual uint32_t CompareOptions(const TDR& currentOrNone) const;
    uint32_t TypedefOptions(const TDR& currentOrNone) const;  // the options that depend on the caller
    virtual bool FitsCallee() const { return !CheckInstInstMismatch(); }
    bool FitsDescriptor() const { return DescriptorsEqual(GetRefeeDescriptor(), m_compiledFor); }
    // Call at the end of a binding. Returns false if the caller doesn't fit the callee.
    bool TakeCalleesState();
    // Marks the caller as bad, because its code would call a unit that isn't there.
    void LoseCallee();

    KQLinkObj* const m_refer;
    KQLinkObj* m_refee = nullptr;
    TDR m_type;
    KQLinkRefInfo m_info;

private:
    bool HasAccess() const { return m_info.infoVersion != KQLinkRefInfo::kOutOfScope; }
    void TellCaller();                   // marks the caller, or clears its mark

    const TDR m_compiledFor;             // stays as compiled, while m_type follows the callee
    const bool m_hadAccess;              // when the caller was compiled
    // The callee's terminals differ from those that the caller was compiled for: its code would overwrite other memory.
    bool m_isForOtherTerminals = false;
    bool m_lostCallee = false;
};

// Sets flags that say what is wrong with the unit, and computes again whether it can run.
void MarkKQPersistFlags(Gexon* unit, KQPersistFlags1 flags);
// Marks the unit as bad until its references are checked again and none of them is bad.
inline void MarkKQLinkChanged(Gexon* unit) { MarkKQPersistFlags(unit, kKQBadSubKQLink); }
// Marks the unit as bad until it is loaded again. For code that was compiled for something that has changed, where
// checking the references wouldn't show it.
void MarkKQOutdated(Gexon* unit);

// Store in *info whether the callee's library lets the caller use the callee, and the version of that library.
void UpdateKQAccessState(KQLinkRefInfo* info, Gexon* callee, OrNull<Gexon*> caller);
void RefreshKQLibVersion(KQLinkRefInfo* info, const Gexon* callee);
