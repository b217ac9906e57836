// Real-time FIFOs: first-in-first-out buffers of a fixed number of slots, through which programs pass values without
// allocating memory. Programs that open the same name share one FIFO, and must all ask for the same slots. Any thread may
// call.
//
// Each transfer passes two words, a time-out and a status to the library that does the buffering (FifoLibrary.h), and
// returns the library's errors.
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
    uint32_t dataKind;       // any number that the creator chooses; later openings must pass the same
    int32_t depth;           // number of slots, from 1
    int32_t eltsPerSlot;  // from 1
    int32_t eltSize;  // from 1
    int32_t arrayOffset;     // offset of the first element in an array's handle; 0 if the elements aren't in an array
    int32_t samples;         // in each waveform, not counting its start and step, which eltSize includes
    int32_t sampleSize;      // 0 if the elements aren't waveforms
    uint16_t options[2];     // two words that the library interprets
};

MgErr RTFIFOSysInit();
struct FifoOpening {
    bool mayCreate = false, timestamped = false, cleansUp = false;  // cleansUp: the FIFO is deleted when the run ends
};
MgErr RTFIFOCreateFromTD(const TDR& type, const FifoShape& shape, OrNull<LStrHandle> name, FifoOpening how, uint8_t* created, uint32_t* refnum);
// Creates or opens a FIFO. `dataKind` is any number that the creator chooses; later openings must pass the same. `options`
// are two words that the library interprets. `slotCount` is at least 1.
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

// Gives direct access to the library's buffer (FifoLibrary.h) of a refnum, for callers that move values themselves. The
// buffer exists only during the call. Returns kBadFifoRefErr if the refnum doesn't exist.
[[nodiscard]] MgErr WithFifoInstance(uint32_t refnum, const std::function<MgErr(struct CNBFIFOInstance*)>& use);

int32_t IsFIFORefNum(OrNull<JQContext*> context, int32_t refnum, int32_t unused);
