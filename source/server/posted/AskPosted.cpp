// Carries out properties and methods that programs ask for, on the main thread.
#include "components/PostWork.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/memory/AutoDeletor.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/posted/ExecPostedProc.h"
#include "exec/systems/QElement.h"
#include "objects/JQObjClasses.h"
#include "server/JQTargetRef.h"
#include "server/members/Members.h"
#include "server/objects/JQObjRef.h"
#include "server/posted/Answers.h"
#include "server/posted/PostedRefs.h"
#include "server/ProjRef.h"
#include "server/refs/KQRef.h"
#include "server/refs/OnMainThread.h"
#include "server/serialized/SerializedCalls.h"
#include "server/ServerTexts.h"
#include "server/ThisApp.h"
#include "services/errors/ErrorClusters.h"
#include "text/strings/StringUtils.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include "units/Gexon.h"
#include "units/NewUnits.h"

constexpr uint32_t kOwnRef = ~0u;

// -- The objects that are asked

MgErr GetKQRefForUnit(Gexon* unit, uint32_t* ref, OrNull<PStr> errorText)
{
    constexpr KQRefOptions kOwn = kKQRefThisKQ | kKQRefTrusted;
    *ref = unit->m_clientRefs.own;
    return *ref ? kNoErr : KQRefGetByPtr(unit, ref, IsTemplate(unit) ? kOwn | kKQRefAnyTemplate : kOwn, errorText, unit);
}

// Programs call this on their own threads.
MgErr JQObjGetThisKQRef(Gexon* unit, uint32_t* ref)
{
    *ref = unit->m_clientRefs.own;
    if (*ref)
        return kNoErr;
    const OpenedRef opened = OpenOnMainThread([=] {
        OpenedRef own;
        own.err = GetKQRefForUnit(unit, &own.ref, nullptr);
        return own;
    });
    *ref = opened.ref;
    return opened.err;
}

MgErr JQObjGetThisAppRef(const Gexon* unit, uint32_t* ref)
{
    *ref = unit->GetContext()->GetImportedHandle();
    return kNoErr;
}

// -- Programs that are stopped while they wait

// Ends a request whose program was stopped. This engine's own applications cancel the work. Other applications finish it, but their answer
// is ignored.
static void EndWait(AsyncRef* ref, AppRefCore* app)
{
    ref->DBPrint("KillJQObjAsyncRef");
    auto* const record = static_cast<ExecPostedProcRec*>(ref->uDat);
    if (record)
        record->proc = nullptr;
    if (!app->IsThisApp())
        return AddAsyncRef(ref);
    const AutoRelease<AsyncRef> taken(ref);  // takes over the reference of the list
    ref->UserCancel();
    if (!record)
        return;
    ExecPostedProcRec::Dispose(record);
    CKQServerMethPropActive::Lower();
}

// Ends the request unless it is newer than `last`: the request at this address may have ended, and another one may have its memory.
static void EndWaitOf(AsyncRef* ref, uint32_t lastHigh, uint32_t lastLow)
{
    const uint64_t last = uint64_t(lastHigh) << 32 | lastLow;
    CookieList apps;
    (void)gAppRefJar.GetCookieList(apps);
    for (int32_t i = 0; i < apps.Count(); i++)
        if (AppRefCore* const app = ResolveJQAppRef(apps.At(i)); app && !RemoveAsyncRef(app, ref))
            return ref->number > last ? AddAsyncRef(ref) : EndWait(ref, app);
}

MgErr KillJQObjAsyncRef(AsyncRef* ref)
{
    const uint64_t last = AsyncRef::LastNumber();
    return PostWork<EndWaitOf>({.disturbs = Disturbs::kEvents}, ref, uint32_t(last >> 32), uint32_t(last));
}

// -- Asking

enum class Asked { kUnit, kProject, kTarget, kApp, kObject };

static Asked KindOf(int32_t classId)
{
    if (JQObjClassInherits(classId, kClassUnit))
        return Asked::kUnit;
    if (IsProjClassId(classId))
        return Asked::kProject;
    if (IsJQTargetRefClass(classId))
        return Asked::kTarget;
    return JQObjClassInherits(classId, kClassApplication) ? Asked::kApp : Asked::kObject;
}

static uint32_t AppRefOf(const KQRefPB& pb) { return pb.ref == kOwnRef ? pb.caller->GetContext()->GetImportedHandle() : pb.ref; }

// Programs may name a control of the caller's panel by its number instead of a reference.
template <class Ask> static MgErr AskObject(KQRefPB* pb, Ask ask)
{
    uint32_t ref = pb->ref;
    if (ref == kOwnRef)
        if (const MgErr err = JQObjUIDGetImplicitControlRef(pb->caller, pb->controlId, 0, -1, 0, &ref))
            return err;
    return ask(ref);
}

static MgErr Ask(KQRefAttrPB* pb, VectorOutcome* outcome)
{
    const PropMethOptions options(pb->goesOnAfterErrors ? uint32_t(PropMethOptions::kGoOnAfterErrors) : 0);
    const PropertyCall call{{pb->properties, pb->count}, ClientOf(*pb), options};
    switch (KindOf(pb->classId)) {
    case Asked::kUnit:
        if (pb->ref == kOwnRef)
            if (const MgErr err = GetKQRefForUnit(pb->caller, &pb->ref, outcome->errorText))
                return err;
        return KQRefAttrVector(pb->ref, call, outcome);
    case Asked::kProject: return kNotInThisSystemErr;
    case Asked::kTarget: return JQTargetRefAttrVectorEntry(pb->ref, pb->classId, call, outcome);
    case Asked::kApp: return JQAppRefAttrVector(AppRefOf(*pb), call, outcome);
    case Asked::kObject: return AskObject(pb, [&](uint32_t ref) { return JQObjRefAttrVector(ref, pb->classId, call, outcome); });
    }
    return kNotSupportedErr;
}

