// Checks who may use properties and methods of program units, and of which units. KQProperties.h and KQMethods.h have what they do.
#include "config/Settings.h"
#include "context/ContextConfig.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "components/IJQMain.h"
#include "server/members/PropertyPath.h"
#include "server/members/PropertyVector.h"
#include "server/members/ServedKQ.h"
#include "server/methods/KQMethods.h"
#include "server/methods/KQMethodTable.h"
#include "server/properties/KQProperties.h"
#include "server/properties/KQPropertyTable.h"
#include "server/running/RunKQMethod.h"
#include "server/ServerTexts.h"
#include "server/serialized/SerializedCalls.h"
#include "server/ThisApp.h"
#include "units/testset/TestSet.h"

constexpr uint32_t kUnloadMethods[] = {1000, 1001};  // these methods don't reserve the unit

// Gives the flag that a member must have to be used on a unit of this kind. Other kinds give 0,
// which demands nothing.
static MemberFlags FlagForKind(KQTypes kind)
{
    switch (kind) {
    case kControlKQ: return kForControlKQ;
    case kGlobalKQ: return kForGlobalKQ;
    case kPolyKQ: return kForPolyKQ;
    default: return kMemberPlain;
    }
}

static MgErr CheckMember(const Gexon* unit, MemberFlags flags, OrNull<PStr> errorText)
{
    const MemberFlags needed = FlagForKind(unit->Kind());
    // For a control unit needed is 0x40. A member with kUsual (0x10C1) has that bit and passes;
    // one with just kOfRunning (0x1) doesn't, and gets kWrongKQKindErr.
    if (needed && !(flags & needed))
        return kWrongKQKindErr;
    if (!(flags & kNotOnThisTarget))
        return kNoErr;
    PutServerText(errorText, kNotOnThisTargetText, {unit->m_identity.GetDelimitedName()});
    return kNotOnTargetErr;
}

// -- Properties

MgErr ThisApp::KQAttrVector(KQRef* ref, const PropertyCall& call, VectorOutcome* outcome)
{
    const SerializeKQServerCall guard(AnyAttrFlag(ref->classId, call.entries, kIsSerialized));
    if (!guard.ShouldSerialize())
        return KQAttrVectorInternal(ref, call, outcome);
    // The reference may be closed before the work runs, so the lambda keeps its number instead of
    // the pointer and resolves it again then.
    return SerializeVector(
        this, ref->classId, call.entries,
        [=, this, number = ref->selfRef](VectorOutcome* later) {
            KQRef* const found = ResolveKQRef(number);
            return found ? KQAttrVectorInternal(found, call, later) : kBadKQRefErr;
        },
        &outcome->async);
}

static MgErr DoProperty(KQRef* ref, ServedKQ& served, bool& reserved, const Caller& caller, const JQObjParamRec& entry, OrNull<PStr> text)
{
    // Asked again for each entry, since an earlier one may have changed what the reference leads
    // to.
    const Gexon* const unit = KQOfRef(ref);
    if (!unit)
        return kBadKQRefErr;
    const bool reads = entry.flags & kParamIsRead;
    const KQProperty property = FindKQProperty(NumberOf(entry));
    // Reads don't reserve the unit. For writes, reserved carries over from entry to entry, so one
    // reservation serves the later writes of the request.
    if (!reads && !reserved && !(property.flags & kRunsWithoutReservation)) {
        // If the reference already has a reservation, this stays false, and the next such write
        // calls Reserve again.
        reserved = ref->reservation == kKQRefFree;  // tried only once, even if it fails
        if (const MgErr err = served.Reserve(ref, property.flags & kRunsUnit))
            return err;
    }
    // Comes after the reservation, so an error from Reserve is returned ahead of kForbiddenErr.
    if (!caller.MayUse(property.flags, !reads))
        return kForbiddenErr;
    if (const MgErr err = CheckMember(unit, property.flags, text))
        return err;
    if (BringsOtherType(caller, entry, property.TypeFor(reads)))
        return kFailureErr;
    // A missing function isn't tested here: the row goes along, with its reasons in notRead and
    // notWritten.
    return reads ? KQGetAttribute(ref, property, entry.data) : KQSetAttribute(ref, property, entry.data);
}

MgErr ThisApp::KQAttrVectorInternal(KQRef* ref, const PropertyCall& call, VectorOutcome* outcome)
{
    if (!call.caller.May(&ContextConfig::kqPropertiesEnabled, *GetContext())) {
        DBG_REPORT(kDPrintf, "ThisApp::KQAttrVectorInternal : A remote app tried to get and/or set KQ properties (which is forbidden)!!");
        return kForbiddenErr;
    }
    Gexon* const unit = KQOfRef(ref);
    if (!unit)
        return kBadKQRefErr;
    // Declared outside the loop over the entries, as is reserved, so that both last for the whole
    // request.
    ServedKQ served(unit, *ref, "ThisApp::KQAttrVectorInternal");
    bool reserved = false;
    const auto doProperty = [&, number = ref->selfRef](const JQObjParamRec& entry, PStr text) {
        const MgErr err = DoProperty(ref, served, reserved, call.caller, entry, text);
        // The property may have closed the reference, so its number is resolved instead of using
        // ref. served lets go of the unit only if the reference no longer leads to it and the unit
        // itself is no longer valid.
        const KQRef* const found = ResolveKQRef(number);
        if ((!found || KQOfRef(found) != unit) && !IsValidKQ(unit))
            served.Forget();  // a reference that gives up its reservation loses its own instance of the unit
        return err;
    };
    WorkOffVector(call, outcome, AlongPaths(*GetContext(), ref->classId, call.caller, doProperty));
    // Errors of single entries are reported through outcome, not by this result.
    return kNoErr;
}

