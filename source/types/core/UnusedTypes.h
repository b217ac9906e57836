// Lets go of the types that only a removed unit used. Called on the main loop's thread.
#pragma once

// Whether the removal of a unit does that. The start reads the setting.
inline constinit bool gGarbageCollectOnKQDispose = true;

void GarbageCollectDictionariesOnKQDispose();
// While many units go: once for all of them, at the end.
void DeferGarbageCollectDictionariesOnKQDispose(bool defer);
