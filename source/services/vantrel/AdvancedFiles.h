// Advanced files have a layout that the program determines: it declares channels, reserves space, and transfers raw values
// at positions that it chooses. Only these functions read, write and close such files. Asynchronous transfers aren't
// available on this platform.
#pragma once
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include "services/vantrel/FileRefs.h"
#include "services/vantrel/WaveformWriter.h"
#include "types/core/DSTM.h"

enum : int32_t { kVntOneScanAfterTheOther = 1 };  // one of the layouts

MgErr VNTAdvFileOpen(ConstPath path, OrNull<uint32_t*> refnum, int32_t operation, OrNull<uint32_t*> alwaysZero);
// Closes the file, and clears what a failed call has left. A null timeout means 10 seconds, a negative one no limit.
// moduleFlag is passed to the module.
MgErr VNTAdvFileClose(uint32_t refnum, OrNull<const double*> timeoutSeconds, Bool32 moduleFlag);

MgErr VNTSetChannelInfo(uint32_t refnum, OrNull<LStrHandle> group, OrNull<const void*> names, int32_t namesTypeIndex, OrNull<const DSTM*> map,
                        int32_t dataTypeIndex, uint32_t valuesPerChannel, int32_t layout);
// Returns kArgErr if the size is too large. moduleFlag is passed to the module.
MgErr VNTReserveFileSpace(uint32_t refnum, uint64_t valueCount, Bool32 moduleFlag, OrNull<const DSTM*> map, int32_t elementTypeIndex);

// These set the position of the next transfer of one channel. `mode` says where the position counts from: it is the module's
// number, except that 1 stands for the module's 2. Return kVntNothingErr if the channel doesn't exist.
MgErr VNTSetNextWritePos(uint32_t refnum, OrNull<const uint64_t*> position, int32_t mode, OrNull<LStrHandle> channel,
                         OrNull<LStrHandle> group);
MgErr VNTSetNextReadPos(uint32_t refnum, OrNull<const uint64_t*> position, int32_t mode, OrNull<LStrHandle> channel,
                        OrNull<LStrHandle> group);

// These transfer one-dimensional arrays of numbers, Booleans or times, and return kVntChannelTypeErr for other types.
// Without a count, reading returns as much as the module has ready. isEnd and count may be null. For an asynchronous file,
// writing returns kVntAsyncErr and reading kVntFailedErr. Reading returns kVntTooLargeErr or kArgErr if no array can be that
// large.
MgErr VNTAdvFileSyncWrite(uint32_t refnum, const void* numberArray, const DSTM* map, int32_t arrayTypeIndex);
MgErr VNTAdvFileSyncRead(uint32_t refnum, OrNull<void*> numberArray, OrNull<const DSTM*> map, int32_t arrayTypeIndex, OrNull<uint8_t*> isEnd,
                         OrNull<const uint64_t*> count);

MgErr VNTAdvFileAsyncWrite(uint32_t refnum);  // writes nothing; returns kVntNotAsyncErr
// These do nothing and return 0.
MgErr VNTConfigAsyncWriteOperations();
MgErr VNTConfigAsyncReadOperations();
MgErr VNTStartAsyncRead();
MgErr VNTStopAsyncRead();
MgErr VNTGetAsynchronousWriteStatus();
MgErr VNTGetAsynchronousReadStatus();
MgErr VNTAdvFileAsyncRead();

// Called by outside code. Makes an array of bytes with random contents, for `count` elements of eltSize bytes. An array that
// already has that size is left unchanged.
OUTSIDE_API extern "C" MgErr VNTGenerateRandomData(UHandle* array, int32_t count, int32_t eltSize);
