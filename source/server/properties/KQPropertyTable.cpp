#include "server/properties/KQPropertyTable.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "gencode/GeneratedCodeProfiler.h"
#include "server/ThisApp.h"
#include "units/CallerCalleeIter.h"

[[noreturn]] static void Fail(MgErr err) { throw JQExcept(err, nullptr, _fileName_, __LINE__); }

// -- Settings of its run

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
    const uint32_t state = unit.m_execution.GetKQExecState();
    if (state <= kKQIdle)
        return state;
    const DataSpace* const own = ref.dataSpaceOverride;
    return state & kKQActive || (own && own->Header()->running) ? kRunsOnTop : kRuns;
}

static uint32_t TypeOf(const Gexon& unit)
{
    switch (unit.Kind()) {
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

// -- Memory. Nothing can be counted while a data space runs.

static uint32_t DataSize(const Gexon& unit)
{
    constexpr MgErr kRunsErr = 1000;
    int32_t total = 0;
    for (DataSpace* dataSpace = unit.m_execution.dataBlock; dataSpace; dataSpace = dataSpace->Header()->nextClone) {
        if (dataSpace->Header()->running)
            Fail(kRunsErr);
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

// -- Types

static void FlatPane(KQRef&, Gexon& unit, ValueCell value) { value.PutWords(FlatWords(unit.GetCPTM())); }

template <bool kOldForm> static void PaneSignature(KQRef&, Gexon& unit, ValueCell value)
{
    OrThrow(ComputeTDCRC(unit.GetCPTM(), &value.As<uint32_t>(), kOldForm));
}

static void ReadProfileSettings(KQRef&, Gexon& unit, ValueCell value)
{
    value.As<GencodeProfileSettings>() = unit.m_profile ? unit.m_profile->settings : GencodeProfileSettings();
}

static void WriteProfileSettings(KQRef&, Gexon& unit, ValueCell value)
{
    if (!unit.m_profile)
        unit.m_profile = OrThrow(Component<IGeneratedCodeProfiler>::Get().CreateGexonData());
    unit.m_profile->settings = value.As<GencodeProfileSettings>();
}

template <int32_t kField> static void CodeGenField(KQRef&, Gexon& unit, ValueCell value) { value.As<uint8_t>() = uint8_t(unit.GetCodeGenField(kField)); }
static void ZeroByte(KQRef&, Gexon&, ValueCell value) { value.As<uint8_t>() = 0; }

// Accepted where the unit has no use for it.
static void OnlyForSubroutines(KQRef&, Gexon& unit, ValueCell)
{
    if (!(unit.m_persistFlags1 & kKQSubroutine))
        Fail(kNotInThisSystemErr);
}

std::span<const KQProperty> KQProperties()
{
    using Ref = KQRef&;
    using Unit = Gexon&;
    using Cell = ValueCell;
    static constexpr KQProperty kTable[] = {
        {500, [](Ref, Unit unit, Cell value) { value.PutText(std::string_view(unit.m_identity.GetDelimitedName())); }},
        {501, [](Ref, Unit unit, Cell value) { value.PutPath(unit.m_identity.GetPath()); }},
        {504, [](Ref ref, Unit, Cell value) { value.PutNumber(ref.reservation); },
         [](Ref ref, Unit, Cell value) { OrThrow(KQRefSetRefReservation(&ref, KQRefReservation(value.As<uint32_t>()))); }},
        {515, nullptr, OnlyForSubroutines},
        {516, nullptr, OnlyForSubroutines},
        {517, nullptr, OnlyForSubroutines},
        {526, [](Ref, Unit unit, Cell value) { value.PutNumber(PriorityOf(unit)); }},
        {537, [](Ref, Unit unit, Cell value) { value.PutNumber(uint32_t(unit.m_fpData.NumDCOs())); }},
        {540, [](Ref, Unit unit, Cell value) {
             const AlignedBlock* const code = unit.m_execution.codeBlock;
             value.PutNumber(code ? uint32_t(AlignedBlockSize(code)) : 0);
         }},
        {541, [](Ref, Unit unit, Cell value) { value.PutNumber(DataSize(unit)); }},
        {544, [](Ref, Unit unit, Cell value) { value.PutTexts(Neighbours<CallerListIter>(unit, NameOf)); }},
        {545, [](Ref, Unit unit, Cell value) { value.PutTexts(Neighbours<CalleeListIter>(unit, NameOf)); }},
        {546, [](Ref ref, Unit, Cell value) { value.PutNumber(uint32_t(reinterpret_cast<uintptr_t>(KQRefEffectiveDS(&ref, false)))); }},
        {547, [](Ref, Unit unit, Cell value) { value.PutNumber(uint32_t(unit.m_serverKQID.PublishedId())); }},
        {549, [](Ref, Unit, Cell value) { value.PutPath(nullptr); }},
        {554, [](Ref ref, Unit, Cell value) { value.PutNumber(ref.selfRef); }},
        {557, [](Ref ref, Unit unit, Cell value) { value.PutNumber(ExecStateOf(ref, unit)); }},
        {559, [](Ref, Unit unit, Cell value) { value.PutNumber(ExecSystemOf(unit)); }},
        {561, [](Ref, Unit unit, Cell value) { value.PutBool(unit.IsInLibrary()); }},
        {562, [](Ref, Unit unit, Cell value) { value.PutNumber(TypeOf(unit)); }},
        {565, [](Ref, Unit unit, Cell value) { PutConPaneData(unit.GetCPTM(), &value.As<uint8_t>()); }},
        {569, FlatPane},
        {576, [](Ref, Unit unit, Cell value) { PutGuid(GetKQSignature(&unit, 0), value); }},
        {597, [](Ref, Unit unit, Cell value) { value.PutBool(IsKeptInMemory(&unit)); },
         [](Ref, Unit unit, Cell value) { KeepInMemory(&unit, value.IsTrue()); }},
        {598, [](Ref, Unit unit, Cell value) { value.PutNumber((unit.m_persistFlags1 & kKQAnyTypedef).GetBits() >> 20); }},
        {599, [](Ref, Unit unit, Cell value) { value.PutNumber(unit.m_savedVersion); }},
        {614, PaneSignature<true>},
        {617, [](Ref, Unit unit, Cell value) { PutGuid(GetKQSignature(&unit, 1), value); }},
        {618, [](Ref, Unit unit, Cell value) { value.PutBool(unit.Kind() == kStandardKQ && unit.m_fpData.NumDCOs()); }},
        {623, OwningApplication},
        {637, [](Ref, Unit unit, Cell value) { value.PutVariant(unit.GetCPTM(), nullptr); }},
        {639, PaneSignature<false>},
        {640, [](Ref, Unit unit, Cell value) { value.PutPaths(Neighbours<CalleeListIter>(unit, PathOf)); }},
        {641, [](Ref, Unit unit, Cell value) { value.PutPaths(Neighbours<CallerListIter>(unit, PathOf)); }},
        {642, [](Ref, Unit, Cell value) { value.PutNumber(0); }},
        {645, [](Ref, Unit unit, Cell value) { unit.IsClone() ? value.PutText(std::string_view(unit.m_identity.GetDelimitedName())) : Fail(kArgErr); }},
        {648, [](Ref, Unit unit, Cell value) { value.As<uint16_t>() = !(unit.m_persistFlags1 & kKQSharedClones); }},
        {651, CodeGenField<0>},
        {652, CodeGenField<1>},
        {653, CodeGenField<2>},
        {654, CodeGenField<3>},
        {655, CodeGenField<4>},
        {657, ZeroByte},
        {658, ZeroByte},
        {660, CodeGenField<5>},
        {664, [](Ref, Unit unit, Cell value) { value.As<uint64_t>() = unit.m_docMods; }},
        {667, CodeGenField<6>},
        {677, [](Ref, Unit, Cell value) { value.PutNumber(0); }},
        {678, ReadProfileSettings, WriteProfileSettings},
        {679, [](Ref, Unit unit, Cell value) { PutProfileResults(unit, &value.As<UHandle>()); }},
        {681, [](Ref, Unit unit, Cell value) { value.PutBool(unit.m_identity.IsInPackedLibrary()); }},
    };
    static_assert(std::ranges::is_sorted(kTable, {}, &KQProperty::id));
    return kTable;
}
