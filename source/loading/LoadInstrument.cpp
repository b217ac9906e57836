#include "loading/LoadInstrument.h"
#include "components/IEditor.h"
#include "components/IJQMain.h"
#include "components/IRemotePanel.h"
#include "components/IRTProtocol.h"
#include "config/Settings.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/Surely.h"
#include "core/memory/LettingGo.h"
#include "core/memory/MemoryWatch.h"
#include "core/Temporarily.h"
#include "diagnostics/LoadTracer.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/DSTables.h"
#include "exec/dataspace/FirstInit.h"
#include "exec/dataspace/TableCheck.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/systems/ESystem.h"
#include "linker/close/CloseOperation.h"
#include "linker/graph/LinkIdentityBreadCrumb.h"
#include "linker/graph/LinkTable.h"
#include "linker/LinkerImports.h"
#include "loading/containers/PackedLibraryFile.h"
#include "loading/KQFileFacts.h"
#include "loading/KQFileVersion.h"
#include "loading/LoadProgress.h"
#include "loading/LoadSteps.h"
#include "loading/TypeListResources.h"
#include "loading/TypeResources.h"
#include "text/strings/PString.h"
#include "types/core/variants/JQDataOptions.h"
#include "types/core/variants/JQDataReader.h"
#include "types/core/variants/TagDataTable.h"
#include "units/clones/KQClones.h"
#include "units/graph/DataSpaceLinkRef.h"
#include "units/graph/DSLinkObj.h"
#include "units/graph/KQLinkObj.h"
#include "units/graph/KQToKQLinkRef.h"
#include "units/KQDataSpace.h"
#include "units/KQDisposal.h"
#include "units/KQHealth.h"
#include "units/OptionsToRead.h"
#include "units/testset/TestSet.h"
#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

namespace {

class InLoadList {
public:
    void Enter(Gexon* unit)
    {
        OrThrow(gKQsNotInTestSet.Insert(unit, kListEnd));
        m_unit = unit;
    }
    ~InLoadList()
    {
        if (m_unit)
            gKQsNotInTestSet.Remove(m_unit);
    }

private:
    Gexon* m_unit = nullptr;
};

// One pass from the file to the unit. Each step returns an error or success; the first error ends the pass.
class UnitLoad {
public:
    // The flags asked for this unit don't apply to the units that it brings along: for those, the load's own flags count.
    UnitLoad(const LinkIdentity& identity, LoadInstrumentSource* source, LoadStateFlags asked, LoadState* load)
        : m_identity(identity), m_source(source), m_asked(asked), m_load(load)
    {
    }
    LoadError Run();
    Gexon* Unit() const { return m_unit; }
    const std::string& Misfit() const { return m_misfit; }  // what is wrong in the unit's tables; empty if nothing

private:
    using Step = LoadError (UnitLoad::*)();

    LoadError CheckContext();
    LoadError CreateUnit();
    LoadError ReadTags();
    LoadError ReadSignature();
    LoadError ReadTypes();
    LoadError ReadNamesOfParts();
    LoadError ReadData();
    LoadError ReadCode();
    LoadError ReadConnectorPane();
    LoadError CheckTables();
    LoadError ReadPanelData();
    LoadError LinkDataSpace();
    LoadError ReadKindData();
    LoadError LinkUnit();
    LoadError ReadFriends();
    LoadError LoadReferences();
    LoadError CheckCalls();
    LoadError NoteCompileState();
    LoadError PrepareRun();
    LoadError EnterContext();

    bool Has(QuadChar type) const
    {
        int32_t exists = 0;
        return !m_source->Exists(type, 0, &exists) && exists;
    }
    bool IsProbe() const { return m_unit->Kind() == kProbeKQ; }
    bool OnlyShows() const { return ExecUnits().RemoteClientPanel(m_unit) || m_load->flags.Has(LoadStateFlags::kLoadingDialog); }
    JQDataOptions Options() const
    {
        TMTypeList* const types = m_load->typeListOverride ? m_load->typeListOverride : m_unit->m_objTypes;
        return OptionsToRead(m_identity, m_unit->m_versions.object, types);
    }
    LoadError ReadLinks(LinkObj* object, QuadChar type, LoadErrorCode reason);

