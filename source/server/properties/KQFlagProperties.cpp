// Properties of units that are bits of their flag words.
#include "config/KQDocMods.h"
#include "exec/dataspace/DataSpace.h"
#include "headless/interfaces/IEditor.h"
#include "server/properties/KQPropertyTable.h"
#include <algorithm>

enum FlagWord { kSaved1 = 1, kSaved2 = 2, kRunTime = 3, kState = 7 };  // as KQFlagSet numbers them

struct KQFlagProperty {
    template <int kWord>
    constexpr KQFlagProperty(uint32_t property, KQFlagSet<kWord> bits, bool changes = false)
        : id(property), word(kWord), mask(bits.m_bits), canChange(changes)
    {
    }

    uint32_t id;
    int word;
    uint32_t mask;
    bool canChange;
};

static constexpr KQFlagProperty kFlagProperties[] = {
    {518, kKQDebugCapable},
    {521, kKQProperty521},
    {522, kKQProperty522, true},
    {523, kKQProperty523, true},
    {524, kKQRunsWhenOpened},
    {525, kKQAnyReentrant},
    {550, kKQDebugRecords},
    {551, kKQDebugFlag2},
    {555, kKQSuspendOnCall},
    {577, kKQEmbedded},
    {600, kKQProperty600, true},
    {611, kKQProperty611, true},
    {612, kKQSystem, true},
    {619, kKQProperty619},
    {620, kKQProperty620},
    {621, kKQAfterProbesOn, true},
    {643, kKQPreallocates, true},
    {644, kKQProperty644, true},
    {646, kKQClone},
    {680, kKQProperty680, true},
};
static_assert(std::ranges::is_sorted(kFlagProperties, {}, &KQFlagProperty::id));

static const KQFlagProperty* Find(uint32_t id)
{
    const auto found = std::ranges::lower_bound(kFlagProperties, id, {}, &KQFlagProperty::id);
    return found != std::end(kFlagProperties) && found->id == id ? found : nullptr;
}

static uint32_t WordOf(const Gexon* unit, int word)
{
    switch (word) {
    case kSaved1: return unit->m_persistFlags1.GetBits();
    case kSaved2: return unit->m_persistFlags2.GetBits();
    case kRunTime: return unit->m_flags3.GetBits();
    default: return unit->m_instrState.GetBits();
    }
}

static void SetWord(Gexon* unit, int word, uint32_t bits)
{
    switch (word) {
    case kSaved1: unit->m_persistFlags1 = KQPersistFlags1(bits); break;
    case kSaved2: unit->m_persistFlags2 = KQPersistFlags2(bits); break;
    case kRunTime: unit->m_flags3 = KQFlags3(bits); break;
    default: unit->m_instrState = KQInstrState(bits);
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
    const bool areProbes = property->word == kState;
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
