#include "server/properties/KQPropertyTable.h"
#include "components/IRemotePanel.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/panel/OwnValues.h"
#include "gencode/GeneratedCodeProfiler.h"
#include "libraries/JQLibrary.h"
#include "libraries/LibraryRefs.h"
#include "server/NetworkServers.h"
#include "server/ThisApp.h"
#include "types/catalogue/Recipe.h"
#include "units/CallerCalleeIter.h"
#include "units/CodeProfile.h"
#include "units/RenameUnit.h"
#include <array>

[[noreturn]] static void Fail(MgErr err) { throw JQExcept(err, nullptr, _fileName_, __LINE__); }

static int32_t HasPanelClients(OrNull<Gexon*> unit)
{
    int32_t panels = 0;
    (void)Component<IRemotePanel>::Get().KQHasRemoteConnections(unit, &panels, nullptr, nullptr, nullptr);
    return panels;
}

// -- Settings of the unit's run

static uint32_t PriorityOf(const Gexon& unit)
{
    constexpr uint32_t kSubroutine = 6;
    return unit.m_persistFlags1 & kKQSubroutine ? kSubroutine : 0 <= unit.m_priority && unit.m_priority <= 4 ? uint32_t(unit.m_priority) + 1 : 0;
}

static uint32_t ExecSystemOf(const Gexon& unit)
{
    constexpr uint32_t kSameAsCaller = 7;
    if (unit.m_persistFlags1 & kKQSubroutine)
        return 0;
    const int32_t system = unit.m_prefExecSystem;
    return system == -1 ? kSameAsCaller : 0 <= system && system <= 5 ? uint32_t(system) + 1 : 0;
}

static uint32_t ExecStateOf(const KQRef& ref, const Gexon& unit)
{
    constexpr uint32_t kRunsOnTop = 2, kRuns = 3;
    const KQExecState state = unit.m_execution.GetKQExecState();
    if (!IsInUse(state))
        return state;
    const DataSpace* const own = ref.dataSpaceOverride;
    return HasOwnRun(state) || (own && own->Header()->running) ? kRunsOnTop : kRuns;
}

static uint32_t TypeOf(const Gexon& unit)
{
    switch (int32_t(unit.Kind())) {
    case kStandardKQ: return 1;
    case kControlKQ: return 2;
    case kGlobalKQ: return 3;
    case kPolyKQ: return 4;
    case kSubSystemKQ: return 6;
    case kFacadeKQ: return 7;
    case 13: return 8;
    case kStatechartKQ: return 9;
    default: DBG_REPORT(kDWarnInternal, "KQ reported unknown type code: " << unit.Kind() << "; returning default value."); return 0;
    }
}

// -- Neighbours

template <class Iterator, class Name> static auto Neighbours(Gexon& unit, Name name)
{
    std::vector<decltype(name(unit))> names;
    for (Iterator it(&unit, true); const Gexon* const neighbour = it.GetKQ(); it.NextKQ())
        names.push_back(name(*neighbour));
    return names;
}
static std::string NameOf(const Gexon& unit) { return unit.m_identity.GetDelimitedName(); }
static PathRef PathOf(const Gexon& unit) { return PathRef(unit.m_identity.GetPath()); }

// -- Memory. It can't be counted while a data space runs.

static void CodeSize(KQRef&, Gexon& unit, ValueCell value)
{
    const AlignedBlock* const code = unit.m_execution.codeBlock;
    value.PutNumber(code ? uint32_t(AlignedBlockSize(code)) : 0);
}

static uint32_t DataSize(const Gexon& unit)
{
    int32_t total = 0;
    for (DataSpace* dataSpace = unit.m_execution.dataBlock; dataSpace; dataSpace = dataSpace->Header()->nextClone) {
        const OwnValues own(dataSpace->Header());
        if (!own.AreAtRest())
            Fail(kWrongStateErr);
        int32_t handles = 0, bytes = 0;
        DataSpaceMemoryUsage(dataSpace, &handles, &bytes);
        total += bytes;
    }
    return uint32_t(total);
}

// -- Identity

static void PutGuid(const JQGuidType& guid, ValueCell value)
{
    value.PutText(std::string_view(reinterpret_cast<const char*>(&guid), sizeof guid));
}

