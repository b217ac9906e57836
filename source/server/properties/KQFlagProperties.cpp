// Properties of units that are bits of their flag words.
#include "config/KQDocMods.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "headless/interfaces/IEditor.h"
#include "server/properties/KQPropertyTable.h"

static KQPersistFlags1& WordOf(Gexon& unit, KQPersistFlags1) { return unit.m_persistFlags1; }
static KQPersistFlags2& WordOf(Gexon& unit, KQPersistFlags2) { return unit.m_persistFlags2; }
static KQFlags3& WordOf(Gexon& unit, KQFlags3) { return unit.m_flags3; }
static uint32_t& WordOf(Gexon& unit, uint32_t) { return unit.m_instrState; }

template <auto kBits> static void Read(KQRef&, Gexon& unit, ValueCell value) { value.PutBool(bool(WordOf(unit, kBits) & kBits)); }

// False: it was so before.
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

// Execution looks after probes only where it is told to look.
static void WriteAfterProbes(KQRef&, Gexon& unit, ValueCell value)
{
    constexpr MgErr kNotDebugCapableErr = 1076;
    if (value.IsTrue() != bool(unit.m_instrState & kKQAfterProbesOn) && !unit.CheckTargetSupport())
        OrThrow(kNotDebugCapableErr);
    if (Change<uint32_t(kKQAfterProbesOn)>(unit, value.IsTrue()))
        for (DataSpace* dataSpace = unit.m_execution.dataBlock; dataSpace; dataSpace = dataSpace->Header()->nextClone)
            DSRecalcNeedsDebugCheck(dataSpace->Header());
}

std::span<const KQProperty> KQFlagProperties()
{
    static constexpr KQProperty kTable[] = {
        {518, "Can be debugged", GetBoolTD, Read<uint32_t(0x200)>, kElsewhere},
        {521, "Flag 521", GetBoolTD, Read<KQPersistFlags1(0x400)>, kElsewhere},
        {522, "Handles errors itself", GetBoolTD, Read<KQPersistFlags1(0x8000)>, Write<KQPersistFlags1(0x8000)>},
        {523, "Flag 523", GetBoolTD, Read<KQPersistFlags1(0x40)>, Write<KQPersistFlags1(0x40)>},
        {524, "Runs when opened", GetBoolTD, Read<KQPersistFlags1(0x4000)>, kElsewhere},
        {525, "Reentrant", GetBoolTD, Read<KQPersistFlags1(0x1000020)>, kElsewhere},
        {550, "Records for the debugger", GetBoolTD, Read<uint32_t(0x20)>, kNoService},
        {551, "Debug flag 2", GetBoolTD, Read<uint32_t(0x8000)>, kNoService},
        {555, "Suspends when called", GetBoolTD, Read<KQPersistFlags1(0x1000)>, kElsewhere},
        {577, "Embedded", GetBoolTD, Read<KQPersistFlags2(0x10000000)>, kElsewhere},
        {600, "Flag 600", GetBoolTD, Read<KQPersistFlags2(0x2)>, Write<KQPersistFlags2(0x2)>},
        {611, "Flag 611", GetBoolTD, Read<KQPersistFlags2(0x80000000)>, Write<KQPersistFlags2(0x80000000)>},
        {612, "System unit", GetBoolTD, Read<KQPersistFlags2(0x4)>, Write<KQPersistFlags2(0x4)>},
        {619, "Flag 619", GetBoolTD, Read<KQFlags3(0x2000000)>, kElsewhere},
        {620, "Flag 620", GetBoolTD, Read<KQFlags3(0x4000000)>, kElsewhere},
        {621, "Probes after nodes", GetBoolTD, Read<uint32_t(kKQAfterProbesOn)>, WriteAfterProbes},
        {643, "Clones made beforehand", GetBoolTD, Read<KQPersistFlags1(0x4000000)>, Write<KQPersistFlags1(0x4000000)>},
        {644, "Flag 644", GetBoolTD, Read<KQPersistFlags2(0x4000000)>, Write<KQPersistFlags2(0x4000000)>},
        {646, "Clone", GetBoolTD, Read<KQFlags3(0x40000)>, kNowhere},
        {680, "Flag 680", GetBoolTD, Read<KQPersistFlags2(0x400)>, Write<KQPersistFlags2(0x400)>},
    };
    static_assert(std::ranges::is_sorted(kTable, {}, &KQProperty::number));
    return kTable;
}