    const LinkIdentity& m_identity;
    LoadInstrumentSource* m_source;
    const LoadStateFlags m_asked;
    LoadState* m_load;
    Gexon* m_unit = nullptr;
    int32_t m_otherHeader = 0;  // the file's code was compiled for another data-space header
    InLoadList m_inLoad;
    std::string m_misfit;
    std::optional<KQBadLibraryCheckDeferral> m_noLibraryCheck;  // LoadInstrument checks the library when the unit is complete
};

LoadError FailIf(MgErr err, LoadErrorCode reason) { return err ? LoadFailure(err, reason) : LoadError::kSuccess; }

LoadError UnitLoad::CheckContext()
{
    JQContext* const context = m_identity.GetContext();
    if (context && !(context->StateFlags() & kContextMarked))
        return LoadError::kSuccess;
    if (context)
        DBG_REPORT(kDWarn, "You cannot load an instrument into a context that is being destroyed. "
                           "All KQs are supposed to be gone by this point. " << m_identity);
    else
        DBG_REPORT(kDWarnInternal, "context is NULL in LoadInstrument");
    return LoadFailure(kFailureErr, kLoadFailed);
}

LoadError UnitLoad::CreateUnit()
{
    uint32_t version = 0;
    LoadError error = CreateKQFromHeader(m_source, 0, &m_unit, m_identity, m_asked, &version);
    if (!error.Failed())
        error = InitKQFromLoadOptions(m_unit, &m_load->flags, m_identity, m_source);
    if (!error.Failed())
        FixUpKQFlags(m_unit, m_load->flags);
    const bool isOldMember = !error.Failed() && m_identity.IsInPackedLibrary() && m_unit->m_versions.saved < kKQFileVersion;
    return isOldMember ? LoadFailure(kOlderPackedLibraryErr, kLoadOldLibraryMember) : error;
}

LoadError UnitLoad::ReadTags()
{
    if (m_unit->m_tagData)
        return LoadError::kSuccess;
    auto tags = std::make_unique<TagDataTable>();
    const MgErr err = ReadTaggedData(m_source, m_identity, m_unit->m_versions.object, tags.get());
    if (!err && tags->Count())
        m_unit->m_tagData = tags.release();
    return FailIf(err, kLoadBadTaggedData);
}

LoadError UnitLoad::ReadSignature()
{
    constexpr QuadChar kRunTimeSignature = MakeQuadChar("RTSG");
    if (!Has(kRunTimeSignature))
        return LoadError::kSuccess;
    UHandle data = nullptr;
    MgErr err = m_source->GetHandle(kRunTimeSignature, 0, &data);
    if (!err && DSGetHandleSize(data) < int32_t(sizeof(JQGuidType)))
        err = kCorruptErr;
    if (!err)
        UnsafeSetKQSignature(m_unit, *reinterpret_cast<const JQGuidType*>(*data), 2);
    return FailIf(err, kLoadBadSignature);
}

LoadError UnitLoad::ReadTypes()
{
    if (m_load->typeListOverride)
        return LoadError::kSuccess;
    const int32_t file = m_source->GetRFForResource(kSrcTypesResource, 0);
    return FailIf(ReadConsolidatedSrcTypes(file, 0, OptionsToRead(m_identity, m_unit->m_versions.saved), nullptr, &m_unit->m_srcTypes), kLoadFailed);
}

LoadError UnitLoad::ReadNamesOfParts()
{
    m_noLibraryCheck.emplace(m_unit);
    const LoadError error = FinishKQLoad(m_unit, m_source);
    return error.Failed() ? error : FailIf(LoadCloneNames(m_unit, m_source), kLoadBadCloneNames);
}

LoadError UnitLoad::ReadData() { return LoadKQDataSpace(m_unit, m_source, 0, m_load->typeListOverride, &m_otherHeader, &m_misfit); }
LoadError UnitLoad::ReadCode() { return LoadCodeBlock(m_unit, m_source, 0, m_load->flags, m_otherHeader); }

LoadError UnitLoad::ReadConnectorPane()
{
    TDR pane;
    const MgErr err = ReadTypeResourceFromSource(Options(), &pane, m_source, kConnectorPaneResource, 0);
    if (err == kResourceNotFoundErr && m_unit->m_instrState & kKQNeedsCompile)
        return LoadError::kSuccess;
    if (err || !pane.IsValid())
        return LoadFailure(err, kLoadNoConnectorPane);
    m_unit->SetCPTM(pane);
    return FailIf(m_unit->RenameControlTypedef(), kLoadNoConnectorPane);
}

constexpr int32_t kRecordOfCall = 8;

// Clears the addresses in the table of calls. The file has those that the callees had when it was saved, and the linker writes only the
// places that the file lists.
static void ForgetFormerCallees(DSHeader* header)
{
    const DSRange calls = RangeOfCalls(header);
    for (int32_t place = calls.begin; place < calls.end; place += kRecordOfCall)
        *DSDatum<DataSpace*>(header, place) = nullptr;
}

// Checks only units that can run: the tables of others may belong to other code, and do no harm.
LoadError UnitLoad::CheckTables()
{
    DataSpace* const data = m_unit->m_execution.dataBlock;
    const bool needsNoCode = OnlyShows() || m_unit->Kind() == kStatechartKQ;
    if (!data || m_otherHeader || !(m_unit->m_execution.codeBlock || needsNoCode))
        return LoadError::kSuccess;
    m_misfit = FindMisfit(data);
    if (!m_misfit.empty())
        return LoadFailure(kCorruptErr, kLoadNoDataSpace);
    ForgetFormerCallees(data->Header());
    return LoadError::kSuccess;
}

LoadError UnitLoad::ReadPanelData()
{
    const bool canRun = m_unit->m_execution.GetKQExecState() == kKQIdle && !(m_unit->m_instrState & kKQNeedsCompile);
    if (!canRun || !m_unit->m_execution.dataBlock || !Has(kDefaultsResource))
        return LoadError::kSuccess;
    return FailIf(m_unit->m_fpData.Init(m_unit->m_execution.dataBlock), kLoadFailed);
}

LoadError UnitLoad::ReadLinks(LinkObj* object, QuadChar type, LoadErrorCode reason)
{
    UHandle block = nullptr;
    MgErr err = m_source->GetHandle(type, 0, &block);
    JQDataOptions options = Options();
    if (!err)
        err = object->UnFlattenRefs(&options, block, m_load);
    return FailIf(err, reason);
}

LoadError UnitLoad::LinkDataSpace()
{
    constexpr QuadChar kDataLinks = MakeQuadChar("LIds");
    if (!IsProbe() && !OnlyShows() && m_unit->m_execution.dataBlock) {
        MgErr err = kNoErr;
        LinkObj* const object = FindOrCreateDSLinkObj(&err, m_unit->m_execution.dataBlock, m_identity);
        if (!object && err != kArgErr)  // kArgErr: the object existed already
            return LoadFailure(err, kLoadBadDataLinks);
        if (!Has(kDataLinks))
            Component<IEditor>::Get().SetKQCompileNeeded(m_unit, 0);
        else if (object && KQLoadStateIs(m_unit, kThisPlatform))
            if (const LoadError error = ReadLinks(object, kDataLinks, kLoadBadDataLinks); error.Failed())
                return error;
    }
    m_inLoad.Enter(m_unit);
    Component<IEditor>::Get().PostBuildKQHierEvt();
    return LoadError::kSuccess;
}

LoadError UnitLoad::ReadKindData() { return FailIf(m_unit->LoadClassSpecificResources(m_source, 0), kLoadBadKindData); }

LoadError UnitLoad::LinkUnit()
{
    if (OnlyShows())
        return LoadError::kSuccess;
    const QuadChar type = m_unit->Kind() == kControlKQ ? kControlKQLinkObjType : kKQLinkObjType;
    MgErr err = kNoErr;
    (void)CreateKQLinkObj(&err, m_load, m_unit, type, m_identity, false);
    return FailIf(err, kLoadBadLinks);
}

LoadError UnitLoad::ReadFriends()
{
    constexpr QuadChar kFriends = MakeQuadChar("L2FG");
    UHandle data = nullptr;
    if (!Has(kFriends))
        return LoadError::kSuccess;
    if (const MgErr err = m_source->GetHandle(kFriends, 0, &data))
        return LoadFailure(err, kLoadBadFriends);
    if (!m_unit->m_linkObj)
        return LoadFailure(kNoErr, kLoadBadFriends);
    MemInputBuf buffer(*data, DSGetHandleSize(data));
    JQDataOptions options = OptionsToRead(m_identity, m_unit->m_versions.object);
    JQDataReader reader(&options, &buffer, GetNonSwappingEndianizer(), 0);
    return FailIf(static_cast<KQLinkObj*>(m_unit->m_linkObj)->ReadFriendshipGuidTable(&reader), kLoadBadFriends);
}

LoadError UnitLoad::LoadReferences()
{
    gLoadTracer.Trace("LoadSubKQs", m_identity.GetDelimitedName().c_str());
    if (m_unit->m_linkObj) {
        // Cleared, because the flag comes from the saved file. Units in memory may set it anew while this one is read.
        m_unit->m_persistFlags1 &= ~kKQBadSubKQLink;
        // No reference is judged before LoadKQRefs has loaded all: the unit's library may come behind others that depend on it.
        m_unit->m_flags5 |= kKQLoadingRefs;
    }
    if (!IsProbe() && m_unit->m_linkObj)
        if (const LoadError error = ReadLinks(m_unit->m_linkObj, MakeQuadChar("LIkq"), kLoadBadLinks); error.Failed())
            return error;
    const MgErr err = LoadKQRefs(m_unit, m_load);
    if (!err)
        gLoadTracer.Trace("Done LoadSubKQs", m_identity.GetDelimitedName().c_str());
    return FailIf(err, kLoadFailed);
}

// Tells whether the unit's own references include the callee. They may have found it elsewhere, inside or outside a library, but without
// data.
static bool IsNamed(const LinkRef& call, LinkObj* unit)
{
    if (FindLinkRefInList(unit->GetRefs(), call.Identity(), kLinkBaseType, false))
        return true;
    return std::ranges::any_of(unit->GetRefs(), [&](const LinkRef* ref) {
        const Gexon* const callee = ref->GetRefee() ? GetKQFromLinkObj(ref->GetRefee()) : nullptr;
        return !(callee && callee->m_execution.dataBlock) && !ref->Identity().CompareLastPartIgnoringPath(call.Identity());
    });
}

// Tells whether one of the places lies in a table that only the engine fills.
static bool LieInOtherTables(DSHeader* header, const std::vector<DSRange>& places, const DSRange& calls)
{
    return std::ranges::any_of(TablesOf(header), [&](const DSTableUse& table) {
        const int32_t begin = header->typeMap->GetDSOffset(uint32_t(table.place));
        const DSRange range{begin, begin + header->typeMap->GetTME(table.place).GetTD().DataSize()};
        return begin != calls.begin && std::ranges::any_of(places, [&](const DSRange& place) { return place.Overlaps(range); });
    });
}

// Tells whether the reference leads to a unit that is called. Data of globals are only read and written.
static bool IsCallOfUnit(const LinkRef* ref)
{
    const auto* const callee = static_cast<const DSLinkObj*>(ref->GetRefee());
    return callee && callee->GetDS()->Header()->unit->Kind() != kGlobalKQ;
}

// Tells whether the table of calls lies elsewhere than the code has it, because a type before the table has another size than the code was
// compiled for. The places that the linker fills then lie in the tables around it, or those of calls lie together elsewhere, as close as in
// the table. Other places may lie anywhere, as those of globals do, and the table may have entries that the linker doesn't fill, for methods
// and for calls whose code was copied into the unit.
static bool IsTableOfCallsMoved(LinkObj* data, DSHeader* header)
{
    const DSRange calls = RangeOfCalls(header);
    const int32_t size = calls.end - calls.begin;
    std::vector<DSRange> elsewhere;
    int32_t filled = 0, first = INT32_MAX, last = INT32_MIN;
    bool isCallElsewhere = false;
    for (LinkRefIterator refs(data->GetRefs(), kDSToDSRef); refs.More(); refs.Next())
        for (const int32_t offset : static_cast<DataSpaceLinkRef*>(refs.Current())->GetOffsets()) {
            const DSRange place{offset, offset + kRecordOfCall};
            const bool isInside = place.Overlaps(calls), isCall = isInside || IsCallOfUnit(refs.Current());
            if (isInside)
                filled++;
            else
                elsewhere.push_back(place);
            isCallElsewhere = isCallElsewhere || (isCall && !isInside);
            if (isCall)
                first = std::min(first, place.begin), last = std::max(last, place.end);
        }
    if (elsewhere.empty() || filled * kRecordOfCall >= size)
        return false;
    return (isCallElsewhere && last - first <= size) || LieInOtherTables(header, elsewhere, calls);
}

// Tells whether the unit contains copies of other units' code. What these call is named by those units alone, which bring it along.
static bool HasCopiedCode(LinkObj* unit)
{
    return std::ranges::any_of(unit->GetRefs(), [](const LinkRef* ref) {
        return ref->GetType() == kCallRef && static_cast<const KQToKQLinkRef*>(ref)->IsInlined();
    });
}

// Checks that the unit's own references name every unit that its code calls. A callee that only the data's references name would never be
// loaded.
LoadError UnitLoad::CheckCalls()
{
    LinkObj* const data = m_unit->m_linkObj ? FindDSLinkObjForKQ(m_unit->m_execution.dataBlock) : nullptr;
    if (!data)
        return LoadError::kSuccess;
    if (IsTableOfCallsMoved(data, m_unit->m_execution.dataBlock->Header())) {
        m_misfit = "the calls";
        return LoadFailure(kCorruptErr, kLoadBadDataLinks);
    }
    for (LinkRefIterator refs(data->GetRefs(), kDSToDSRef); refs.More(); refs.Next()) {
        const LinkRef* const call = refs.Current();
        if (call->GetRefee() || IsNamed(*call, m_unit->m_linkObj))
            continue;
        if (HasCopiedCode(m_unit->m_linkObj)) {
            MarkKQLinkChanged(m_unit);
        } else {
            m_misfit = "its code calls " + call->Identity().GetDelimitedName() + ", which it doesn't name";
            return LoadFailure(kCorruptErr, kLoadBadDataLinks);
        }
    }
    return LoadError::kSuccess;
}

LoadError UnitLoad::NoteCompileState()
{
    if (m_unit->m_instrState & kKQCompileAgain && !m_unit->IsBad()) {
        Component<IEditor>::Get().SetKQCompileNeeded(m_unit, 0);
        if (!(m_unit->m_flags4 & kKQNotOnDemand) && !(m_unit->m_instrState & kKQNeedsCompile))
            m_unit->m_flags5 |= kKQCompiledOnDemand;
    }
    return LoadError::kSuccess;
}

// Prepares the unit to run. A unit whose code is damaged, or calls functions that the engine doesn't have, is still loaded, but marked bad.
LoadError UnitLoad::PrepareRun()
{
    DataSpace* const data = m_unit->m_execution.dataBlock;
    if (!data)
        return LoadError::kSuccess;
    InitDataSpace(data, kInitNewDataSpace);
    if (ExecUnits().RemoteClientPanel(m_unit)) {
        CodeInitCodePtrsMsg(data);
        (void)CodeSetExecSystemMsg(data);
        (void)CodeLoadMsg(data);
    } else if (KQLoadStateIs(m_unit, kThisPlatform) && !m_otherHeader) {
        if (!CodeAttachCodeMsg(m_unit->m_execution.codeBlock, data)) {
            if (!FirstInitKeepsToData(data)) {
                m_misfit = "its code writes behind them";
                return LoadFailure(kCorruptErr, kLoadNoDataSpace);
            }
            (void)CodeConstantMsg(data);
            if (IKQExecutionState* const execution = ExecUnits().GetKQExecutionInterface(m_unit))
                execution->SetDSFPHeapStatus(false, Recording::kOff);
            (void)CodeLoadMsg(data);
        }
    } else {
        m_unit->m_instrState |= kKQForOtherCode;
    }
    const bool wasGood = m_unit->m_execution.GetKQExecState();
    if (wasGood && (m_unit->IsBad() || m_unit->m_instrState & kKQNotReady))
        ChgKQState(m_unit, true);
    return LoadError::kSuccess;
}

LoadError UnitLoad::EnterContext()
{
    if (!IsProbe() && !m_load->flags.Has(LoadStateFlags::kLoadingDialog))
        AddKQToTestSet(m_unit);
    if (m_unit->Kind() == kControlKQ)
        (void)m_unit->RenameControlTypedef();  // its library is known by now; if this fails, the old name still works
    // Its callers were linked first, and preparing the data has reset the priority that they ask for.
    m_unit->m_execution.AdjustPriority();
    ReCloneAfterCompile(m_unit);
    MarkExecSystem(m_unit);
    m_unit->m_flags3 &= ~kKQInTransaction;
    Component<IEditor>::Get().FinishTransaction(m_unit);
    m_unit->m_flags6 &= ~kKQLoading;
    if (m_unit->m_instrState & kKQDebugRecords)
        m_unit->m_persistFlags1 |= kKQRecordsDS;
    if (gTemplate == kInstantiatingTemplate && m_unit->m_persistFlags2 & kKQTemplate)
        m_unit->m_flags4 |= kKQNewFromTemplate;
    return LoadError::kSuccess;
}

LoadError UnitLoad::Run()
{
    constexpr Step kSteps[] = {
        &UnitLoad::CheckContext,      &UnitLoad::CreateUnit,    &UnitLoad::ReadTags,         &UnitLoad::ReadSignature, &UnitLoad::ReadTypes,
        &UnitLoad::ReadNamesOfParts,  &UnitLoad::ReadData,      &UnitLoad::ReadCode,         &UnitLoad::ReadConnectorPane,
        &UnitLoad::CheckTables,       &UnitLoad::ReadPanelData, &UnitLoad::LinkDataSpace, &UnitLoad::ReadKindData,     &UnitLoad::LinkUnit,
        &UnitLoad::ReadFriends,       &UnitLoad::LoadReferences, &UnitLoad::CheckCalls, &UnitLoad::NoteCompileState, &UnitLoad::PrepareRun,
        &UnitLoad::EnterContext,
    };
    LoadError error;
    const MgErr thrown = CodeOf([&] {
        for (const Step step : kSteps) {
            Component<IEditor>::Get().StillBusy(1, 0);
            error = (this->*step)();
            if (error.Failed())
                break;
        }
        return kNoErr;
    });
    if (m_noLibraryCheck)
        m_noLibraryCheck->End(true);
    return thrown ? LoadFailure(thrown, kLoadFailed) : error;
}

}  // namespace

