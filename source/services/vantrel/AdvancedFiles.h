// Files that a program lays out itself: it declares channels, reserves room, and moves raw values at the place that it chose.
// They are read, written and closed by these calls only. This target has no asynchronous transfers.
#pragma once
#include "files/paths/PathRef.h"
#include "types/core/DSTM.h"

enum : int32_t { kVntOneScanAfterTheOther = 1 };  // of the layouts

MgErr VNTAdvFileOpen(ConstPath path, OrNull<uint32_t*> refnum, int32_t operation, OrNull<uint32_t*> alwaysZero);
// Clears what a failed call has left. Seconds; none is 10, and a negative time is without limit.
MgErr VNTAdvFileClose(uint32_t refnum, OrNull<const double*> timeout, int32_t flag);

MgErr VNTSetChannelInfo(uint32_t refnum, LStrHandle group, const void* names, int32_t namesType, const DSTM* map, int32_t dataType,
                        uint32_t valuesPerChannel, int32_t layout);
MgErr VNTReserveFileSpace(uint32_t refnum, uint64_t values, int32_t flag, const DSTM* map, int32_t elementType);  // kArgErr: too much

// Of one channel. kVntNothingErr: there is no such one
MgErr VNTSetNextWritePos(uint32_t refnum, OrNull<const uint64_t*> position, int32_t mode, LStrHandle channel, LStrHandle group);
MgErr VNTSetNextReadPos(uint32_t refnum, OrNull<const uint64_t*> position, int32_t mode, LStrHandle channel, LStrHandle group);

// Arrays of numbers, Booleans and times. Without a count, as much as the module has ready; isEnd and count may lack.
// kVntChannelTypeErr, kVntAsyncErr; kVntFailedErr: the same when reading; kVntTooLargeErr, kArgErr: no array is so large
MgErr VNTAdvFileSyncWrite(uint32_t refnum, const void* array, const DSTM* map, int32_t arrayType);
MgErr VNTAdvFileSyncRead(uint32_t refnum, OrNull<void*> array, OrNull<const DSTM*> map, int32_t arrayType, OrNull<uint8_t*> isEnd,
    OrNull<const uint64_t*> count);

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
extern "C" MgErr VNTGenerateRandomData(OrNull<UHandle*> array, int32_t count, int32_t eltSize);