// -- Methods

MgErr ThisApp::KQDoMethod(KQRef* ref, const JQMethCallRec& call, MethodOutcome* outcome)
{
    const SerializeKQServerCall guard(FindKQMethod(uint32_t(call.method)).flags & kIsSerialized);
    if (!guard.ShouldSerialize())
        return KQDoMethodInternal(ref, call, outcome);
    // As with properties, only the number of the reference is kept for later, and a reference
    // closed meanwhile gives kBadKQRefErr.
    return SerializeMethod(
        this, ref->classId, call,
        [=, this, number = ref->selfRef](MethodOutcome* later) {
            KQRef* const found = ResolveKQRef(number);
            return found ? KQDoMethodInternal(found, call, later) : kBadKQRefErr;
        },
        &outcome->async);
}

static void LogCall(const Gexon* unit, int32_t method)
{
    // Tested first, so that no text is put together while logging is off.
    if (!GetSetting("numStatusItemsToLog"))
        return;
    // A Pascal string: one byte for the length and up to 255 for the text.
    uint8_t line[256];
    PPrintf(line, "domethod: %s (%p) %z, %d", unit->m_identity.FileName().c_str(), unit->m_identity.GetDelimitedNamePStr(),
            unit->m_identity.GetRawPath(), method);
    Component<IJQMain>::Get().RecordStatusPStr(line);
}

// Each method that runs a unit needs the right to call it.
static bool MayCall(const Caller& caller, const KQMethod& method, const JQContext& there)
{
    // Without kqPropertiesEnabled only kRunMethod can pass. Other methods with kRunsUnit need both
    // rights, kqCallsEnabled and kqPropertiesEnabled.
    return caller.MayUse(method.flags, true) && (!(method.flags & kRunsUnit) || caller.May(&ContextConfig::kqCallsEnabled, there)) &&
           (method.number == kRunMethod || caller.May(&ContextConfig::kqPropertiesEnabled, there));
}

// Call after each method: it may have closed the reference, and with it the unit.
static void CheckStillThere(ServedKQ& served, uint32_t ref, const Gexon* unit)
{
    const KQRef* const found = ResolveKQRef(ref);
    // If the reference still exists, leading to another unit is enough to let go. If it is closed,
    // the unit may live on by other means, so its own validity decides.
    if (found ? KQOfRef(found) != unit : !IsValidKQ(unit))
        served.Forget();
}

static MgErr CallMethod(KQRef* ref, Gexon* unit, const KQMethod& method, const JQMethCallRec& call, MethodOutcome* outcome)
{
    // Read before the call, because ref may point to nothing once the method has closed the
    // reference.
    const uint32_t number = ref->selfRef;
    ServedKQ served(unit, *ref, "ThisApp::KQDoMethodInternal");
    // Unlike properties, where only writes reserve, a method reserves the unit unless it is in the
    // list or has the flag.
    if (std::ranges::find(kUnloadMethods, method.number) == std::end(kUnloadMethods) && !(method.flags & kRunsWithoutReservation))
        if (const MgErr err = served.Reserve(ref, method.flags & kRunsUnit))
            return err;
    if (const MgErr err = CheckMember(unit, method.flags, outcome->errorText))
        return err;
    // A method without a function isn't checked for types but still goes on to the call below,
    // together with its reason.
    if (method.call && BringsOtherTypes(method, call))
        return kFailureErr;
    const MgErr err = CodeOf([&] { return ::KQDoMethod(ref, method, call, outcome); });
    // Must come before the return, while served still exists: its destructor runs after that and
    // must not work with a unit that is gone.
    CheckStillThere(served, number, unit);
    return err;
}

MgErr ThisApp::KQDoMethodInternal(KQRef* ref, const JQMethCallRec& call, MethodOutcome* outcome)
{
    Gexon* const unit = KQOfRef(ref);
    if (!unit)
        return DefaultsAfterError(kBadKQRefErr, call);
    // Stands before the test of rights, so refused calls are recorded too.
    LogCall(unit, call.method);
    const KQMethod method = FindKQMethod(uint32_t(call.method));
    if (!MayCall(call.caller, method, *GetContext())) {
        DBG_REPORT(kDPrintf, "ThisApp::KQDoMethodInternal: A remote app tried to do a forbidden call!!");
        return kForbiddenErr;
    }
    return DefaultsAfterError(CallMethod(ref, unit, method, call, outcome), call);
}
