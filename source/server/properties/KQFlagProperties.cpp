// Properties of units that are bits of their flag words.
#include "components/IEditor.h"
#include "components/IProbeRuntime.h"
#include "config/KQDocMods.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "server/properties/KQPropertyTable.h"
#include "units/KQDataSpace.h"

static KQPersistFlags1& WordOf(Gexon& unit, KQPersistFlags1) { return unit.m_persistFlags1; }
static KQPersistFlags2& WordOf(Gexon& unit, KQPersistFlags2) { return unit.m_persistFlags2; }
static KQFlags3& WordOf(Gexon& unit, KQFlags3) { return unit.m_flags3; }
static KQInstrState& WordOf(Gexon& unit, KQInstrState) { return unit.m_instrState; }

template <auto kBits> static void Read(KQRef&, Gexon& unit, ValueCell value) { value.PutBool(bool(WordOf(unit, kBits) & kBits)); }

// Sets or clears the bits. Returns false if nothing changed.
template <auto kBits> static bool Change(Gexon& unit, bool on)
{
    auto& word = WordOf(unit, kBits);
    const auto bits = on ? word | kBits : word & ~kBits;
    return std::exchange(word, bits) != bits;
}

template <auto kBits> static void Write(KQRef&, Gexon& unit, ValueCell value)
{
    if (Change<kBits>(unit, value.IsTrue()))
        Component<IEditor>::Get().KQDocMod(&unit, dmKQAttributeChgMask, 0);
}

template <auto kBits> static void WritePanelFlag(KQRef& ref, Gexon& unit, ValueCell value)
{
    Write<kBits>(ref, unit, value);
    UpdatePanelFlags(&unit);
}

// Switches the keeping of wire values on or off for the unit and its clones.
static MgErr KeepWires(const Gexon& unit, bool on)
{
    IProbeRuntime& probes = Component<IProbeRuntime>::Get();
    MgErr err = kNoErr;
    for (DataSpace* each = unit.m_execution.dataBlock; each && !err; each = each->Header()->nextClone) {
        Gexon& instance = *each->Header()->unit;
        (void)Change<kKQAfterProbesOn>(instance, on);
        if (on)
            err = MgErr(probes.EnableAfterProbes(&instance));
        else
            probes.DisposeAfterProbeFields(each);
    }
    return err;
}

static void WriteAfterProbes(KQRef&, Gexon& unit, ValueCell value)
{
    if (value.IsTrue() != bool(unit.m_instrState & kKQAfterProbesOn) && !unit.CheckTargetSupport())
        OrThrow(kNotDebugCapableErr);
    if (!Change<kKQAfterProbesOn>(unit, value.IsTrue()))
        return;
    if (const MgErr err = KeepWires(unit, value.IsTrue())) {
        (void)KeepWires(unit, false);  // otherwise clients would take the wires kept so far for all wires
        OrThrow(err);
    }
}

std::span<const KQProperty> KQFlagProperties()
{
    static constexpr KQProperty kTable[] = {
        {518, "Can be debugged", GetBoolTD, Read<kKQDebugCapable>, kElsewhere},
        {521, "Flag 521", GetBoolTD, Read<kKQProperty521>, kElsewhere},
        {522, "Shows its panel when called", GetBoolTD, Read<kKQShowsPanelWhenCalled>, WritePanelFlag<kKQShowsPanelWhenCalled>},
        {523, "Closes its panel after a call", GetBoolTD, Read<kKQClosesPanelAfterCall>, WritePanelFlag<kKQClosesPanelAfterCall>},
        {524, "Runs when opened", GetBoolTD, Read<kKQRunsWhenOpened>, kElsewhere},
        {525, "Reentrant", GetBoolTD, Read<kKQAnyReentrant>, kElsewhere},
        {550, "Records for the debugger", GetBoolTD, Read<kKQDebugRecords>, kNoService},
        {551, "Debug flag 2", GetBoolTD, Read<kKQDebugFlag2>, kNoService},
        {555, "Suspends when called", GetBoolTD, Read<kKQSuspendOnCall>, kElsewhere},
        {577, "Embedded", GetBoolTD, Read<kKQEmbedded>, kElsewhere},
        {600, "Flag 600", GetBoolTD, Read<kKQProperty600>, Write<kKQProperty600>},
        {611, "Flag 611", GetBoolTD, Read<kKQProperty611>, Write<kKQProperty611>},
        {612, "System unit", GetBoolTD, Read<kKQSystem>, Write<kKQSystem>},
        {613, "Shows its panel only while it is called", GetBoolTD, kNoService, WritePanelFlag<kKQShowsPanelWhenCalled | kKQClosesPanelAfterCall>},
        {619, "Flag 619", GetBoolTD, Read<kKQProperty619>, kElsewhere},
        {620, "Flag 620", GetBoolTD, Read<kKQProperty620>, kElsewhere},
        {621, "Probes after nodes", GetBoolTD, Read<kKQAfterProbesOn>, WriteAfterProbes},
        {643, "Clones made beforehand", GetBoolTD, Read<kKQPreallocates>, Write<kKQPreallocates>},
        {644, "Flag 644", GetBoolTD, Read<kKQProperty644>, Write<kKQProperty644>},
        {646, "Clone", GetBoolTD, Read<kKQClone>, kNowhere},
        {680, "Flag 680", GetBoolTD, Read<kKQProperty680>, Write<kKQProperty680>},
    };
    static_assert(std::ranges::is_sorted(kTable, {}, &KQProperty::number));
    return kTable;
}