static void OwningApplication(KQRef& ref, Gexon&, ValueCell value)
{
    if (ref.app->IsThisApp())
        return value.PutNumber(static_cast<const ThisApp*>(ref.app)->GetSelfRef());
    DBG_REPORT(kDWarnInternal, "KQGetAttribute : kKQOwningAppAttr : viro->apro was not a ThisApp!");
    Fail(kFailureErr);
}

static bool IsListedByItsLibrary(const Gexon& unit, const std::string& name)
{
    auto* const library = static_cast<JQLibrary*>(unit.m_library);
    return library && library->FindKQItem(LinkIdentity::LinkIdentityRenamed(unit.m_identity, NameInLibrary(library->Identity().GetName(), name)));
}

static CATALOGUE_TD(GetLibraryEntryTD, Cluster(nullptr, U16("Listed"), U16(), U16()))

// A clone has no entry of its own in the library, so this reads its original's.
static void LibraryEntry(KQRef&, Gexon& unit, ValueCell value)
{
    const Gexon& original = *unit.GetOriginal();
    value.As<std::array<uint16_t, 3>>() = {IsListedByItsLibrary(original, original.m_identity.SimpleName())};
}

// Moves the unit into or out of the library that it refers to. The new state must agree with the library's list of units, which only a
// development system can change: otherwise the unit couldn't run any more.
static void MoveInLibrary(KQRef&, Gexon& unit, ValueCell value)
{
    const std::string name = unit.m_identity.SimpleName();
    if (value.IsTrue() == unit.IsInLibrary())
        return;
    if (unit.m_persistFlags2 & kKQClassPrivateData || value.IsTrue() != IsListedByItsLibrary(unit, name))
        Fail(kNotInThisSystemErr);
    if (IsInUse(unit.m_execution.GetKQExecState()))
        Fail(kWrongStateErr);
    if (value.IsTrue())
        ChangeKQNameByName(&unit, name, unit.m_identity.GetRawPath(), true, 0);
    else
        ChangeKQName(&unit, LinkIdentity::LinkIdentityRenamed(unit.m_identity, QualifiedName(name)), true, 0);
    if (value.IsTrue() != unit.IsInLibrary())
        Fail(kArgErr);
}

// -- Where the unit runs and which machine shows its panel

static void RunsHere(KQRef&, Gexon&, ValueCell)
{
    DBG_REPORT(kDWarnInternal, "kKQRunKQLocalAttr property is deprecated and should not be used");
    Fail(kNotInThisSystemErr);
}

static void SetRunsHere(KQRef&, Gexon& unit, ValueCell value)
{
    DBG_REPORT(kDWarnInternal, "This property is deprecated and should not be used");
    OrThrow(unit.GetContext()->GoOnline(value.IsTrue(), 0));
}

static void ClosePanelOfController(KQRef&, Gexon& unit, ValueCell) { Component<IPanelServer>::Get().ClosePanelOfController(&unit); }

// -- Types

static void FlatPane(KQRef&, Gexon& unit, ValueCell value) { value.PutWords(FlatWords(unit.GetCPTM())); }

template <bool kOldForm> static void PaneSignature(KQRef&, Gexon& unit, ValueCell value)
{
    OrThrow(ComputeTDCRC(unit.GetCPTM(), &value.As<uint32_t>(), kOldForm));
}

static void ReadProfileSettings(KQRef&, Gexon& unit, ValueCell value)
{
    value.As<GencodeProfileSettings>() = {};
    if (unit.m_profile)
        OrThrow(GetGencodeProfileSettings(&unit, &value.As<GencodeProfileSettings>()));
}

static void WriteProfileSettings(KQRef&, Gexon& unit, ValueCell value)
{
    if (!unit.m_profile)
        unit.m_profile = OrThrow(Component<IGeneratedCodeProfiler>::Get().CreateGexonData());
    OrThrow(SetGencodeProfileSettings(&unit, &value.As<GencodeProfileSettings>()));
}

template <int32_t kField> static void CodeGenField(KQRef&, Gexon& unit, ValueCell value) { value.As<uint8_t>() = uint8_t(unit.GetCodeGenField(kField)); }
static void ZeroByte(KQRef&, Gexon&, ValueCell value) { value.As<uint8_t>() = 0; }

// Accepts the value without storing it: a subroutine has no use for it. Other units fail with kNotInThisSystemErr.
static void OnlyForSubroutines(KQRef&, Gexon& unit, ValueCell)
{
    if (!(unit.m_persistFlags1 & kKQSubroutine))
        Fail(kNotInThisSystemErr);
}