static void CloseSource(LoadInstrumentSource** source, OrNull<Gexon*> unit, const LoadState* load)
{
    if (!*source || load->flags.Has(LoadStateFlags::kDoNotCloseKQRF))
        return;
    (void)(*source)->Close(unit);  // it was only read
    *source = nullptr;
}

// Binds references that wait for a unit of a library. Loads that this starts must not delete the unit.
static LoadError ResolveWaiting(Gexon* unit, LoadState* load)
{
    if (!unit->m_linkObj || !unit->m_library)
        return LoadError::kSuccess;
    unit->SetPurgeability(false);
    MgErr err = unit->m_linkObj->Resolve(load);
    if (!err)
        err = Component<IClassLinker>::Get().MakeWaitingClass(unit->m_library, load);
    unit->SetPurgeability(true);
    return FailIf(err, kLoadFailed);
}

// Discards a unit that failed to load. Other units may be bound to it already, and have clones of it.
static void Discard(OrNull<Gexon*> unit)
{
    if (!unit)
        return;
    unit->ClearLoadSource();  // a source that is still open belongs to the caller
    if (unit->m_linkObj)
        (void)unit->m_linkObj->RemoveRecurse();
    else
        DisposeInstrument(unit, true);
}

// Loads the packed library of a unit, which brings all its members along; they share its types. Sets `unit` if the library brought the
// unit, and `made` if the library was loaded now.
static LoadError JoinPackedLibrary(const LinkIdentity& identity, LoadState* load, Gexon** unit, LinkObjWatcher* made)
{
    if (!identity.IsInPackedLibrary() || Component<IRTProtocol>::Get().HasDownloadSession(identity.GetContext()))
        return LoadError::kSuccess;
    const PathRef file = identity.GetPackedLibraryPath();
    if (file.Depth() < 1)
        return LoadFailure(kNotFoundErr, kLoadNoPackedLibrary);
    const LinkIdentity packed = LinkIdentity::LinkIdentityFromPath(&file, identity.GetContext());
    if (LinkObj* const library = LinkObjFindByName(packed, kLibraryLinkObjType)) {
        if (PackedLibraryFile* const contents = library->GetPackedFile())
            load->typeListOverride = contents->ExportedTypes();
        return LoadError::kSuccess;
    }
    const auto isThere = [&] { return *unit = FindKQByIdentity(identity); };
    if (const MgErr err = Component<IJQLibrary>::Get().LoadPackedLibraryFor(packed, load, isThere, made))
        return LoadFailure(err, kLoadNoPackedLibrary);
    return *unit ? LoadError::kSuccess : LoadFailure(kNotFoundErr, kLoadNotInPackedLibrary);
}

