/*
 * Turns the header record of a unit's file into a unit in memory and settles the unit's flags for
 * this load. CreateKQFromHeader checks the version, finds the header bytes, makes a unit of a
 * fitting kind and copies the fields into it. InitKQFromLoadOptions then merges in the options of
 * the load, FixUpKQFlags corrects what was saved, and FinishKQLoad adds the final state and the
 * table of instances. UnitLoad calls them in this order, because the later ones change flag words
 * that the earlier ones have filled.
 */
#include "context/IKQExecutionState.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "exec/systems/ESystem.h"
#include "files/resources/RFReader.h"
#include "files/resources/ResourceNames.h"
#include "loading/KQFileVersion.h"
#include "loading/LoadProgress.h"
#include "loading/LoadSteps.h"
#include "units/KQFactory.h"
#include <algorithm>

// The unit's record in its file, as far as the engine reads it.
namespace {
class KQHeader {
public:
    // The last field read is the 16-byte signature at 0x78, which ends at 120 + 16 = 136.
    static constexpr uint32_t kSize = 136;
    // Keeps only the pointer. The accessors check no bounds, so the block must have at least kSize
    // bytes and stay in place as long as the header is used.
    explicit KQHeader(const uint8_t* bytes) : m_bytes(bytes) {}

    uint32_t SavedVersion() const { return Word(0x00); }
    KQPersistFlags1 PersistFlags1() const { return KQPersistFlags1(Word(0x04)); }
    KQPersistFlags2 PersistFlags2() const { return KQPersistFlags2(Word(0x08)); }
    KQInstrState InstrState() const { return KQInstrState(Word(0x18)); }
    KQExecState ExecState() const { return KQExecState(Word(0x1C)); }
    int16_t Priority() const { return ReadBE16(m_bytes + 0x20); }
    KQTypes Kind() const { return KQTypes(ReadBE16(m_bytes + 0x22)); }
    int32_t PrefExecSystem() const { return Word(0x24); }
    JQGuidType Signature0() const { return Guid(0x34); }
    uint16_t Option16() const { return ReadBE16(m_bytes + 0x4C); }
    JQGuidType Signature1() const { return Guid(0x50); }
    uint32_t CodeGenFlags() const { return Word(0x70); }
    JQGuidType Signature6() const { return Guid(0x78); }

private:
    uint32_t Word(uint32_t offset) const { return ReadBE32(m_bytes + offset); }
    // Copies the bytes in file order, without the swapping that Word does for big-endian numbers.
    JQGuidType Guid(uint32_t offset) const
    {
        JQGuidType guid;
        MoveBlock(m_bytes + offset, &guid, sizeof guid);
        return guid;
    }
    const uint8_t* m_bytes;
};
}  // namespace

constexpr KQTypes kAnyKind = KQTypes(-1);
constexpr int16_t kDialogKQ = 0;

static KQTypes ExpectedKind(LoadStateFlags flags)
{
    // Tested first, so a load with both dialog flags expects a dialog.
    if (flags.Has(LoadStateFlags::kLoadingDialog))
        return KQTypes(kDialogKQ);
    return flags.Has(LoadStateFlags::kLoadingDialogForEdit) ? kStandardKQ : kAnyKind;
}

// Returns null without an error if the unit isn't of the expected kind.
static Gexon* MakeKQOfKind(KQTypes kind, const LinkIdentity& identity, KQTypes expected, MgErr* err)
{
    *err = kNoErr;
    if (uint16_t(kind) >= kKQKinds)
        DBG_REPORT(kDWarnInternal, "Bad KQ type(" << kind << ") in " << identity);
    if (kind == kPxCallerKQ || kind == kPxCalleeKQ)
        // Proxy units stand for other units and are made in memory. No code would release one that came from a file.
        return nullptr;
    // The dialog and standard kinds may stand in for each other. The unit is then made as the
    // expected kind, not the saved one: a kStandardKQ file loaded with kLoadingDialog becomes a
    // kDialogKQ.
    const bool dialogAndStandard = (expected == kDialogKQ && kind == kStandardKQ) || (expected == kStandardKQ && kind == kDialogKQ);
    if (expected != kAnyKind && expected != kind && !dialogAndStandard)
        return nullptr;
    return CreateKQOfKind(expected == kAnyKind ? kind : expected, identity, err);
}

