// Files that a program lays out itself: it declares channels, reserves room, and moves raw values at the place that it chose.
// They are read, written and closed by these calls only. This target has no asynchronous transfers.
#pragma once
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include "services/vantrel/FileRefs.h"
#include "services/vantrel/WaveformWriter.h"
#include "types/core/DSTM.h"

enum : int32_t { kVntOneScanAfterTheOther = 1 };  // of the layouts

MgErr VNTAdvFileOpen(ConstPath path, OrNull<uint32_t*> refnum, int32_t operation, OrNull<uint32_t*> alwaysZero);
// Clears what a failed call has left. Seconds; none is 10, and a negative time is without limit.
MgErr VNTAdvFileClose(uint32_t refnum, OrNull<const double*> timeoutSeconds, Bool32 moduleFlag);  // null: 10 seconds; below 0: for ever. moduleFlag: only the module knows what it means

MgErr VNTSetChannelInfo(uint32_t refnum, OrNull<LStrHandle> group, OrNull<const void*> names, int32_t namesTypeIndex, OrNull<const DSTM*> map,
                        int32_t dataTypeIndex, uint32_t valuesPerChannel, int32_t layout);
MgErr VNTReserveFileSpace(uint32_t refnum, uint64_t valueCount, Bool32 moduleFlag, OrNull<const DSTM*> map, int32_t elementTypeIndex);  // kArgErr: too much. moduleFlag: only the module knows what it means

// Of one channel. kVntNothingErr: there is no such one
// mode: from where a position counts, as the module has it; 1 means its 2.
MgErr VNTSetNextWritePos(uint32_t refnum, OrNull<const uint64_t*> position, int32_t mode, OrNull<LStrHandle> channel,
                         OrNull<LStrHandle> group);
MgErr VNTSetNextReadPos(uint32_t refnum, OrNull<const uint64_t*> position, int32_t mode, OrNull<LStrHandle> channel,
                        OrNull<LStrHandle> group);

// Arrays of numbers, Booleans and times. Without a count, as much as the module has ready; isEnd and count may lack.
// kVntChannelTypeErr, kVntAsyncErr; kVntFailedErr: the same when reading; kVntTooLargeErr, kArgErr: no array is so large
MgErr VNTAdvFileSyncWrite(uint32_t refnum, const void* numberArray, const DSTM* map, int32_t arrayTypeIndex);
MgErr VNTAdvFileSyncRead(uint32_t refnum, OrNull<void*> numberArray, OrNull<const DSTM*> map, int32_t arrayTypeIndex, OrNull<uint8_t*> isEnd,
                         OrNull<const uint64_t*> count);  // numberArray: of one dimension

MgErr VNTAdvFileAsyncWrite(uint32_t refnum);  // kVntNotAsyncErr; nothing is written
// These answer 0, and do nothing.
MgErr VNTConfigAsyncWriteOperations();
MgErr VNTConfigAsyncReadOperations();
MgErr VNTStartAsyncRead();
MgErr VNTStopAsyncRead();
MgErr VNTGetAsynchronousWriteStatus();
MgErr VNTGetAsynchronousReadStatus();
MgErr VNTAdvFileAsyncRead();

// For outside code: an array of bytes for so many elements, with random contents. One of that size stays as it is.
OUTSIDE_API extern "C" MgErr VNTGenerateRandomData(UHandle* array, int32_t count, int32_t eltSize);