static void LogLoad(const LinkIdentity& identity)
{
    if (!GetSetting("numStatusItemsToLog"))
        return;
    uint8_t line[256];
    PPrintf(line, "Loading: %s (%s) %z", identity.GetDelimitedName().c_str(), JQContextGetName(identity.GetContext()), identity.GetRawPath());
    Component<IJQMain>::Get().RecordStatusPStr(line);
}

// Keeps the unit that the close operation was opened for in memory when the operation ends.
static void KeepLoaded(const Gexon* unit, const AutoCloseOperation& closing)
{
    if (closing.Started() && unit->m_linkObj)
        LinkObj::CloseOperation::GCloseOp().SetPrincipalObject(unit->m_linkObj);
}

// Deletes what the load has begun, even if there is no memory to report the error.
static void Fail(const LinkIdentity& identity, LoadState* load, LoadError error, OrNull<Gexon*> unit, const std::string& misfit = "")
{
    const LettingGo reserve;
    Surely([&] {
        const std::string why = LoadErrorText(error) + (misfit.empty() ? "" : ": " + misfit);
        ReportLoadFailure(identity, error, why);
        load->NoteProblem(identity, why);
    });
    if (error.system == kMemErr && unit && unit->m_linkObj)
        Surely([&] { NoteWhoLoses(unit->m_linkObj); });
    Discard(unit);
}

