// Waveforms wrapped in objects for outside libraries: IWaveform is one waveform, IWaves an array of waveforms.
// Callers call the functions by their position in the table, so the order must not change. Results are codes of
// interface operations (core/ResultCodes.h).
//
// Samples are accessed directly: they are neither copied nor locked. A pointer to samples is valid until their number
// changes. An item of a collection is valid until the number of items changes.
#pragma once
#include "core/Flags.h"
#include "core/IUnknown.h"
#include "core/times/Clock.h"
#include "platform/OutsideApi.h"
#include "types/core/descriptors/TDR.h"
#include "types/core/variants/DataPtr.h"
#include "types/kinds/measurement/TDMeasureData.h"

class IWaveform;

// Types of waveform data, with the numbers that outside code uses.
enum WDType : int32_t {
    kWDNone = 0,
    kWDSameType = 1,  // as an argument: the type that the collection has
    kWDFloat32 = 5,
    kWDFloat64 = 6,
    kWDInt8 = 7,
    kWDInt16 = 8,
    kWDDigitalWaveform = 10,
    kWDDigitalTable = 11,
};
WDType WDTypeFromTDR(const TDR& type);  // type of a waveform or of an array of waveforms; otherwise reports the error and returns kWDNone

enum WDAccessModes : int32_t { kWDNoAccess = 0, kWDRead = 1, kWDWrite = 2, kWDResize = 0x1000 };
FLAGS(WDAccessModes)

struct WDBuffer {
    double interval;
    double startTime;  // in seconds
    WDAccessModes mode;
    int32_t count;     // with kWDResize: the requested number of samples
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
    int32_t signals;  // for digital data; otherwise 1
    WDType type;
    void* samples;    // null if there are no samples
    int32_t zero;
    int32_t errorCode;
    IWaveform* owner;
    int32_t unused;
};
static_assert(sizeof(WDBuffer_v2) == 64);

class IWaveform : public IUnknown {
public:
    virtual int32_t AllocateSamples(int32_t count) = 0;  // also resets everything else
    virtual int32_t AccessSamples(WDAccessModes mode, WDBuffer* bufferInOut) = 0;
    virtual int32_t UnaccessSamples(WDBuffer* accessedBuffer) = 0;  // stores the times and the error from the buffer
    virtual int32_t SetError(int32_t code, OrNull<const char*> text) = 0;
    virtual int32_t GetVersion(int32_t* version) = 0;
    // These functions return kBadArgumentResult if the attribute doesn't exist.
    virtual int32_t HasAttribute(const char* name) = 0;
    virtual int32_t SetAttributeStr(const char* name, const char* value) = 0;
    virtual int32_t GetAttributeStr(const char* name, int32_t size, char* buffer) = 0;  // writes nothing if the buffer is too small
    virtual int32_t SetAttributeI32(const char* name, int32_t value) = 0;
    virtual int32_t GetAttributeI32(const char* name, OrNull<int32_t*> value) = 0;
    virtual int32_t SetAttributeF64(const char* name, double value) = 0;
    virtual int32_t GetAttributeF64(const char* name, OrNull<double*> value) = 0;
    virtual int32_t SetAttributeBool(const char* name, Bool32 value) = 0;
    virtual int32_t GetAttributeBool(const char* name, int32_t* value) = 0;
    virtual int32_t AllocateDigitalSamples(int32_t samples, int32_t signals, int32_t unused) = 0;
    virtual int32_t AccessSamples_v2(WDAccessModes mode, WDBuffer_v2* buffer) = 0;  // never resizes
    virtual int32_t UnaccessSamples_v2(WDBuffer_v2* accessedBuffer) = 0;
    // Array attributes. typeCode is the type of the elements.
    virtual int32_t SetArrayAttribute(const char* name, NumberTypeCode typeCode, const void* data, int32_t count) = 0;
    // Copies the elements to data, which has room for capacity elements; the rest of data is filled with zero. If data is
    // null, only gives the number of elements.
    virtual int32_t GetArrayAttribute(const char* name, NumberTypeCode typeCode, OrNull<void*> data, int32_t capacity, int32_t* count) = 0;

protected:
    ~IWaveform() = default;
};

// A list of waveforms. A single waveform can also be used through this interface.
class ISomeWaves : public IUnknown {
public:
    virtual int32_t Count(int32_t* count) = 0;
    virtual int32_t Item(int32_t index, IWaveform** item) = 0;  // adds a reference for the caller
    virtual int32_t Remove(int32_t index) = 0;
    virtual int32_t Allocate(WDType type, int32_t count, int32_t samplesOrKeep) = 0;  // samplesOrKeep -1: keeps the samples
    virtual int32_t RemoveAll() = 0;
    virtual int32_t SetError(int32_t code, OrNull<const char*> text) = 0;

protected:
    ~ISomeWaves() = default;
};

class IWaves : public ISomeWaves {
public:
    // Accesses the first count waveforms, each with its own buffer. Stops at the first error.
    virtual int32_t AccessSamples(WDAccessModes mode, int32_t count, WDBuffer* buffersInOut) = 0;
    virtual int32_t UnaccessSamples(int32_t count, WDBuffer* accessedBuffers) = 0;
    virtual int32_t AccessSamples_v2(WDAccessModes mode, int32_t count, WDBuffer_v2* buffers) = 0;  // never resizes
    virtual int32_t UnaccessSamples_v2(int32_t count, WDBuffer_v2* accessedBuffers) = 0;

protected:
    ~IWaves() = default;
};

// Creates an IWaveform, or an IWaves if isArray is set, with new data of the given flavor.
int32_t NewWaveObject(IUnknown** object, MeasureDataFlavor flavor, bool isArray);
// Create an object that refers to existing data. Return null if memory is exhausted. For an array, datumToKeep is its
// handle.
IWaveform* ViewWaveform(const TDR& waveformTD, void* datumToKeep);
CPP_API ISomeWaves* ViewAsWaves(const TDR& waveformTD, void* datumToKeep);

enum WaveTable : int32_t { kWaveformTable = 1, kWavesTable = 2, kOneWaveformTable = 3 };
const void* GetComVTable(WaveTable kind);  // returns null and reports the error for an invalid kind

// The type and datum behind one of the engine's own objects; null for other objects.
struct WaveObjectData {
    TDR type;
    void* datum = nullptr;
};
WaveObjectData DataOfWaveObject(OrNull<IUnknown*> object);

// Change the number of samples or waveforms, and keep everything else. Return kFailureErr if the array doesn't hold
// waveforms of numbers.
[[nodiscard]] MgErr ResizeWaveformSamples(const TDR& waveformTD, void* datum, int32_t count);
[[nodiscard]] MgErr ResizeWaveformArray(const TDR& arrayTD, UHandle* array, int32_t count, int32_t samplesOrKeep);