std::span<const KQProperty> KQInfoProperties()
{
    using Ref = KQRef&;
    using Unit = Gexon&;
    using Cell = ValueCell;
    static constexpr KQProperty kTable[] = {
        {500, "Name", GetStringTD,
         [](Ref, Unit unit, Cell value) { value.PutText(std::string_view(unit.m_identity.GetDelimitedName())); }, kElsewhere},
        {501, "Path", GetPathTD, [](Ref, Unit unit, Cell value) { value.PutPath(unit.m_identity.GetPath()); }, kFixed},
        {504, "Reservation", GetuL,
         [](Ref ref, Unit, Cell value) { value.PutNumber(ref.reservation); },
         [](Ref ref, Unit, Cell value) { OrThrow(KQRefSetRefReservation(&ref, KQRefReservation(value.As<uint32_t>()))); }},
        {515, "For subroutines", GNullTD, kWhileEdited, OnlyForSubroutines, kReserves},
        {516, "For subroutines", GNullTD, kWhileEdited, OnlyForSubroutines, kReserves},
        {517, "For subroutines", GNullTD, kWhileEdited, OnlyForSubroutines, kReserves},
        {526, "Priority", GetKQPriorityEnumTD, [](Ref, Unit unit, Cell value) { value.PutNumber(PriorityOf(unit)); }, kElsewhere},
        {534, "Panel of the client who operates it", GNullTD, kNoService, ClosePanelOfController},
        {537, "Panel elements", GetuL, [](Ref, Unit unit, Cell value) { value.PutNumber(uint32_t(unit.m_fpData.NumDCOs())); }, kFixed},
        {540, "Size of the code", GetuL, CodeSize, kFixed},
        {541, "Size of the data", GetuL, [](Ref, Unit unit, Cell value) { value.PutNumber(DataSize(unit)); }, kFixed},
        {544, "Callers", GetStr1DTD, [](Ref, Unit unit, Cell value) { value.PutTexts(Neighbours<CallerListIter>(unit, NameOf)); }, kFixed},
        {545, "Callees", GetStr1DTD, [](Ref, Unit unit, Cell value) { value.PutTexts(Neighbours<CalleeListIter>(unit, NameOf)); }, kFixed},
        {546, "Data space", GetuL,
         [](Ref ref, Unit, Cell value) { value.PutNumber(uint32_t(reinterpret_cast<uintptr_t>(KQRefEffectiveDS(&ref, false)))); }, kFixed},
        {547, "Number", GetuL, [](Ref, Unit unit, Cell value) { value.PutNumber(uint32_t(unit.m_serverKQID.PublishedId())); }, kNowhere},
        {549, "Callee's path", GetPathTD, [](Ref, Unit, Cell value) { value.PutPath(nullptr); }, kElsewhere},
        {554, "Reference", GetKQObjRefTD, [](Ref ref, Unit, Cell value) { value.PutNumber(ref.selfRef); }, kElsewhere, kUsual | kHandsOutRefs},
        {557, "Execution state", GetKQExecStateTD, [](Ref ref, Unit unit, Cell value) { value.PutNumber(ExecStateOf(ref, unit)); }, kFixed},
        {559, "Execution system", GetKQEClassEnumTD, [](Ref, Unit unit, Cell value) { value.PutNumber(ExecSystemOf(unit)); }, kElsewhere},
        {561, "In a library", GetBoolTD, [](Ref, Unit unit, Cell value) { value.PutBool(unit.IsInLibrary()); }, MoveInLibrary},
        {562, "Type", GetKQTypeTD, [](Ref, Unit unit, Cell value) { value.PutNumber(TypeOf(unit)); }, kFixed},
        {565, "Connector pane", GetConPaneDataTD, [](Ref, Unit unit, Cell value) { PutConPaneData(unit.GetCPTM(), &value.As<uint8_t>()); }, kFixed},
        {569, "Flat pane", GetInt1DTD, FlatPane, kFixed},
        {576, "Signature", GetStringTD, [](Ref, Unit unit, Cell value) { PutGuid(GetKQSignature(&unit, 0), value); }, kFixed},
        {582, "Runs here", GetBoolTD, RunsHere, SetRunsHere},
        {597, "Kept in memory", GetBoolTD,
         [](Ref, Unit unit, Cell value) { value.PutBool(IsKeptInMemory(&unit)); },
         [](Ref, Unit unit, Cell value) { KeepInMemory(&unit, value.IsTrue()); }},
        {598, "Kind of typedef", GetuL,
         [](Ref, Unit unit, Cell value) { value.PutNumber(unit.m_persistFlags1 & kKQStrict ? 2 : bool(unit.m_persistFlags1 & kKQTypedef)); }, kElsewhere},
        {599, "Saved version", GetuL, [](Ref, Unit unit, Cell value) { value.PutNumber(unit.m_versions.saved); }, kNowhere},
        {614, "Old signature of the pane", GetuL, PaneSignature<true>, kNowhere},
        {617, "Second signature", GetStringTD, [](Ref, Unit unit, Cell value) { PutGuid(GetKQSignature(&unit, 1), value); }, kFixed},
        {618, "Has a panel", GetBoolTD,
         [](Ref, Unit unit, Cell value) { value.PutBool(unit.Kind() == kStandardKQ && unit.m_fpData.NumDCOs()); }, kNowhere},
        {623, "Application", GetJQObjAppRefTD, OwningApplication, kFixed, kUsual | kHandsOutRefs},
        {637, "Type of the pane", GetJqVariantTD, [](Ref, Unit unit, Cell value) { value.PutVariant(unit.GetCPTM(), nullptr); }, kNowhere},
        {639, "Signature of the pane", GetuL, PaneSignature<false>, kFixed},
        {640, "Callees' paths", GetPath1DTD, [](Ref, Unit unit, Cell value) { value.PutPaths(Neighbours<CalleeListIter>(unit, PathOf)); }, kNowhere},
        {641, "Callers' paths", GetPath1DTD, [](Ref, Unit unit, Cell value) { value.PutPaths(Neighbours<CallerListIter>(unit, PathOf)); }, kNowhere},
        {642, "Number 642", GetuL, [](Ref, Unit, Cell value) { value.PutNumber(0); }, kFixed},
        {645, "Clone's name", GetStringTD,
         [](Ref, Unit unit, Cell value) { unit.IsClone() ? value.PutText(std::string_view(unit.m_identity.GetDelimitedName())) : Fail(kArgErr); },
         kNowhere},
        {648, "Reentrancy", GetReentrancyTypeTD,
         [](Ref, Unit unit, Cell value) { value.As<uint16_t>() = !(unit.m_persistFlags1 & kKQSharedClones); }, kNowhere},
        {651, "Code setting 0", GetuB, CodeGenField<0>, kElsewhere},
        {652, "Code setting 1", GetuB, CodeGenField<1>, kElsewhere},
        {653, "Code setting 2", GetuB, CodeGenField<2>, kElsewhere},
        {654, "Code setting 3", GetuB, CodeGenField<3>, kElsewhere},
        {655, "Code setting 4", GetuB, CodeGenField<4>, kElsewhere},
        {657, "Number 657", GetuB, ZeroByte, kNowhere},
        {658, "Number 658", GetuB, ZeroByte, kNowhere},
        {659, "Entry in its library", GetLibraryEntryTD, LibraryEntry, kNowhere},
        {660, "Code setting 5", GetuB, CodeGenField<5>, kElsewhere},
        {664, "Changes of the document", GetuQ, [](Ref, Unit unit, Cell value) { value.As<uint64_t>() = unit.m_docMods; }, kNowhere},
        {667, "Code setting 6", GetuB, CodeGenField<6>, kElsewhere},
        {677, "Whether panel clients show it", GetuL, [](Ref, Unit unit, Cell value) { value.PutNumber(HasPanelClients(&unit)); }, kNowhere},
        {678, "Profile settings", GetGeneratedCodeProfileKQServerSettingsTD, ReadProfileSettings, WriteProfileSettings},
        {679, "Profile", GetGeneratedCodeProfileKQServerResultTD,
         [](Ref, Unit unit, Cell value) { PutProfileResults(unit, &value.As<UHandle>()); }, kNowhere},
        {681, "In a packed library", GetBoolTD, [](Ref, Unit unit, Cell value) { value.PutBool(unit.m_identity.IsInPackedLibrary()); }, kNowhere},
    };
    static_assert(std::ranges::is_sorted(kTable, {}, &KQProperty::number));
    return kTable;
}