static MgErr Ask(KQRefMethPB* pb, MethodOutcome* outcome)
{
    JQMethCallRec call{pb->kind, pb->method, pb->flagsHigh, pb->flagsLow, pb->count, pb->parameters, ClientOf(*pb)};
    call.caller.program = pb->caller;
    switch (KindOf(pb->classId)) {
    case Asked::kUnit:
        if (pb->ref == kOwnRef)
            if (const MgErr err = GetKQRefForUnit(pb->caller, &pb->ref, outcome->errorText))
                return err;
        return KQRefDoMethod(pb->ref, call, outcome);
    case Asked::kProject: return kNotInThisSystemErr;
    case Asked::kTarget: return JQTargetRefDoMethodEntry(pb->ref, pb->classId, call, outcome);
    case Asked::kApp: return JQAppRefDoMethod(AppRefOf(*pb), call, outcome);
    case Asked::kObject: return AskObject(pb, [&](uint32_t ref) { return JQObjRefDoMethod(ref, pb->classId, call, outcome); });
    }
    return kNotSupportedErr;
}

// -- The answer

// A text that begins with a tag of its own stands alone. Other texts are appended to the explanation of the error's code.
static std::string Joined(const PostedRefPB& pb, const std::string& text)
{
    constexpr int32_t kAppend = 2;
    return text.empty() || FindErrorStringTag(text) ? text : StdStringFromLStr(pb.errorText) + GetErrorStringTag(kAppend) + "\n" + text;
}

// Sets the request's error text. Without memory for the text, the program only gets the error code.
template <class Text> static void HandBack(PostedRefPB* pb, Text text)
{
    (void)CodeOf([&] {
        const std::string whole = Joined(*pb, text());
        return whole.empty() ? kNoErr : LStrFromPtr(&pb->errorText, int32_t(whole.size()), whole.data());
    });
}

// Returns the text of a late answer. If the answer has none, the text names the property or method that failed.
template <class Facts> static std::string Explanation(const AsyncRef& ref, ServerText text, const Facts& member)
{
    return ref.eStr.empty() && member.name[0] ? WithArguments(GetServerText(text), {member.name}) : ref.eStr;
}

static std::string Explanation(const KQRefAttrPB& pb, const PropAsyncRefBase& ref)
{
    const uint32_t failed = ref.erri - 1;
    return failed < pb.count ? Explanation(ref, kPropertyFailedText, FindProperty(ref.clas, pb.properties[failed])) : ref.eStr;
}

static void TakeAnswer(KQRefAttrPB* pb, const PropAsyncRefBase& ref)
{
    pb->error = ref.err;
    pb->entryError = ref.ierr;
    pb->failingIndex = ref.erri;
    if (ref.ierr)
        HandBack(pb, [&] { return Explanation(*pb, ref); });
}

static void TakeAnswer(KQRefMethPB* pb, const MethAsyncRef& ref)
{
    pb->error = ref.err;
    if (ref.err)
        HandBack(pb, [&] { return Explanation(ref, kMethodFailedText, FindMethod(ref.clas, uint32_t(ref.msel))); });
}

template <class Block, class Ref> static void Answered(Ref* ref, void* context)
{
    FinishPosted<Block>(ref, context);
    CKQServerMethPropActive::Lower();
}

static MgErr TakeOutcome(KQRefAttrPB* pb, const VectorOutcome& outcome)
{
    pb->failingIndex = outcome.failingIndex;
    return pb->entryError = outcome.error;
}
static MgErr TakeOutcome(KQRefMethPB* pb, const MethodOutcome&) { return pb->error; }

// Returns 1 if the answer comes later.
template <class Outcome, class Block> static int32_t AskFor(Block* pb)
{
    const CKQServerMethPropActive active;
    ExecPostedProcRec* const record = pb->record;
    pb->reply = nullptr;
    Outcome outcome;
    const MgErr err = CodeOf([&] { return Ask(pb, &outcome); });
    const bool isAwaited = IsAwaited(record);
    if (isAwaited)
        pb->error = err;
    const bool hasFailed = isAwaited && TakeOutcome(pb, outcome);
    if (err != kInProgressErr || !outcome.async) {
        if (hasFailed)
            HandBack(pb, [&] { return StdStringFromPStr(outcome.errorText); });
        return 0;
    }
    CKQServerMethPropActive::Raise();
    (void)WaitForAnswer(pb, record, outcome.async, Answered<Block>);
    if (!isAwaited)
        (void)KillJQObjAsyncRef(outcome.async);  // without memory for that, the answer is ignored
    return 1;
}

int32_t JQObjAttrEventProc(void* block) { return AskFor<VectorOutcome>(static_cast<KQRefAttrPB*>(block)); }
int32_t JQObjMethEventProc(void* block) { return AskFor<MethodOutcome>(static_cast<KQRefMethPB*>(block)); }
