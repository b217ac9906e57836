// Releases the types that only removed units used. Call these functions on the thread of the main loop.
#pragma once

// Whether removing a unit releases unused types. Start-up reads the setting.
inline constinit bool gGarbageCollectOnKQDispose = true;

void GarbageCollectDictionariesOnKQDispose();
// While many units are being removed, call with true before and false afterwards: the types are then released once,
// at the end.
void DeferGarbageCollectDictionariesOnKQDispose(bool defer);