static Gexon* LoadUnit(MgErr* err, const LinkIdentity& identity, LoadInstrumentSource** source, LoadState* load, LinkObjWatcher* madeLibrary)
{
    const LinkIdentityBreadCrumb busyWith("Loading", identity);
    const MemoryWatch memory;
    const RegisterLoadInProgress inProgress(load);
    AutoCloseOperation closing(AutoCloseOperation::kDirect);
    GenericList<Gexon*> units;
    const Temporarily unitList(&load->currentUnitList, &units);
    const Temporarily path(&load->currentPath, identity.GetPath());
    const Temporarily currentSource(&load->currentSource, *source);
    const Temporarily types(&load->typeListOverride, nullptr);
    const LoadStateFlags asked = load->flags;
    load->flags.Clear(LoadStateFlags::kLoadUDClassPrivData);
    LogLoad(identity);
    gLoadTracer.Trace("StartLoad", identity.GetDelimitedName().c_str());

    Gexon* unit = nullptr;
    std::string misfit;
    LoadError error = JoinPackedLibrary(identity, load, &unit, madeLibrary);
    if (unit) {
        CloseSource(source, unit, load);
        KeepLoaded(unit, closing);
        *err = kNoErr;
        return unit;
    }
    IRemotePanel& panels = Component<IRemotePanel>::Get();
    AutoDSHandle<UHandle> image;
    if (!error.Failed()) {
        image.Reset(panels.CopyImage(identity, *source));
        UnitLoad pass(identity, *source, asked, load);
        error = pass.Run();
        unit = pass.Unit();
        misfit = pass.Misfit();
    }
    const MgErr thrown = CodeOf([&] {  // a unit that fails is deleted even if there is no memory for these steps
        if (!error.Failed())
            error = ResolveWaiting(unit, load);
        if (!error.Failed())
            panels.KeepImage(unit, image.Detach());
        CloseSource(source, unit, load);
        return kNoErr;
    });
    if (thrown)
        error = LoadFailure(thrown, kLoadFailed);
    if (error.system == kMemErr && !memory.WasShort())
        error.system = kCorruptErr;  // a type can't be read, or the data is too large for any program
    if (error.Failed()) {
        Fail(identity, load, error, std::exchange(unit, nullptr), misfit);
    } else {
        unit->UpdateOverrideErrorBit(1);
        (void)SetOrClearBadKQLibrary(unit, true, nullptr, nullptr);  // a unit that breaks its library's rules is loaded, but marked bad
        KeepLoaded(unit, closing);
    }
    gLoadTracer.Trace("Done Load", identity.GetDelimitedName().c_str());
    *err = error.system;
    return unit;
}

// Loads a unit. References that can't be bound make the unit bad, but the load succeeds. It fails if memory was short: otherwise the unit
// would stay bad for no visible reason.
Gexon* LoadInstrument(MgErr* err, const LinkIdentity& identity, LoadInstrumentSource** filledSourceInOut, LoadState* load)
{
    const MemoryWatch memory;
    LinkObjWatcher madeLibrary(nullptr);
    Gexon* const unit = LoadUnit(err, identity, filledSourceInOut, load, &madeLibrary);
    if (!memory.WasShort())
        return unit;
    *err = kMemErr;
    if (unit)
        Fail(identity, load, LoadFailure(kMemErr, kLoadFailed), madeLibrary.Get() ? nullptr : unit);
    if (madeLibrary.Get())
        // Discarded with the unit: a packed library that lacks one of its members is of no use.
        Component<IJQLibrary>::Get().DiscardLibrary(madeLibrary.Get());
    NoteLackOfMemory();
    return nullptr;
}
