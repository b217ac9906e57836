#include "config/Settings.h"
#include "context/ILinker.h"
#include "context/JQContext.h"
#include "context/JQTarget.h"
#include "components/IKQLinkerCallbacks.h"
#include "linker/graph/LinkTable.h"
#include "types/core/descriptors/TDAttributes.h"
#include "core/JQExcept.h"
#include "units/KQDisposal.h"
#include "units/KQHealth.h"
#include "units/KQImports.h"

bool Gexon::IsBad(KQErrorsAsked mode)
{
    KQPersistFlags1 errors = kKQErrors;
    if (GetContext() && GetContext()->Flags() & kContextIgnoresLinkErrors)
        errors &= ~(kKQBadBelow | kKQBadSubKQLink | kKQBadLibrary);
    if (mode == kNotOfRefsBelow || mode == kNotOfRefsNorLibrary)
        errors &= ~kKQBadBelow;
    if (mode == kNotOfRefsNorLibrary && SetOrClearBadKQLibrary(this, false, nullptr, nullptr) == 7)
        errors &= ~kKQBadLibrary;
    const bool isEmptyMethod = LacksCode(this) && IsClassMember();  // which unit a call of a method runs is known only then
    return m_persistFlags1 & errors || m_flags4 & kKQError4 || m_flags6 & kKQError6 || isEmptyMethod ||
           (m_flags4 & kKQInTwoContexts && GetSetting("editInMultipleContexts"));
}

bool LacksCode(const Gexon* unit)
{
    const bool mayLackIt = unit->Kind() == kStatechartKQ || unit->m_instrState & kKQNeedsCompile;
    return IsStandardFamily(unit->Kind()) && mayLackIt && !unit->m_execution.codeBlock;
}

static bool HasDynamicDispatchInput(OrNull<Gexon*> unit) { return Component<IUDClass>::Get().FindDynamicDispatchInputTerminal(unit) != -1; }

static int32_t LibraryError(Gexon* unit, OrNull<void*> errList, OrNull<void*> reply)
{
    LinkRef* toLibrary = FindFirstRefOfType(unit->m_linkObj->GetRefs(), nullptr);
    if ((!toLibrary || (toLibrary->GetRefee() && !unit->IsClassMember())) && HasDynamicDispatchInput(unit))
        return 21;
    if (!toLibrary)
        return 0;
    if (!unit->m_library) {
        LinkObj* library = LinkObjFindByName(toLibrary->Identity(), kLibraryLinkObjType);
        return library && library->HasFlags(kObjIncomplete) ? 0 : 6;
    }
    if (!FindLinkRefInList(unit->m_library->GetRefs(), unit->m_identity, kLibraryToKQRef, false) && !(unit->m_flags6 & kKQSmartProbe))
        return 7;
    const bool breaksRules = unit->CheckDynamicDispatchInterface(errList, reply);
    const int32_t invalid = Component<IJQLibrary>::Get().ValidateMember(unit->m_library, unit);
    return breaksRules ? 16 : invalid;
}

int32_t SetOrClearBadKQLibrary(Gexon* unit, bool apply, OrNull<void*> errList, OrNull<void*> reply)
{
    const bool canTell = !unit->m_deferLibraryCheck && !unit->IsClone() && unit->m_linkObj && !unit->m_linkObj->HasFlags(kObjIncomplete);
    const int32_t error = canTell ? LibraryError(unit, errList, reply) : 0;
    if (!apply || !canTell)
        return error;  // the result of the last check still holds
    const bool wasBad = unit->m_linkObj->IsSelfBad();
    unit->m_persistFlags1 &= ~kKQBadLibrary;
    if (error)
        unit->m_persistFlags1 |= kKQBadLibrary;
    const bool isBad = unit->IsBad(kNotOfRefsBelow);
    if (isBad == wasBad)
        return error;
    if (isBad && !Component<ILinker>::Get().IsCloseOpInProgress())  // otherwise its library has been closed before it
        DBG_REPORT(kDPrintf, "SetOrClearBadKQLibrary : compilerError = " << error << ", Setting bad: " << unit);
    ChgKQState(unit, isBad);
    return error;
}

void KQBadLibraryCheckDeferral::End(bool quiet)
{
    Gexon* unit = std::exchange(m_unit, nullptr);
    if (!unit)
        return;
    const bool ends = unit->m_deferLibraryCheck != m_saved;
    unit->m_deferLibraryCheck = m_saved;
    if (ends && !quiet)
        SetOrClearBadKQLibrary(unit, true, nullptr, nullptr);
}

bool Gexon::ComputeOverrideError(Bool32 asksAPIs)
{
    if (m_persistFlags2 & kKQNoOverrideTest || !IsClassMember() || !HasDynamicDispatchInput(this))
        return false;
    return Component<IUDClass>::Get().OverridesMemberThatForbidsIt(this, asksAPIs);
}

