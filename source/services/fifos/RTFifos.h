// First-in-first-out buffers of a fixed number of slots, through which programs pass values without allocating memory. Those of
// one name are one, and everybody who opens it must want the same slots. Any thread.
//
// Each transfer passes two words, a time-out and a status on to the library that buffers (FifoLibrary.h); its errors are the answer.
#pragma once
#include "components/Forward.h"
#include "core/times/Clock.h"
#include "text/strings/LString.h"
#include "types/core/descriptors/TDR.h"
#include <functional>

struct DSHeader;

constexpr MgErr kFifoDeletedErr = -2200, kOtherFifoShapeErr = -2201, kNoSuchFifoErr = -2202, kNoFifoNameErr = -2203, kOtherFifoKindErr = -2204,
                kBadFifoRefErr = -2206, kOtherFifoOptionsErr = -2211;

struct FifoShape {
    uint32_t dataKind;       // the creator's; who opens it has to have the same
    int32_t depth;           // slots, from 1
    int32_t eltsPerSlot;  // from 1
    int32_t eltSize;  // from 1
    int32_t arrayOffset;     // of the first element in an array's handle; 0: the elements come alone
    int32_t samples;         // of each waveform, beside its start and step, which eltSize counts
    int32_t sampleSize;      // 0: the elements are no waveforms
    uint16_t options[2];     // the library's
};

MgErr RTFIFOSysInit();
struct FifoOpening {
    bool mayCreate = false, timestamped = false, cleansUp = false;  // the last: it goes when the run ends
};
MgErr RTFIFOCreateFromTD(const TDR& type, const FifoShape& shape, OrNull<LStrHandle> name, FifoOpening how, uint8_t* created, uint32_t* refnum);
// dataKind: any number of the creator's. Whoever opens the FIFO later has to give the same.
// options: two words that the library reads.
// slotCount: from 1.
MgErr RTFIFOCreate(DSHeader* header, int32_t typeIndex, int32_t slotCount, int32_t countPerSlot, int32_t sampleCount, OrNull<LStrHandle*> name,
                   uint32_t dataKind, int32_t eltSize, int32_t sampleSizeOrNone, int32_t arrayOffsetOrNone, uint8_t mayCreate, uint8_t* created,
                   uint32_t* refnum, OrNull<const uint16_t*> options);
MgErr RTFIFODelete(const uint32_t* refnum, Bool32 all, Bool32 removesCleanup);
MgErr RTFIFOReset(void* libraryData);
MgErr RTFIFOUnreserve(void* libraryData);

MgErr RTFIFOWrite(const uint32_t* refnum, const void* data, OrNull<ATime128*> time, OrNull<uint8_t*> status, int32_t libraryTimeout,
                  OrNull<uint32_t*> libraryWord, OrNull<void*> libraryData);
MgErr RTFIFORead(const uint32_t* refnum, void* data, OrNull<ATime128*> time, OrNull<uint8_t*> status, int32_t libraryTimeout,
                 OrNull<uint32_t*> libraryWord, OrNull<void*> libraryData);
MgErr RTFIFOWriteArray(const uint32_t* refnum, OrNull<UHandle> array, OrNull<ATime128*> time, OrNull<uint8_t*> status, int32_t libraryTimeout,
                       OrNull<uint32_t*> libraryWord, OrNull<void*> libraryData);
MgErr RTFIFOReadArray(const uint32_t* refnum, UHandle* array, OrNull<ATime128*> time, OrNull<uint8_t*> status, int32_t libraryTimeout,
                      OrNull<uint32_t*> libraryWord, OrNull<void*> libraryData);
MgErr RTFIFOWriteWaveform(const uint32_t* refnum, const void* waveform, OrNull<ATime128*> time, OrNull<uint8_t*> status, int32_t libraryTimeout,
                          OrNull<uint32_t*> libraryWord, OrNull<void*> libraryData);
MgErr RTFIFOReadWaveform(const uint32_t* refnum, void* waveform, OrNull<ATime128*> time, OrNull<uint8_t*> status, int32_t libraryTimeout,
                         OrNull<uint32_t*> libraryWord, OrNull<void*> libraryData);

// For whoever moves values to the FIFO or from there by himself: the library's buffer behind the refnum (FifoLibrary.h), which
// is there while the call lasts. kBadFifoRefErr
[[nodiscard]] MgErr WithFifoInstance(uint32_t refnum, const std::function<MgErr(struct CNBFIFOInstance*)>& use);

int32_t IsFIFORefNum(OrNull<JQContext*> context, int32_t refnum, int32_t unused);
