// References from a unit to those that its code calls. The kind tells an ordinary call from calls of polymorphic units,
// adaptive units, controls, and units whose results hold the types of the run. While the reference is bound, each unit
// is in the other's list of callers or callees.
#pragma once
#include "linker/graph/LinkKinds.h"
#include "units/graph/KQToKQBaseLinkRef.h"

class KQToKQLinkRef : public KQToKQBaseLinkRef {
public:
    // `inlined`: the caller contains a copy of the callee's code, made from the callee with that signature; the null
    // signature stands for any.
    KQToKQLinkRef(const LinkIdentity& refee, KQLinkObj* refer, KindCode callKind, const TDR& typeOrNone, const KQLinkRefInfo& info, bool inlined,
                  const JQGuidType& signatureOrNone)
        : KQToKQBaseLinkRef(refee, refer, typeOrNone, info), m_kind(callKind), m_inlined(inlined), m_inlineSignature(signatureOrNone)
    {
    }
    // Returns the refer's existing reference, or makes a new one. *err is the error from completing the new one.
    static KQToKQLinkRef* Create(MgErr* err, const LinkIdentity& refee, KQLinkObj* refer, const TDR& typeOrNone, KindCode callKind, bool inlined,
                                 const JQGuidType& signatureOrNone);

    bool IsInlined() const { return m_inlined; }
    bool NeedsMissingCode() const;  // the caller has code, which calls a unit that has none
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
    bool FitsCallee() const override { return !NeedsMissingCode() && KQToKQBaseLinkRef::FitsCallee(); }

private:
    void NoteOtherCallee(KQLinkObj* refee);
    void Unbind(Gexon* oldCallee);
    void Bind();

    const QuadChar m_kind;
    const bool m_inlined;
    JQGuidType m_inlineSignature;
};

// A reference to a unit that the code names without calling it, or calls through a reference of a fixed type.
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

// Adds both units to each other's lists, unless they are there already. The caller moves behind the callee in the test
// set of their context.
void LinkCallerToCallee(Gexon* caller, Gexon* callee);
// The caller's other calls of the same callee. If there are none, the units can be removed from each other's lists.
struct RemainingCalls {
    bool ofOtherKind;   // a call of another kind, from the same refer and under the same name
    bool fromCaller;    // any other call
};
RemainingCalls CallsBeside(const KQToKQLinkRef* ref, const LinkObj* callee);
void UnlinkCallerFromCallee(Gexon* callee, Gexon* caller, RemainingCalls remaining);
// Call after a busy callee was unlinked: the caller may be able to run again.
void ReconsiderAfterUnlink(Gexon* caller, Gexon* callee);
