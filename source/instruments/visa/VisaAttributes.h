// Attributes of instruments and events, texts for statuses, and locks that keep out other programs of the site.
#pragma once
#include "instruments/visa/VisaLibrary.h"
#include "objects/RefObject.h"
#include "services/errors/ErrorClusters.h"

extern "C" {

int32_t VisaSetAttribute(RefObject* refnum, uint32_t attribute, uint32_t value, OrNull<const DSTM*> map, int32_t typeIndex);
// typeCode tells what `value` points to: a string handle, a byte for a Boolean, or a number of that width.
int32_t VisaGetAttribute(RefObject* refnum, uint32_t attribute, void* value, TDTypeCode typeCode, OrNull<const DSTM*> map,
                         int32_t typeIndex);
int32_t VisaStatusDesc(OrNull<RefObject*> refnum, OrNull<const ErrorIOClust*> error, OrNull<LStrHandle*> text, OrNull<const DSTM*> map,
                       int32_t typeIndex);

// Programs that pass the same key share a shared lock; without a key the library makes one. *accessKey, which may be null, gets the
// key; it becomes null after an error.
int32_t VisaLock(RefObject* refnum, uint32_t timeoutMs, uint32_t lockType, OrNull<LStrHandle> requestedKey, OrNull<LStrHandle*> accessKey,
                 OrNull<const DSTM*> map, int32_t typeIndex);
int32_t VisaUnlock(RefObject* refnum, OrNull<const DSTM*> map, int32_t typeIndex);

}
