#include "services/vantrel/AdvancedFiles.h"
#include "core/JQExcept.h"
#include "core/RandomGen.h"
#include "core/memory/MemoryManager.h"
#include "services/vantrel/ArrayData.h"
#include "services/vantrel/CallFrame.h"
#include "services/vantrel/Names.h"
#include "types/core/TypeAt.h"
#include <algorithm>
#include <cstring>

// -- Opening and closing

MgErr VNTAdvFileOpen(ConstPath path, OrNull<uint32_t*> refnum, int32_t operation, OrNull<uint32_t*> alwaysZero)
{
    AwaitVantrelCloses();
    return CallVantrel([=] {
        constexpr int32_t kVersion = 4713, kOpenFlags = 0x1480, kCreateFlags = 0x1680;
        LoadVantrelLibrary();
        const std::string text = TextOfVantrelPath(path);
        int32_t file = 0;
        gVantrel.VntFileOpenExA(text.c_str(), operation, operation == kVntOpenExisting ? kOpenFlags : kCreateFlags, kVersion, &file);
        const uint32_t made = NewVantrelRefnum(file);
        if (refnum)
            *refnum = made;
        if (operation != kVntOpenExisting)
            CreateVantrelFileObject(file);
        if (alwaysZero)
            *alwaysZero = 0;
    });
}

static int32_t Milliseconds(OrNull<const double*> seconds)
{
    constexpr int32_t kUsual = 10000;
    if (!seconds)
        return kUsual;
    if (*seconds < 0)
        return -1;
    const double milliseconds = *seconds * 1000;
    return int32_t(milliseconds < UINT32_MAX ? uint32_t(milliseconds) : UINT32_MAX);
}

MgErr VNTAdvFileClose(uint32_t refnum, OrNull<const double*> timeoutSeconds, Bool32 moduleFlag)
{
    return CallVantrel([=] {
        const int32_t file = VantrelRefnumToFileId(refnum);
        if (!VantrelLibraryIsLoaded())
            return;
        MgErr stored = kNoErr;
        gVantrel.VntFileBufErrorGet(&stored, file);
        if (stored)
            gVantrel.VntFileBufClear(file);  // clears only the data that failed; earlier data that still wait to be written are complete
        if (gVantrel.VntFileBufIsTransactionPending(file))
            gVantrel.VntAdvFlushBufedMetaData(1, file);
        ResetVantrelFileBuffer(kNoErr, file);
        gVantrel.VntAdvFileClose(moduleFlag != 0, Milliseconds(timeoutSeconds), file);
        DisposeVantrelRefnum(refnum);
    });
}

// -- Layout

MgErr VNTSetChannelInfo(uint32_t refnum, OrNull<LStrHandle> group, OrNull<const void*> names, int32_t namesTypeIndex, OrNull<const DSTM*> map,
                        int32_t dataTypeIndex, uint32_t valuesPerChannel, int32_t layout)
{
    return CallVantrelFile(refnum, FileBuffer::kKeepsResult, [=](int32_t file) {
        const TDR& type = TypeAt(map, dataTypeIndex);
        const std::string groupName = VantrelName(group);
        const std::vector<std::string> channels = ListVantrelNames(names, TypeAt(map, namesTypeIndex));
        const uint32_t scanBytes = layout == kVntOneScanAfterTheOther ? channels.size() * type.DataSize() : 0;
        EnsureVantrelGroup(groupName, file);
        int32_t object = -1;
        for (uint32_t i = 0; i < channels.size(); i++) {
            const std::string path = MakeVantrelObjPathWithDefaults(groupName, channels[i].empty() ? MakeVantrelDefaultName(i) : channels[i]);
            gVantrel.VntObjCreateExA(path.c_str(), kVntChannel, file, &object);
            gVantrel.VntObjSetIdx(type.GetTypeCode() & ~kTCWithAttribute, -1, 1, valuesPerChannel, scanBytes, file, object);
        }
    });
}

MgErr VNTReserveFileSpace(uint32_t refnum, uint64_t valueCount, Bool32 moduleFlag, OrNull<const DSTM*> map, int32_t elementTypeIndex)
{
    return CallVantrelFile(refnum, FileBuffer::kKeepsResult, [=](int32_t file) {
        uint64_t bytes;
        if (__builtin_mul_overflow(valueCount, uint64_t(TypeAt(map, elementTypeIndex).DataSize()), &bytes))
            throw vntException(kArgErr);
        gVantrel.VntAdvReserveFileSize(bytes, moduleFlag == 0, file);
    });
}

static MgErr SetVantrelNextFilePosition(uint32_t refnum, OrNull<const uint64_t*> position, int32_t mode, OrNull<LStrHandle> channel,
                                        OrNull<LStrHandle> group, bool forWriting)
{
    return CallVantrelFile(refnum, forWriting ? FileBuffer::kEndsWriting : FileBuffer::kEndsReading, [=](int32_t file) {
        uint32_t flags = 0;
        int32_t count = 0, object = -1;
        gVantrel.VntFileBufIteratorSet(0, nullptr, file);
        gVantrel.VntFileBufFilterClear(file);
        gVantrel.VntFileBufFilterAddA(MakeVantrelObjPathWithDefaults(VantrelName(group), VantrelName(channel)).c_str(), kVntThisPath, file);
        gVantrel.VntFileBufRead(kVntReadPosition, &flags, file);
        gVantrel.VntFileBufGetObjCnt(&count, file);
        if (count != 1)
            throw vntException(kVntNothingErr);
        gVantrel.VntFileBufGetFirstObjId(&object, file);
        gVantrel.VntAdvSetNextFilePos(position ? *position : 0, mode == 1 ? 2 : mode, forWriting, file, object);
    });
}

