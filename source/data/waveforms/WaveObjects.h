// Waveforms behind objects, for outside libraries: IWaveform is one, IWaves an array of them. Callers reach the operations by
// their place in the table, so the order stands. Results are codes of interface operations (core/ResultCodes.h).
//
// Samples are read and written where they lie: there is no copy, and no lock. A pointer to them stands until their number
// changes, and so does the object of an item until that of its collection does.
#pragma once
#include "core/Flags.h"
#include "core/IUnknown.h"
#include "core/times/Clock.h"
#include "platform/OutsideApi.h"
#include "types/core/descriptors/TDR.h"
#include "types/core/variants/DataPtr.h"
#include "types/kinds/measurement/TDMeasureData.h"

class IWaveform;

// What waveforms hold, as outside code numbers it.
enum WDType : int32_t {
    kWDNone = 0,
    kWDSameType = 1,  // as an argument: as the collection has it
    kWDFloat32 = 5,
    kWDFloat64 = 6,
    kWDInt8 = 7,
    kWDInt16 = 8,
    kWDDigitalWaveform = 10,
    kWDDigitalTable = 11,
};
WDType WDTypeFromTDR(const TDR& type);  // of a waveform or an array of them; kWDNone, reported: there is none

enum WDAccessModes : int32_t { kWDNoAccess = 0, kWDRead = 1, kWDWrite = 2, kWDResize = 0x1000 };
FLAGS(WDAccessModes)

struct WDBuffer {
    double interval;
    double startTime;  // in seconds
    WDAccessModes mode;
    int32_t count;     // with kWDResize, the one wanted
    WDType type;
    void* samples;
    int32_t sampleSize;
    int32_t errorCode;
    IWaveform* owner;
    int32_t version;
    uint8_t unused[8];
};
static_assert(sizeof(WDBuffer) == 56);

struct WDBuffer_v2 {
    ATime128 startTime;
    double interval;
    int32_t version;
    WDAccessModes mode;
    int32_t count;
    int32_t signals;  // of digital data; otherwise 1
    WDType type;
    void* samples;    // null: none
    int32_t zero;
    int32_t errorCode;
    IWaveform* owner;
    int32_t unused;
};
static_assert(sizeof(WDBuffer_v2) == 64);

class IWaveform : public IUnknown {
public:
    virtual int32_t AllocateSamples(int32_t count) = 0;  // and resets all else
    virtual int32_t AccessSamples(WDAccessModes mode, WDBuffer* bufferInOut) = 0;
    virtual int32_t UnaccessSamples(WDBuffer* accessedBuffer) = 0;  // takes over the times and the error
    virtual int32_t SetError(int32_t code, OrNull<const char*> text) = 0;
    virtual int32_t GetVersion(int32_t* version) = 0;
    // kBadArgumentResult: there is no such attribute.
    virtual int32_t HasAttribute(const char* name) = 0;
    virtual int32_t SetAttributeStr(const char* name, const char* value) = 0;
    virtual int32_t GetAttributeStr(const char* name, int32_t size, char* buffer) = 0;  // all of it or nothing
    virtual int32_t SetAttributeI32(const char* name, int32_t value) = 0;
    virtual int32_t GetAttributeI32(const char* name, OrNull<int32_t*> value) = 0;
    virtual int32_t SetAttributeF64(const char* name, double value) = 0;
    virtual int32_t GetAttributeF64(const char* name, OrNull<double*> value) = 0;
    virtual int32_t SetAttributeBool(const char* name, Bool32 value) = 0;
    virtual int32_t GetAttributeBool(const char* name, int32_t* value) = 0;
    virtual int32_t AllocateDigitalSamples(int32_t samples, int32_t signals, int32_t unused) = 0;
    virtual int32_t AccessSamples_v2(WDAccessModes mode, WDBuffer_v2* buffer) = 0;  // never resizes
    virtual int32_t UnaccessSamples_v2(WDBuffer_v2* accessedBuffer) = 0;
    // Elements by their type code. Without data only the count; what the attribute lacks becomes zero.
    virtual int32_t SetArrayAttribute(const char* name, NumberTypeCode typeCode, const void* data, int32_t count) = 0;
    // capacity: how many elements there is room for.
    virtual int32_t GetArrayAttribute(const char* name, NumberTypeCode typeCode, OrNull<void*> data, int32_t capacity, int32_t* count) = 0;

protected:
    ~IWaveform() = default;
};

// A single waveform can be seen as a collection, too, with these operations alone.
class ISomeWaves : public IUnknown {
public:
    virtual int32_t Count(int32_t* count) = 0;
    virtual int32_t Item(int32_t index, IWaveform** item) = 0;  // with a reference for the caller
    virtual int32_t Remove(int32_t index) = 0;
    virtual int32_t Allocate(WDType type, int32_t count, int32_t samplesOrKeep) = 0;  // -1: the samples stay
    virtual int32_t RemoveAll() = 0;
    virtual int32_t SetError(int32_t code, OrNull<const char*> text) = 0;

protected:
    ~ISomeWaves() = default;
};

class IWaves : public ISomeWaves {
public:
    // The first count waveforms, each in its buffer; the first failure ends it.
    virtual int32_t AccessSamples(WDAccessModes mode, int32_t count, WDBuffer* buffersInOut) = 0;
    virtual int32_t UnaccessSamples(int32_t count, WDBuffer* accessedBuffers) = 0;
    virtual int32_t AccessSamples_v2(WDAccessModes mode, int32_t count, WDBuffer_v2* buffers) = 0;  // never resizes
    virtual int32_t UnaccessSamples_v2(int32_t count, WDBuffer_v2* accessedBuffers) = 0;

protected:
    ~IWaves() = default;
};

// New ones with data of their own, of that flavor: an IWaveform or an IWaves.
int32_t NewWaveObject(IUnknown** object, MeasureDataFlavor flavor, bool isArray);
// For data that somebody else keeps; null: no memory. Of an array, the datum is its handle.
IWaveform* ViewWaveform(const TDR& waveformTD, void* datumToKeep);
OUTSIDE_API ISomeWaves* ViewAsWaves(const TDR& waveformTD, void* datumToKeep);

enum WaveTable : int32_t { kWaveformTable = 1, kWavesTable = 2, kOneWaveformTable = 3 };
const void* GetComVTable(WaveTable kind);  // null, reported, for any other

// The type and the datum of one of our own objects; null for others.
struct WaveObjectData {
    TDR type;
    void* datum = nullptr;
};
WaveObjectData DataOfWaveObject(OrNull<IUnknown*> object);

// Samples are resized with everything else as it is; kFailureErr: the array holds no waveforms of numbers.
[[nodiscard]] MgErr ResizeWaveformSamples(const TDR& waveformTD, void* datum, int32_t count);
[[nodiscard]] MgErr ResizeWaveformArray(const TDR& arrayTD, UHandle* array, int32_t count, int32_t samplesOrKeep);