void Gexon::UpdateOverrideErrorBit(Bool32 asksAPIs)
{
    const bool error = ComputeOverrideError(asksAPIs);
    if (error == bool(m_persistFlags1 & kKQOverrideError))
        return;
    m_persistFlags1 = error ? m_persistFlags1 | kKQOverrideError : m_persistFlags1 & ~kKQOverrideError;
    if (m_linkObj)
        m_linkObj->TestIfSelfChangedGoodBadState();
}

void Gexon::SetExecState(KQExecState state, bool notify)
{
    if (m_instrState & kKQNotReady && IsInUse(state))
        DBG_REPORT(kDWarn, "Need TP/Comp when reserved: " << this << " (" << GetContext() << ")");
    if (m_execution.GetKQExecState() != state)
        m_execution.SetKQExecState(state & (kKQRunning | kKQReserved | kKQActive | kKQIdle), notify);
}

bool Gexon::CheckTargetSupport()
{
    if (IsStatechartKQ())
        return false;
    JQTarget* target = GetContext() ? GetContext()->GetJQTarget() : nullptr;
    if (IsReentrant() && target && !target->AllowReentrantDebugging())
        return false;
    return bool(m_instrState & kKQDebugCapable);
}

void Gexon::SetCodeGenField(int32_t fieldIndex, uint32_t twoBits)
{
    m_codeGenFlags = (m_codeGenFlags & ~(3 << 2 * fieldIndex)) | (twoBits & 3) << 2 * fieldIndex;
}

void Gexon::ValidateCodeGenFlags()
{
    constexpr int32_t kLastField = 6;
    constexpr uint32_t kAllFields = 0x3FFF, kFirstWithMoreBits = 0x10002252, kLastWithMoreBits = 0x10002282;
    bool reset = false;
    for (int32_t field = 0; field < kLastField; field++) {
        if (GetCodeGenField(field) != 3)
            continue;
        SetCodeGenField(field, 0);
        reset = true;
    }
    if (GetCodeGenField(kLastField) == 3 || GetCodeGenField(kLastField) == 0)
        SetCodeGenField(kLastField, 1);
    if (reset)
        DBG_REPORT(kDWarn, "Error: Resetting corrupt CCodeGen flags to default values in " << this);
    if (!(m_codeGenFlags & ~kAllFields))
        return;
    m_codeGenFlags &= kAllFields;
    if (m_versions.object < kFirstWithMoreBits || m_versions.object > kLastWithMoreBits)
        DBG_REPORT(kDWarn, "Warning: CCodeGen flags contains more bits than expected. Ignoring extra bits in " << this);
}

bool Gexon::CanInline(OrNull<std::vector<int32_t>*> refusals)
{
    if (!IsStandardFamily(Kind()))
        DBG_REPORT(kDWarn, "Considering inlining of a non-standard KQ " << this);
    const struct { bool refuses; int32_t code; } reasons[] = {
        {Component<IKQLinkerCallbacks>::Get().IsKQStaticlyCalledFromOtherKQ(this, this), 40},
        {bool(m_instrState & kKQDebugCapable), 38},
        {bool(m_persistFlags2 & kKQHandlesErrors), 39},
        {!IsReentrant(), 44},
    };
    bool can = true;
    for (auto [refuses, code] : reasons) {
        can &= !refuses;
        if (refuses && refusals)
            refusals->push_back(code);
    }
    return can;
}

bool Gexon::NeedsDSRecording()
{
    return m_persistFlags1 & kKQRecordsDS || m_flags3 & kKQRecordsDSNow ||
           Component<IRemotePanel>::Get().KQIsPublishingDataToRemoteClient(this);
}

bool Gexon::MayPatchNow()
{
    const bool runs = HasOwnRun(m_execution.GetKQExecState()) || m_execution.GetKQExecState() == kKQSuspended;
    return !(runs && (!IsReentrant() || IsClone())) && !(m_instrState & kKQNoPatching);
}

MgErr Gexon::RenameControlTypedef()
{
    const TDRTypedef old = Kind() == kControlKQ ? m_cpTM.GetTypedef() : TDRTypedef();
    if (!old.GetImpPtr() || old.GetQualifiedName().EqualsExact(m_identity.GetName()))
        return kNoErr;
    return CodeOf([&]() -> MgErr {
        TDW renamed = m_cpTM.CloneOrCheckOut();
        if (const MgErr err = renamed.SetTypedef(TDRTypedef(m_identity.GetName(), old.GetFlags())))
            return err;
        const TDR checkedIn = renamed.CheckIn();
        if (!checkedIn)
            return kMemErr;
        SetCPTM(checkedIn);
        return kNoErr;
    });
}