MgErr VNTSetNextWritePos(uint32_t refnum, OrNull<const uint64_t*> position, int32_t mode, OrNull<LStrHandle> channel,
                         OrNull<LStrHandle> group)
{
    return SetVantrelNextFilePosition(refnum, position, mode, channel, group, true);
}
MgErr VNTSetNextReadPos(uint32_t refnum, OrNull<const uint64_t*> position, int32_t mode, OrNull<LStrHandle> channel, OrNull<LStrHandle> group)
{
    return SetVantrelNextFilePosition(refnum, position, mode, channel, group, false);
}

// -- Raw values

static bool IsAsync(int32_t file)
{
    int32_t isAsync = 1;
    gVantrel.VntAdvIsFileAsync(&isAsync, file);
    return isAsync;
}

// Returns 0 for elements that contain handles: their addresses would be written to files, and read from there.
static uint32_t RawSize(const TDR& element)
{
    if (!element.IsNumeric() && !element.IsBool() && !element.IsTimestamp())
        throw vntException(kVntChannelTypeErr);
    return element.DataSize();
}

MgErr VNTAdvFileSyncWrite(uint32_t refnum, const void* numberArray, const DSTM* map, int32_t arrayTypeIndex)
{
    return CallVantrelFile(refnum, FileBuffer::kEndsWriting, [=](int32_t file) {
        if (IsAsync(file))
            throw vntException(kVntAsyncErr);
        gVantrel.VntAdvFlushBufedMetaData(0, file);
        const VantrelInput input(TypeAt(map, arrayTypeIndex), numberArray, kMaxDimensions);
        const uint32_t size = RawSize(input.Element());
        if (input.Count())
            gVantrel.VntAdvWriteRawData(input.At(0), input.Count() * size, 0, file);
    });
}

// Returns the number of elements that can be read, at most `count`.
static uint32_t CountReady(OrNull<const uint64_t*> count, uint32_t size, int32_t file)
{
    if (count && *count > UINT32_MAX)
        throw vntException(kVntTooLargeErr);
    uint32_t ready = 0;
    gVantrel.VntAdvGetReadBufSize(&ready, file);
    const uint64_t wanted = size ? std::min<uint64_t>(count ? *count : UINT64_MAX, ready / size) : 0;
    if (!size || (count && *count * size > UINT32_MAX) || wanted * size == UINT32_MAX)
        throw vntException(kArgErr);
    return uint32_t(wanted);
}

MgErr VNTAdvFileSyncRead(uint32_t refnum, OrNull<void*> numberArray, OrNull<const DSTM*> map, int32_t arrayTypeIndex, OrNull<uint8_t*> isEnd,
                         OrNull<const uint64_t*> count)
{
    bool hasEnded = false;
    const MgErr err = CallVantrelFile(refnum, FileBuffer::kEndsReading, [&](int32_t file) {
        if (!numberArray)
            return;
        if (IsAsync(file))
            throw vntException(kVntFailedErr);
        const TDRArray type(TypeAt(map, arrayTypeIndex));
        if (type.GetNumDims() != 1)
            throw vntException(kVntDimensionsErr);
        const uint32_t size = RawSize(type.GetEltTD()), ready = CountReady(count, size, file);
        if (void* const first = ResizeVantrelOutput(numberArray, type, ready))
            gVantrel.VntAdvReadRawData(first, ready * size, 0, file);
        uint32_t left = 0;
        gVantrel.VntAdvGetReadBufSize(&left, file);
        hasEnded = left < size || !ready;
    });
    if (isEnd)
        *isEnd = err || hasEnded;
    return err;
}

// -- Asynchronous transfers

MgErr VNTAdvFileAsyncWrite(uint32_t refnum)
{
    return CallVantrelFile(refnum, FileBuffer::kEndsWriting, [](int32_t file) {
        if (!IsAsync(file))
            throw vntException(kVntNotAsyncErr);
    });
}

static MgErr DoNothing()
{
    return CallVantrel([] {});
}
MgErr VNTConfigAsyncWriteOperations() { return DoNothing(); }
MgErr VNTConfigAsyncReadOperations() { return DoNothing(); }
MgErr VNTStartAsyncRead() { return DoNothing(); }
MgErr VNTStopAsyncRead() { return DoNothing(); }
MgErr VNTGetAsynchronousWriteStatus() { return DoNothing(); }
MgErr VNTGetAsynchronousReadStatus() { return DoNothing(); }
MgErr VNTAdvFileAsyncRead() { return DoNothing(); }

// -- Random data

static void FillRandomly(uint8_t* data, uint32_t size)
{
    for (uint32_t i = 0; i < size; i += sizeof(uint32_t)) {
        double number;
        RandomGen(&number);
        const auto word = uint32_t(number * 0x1p32);
        std::memcpy(data + i, &word, std::min<uint32_t>(sizeof word, size - i));
    }
}

MgErr VNTGenerateRandomData(UHandle* array, int32_t count, int32_t eltSize)
{
    const int64_t total = int64_t(count) * eltSize + int64_t(sizeof count);
    if (!array || count < 0 || eltSize < 0 || total > UINT32_MAX)
        return kArgErr;
    if (*array && !DSCheckHandle(*array)) {
        if (DSGetHandleSize(*array) == total)
            return kNoErr;
        if (const MgErr err = DSDisposeHandle(*array))
            return err;
    }
    *array = DSNewHandle(uint32_t(total));
    if (!*array)
        return kMemErr;
    std::memcpy(**array, &count, sizeof count);
    FillRandomly(**array + sizeof count, uint32_t(total) - sizeof count);
    return kNoErr;
}
