#include "types/core/UnusedTypes.h"
#include "types/core/descriptors/Dictionary.h"
#include <utility>

static bool gGarbageCollectPending, gDeferGarbageCollectDictionaries;

void GarbageCollectDictionariesOnKQDispose()
{
    if (!gGarbageCollectOnKQDispose)
        return;
    gGarbageCollectPending = gDeferGarbageCollectDictionaries;
    if (!gGarbageCollectPending)
        GarbageCollectDictionaries();
}

void DeferGarbageCollectDictionariesOnKQDispose(bool defer)
{
    gDeferGarbageCollectDictionaries = defer;
    if (!defer && std::exchange(gGarbageCollectPending, false))
        GarbageCollectDictionariesOnKQDispose();
}