static void ApplyKQHeader(Gexon* unit, const KQHeader& header)
{
    // Assigns whole flag words, so whatever must add to them has to come later. Two bits,
    // kKQPaneEdited here and kKQNotFromFile below, are never taken over from the file.
    unit->m_persistFlags1 = header.PersistFlags1() & ~kKQPaneEdited;
    unit->m_persistFlags2 = header.PersistFlags2();
    unit->m_instrState = header.InstrState() & ~kKQNotFromFile;
    unit->m_priority = header.Priority();
    unit->m_versions.saved = header.SavedVersion();
    unit->m_prefExecSystem = header.PrefExecSystem();
    unit->m_execution.execState = header.ExecState();
    unit->m_option16 = header.Option16();
    unit->m_codeGenFlags = header.CodeGenFlags();
    // Signature 2 isn't in this record: UnitLoad::ReadSignature takes it from a resource of its
    // own.
    UnsafeSetKQSignature(unit, header.Signature0(), 0);
    UnsafeSetKQSignature(unit, header.Signature1(), 1);
    UnsafeSetKQSignature(unit, header.Signature6(), 6);
    // Asks the unit and not the header, so a standard unit that was loaded as a dialog gets the
    // flag too.
    if (unit->Kind() == kDialogKQ)
        unit->m_persistFlags2 |= kKQSystem;
    // Records that the saved state had none of these four bits. It has to be noted here, since
    // later steps of the load may change the unit's own state.
    if (!(header.ExecState() & (kKQRunning | kKQReserved | kKQActive | kKQIdle)))
        unit->m_flags3 |= kKQSavedBad;
    if (unit->m_persistFlags1 & kKQSubroutine && unit->m_instrState & kKQDebugCapable) {
        unit->m_instrState &= ~kKQDebugCapable;
        DBG_REPORT(kDPrintf, "Fixing instrState, remove kqDebugCapable from subroutine KQ");
    }
    unit->ValidateCodeGenFlags();
}

// The bytes still belong to the file.
static LoadError ReadHeader(LoadInstrumentSource* source, int32_t resID, OrNull<const uint8_t**> header)
{
    int32_t size = 0;
    const QuadChar type = source->UsingObj() ? kKQObjectHeaderResource : kKQHeaderResource;
    const MgErr err = RFReader(source->GetRFForResource(type, resID)).GetResourcePtr(type, resID, header, &size);
    // A source that uses objects has already looked for the object header, so there is no second
    // resource to try.
    if (err && source->UsingObj())
        return LoadFailure(err, kLoadNoUnit);
    if (err) {
        int32_t exists = 0;
        // Tells two cases apart when the normal header can't be read: a file that has an object
        // header holds only compiled code, and any other file counts as too old.
        const bool onlyCompiled = !source->Exists(kKQObjectHeaderResource, resID, &exists) && exists;
        return onlyCompiled ? LoadFailure(kWrongFileKindErr, kLoadHeaderOnly) : LoadFailure(kOlderVersionErr, kLoadTooOld);
    }
    // A block of 135 bytes is refused and one of 136 or more is accepted, which keeps the
    // accessors of KQHeader within the block.
    return size < int32_t(KQHeader::kSize) ? LoadFailure(kCorruptErr, kLoadNoUnit) : LoadError::kSuccess;
}

static LoadError FindOtherVersions(LoadInstrumentSource* source, Gexon* unit, uint32_t version)
{
    // The verdict comes without a system error, which LoadFailure derives from it. This call must
    // also come first, because the last lookup below starts from the editor version that it
    // stores.
    if (const LoadErrorCode verdict = source->GetJQEditorVersionGivenJQAPIVersion(version, &unit->m_versions.editor))
        return LoadFailure(kNoErr, verdict);
    MgErr err = source->GetObjVersionGivenSrcAPIVersion(version, &unit->m_versions.object);
    if (!err)
        err = source->GetObjEditorVersionGivenSrcEditorVersion(unit->m_versions.editor, &unit->m_versions.objectEditor);
    return err ? LoadFailure(err, kLoadNoUnit) : LoadError::kSuccess;
}

LoadError CreateKQFromHeader(LoadInstrumentSource* source, int32_t resId, Gexon** unit, const LinkIdentity& identity,
                             LoadStateFlags flags, uint32_t* version)
{
    LoadErrorCode verdict = kLoadNoError;
    // Either result alone stops the load. An error without a verdict is reported as kLoadNoUnit,
    // and a verdict without an error gets its system error from LoadFailure.
    if (const MgErr err = source->CheckVersion(resId, &verdict, version); err || verdict)
        return LoadFailure(err, verdict ? verdict : kLoadNoUnit);
    const uint8_t* bytes = nullptr;
    if (const LoadError error = ReadHeader(source, resId, &bytes); error.Failed())
        return error;
    const KQHeader header(bytes);
    MgErr err = kNoErr;
    *unit = MakeKQOfKind(header.Kind(), identity, ExpectedKind(flags), &err);
    // A unit of the wrong kind gives null and kNoErr; LoadFailure then turns the missing system
    // error into kUnitCannotLoadErr.
    if (!*unit)
        return LoadFailure(err, kLoadNoUnit);
    // From here on a failure leaves the new unit in *unit. The caller must discard it, as LoadUnit
    // does through Fail.
    if (const LoadError error = FindOtherVersions(source, *unit, *version); error.Failed())
        return error;
    ApplyKQHeader(*unit, header);
    // Must follow ApplyKQHeader, which overwrites all of m_persistFlags2.
    if (flags.Has(LoadStateFlags::kLoadUDClassPrivData))
        (*unit)->m_persistFlags2 |= kKQClassPrivateData;
    return LoadError::kSuccess;
}

