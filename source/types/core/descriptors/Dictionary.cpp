#include "types/core/descriptors/Dictionary.h"
#include "types/core/saved/FlatTypeCache.h"
#include "types/core/descriptors/TDAttributes.h"
#include "types/core/TDHooks.h"
#include "types/core/descriptors/TDValueAttributes.h"
#include <algorithm>
#include <vector>

// Returns the dictionary, which is created on first use. Each type that is read calls this several times, so it avoids the
// acquiring load that guards a static object.
template <class Element> static Dictionary<Element>& TheDictionary(const char* name)
{
    static constinit std::atomic<Dictionary<Element>*> known = nullptr;
    if (Dictionary<Element>* const dictionary = LoadFirst(known)) [[likely]]
        return *dictionary;
    static Dictionary<Element>& made = *new Dictionary<Element>(name);
    known.store(&made, std::memory_order_release);
    return made;
}

Dictionary<TDImp>& GTDDictionary() { return TheDictionary<TDImp>("TD"); }
Dictionary<TDNameImp>& GNameDictionary() { return TheDictionary<TDNameImp>("Name"); }
Dictionary<TDTypedefImp>& GTypedefDictionary() { return TheDictionary<TDTypedefImp>("Typedef"); }
Dictionary<TDEnumImp>& GEnumDictionary() { return TheDictionary<TDEnumImp>("Enum"); }
Dictionary<TDUnitsImp>& GUnitsDictionary() { return TheDictionary<TDUnitsImp>("Unit"); }

static std::vector<ITDDictionary*> gDictionaries;

void RegisterDictionary(ITDDictionary* dictionaryToKeep) { gDictionaries.push_back(dictionaryToKeep); }

static void TellListener(bool collecting)
{
    if (gGarbageCollectingListener)
        gGarbageCollectingListener(collecting);
}

// Runs one garbage collection of all dictionaries. Returns true if it removed any entry.
static bool CollectOnce()
{
    bool any = false;
    for (ITDDictionary* dictionary : gDictionaries) {
        uint32_t before = dictionary->GetHashTableEntries();
        dictionary->DoGarbageCollection();
        any |= dictionary->GetHashTableEntries() < before;
    }
    return any;
}

void GarbageCollectDictionaries()
{
    TellListener(true);
    while (CollectOnce()) {
    }
    TellListener(false);
}

void EmptyDictionaries()
{
    FlattenedTypeCache::Clear();
    std::ranges::for_each(gDictionaries, &ITDDictionary::EmptyHashTable);
    gDictionaries.clear();
}

// The descriptor itself is never stored, because it belongs to its builder. The dictionary
// stores an immutable copy whose members and attributes are shared.
TDImpPtr TDImp::CheckIn() const
{
    if (TDImpPtr stored = GTDDictionary().Find(*this))
        return stored;
    TDImpPtr instance = NewInstance();
    if (!instance)
        return nullptr;
    MemberCheckIn(instance);
    if (instance && GTDDictionary().CheckIn(instance))
        throw std::bad_alloc();  // not null: many kinds may lack an element, and null would be taken for that
    return instance;
}
