/* The functions of "vantrel.out", the module that reads and writes streaming data files. This is C, so that a module can include it.

   Files and objects have numbers; -1 means none. Objects are the file itself, its groups and their channels. Each has a path, whose
   form the module determines. The file's buffer holds the objects that one call reads or writes. The functions throw a vntException
   on errors. Texts and tables that they return must be freed with VntMemFree. */
#pragma once
#include <stdint.h>

/* Numbers of a file and of an object in it; -1 for none. */
typedef int32_t VntFile;
typedef int32_t VntObject;
/* A VntDataType, or the engine's type code of another type of number. */
typedef int32_t VntStoredType;

enum VntObjectKind { kVntFileObject = 0, kVntGroup = 1, kVntChannel = 2 };

/* The types of values in channels and properties. Numbers have the engine's type codes. */
enum VntDataType {
    kVntNoData = 0,
    kVntInt32 = 3,
    kVntUInt8 = 5, /* also for Booleans in a channel */
    kVntFloat64 = 10,
    kVntString = 32,
    kVntBoolean = 33, /* only for properties */
    kVntTime = 68
};

/* kVntKeep keeps the buffer's data for later reads. kVntCommit saves them for good. kVntToDisk also flushes the file to the disk. */
enum VntFlushMode { kVntKeep = 0, kVntCommit = 1, kVntToDisk = 3 };
enum VntFilterMode { kVntThisPath = 0, kVntGroupNamed = 2, kVntChannelNamed = 3, kVntChannelsOfGroup = 4 };
enum VntReadMode { kVntReadObjects = 1, kVntReadPosition = 10, kVntReadAllChannels = 0x0F, kVntReadFirstChannel = 0x1F };
/* Enumerations are passed as numbers of this size, because their own size depends on the module's compiler. */
typedef int32_t VntObjectKindCode, VntFlushModeCode, VntFilterModeCode, VntReadModeCode;
enum VntDiskProperty { kVntCacheSize = 0, kVntGapSize = 1 };