void FixUpKQFlags(Gexon* unit, LoadStateFlags flags)
{
    // A subroutine has a fixed priority and no execution system of its own, whatever the file
    // says. For other units, a saved priority of -5 becomes 0, and one above kTimeCriticalPriority
    // becomes that limit.
    if (unit->m_persistFlags1 & kKQSubroutine) {
        unit->m_priority = kSubroutinePriority;
        unit->m_prefExecSystem = -1;
    } else {
        unit->m_priority = std::clamp<int16_t>(unit->m_priority, 0, kTimeCriticalPriority);
    }
    if (unit->m_prefExecSystem < -1 || unit->m_prefExecSystem >= kESystemClasses)
        unit->m_prefExecSystem = -1;  // such a unit never runs

    const bool hasDebugCode(unit->m_instrState & kKQHasDebugCode);
    // If the two disagree, the saved debug code decides: without it the unit loses
    // kKQDebugCapable, and with it the mismatch is only reported.
    if (unit->CheckTargetSupport() != hasDebugCode) {
        if (hasDebugCode)
            DBG_REPORT(kDPrintf, "KQ has debug code but is not debuggable");
        else
            unit->m_instrState &= ~kKQDebugCapable;
    }
    if (unit->Kind() == kLadderKQ)
        unit->m_instrState &= ~kKQDebugCapable;

    // No unit leaves this block with kKQReentrant. Remote panels and probes lose the request as
    // well, while for others the saved state becomes a request to be reentrant.
    const bool neverHasClones = flags.Has(LoadStateFlags::kLoadingRemotePanel) || unit->Kind() == kProbeKQ;
    if (neverHasClones)
        unit->m_persistFlags1 &= ~(kKQReentrant | kKQReentrancyRequested);
    else if (unit->m_persistFlags1 & kKQReentrant)
        unit->m_persistFlags1 = (unit->m_persistFlags1 & ~kKQReentrant) | kKQReentrancyRequested;
    // These marks describe the units below at the time of saving, so they are dropped, and a unit
    // that isn't bad itself goes back to idle.
    if (unit->m_persistFlags1 & (kKQBadBelow | kKQSubKQNotReservable)) {
        unit->m_persistFlags1 &= ~(kKQBadBelow | kKQSubKQNotReservable);
        if (!unit->IsBad())
            unit->SetExecState(kKQIdle, false);
    }
    unit->m_persistFlags2 &= ~kKQProperty680;
    unit->m_flags3 &= ~kKQClearedByLoad;
    // Drops all bits outside the mask, so the tests of saved bits above must run before it.
    unit->m_instrState &= kKQKeptByLoad;
    if (flags.Has(LoadStateFlags::kSuppressDocMods))
        unit->m_flags6 |= kKQNoDocMods;
}

// Moves an option from the load to the unit. Clearing it matters because the same flags serve the
// units that this one brings along, which must not inherit the option.
static void Take(LoadStateFlags* flags, uint64_t flag, Gexon* unit, KQFlags4 flags4, KQFlags5 flags5, KQFlags6 flags6)
{
    if (!flags->Has(flag))
        return;
    flags->Clear(flag);
    unit->m_flags4 |= flags4;
    unit->m_flags5 |= flags5;
    unit->m_flags6 |= flags6;
}

static bool HasTemplateName(const Gexon* unit)
{
    // The extension that counts depends on the kind: controls have their own, and kinds outside
    // the standard family, except globals, never match.
    const QuadChar type = PStrHasRezExt(unit->m_identity.GetDelimitedNamePStr());
    if (unit->Kind() == kControlKQ)
        return type == MakeQuadChar("sQCC");
    return (IsStandardFamily(unit->Kind()) || unit->Kind() == kGlobalKQ) && type == MakeQuadChar("sKQN");
}

