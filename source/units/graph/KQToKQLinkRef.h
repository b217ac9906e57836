// From a unit to one that its code calls: an ordinary call, or one of a unit whose results hold the run's types, of a
// polymorphic one, of a control's, or of an adaptive one. While it is bound, both units have each other in their lists.
#pragma once
#include "linker/graph/LinkKinds.h"
#include "units/graph/KQToKQBaseLinkRef.h"

class KQToKQLinkRef : public KQToKQBaseLinkRef {
public:
    // Inlined: the caller has the callee's code in its own, made from the callee of that signature (null: of any).
    KQToKQLinkRef(const LinkIdentity& refee, KQLinkObj* refer, KindCode callKind, const TDR& typeOrNone, const KQLinkRefInfo& info, bool inlined,
                  const JQGuidType& signatureOrNone)
        : KQToKQBaseLinkRef(refee, refer, typeOrNone, info), m_kind(callKind), m_inlined(inlined), m_inlineSignature(signatureOrNone)
    {
    }
    // That of the refer, or a new one. *err is that of its completion.
    static KQToKQLinkRef* Create(MgErr* err, const LinkIdentity& refee, KQLinkObj* refer, const TDR& typeOrNone, KindCode callKind, bool inlined,
                                 const JQGuidType& signatureOrNone);

    bool IsInlined() const { return m_inlined; }
    bool CheckForCompileNeededByInlining(KQLinkObj* refee) const;

    bool Is(KindCode type) const override { return type == kAnyKQLinkObjType || type == m_kind; }
    bool InheritsFrom(KindCode type) const override { return Is(type) || KQToKQBaseLinkRef::InheritsFrom(type); }
    QuadChar GetType() const override { return m_kind; }
    int32_t LinkObjMatch(LinkObj* object, OrNull<LoadState*> load) const override;
    bool IsDependencyForDownload() const override;
    TDR GetRefeeDescriptor() const override;
    bool ShouldCheckForRecursionInRefeeChanged() const override { return true; }
    bool ClosesIllegalCircle() const override;

protected:
    MgErr PatchCore(OrNull<LinkObj*> newRefee) override;
    MgErr LoadRefeeInternal(LoadState* load) override;

private:
    void NoteOtherCallee(KQLinkObj* refee);
    void Unbind(Gexon* oldCallee);
    void Bind();

    const QuadChar m_kind;
    const bool m_inlined;
    JQGuidType m_inlineSignature;
};

// From a unit to one that it names without calling it, or that it calls through a reference of a fixed type.
class KQToStaticKQLinkRef final : public LinkRefKindTo<KQToKQBaseLinkRef, kStaticRef, kAnyKQLinkObjType> {
public:
    enum StaticFlags : uint32_t { kOnlyNamed = 0, kCalls = 0x10000000, kNoSearch = 0x40000000 };

    KQToStaticKQLinkRef(const LinkIdentity& refee, KQLinkObj* refer, const TDR& typeOrNone, const KQLinkRefInfo& info, StaticFlags flags)
        : LinkRefKindTo(refee, refer, typeOrNone, info), m_staticFlags(flags)
    {
    }

    bool Calls() const { return m_staticFlags & kCalls; }
    bool IsDependencyForDownload() const override { return true; }
    TDR GetRefeeDescriptor() const override;
    bool ShouldCheckForRecursionInRefeeChanged() const override { return Calls(); }
    bool PatchStatusBad() const override { return !IsLenient() && KQToKQBaseLinkRef::PatchStatusBad(); }
    bool DoesBadRefeeCauseBadRefer() const override;

protected:
    MgErr PatchCore(OrNull<LinkObj*> newRefee) override;
    MgErr LoadRefeeInternal(LoadState* load) override;
    uint32_t CompareOptions(const TDR& currentOrNone) const override;
    bool FitsCallee() const override;

private:
    bool IsLenient() const { return m_staticFlags & kNoSearch && Caller()->m_persistFlags1 & kKQNoDiagram; }
    void Bind();

    const StaticFlags m_staticFlags;
};

// -- The lists of callers and callees (CallerLists.cpp)

// Both units into each other's lists, once. The caller goes behind the callee in their context's test set.
void LinkCallerToCallee(Gexon* caller, Gexon* callee);
// Neither: another reference still needs them.
struct RemainingCalls {
    bool ofOtherKind;   // from the same refer, under the same name
    bool fromCaller;    // any
};
RemainingCalls CallsBeside(const KQToKQLinkRef* ref, const LinkObj* callee);
void UnlinkCallerFromCallee(Gexon* callee, Gexon* caller, RemainingCalls remaining);
// After a callee that was busy is no callee any more: the caller may be able to run again.
void ReconsiderAfterUnlink(Gexon* caller, Gexon* callee);