/* All functions that a module must have: CALLED(name, arguments) if the engine calls them, else OTHER(name). */
#define VANTREL_ROUTINES(CALLED, OTHER) \
    OTHER(VntSetOS) \
    CALLED(VntSetAPIFlags, (int32_t flags)) \
    CALLED(VntOpenFilesGetCnt, (int32_t* count)) \
    CALLED(VntFileVersionGetById, (int32_t* version, VntFile file)) \
    OTHER(VntFileVersionGetA) \
    OTHER(VntFileOpenA) \
    CALLED(VntFileOpenExA, (const char* path, int32_t operation, int32_t flags, int32_t version, VntFile* file)) \
    CALLED(VntGetFilePathA, (char** text, VntFile file)) \
    CALLED(VntFileDefragmentA, (const char* path, const char* temporaryPath)) \
    OTHER(VntFileIsFragmented) \
    OTHER(VntFileFormatConvertA) \
    CALLED(VntFileClose, (VntFile file)) \
    CALLED(VntFileGetObjCnt, (int32_t* count, VntFile file)) \
    CALLED(VntFileGetObjPathA, (char** text, VntFile file, int32_t index)) \
    CALLED(VntFileGetObjIdFromPathA, (const char* path, VntFile file, VntObject* object)) \
    CALLED(VntFilePropGetIdByNameA, (const char* name, int32_t* property, VntFile file, VntObject object)) \
    OTHER(VntFileBufGetObjIdFromPathA) \
    CALLED(VntFileDiskPropSet, (int32_t which, uint32_t value, VntFile file)) \
    CALLED(VntFileDiskPropGet, (int32_t which, uint32_t* value, VntFile file)) \
    CALLED(VntFileBufIsTransactionPending, (VntFile file)) /* returns the answer */ \
    CALLED(VntFileBufFilterAddA, (const char* text, VntFilterModeCode mode, VntFile file)) \
    CALLED(VntFileBufFilterClear, (VntFile file)) \
    CALLED(VntFileBufIteratorSet, (int32_t zero, const char* groupPath, VntFile file)) \
    CALLED(VntFileBufIteratorGroupPathGet, (char** text, VntFile file)) \
    CALLED(VntFileBufIteratorGroupSetActiveStatus, (int32_t active, VntFile file)) \
    CALLED(VntFileBufRead, (VntReadModeCode mode, uint32_t* flags, VntFile file)) /* bit 0 of *flags: no more data */ \
    CALLED(VntFileBufReadMulti, (void** places, int32_t zero, uint64_t offset, uint32_t count, VntFile file)) \
    CALLED(VntFileBufClear, (VntFile file)) \
    CALLED(VntFileBufFlush, (VntFlushModeCode mode, VntFile file)) \
    OTHER(VntFileBufIsOutdated) \
    CALLED(VntSgmtRawSet, (VntStoredType type, uint32_t bytes, const void* data, VntFile file, int32_t isCopy)) \
    CALLED(VntFileBufGetObjCnt, (int32_t* count, VntFile file)) \
    CALLED(VntFileBufGetFirstObjId, (VntObject* object, VntFile file)) \
    CALLED(VntFileBufGetNextObjId, (int32_t* next, VntFile file, VntObject object)) \
    CALLED(VntFileBufGetObjPathA, (char** text, VntFile file, VntObject object)) \
    OTHER(VntFileBufSetObjPathA) \
    CALLED(VntFileBufHasPathUpdate, (VntFile file)) /* returns the answer */ \
    OTHER(VntFileBufListGroupNamesA) \
    OTHER(VntFileBufListChannelNamesA) \
    CALLED(VntFileBufErrorSet, (int32_t err, VntFile file)) \
    CALLED(VntFileBufErrorGet, (int32_t* err, VntFile file)) \
    OTHER(VntObjCreateA) \
    CALLED(VntObjCreateExA, (const char* path, VntObjectKindCode kind, VntFile file, VntObject* object)) \
    CALLED(VntObjCreateOrGetA, (const char* path, VntFile file, VntObject* object)) \
    CALLED(VntObjCreateOrGetExA, (const char* path, VntObjectKindCode kind, VntFile file, VntObject* object)) \
    CALLED(VntObjGetType, (int32_t* kind, VntFile file, VntObject object)) \
    CALLED(VntObjGetPropCnt, (int32_t* count, VntFile file, VntObject object)) \
    OTHER(VntObjGetIdxCnt) \
    CALLED(VntObjSetIdx, (VntStoredType type, int32_t minusOne, int32_t one, uint64_t values, uint32_t scanBytes, VntFile file, VntObject object)) \
    CALLED(VntObjRawSet, (VntStoredType type, uint32_t count, const void* values, VntFile file, VntObject object)) \
    OTHER(VntObjRawGetCnt) \
    CALLED(VntObjRawGetCntIM, (uint64_t* count, uint64_t offset, int32_t one, VntFile file, VntObject object, int32_t alsoOne)) \
    CALLED(VntObjRawMinBufSizeSet, (uint32_t value, VntFile file, VntObject object)) \
    CALLED(VntObjRawMinBufSizeGet, (uint32_t* value, VntFile file, VntObject object)) \
    CALLED(VntObjRawGetType, (int32_t* type, VntFile file, VntObject object)) \
    OTHER(VntObjRawGetIM) \
    OTHER(VntObjRawGetIM64) \
    CALLED(VntObjRawSetStringA, (VntStoredType type, uint32_t count, const char* const* texts, const uint32_t* lengths, VntFile file, VntObject object)) \
    OTHER(VntObjRawGetStringA) \
    CALLED(VntObjRawGetString64A, (char*** texts, uint32_t** lengths, uint64_t first, uint32_t* count, VntFile file, VntObject object, int32_t one)) /* *count: room for 64 bits, as some modules write them */ \
    OTHER(VntObjRawGetSize) \
    CALLED(VntObjRawGetCntAll, (uint64_t* count, VntFile file, VntObject object)) \
    OTHER(VntObjRawGetSizeAll) \
    CALLED(VntPropGetIdByNameA, (const char* name, int32_t* property, VntFile file, VntObject object)) \
    CALLED(VntPropGetInfoA, (char** name, int32_t* type, VntFile file, VntObject object, int32_t property)) \
    CALLED(VntPropGetA, (void* value, VntFile file, VntObject object, int32_t property)) /* for a string: its address */ \
    CALLED(VntPropSetA, (const char* name, VntStoredType type, const void* value, VntFile file, VntObject object)) \
    OTHER(VntCreateObjPathA) \
    CALLED(VntCreateObjPathEx, (char* path, const char* group, int32_t groupLength, const char* channel, int32_t channelLength)) \
    CALLED(VntGroupNameFromObjPathA, (char** text, const char* path)) \
    CALLED(VntChannelNameFromObjPathA, (char** text, const char* path)) \
    CALLED(VntMemFree, (void* memory)) \
    OTHER(VntFileBufDump) \
    OTHER(VntDbgDump) \
    OTHER(VntObjHasPathUpdate) \
    OTHER(VntScaleCreateLinear) \
    OTHER(VntScaleCreatePolynomial) \
    OTHER(VntScaleCreateThermocouple) \
    OTHER(VntScaleCreateRTD) \
    OTHER(VntScaleCreateTable) \
    OTHER(VntScaleCreateStrain) \
    OTHER(VntScaleCreateThermistor) \
    OTHER(VntScaleCreateReciprocal) \
    CALLED(VntIsFileAdv, (int32_t* isAdvanced, VntFile file)) \
    CALLED(VntAdvIsFileAsync, (int32_t* isAsync, VntFile file)) \
    CALLED(VntAdvReserveFileSize, (uint64_t bytes, int32_t flag, VntFile file)) \
    OTHER(VntAdvConfigAsyncWrite) \
    OTHER(VntAdvConfigAsyncRead) \
    OTHER(VntAdvGetTotalOverlaps) \
    OTHER(VntAdvSetAsyncReadTotalSize) \
    CALLED(VntAdvGetReadBufSize, (uint32_t* bytes, VntFile file)) \
    CALLED(VntAdvSetNextFilePos, (uint64_t position, int32_t positionMode, int32_t forWriting, VntFile file, VntObject object)) \
    CALLED(VntAdvWriteRawData, (const void* data, uint32_t bytes, int32_t zero, VntFile file)) \
    CALLED(VntAdvReadRawData, (void* data, uint32_t bytes, int32_t zero, VntFile file)) \
    OTHER(VntAdvWaitFreeBuffer) \
    OTHER(VntAdvRegisteAutoDelFunc) \
    OTHER(VntAdvStartAsyncRead) \
    OTHER(VntAdvIsAsyncReadInProcess) \
    OTHER(VntAdvGetPendingOpsNum) \
    OTHER(VntAdvGetFinishedOpsNum) \
    OTHER(VntAdvStopAsyncRead) \
    CALLED(VntAdvFileClose, (int32_t flag, int32_t milliseconds, VntFile file)) \
    OTHER(VntAdvFetchCompletedRead) \
    CALLED(VntAdvFlushBufedMetaData, (VntFlushModeCode mode, VntFile file)) \
    OTHER(VntAdvRecordBuf) \
    OTHER(VntAdvGetAsyncDataMode) \
    OTHER(VntAdvDecreaseConstBufRefNum) \
    OTHER(VntAdvGetConstCopiedBufPtr)