// Units inside other units, and units that a host debugs, have no file of their own to take the date from.
static MgErr SetDateAndReadOnly(Gexon* unit, LoadStateFlags flags, const LinkIdentity& identity, LoadInstrumentSource* source)
{
    if (!identity.GetPath() || unit->m_flags3 & kKQRemoteDebugged)
        return kNoErr;
    int32_t fileIsReadOnly = 0;
    // Stays 0 for embedded instances and private data of classes, which skip the question to the
    // source.
    unit->m_modDate = 0;
    if (!unit->IsEmbeddedInstance() && !(unit->m_persistFlags2 & kKQClassPrivateData))
        if (const MgErr err = source->GetModDate(&unit->m_modDate, &fileIsReadOnly))
            return err;
    // With the force flag, kLoading_MarkReadOnly alone decides and the file's state is ignored;
    // without it, kLoading_MarkReadOnly has no effect.
    const bool forced = flags.Has(LoadStateFlags::kLoading_ForceReadOnlySetting);
    const bool readOnly = forced ? flags.Has(LoadStateFlags::kLoading_MarkReadOnly) : fileIsReadOnly;
    // A unit made from a template stays writable even if the template's file is read-only. This
    // needs gTemplate and kKQTemplate, so the caller must set both before.
    const bool newFromTemplate = gTemplate == kInstantiatingTemplate && unit->m_persistFlags2 & kKQTemplate;
    unit->m_flags6 &= ~kKQReadOnly;
    if (readOnly && !newFromTemplate)
        unit->m_flags6 |= kKQReadOnly;
    return kNoErr;
}

LoadError InitKQFromLoadOptions(Gexon* unit, LoadStateFlags* flagsInOut, const LinkIdentity& identity, LoadInstrumentSource* source)
{
    // Stays set through the remaining steps, until UnitLoad::EnterContext clears it.
    unit->m_flags6 |= kKQLoading;
    // A saved state of zero is left alone, so such a unit doesn't become idle here.
    if (unit->m_execution.GetKQExecState())
        unit->SetExecState(kKQIdle, false);
    unit->m_flags3 &= ~kKQInArchive;
    if (!unit->IsEmbedded() && !(unit->m_persistFlags2 & kKQClassPrivateData) && identity.IsInContainerFile())
        unit->m_flags3 |= kKQInArchive;
    unit->m_persistFlags2 &= ~(kKQShownWhenSaved | kKQRemotePanel);  // the second flag says how the unit was loaded

    Take(flagsInOut, LoadStateFlags::kLoadAsMergeKQ, unit, kKQForMerge, KQFlags5(), KQFlags6());
    Take(flagsInOut, LoadStateFlags::kIsSmartProbe, unit, KQFlags4(), kKQWaitsForValue, kKQSmartProbe);
    if (flagsInOut->Has(LoadStateFlags::kLoadingRemotePanel)) {
        unit->m_persistFlags2 |= kKQRemotePanel;
    } else if (flagsInOut->Has(LoadStateFlags::kRemoteDbgKQ)) {
        unit->m_flags3 |= kKQRemoteDebugged;
        unit->m_flags6 |= kKQBeingDisposedOf;
    }
    if (flagsInOut->Has(LoadStateFlags::kLoadingForKQMerge))
        unit->m_flags5 |= kKQMergedInto;

    // Read before the saved kKQTemplate bit is replaced: the bit now follows from this request or
    // the unit's name. gTemplate stays set on return, and EnterContext still reads it.
    const bool instantiates = flagsInOut->Has(LoadStateFlags::kInstantiateTemplate);
    if (instantiates)
        gTemplate = kInstantiatingTemplate;
    unit->m_persistFlags2 &= ~kKQTemplate;
    if (instantiates || HasTemplateName(unit))
        unit->m_persistFlags2 |= kKQTemplate;

    // Must come after the flags above, since it reads kKQRemoteDebugged, kKQTemplate and
    // gTemplate. If it fails, the unit isn't marked as loaded and gets no load source.
    if (const MgErr err = SetDateAndReadOnly(unit, *flagsInOut, identity, source))
        return LoadFailure(err, kLoadNoUnit);
    unit->m_flags3 |= kKQLoaded;
    unit->SetLoadSource(source);
    return LoadError::kSuccess;
}

LoadError FinishKQLoad(Gexon* unit, LoadInstrumentSource* source)
{
    unit->m_instrState = (unit->m_instrState | kKQRunMode) & ~kKQUnfinished;
    unit->m_persistFlags1 = (unit->m_persistFlags1 | (kKQNoDiagram | kKQIdleLocked)) & ~kKQWarnings;
    // Creating the table may throw, for example for lack of memory; CodeOf turns that into an
    // error code, reported as kLoadFailed.
    const MgErr err = CodeOf([&] {
        unit->m_instances.table = InstanceKQTable(source, nullptr);
        return kNoErr;
    });
    return err ? LoadFailure(err, kLoadFailed) : LoadError::kSuccess;
}
