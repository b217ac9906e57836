// Properties of units that are bits of their flag words.
#include "config/KQDocMods.h"
#include "exec/dataspace/DataSpace.h"
#include "headless/interfaces/IEditor.h"
#include "server/properties/KQPropertyTable.h"
#include <algorithm>

enum class FlagWord { kSaved1, kSaved2, kRunTime, kState };

struct KQFlagProperty {
    uint32_t id;
    FlagWord word;
    uint32_t mask;
    bool canChange = false;
};

static constexpr KQFlagProperty kFlagProperties[] = {
    {518, FlagWord::kState, 0x200},
    {521, FlagWord::kSaved1, 0x400},
    {522, FlagWord::kSaved1, 0x8000, true},
    {523, FlagWord::kSaved1, 0x40, true},
    {524, FlagWord::kSaved1, 0x4000},
    {525, FlagWord::kSaved1, 0x1000020},
    {550, FlagWord::kState, 0x20},
    {551, FlagWord::kState, 0x8000},
    {555, FlagWord::kSaved1, 0x1000},
    {577, FlagWord::kSaved2, 0x10000000},
    {600, FlagWord::kSaved2, 0x2, true},
    {611, FlagWord::kSaved2, 0x80000000, true},
    {612, FlagWord::kSaved2, 0x4, true},
    {619, FlagWord::kRunTime, 0x2000000},
    {620, FlagWord::kRunTime, 0x4000000},
    {621, FlagWord::kState, kKQAfterProbesOn, true},
    {643, FlagWord::kSaved1, 0x4000000, true},
    {644, FlagWord::kSaved2, 0x4000000, true},
    {646, FlagWord::kRunTime, 0x40000},
    {680, FlagWord::kSaved2, 0x400, true},
};
static_assert(std::ranges::is_sorted(kFlagProperties, {}, &KQFlagProperty::id));

static const KQFlagProperty* Find(uint32_t id)
{
    const auto found = std::ranges::lower_bound(kFlagProperties, id, {}, &KQFlagProperty::id);
    return found != std::end(kFlagProperties) && found->id == id ? found : nullptr;
}

static uint32_t WordOf(const Gexon* unit, FlagWord word)
{
    switch (word) {
    case FlagWord::kSaved1: return unit->m_persistFlags1.GetBits();
    case FlagWord::kSaved2: return unit->m_persistFlags2.GetBits();
    case FlagWord::kRunTime: return unit->m_flags3.GetBits();
    default: return unit->m_instrState;
    }
}

static void SetWord(Gexon* unit, FlagWord word, uint32_t bits)
{
    switch (word) {
    case FlagWord::kSaved1: unit->m_persistFlags1 = KQPersistFlags1(bits); break;
    case FlagWord::kSaved2: unit->m_persistFlags2 = KQPersistFlags2(bits); break;
    case FlagWord::kRunTime: unit->m_flags3 = KQFlags3(bits); break;
    default: unit->m_instrState = bits;
    }
}

bool ReadKQFlag(const Gexon* unit, uint32_t id, bool* value)
{
    const KQFlagProperty* const property = Find(id);
    if (property)
        *value = WordOf(unit, property->word) & property->mask;
    return property;
}

// Execution looks after probes only where it is told to look.
static void CheckProbesAgain(Gexon* unit)
{
    for (DataSpace* dataSpace = unit->m_execution.dataBlock; dataSpace; dataSpace = dataSpace->Header()->nextClone)
        DSRecalcNeedsDebugCheck(dataSpace->Header());
}

bool WriteKQFlag(Gexon* unit, uint32_t id, bool value, MgErr* err)
{
    constexpr MgErr kNotDebugCapableErr = 1076;
    const KQFlagProperty* const property = Find(id);
    if (!property || !property->canChange)
        return false;
    *err = kNoErr;
    const uint32_t old = WordOf(unit, property->word);
    const uint32_t bits = value ? old | property->mask : old & ~property->mask;
    if (bits == old)
        return true;
    const bool areProbes = property->word == FlagWord::kState;
    if (areProbes && !unit->CheckTargetSupport()) {
        *err = kNotDebugCapableErr;
        return true;
    }
    SetWord(unit, property->word, bits);
    if (areProbes)
        CheckProbesAgain(unit);
    else
        Component<IEditor>::Get().KQDocMod(unit, dmKQAttributeChgMask, 0);
    return true;
}
