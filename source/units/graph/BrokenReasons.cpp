#include "units/graph/BrokenReasons.h"
#include "components/IUDClass.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "files/resources/ResourceManager.h"
#include "linker/graph/LinkTable.h"
#include "text/strings/StringUtils.h"
#include "units/graph/DSLinkObj.h"
#include "units/graph/KQToKQLinkRef.h"
#include "units/KQHealth.h"
#include <algorithm>
#include <set>

namespace {

class Reasons {
public:
    explicit Reasons(std::vector<std::string>* texts) : m_texts(texts) {}
    MgErr AddAll(Gexon* unit);

private:
    MgErr AddFor(Gexon* unit);
    bool AddForBad(Gexon* unit, MgErr* err);  // returns true if the unit is bad
    bool AddForRefs(const LinkIdentity& who, LinkObj* object, MgErr* err);  // returns true if there was a reason
    bool AddForClass(const LinkIdentity& user, OrNull<LinkObj*> cls, MgErr* err);
    bool AddForMethod(LinkObj* method, MgErr* err);
    void Add(const std::string& text)
    {
        m_found = true;
        if (std::find(m_texts->begin(), m_texts->end(), text) == m_texts->end())
            m_texts->push_back(text);
    }

    std::vector<std::string>* m_texts;
    std::set<const void*> m_seen;  // prevents endless recursion: units may call each other, and classes have units
    bool m_found = false;
};

// An entry of the resource file's list, and the text to use without that file. Both are given the unit's name; before
// it comes what is missing, or the unit's flags.
struct Reason {
    int32_t entry;
    const char* otherwise;
};
constexpr Reason kHasToBeCompiled{1, "%p doesn't fit what it uses, or has errors of its own: it has to be compiled again"};
constexpr Reason kCallsRunningUnit{2, "%p calls a unit that runs by itself at present"};
constexpr Reason kHasOtherFlags{3, "%2$p cannot run (flags %1$08x)"};
constexpr Reason kMissingUnit{4, "%2$p needs the unit %1$p, which was not found"};
constexpr Reason kMissingTypedef{5, "%2$p needs the type definition %1$p, which was not found"};
constexpr Reason kMissingTypedefOfControl{6, kMissingTypedef.otherwise};
constexpr Reason kMissingFunction{7, "%2$p needs the library function %1$p, which was not found"};
constexpr Reason kMissingLibrary{8, "%2$p needs the library %1$p, which was not found"};
constexpr Reason kOlderLibrary{9, "%2$p needs the library %1$p, which an older version saved"};
constexpr Reason kNewerLibrary{10, "%2$p needs the library %1$p, which a newer version saved"};
constexpr Reason kDamagedLibrary{11, "%2$p needs the library %1$p, which can't be loaded"};
constexpr Reason kBrokenClass{14, "%2$p uses the class %1$p, which has errors of its own"};

template <class... First> std::string TextOf(const Reason& reason, const LinkIdentity& who, First... first)
{
    constexpr int32_t kReasonTexts = 14200;
    std::string format, text;
    if (RGetIndStringToStdString(gRsrcFiles[0], &format, kReasonTexts, reason.entry))
        format = reason.otherwise;
    StdPrintf(&text, format.c_str(), first..., who.GetDelimitedNamePStr());
    return text;
}

// Returns why a library isn't loaded. Of the references to the same library, only the first one in a load finds out
// what is wrong with it.
MgErr WhyNotLoaded(const LinkRef* wanted)
{
    MgErr why = wanted->WhyNotLoaded();
    for (const LinkRef* ref : gBuckets[wanted->Identity().GetBucket()].refs)
        if (why == kCorruptErr && ref->WhyNotLoaded() && ref->Identity() == wanted->Identity())
            why = ref->WhyNotLoaded();
    return why;
}

const Reason* ReasonOfLibrary(const LinkRef* ref)
{
    switch (WhyNotLoaded(ref)) {
    case kNoErr: case kNotFoundErr: return &kMissingLibrary;
    case kOlderLibraryErr: case kOlderPackedLibraryErr: case kOlderVersionErr: return &kOlderLibrary;
    case kNewerVersionErr: return &kNewerLibrary;
    default: return &kDamagedLibrary;
    }
}

// Returns what is wrong with a reference to a method or to data of a class.
const Reason* ReasonOfClass(const LinkRef* ref)
{
    return LinkObjFindByName(ref->GetRealLinkObjIdentity(), kLibraryLinkObjType) ? &kBrokenClass : ReasonOfLibrary(ref);
}

const Reason* ReasonOfMissing(const LinkRef* ref, const LinkObj* refer)
{
    if (ref->InheritsFrom(kMethodRef))
        return ReasonOfClass(ref);
    if (ref->InheritsFrom(kLibraryToKQRef))
        return &kMissingUnit;
    switch (ref->GetType()) {
    case kCallRef: case kProgramReturnRef: case kPolyRef: case kAdaptiveRef: case kInstanceRef: case kStaticRef: return &kMissingUnit;
    case kControlRef: return refer->Is(kControlKQLinkObjType) ? &kMissingTypedefOfControl : &kMissingTypedef;
    case kExtFuncRef: case kCodeNodeRef: return &kMissingFunction;
    case kOwningLibraryRef: return ReasonOfLibrary(ref);
    case kLibraryDataRef: return LinkObjFindByName(ref->GetRealLinkObjIdentity(), kLibraryLinkObjType) ? nullptr : ReasonOfLibrary(ref);
    default: return nullptr;
    }
}

std::string ReasonOfFlags(const Gexon* unit)
{
    if (unit->m_persistFlags1 & kKQSubKQNotReservable)
        return TextOf(kCallsRunningUnit, unit->m_identity);
    if (unit->m_persistFlags1 & (kKQEditorErrors | kKQBadSubKQLink | kKQCompileBad) || LacksCode(unit))
        return TextOf(kHasToBeCompiled, unit->m_identity);
    return TextOf(kHasOtherFlags, unit->m_identity, unit->m_persistFlags1.GetBits());
}

// Returns what is wrong with a function or variable that exists, or null.
const Reason* ReasonOfMisfit(const LinkRef* ref)
{
    static constexpr Reason kOtherVariable{16, "%2$p uses the shared variable %1$p, which another unit has with another type or other settings"};
    if (!ref->PatchStatusBad())
        return nullptr;
    if (ref->InheritsFrom(kVariableRef))
        return &kOtherVariable;
    return ref->GetType() == kExtFuncRef ? &kMissingFunction : nullptr;  // the library lacks the function
}

// Returns null if the call fits.
const Reason* ReasonOfCall(const LinkRef* ref)
{
    static constexpr Reason kOtherTerminals{12, "%2$p was compiled for other terminals of %1$p"};
    static constexpr Reason kOtherRules{13, "%2$p was compiled when the library of %1$p had other rules for who may use it"};
    static constexpr Reason kNoCode{15, "%2$p calls %1$p, which was saved without compiled code"};
    if (!ref->InheritsFrom(KQToKQBaseLinkRef::kType) || !ref->PatchStatusBad())
        return nullptr;
    if (const auto* const call = dynamic_cast<const KQToKQLinkRef*>(ref); call && call->NeedsMissingCode())
        return &kNoCode;
    return static_cast<const KQToKQBaseLinkRef*>(ref)->IsForOtherTerminals() ? &kOtherTerminals : &kOtherRules;
}

bool Reasons::AddForClass(const LinkIdentity& user, OrNull<LinkObj*> cls, MgErr* err)
{
    if (!cls || !cls->IsBad() || !m_seen.insert(cls).second)
        return false;
    bool found = AddForRefs(cls->Identity(), cls, err);
    for (LinkObj* const relative : cls->ErrorReport().badSubObjs.Members())  // the class may be bad because of its parent or a child
        if (relative->InheritsFrom(kClassLinkObjType) && m_seen.insert(relative).second)
            found |= AddForRefs(relative->Identity(), relative, err);
    if (!found)
        Add(TextOf(kBrokenClass, user, cls->Identity().GetDelimitedNamePStr()));
    return true;
}

// Adds what is wrong with a method. The class may be sound although the unit that a call of its method runs is not.
// The same holds for the methods that override it.
bool Reasons::AddForMethod(LinkObj* method, MgErr* err)
{
    IUDClass& classes = Component<IUDClass>::Get();
    std::vector<LinkObj*> methods{method};
    classes.GetImpliedAPIRefees(method, &methods);
    bool found = false;
    for (LinkObj* const each : methods)
        if (Gexon* const unit = classes.GetDispatchedKQ(each))
            found |= AddForBad(unit, err);
    return found;
}

bool Reasons::AddForBad(Gexon* unit, MgErr* err)
{
    if (unit->m_execution.GetKQExecState() != kKQBad)
        return false;
    const MgErr itsErr = AddFor(unit);
    *err = *err ? *err : itsErr;
    return true;
}

bool Reasons::AddForRefs(const LinkIdentity& who, LinkObj* object, MgErr* err)
{
    bool found = false;
    for (AllRefsIterator refs(object->GetRefs()); refs.More(); refs.Next()) {
        const LinkRef* const ref = refs.Current();
        if (!ref->GetRefee()) {
            if (const Reason* const reason = ReasonOfMissing(ref, object)) {
                Add(TextOf(*reason, who, ref->GetRealLinkObjIdentity().GetDelimitedNamePStr()));
                found = true;
            }
            continue;
        }
        if (const Reason* const reason = ReasonOfMisfit(ref)) {
            Add(TextOf(*reason, who, ref->GetRealLinkObjIdentity().GetDelimitedNamePStr()));
            found = true;
        }
        if (const Reason* const reason = ReasonOfCall(ref))  // reported in addition to what the unit's flags say
            Add(TextOf(*reason, who, ref->GetRefee()->Identity().GetDelimitedNamePStr()));
        if (ref->GetType() == kPrivateDataRef)  // the control's code never runs, so only what it refers to matters
            found |= AddForRefs(ref->GetRefee()->Identity(), ref->GetRefee(), err);
        else if (Gexon* const other = ref->GetRefee()->InheritsFrom(kAnyKQLinkObjType) ? GetKQFromLinkObj(ref->GetRefee()) : nullptr)
            found |= AddForBad(other, err);
        if (ref->GetRefee()->Is(kClassAPILinkObjType))
            found |= AddForClass(who, ref->GetRefee()->GetRealLinkObj(), err) | AddForMethod(ref->GetRefee(), err);
    }
    return found;
}

MgErr Reasons::AddFor(Gexon* unit)
{
    if (unit->m_execution.GetKQExecState() != kKQBad || !m_seen.insert(unit).second)
        return kNoErr;
    LinkObj* const dataSpace = FindDSLinkObjForKQ(unit->m_execution.dataBlock);
    if (!unit->m_linkObj || !dataSpace) {
        DBG_REPORT(kDWarnInternal, "Loaded KQ " << unit << " doesn't have a LinkObj?");
        return kFailureErr;
    }
    MgErr err = kNoErr;
    const bool inUnit = AddForRefs(unit->m_identity, unit->m_linkObj, &err);
    const bool inData = AddForRefs(unit->m_identity, dataSpace, &err);
    if (!inUnit && !inData)
        Add(ReasonOfFlags(unit));
    return err;
}

MgErr Reasons::AddAll(Gexon* unit)
{
    const MgErr err = AddFor(unit);
    if (!err && !m_found && unit->m_execution.GetKQExecState() == kKQBad)
        Add(ReasonOfFlags(unit));  // it is bad only because of a unit that is bad because of this one
    return err;
}

}  // namespace

MgErr GetKQBrokenReasons(Gexon* unit, std::vector<std::string>* reasons)
{
    return CodeOf([=] { return Reasons(reasons).AddAll(unit); });
}
