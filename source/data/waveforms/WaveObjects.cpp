/*
 * Presents waveform data in memory as reference-counted objects with tables of functions. Each
 * object is a small record of a type, a pointer to the datum and its ownership; its calls find the
 * fields through FieldOf and read or change the datum in place. A caller allocates samples, gets a
 * buffer that points into them, and hands the buffer back to store the times and the error code.
 * Collections make a waveform object for an element when asked. DataOfWaveObject recognises these
 * objects by their tables and gives back type and datum.
 */
#include "data/waveforms/WaveObjects.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "core/ResultCodes.h"
#include "data/waveforms/MeasureClasses.h"
#include "text/strings/StringUtils.h"
#include "types/core/variants/DataPtr.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDString.h"
#include <algorithm>

constexpr int32_t kWaveVersion = 4;

#define BROKEN_RULE() DBG_REPORT(kDWarnInternal, "")

// The types

WDType WDTypeFromTDR(const TDR& type)
{
    constexpr uint8_t kTypes[] = {0, 0, 8, 6, 0, 5, 0, 11, 10, 0, 12, 13, 14, 15, 7, 9, 18, 19, 20, 16, 17};  // by flavor
    const int16_t flavor = TDRMeasureData(type.IsArray() ? TDRArrayBase(type).GetEltTD() : type).GetFlavor();
    // A negative flavor becomes huge as size_t, so it fails the range check like any flavor past
    // the end of the table, and gives kWDNone.
    const WDType found = size_t(flavor) < std::size(kTypes) ? WDType(kTypes[flavor]) : kWDNone;
    if (!found)
        BROKEN_RULE();
    return found;
}

static bool IsDigital(WDType type) { return type == kWDDigitalWaveform || type == kWDDigitalTable; }
static bool HasAnalogSamples(WDType type) { return type > kWDFloat32 && !IsDigital(type); }
// The header is the start time, interval, error and attributes. A digital table counts as having
// none.
static bool HasHeader(WDType type) { return HasAnalogSamples(type) || type == kWDDigitalWaveform; }

// Returns null if there is no such field.
static JQDataPtr FieldOf(const TDR& type, OrNull<void*> datum, uint32_t field)
{
    // Measurement data is seen through the cluster that describes its layout, while a plain
    // cluster serves as it is. So this also reaches nested fields: field 0 of the error field is
    // its status, and field 1 its code.
    const TDRCluster cluster(type.IsMDT() ? TDR(TDRMeasureData(type).GetMDTElement()) : type);
    if (field >= cluster.GetNumElts())
        return {};
    return {cluster.GetEltTD(field), cluster.GetEltDataPtr(field, datum)};
}

// Sizes

static MgErr ResizeVector(const TDR& type, void* array, int32_t count)
{
    if (type.IsArrayInterface()) {
        DBG_REPORT(kDWarnInternal, "Resize : array interface not handled");
        return kFailureErr;
    }
    if (TDRNumDims(type) != 1 || count < 0) {
        BROKEN_RULE();
        return kArgErr;
    }
    return DataPtr(static_cast<UHandle*>(array), type).SetNumElts(count);
}

MgErr ResizeWaveformSamples(const TDR& waveformTD, void* datum, int32_t count)
{
    const JQDataPtr samples = FieldOf(waveformTD, datum, kSamples);
    return ResizeVector(samples.GetTD(), samples.GetData(), count);
}

MgErr ResizeWaveformArray(const TDR& arrayTD, UHandle* array, int32_t count, int32_t samplesOrKeep)
{
    const TDR element = TDRArrayBase(arrayTD).GetEltTD();
    MgErr err = ResizeVector(arrayTD, array, count);
    if (err || samplesOrKeep < 0)
        return err;
    // The element type matters only when samples must be sized. With a negative samplesOrKeep,
    // arrays of digital waveforms can be resized too.
    if (count && !element.IsAnalogWaveform())
        return kFailureErr;
    for (int32_t i = 0; i < count && !err; i++)
        err = ResizeWaveformSamples(element, GetEltPtr(arrayTD, *array, &i), samplesOrKeep);
    return err;
}

namespace {

// The record behind every object. Compiled code that makes such objects itself relies on its layout.
template <class Self, class Interface> class WaveRecord : public Interface {
public:
    // A view leaves the datum to its real owner, an owner disposes of it with the last reference,
    // and a temporary lives on the stack and never deletes itself.
    enum Ownership : int32_t { kView = 2, kTemporary = 3, kOwner = 4 };

    WaveRecord(const TDR& type, void* datum, Ownership ownership)
        : m_type(type), m_datum(datum), m_ownership(ownership), m_waveType(type ? WDTypeFromTDR(type) : kWDNone)
    {
        // The size fits only with four-byte pointers, and an added field breaks the build here
        // instead of changing the layout unnoticed.
        static_assert(sizeof *this == 24);
    }

    int32_t QueryInterface(const _GUID&, void**) override { return kFailedResult; }
    // Unlike in other objects, these functions return the count from before the call.
    uint32_t AddRef() override { return m_refCount++; }
    uint32_t Release() override
    {
        // A temporary isn't on the heap, so it must not reach the delete below. Only its scope
        // ends it.
        if (m_ownership == kTemporary) {
            DBG_REPORT(kDWarn, "Too many releases called.");
            return m_refCount--;
        }
        const uint32_t before = m_refCount--;
        if (m_refCount)
            return before;
        if (m_ownership == kOwner) {
            m_type.DeflateDatum(m_datum, true);
            DSDisposePtr(m_datum);
        }
        // Deleted as Self, the complete type, so that its own destructor runs even if the
        // interface has no virtual one. `before` is a local copy, as m_refCount is gone by then.
        // With two references, the calls return 2 and then 1, and the second one deletes.
        delete static_cast<Self*>(this);
        return before;
    }

    WaveObjectData Data() const { return {m_type, m_datum}; }

protected:
    int32_t m_refCount = 1;
    TDR m_type;
    void* m_datum;
    Ownership m_ownership;
    WDType m_waveType;
};

class Waveform final : public WaveRecord<Waveform, IWaveform> {
public:
    using WaveRecord::WaveRecord;

    int32_t AllocateSamples(int32_t count) override
    {
        // A successful allocation also resets times, error and attributes, so callers must set
        // these afterwards.
        const MgErr err = ResizeWaveformSamples(m_type, m_datum, count);
        return MgErrToHResult(err ? err : ResetHeader());
    }
    int32_t AccessSamples(WDAccessModes mode, WDBuffer* bufferInOut) override;
    int32_t UnaccessSamples(WDBuffer* accessedBuffer) override;
    int32_t SetError(int32_t code, OrNull<const char*>) override
    {
        // Only negative codes set the status: -5 stores status 1 and code -5, while 5 stores
        // status 0 and code 5. The text is ignored.
        const JQDataPtr error = Field(kError), status = FieldOf(error.GetTD(), error.GetData(), 0);
        if (!status.GetData())
            return kFailedResult;
        *static_cast<uint8_t*>(status.GetData()) = code < 0;
        *ErrorCode() = code;
        return 0;
    }
    int32_t GetVersion(int32_t* version) override { return *version = kWaveVersion, 0; }
    int32_t AllocateDigitalSamples(int32_t samples, int32_t signals, int32_t unused) override;
    int32_t AccessSamples_v2(WDAccessModes mode, WDBuffer_v2* buffer) override;
    int32_t UnaccessSamples_v2(WDBuffer_v2* accessedBuffer) override;

    int32_t HasAttribute(const char* name) override
    {
        return GetAttribute(name, nullptr, TDR()) ? kBadArgumentResult : 0;
    }
    int32_t SetAttributeStr(const char* name, const char* value) override
    {
        AutoDSHandle<LStrHandle> text;
        const MgErr err = LStrFromPtr(text.Slot(), StrLen(value), value);
        return MgErrToHResult(err ? err : SetAttribute(name, text.Slot(), GetStringTD()));
    }
    int32_t GetAttributeStr(const char* name, int32_t size, char* buffer) override;
    int32_t SetAttributeI32(const char* name, int32_t value) override { return MgErrToHResult(SetAttribute(name, &value, GetiL())); }
    int32_t GetAttributeI32(const char* name, OrNull<int32_t*> value) override { return GetNumber(name, value, GetiL()); }
    int32_t SetAttributeF64(const char* name, double value) override { return MgErrToHResult(SetAttribute(name, &value, GetfD())); }
    int32_t GetAttributeF64(const char* name, OrNull<double*> value) override { return GetNumber(name, value, GetfD()); }
    int32_t SetAttributeBool(const char* name, Bool32 value) override
    {
        // A comparison and not a cast, since the low byte of 256 is 0 although the value is true.
        const uint8_t truth = value != 0;
        return MgErrToHResult(SetAttribute(name, &truth, GetBoolTD()));
    }
    int32_t GetAttributeBool(const char* name, int32_t* value) override
    {
        // Starts as false, so that a missing attribute leaves *value at 0 besides the error
        // result.
        uint8_t truth = 0;
        const int32_t result = GetNumber(name, &truth, GetBoolTD());
        *value = truth != 0;
        return result;
    }
    int32_t SetArrayAttribute(const char* name, NumberTypeCode typeCode, const void* data, int32_t count) override;
    int32_t GetArrayAttribute(const char* name, NumberTypeCode typeCode, OrNull<void*> data, int32_t capacity, int32_t* count) override;

private:
    JQDataPtr Field(uint32_t field) const { return FieldOf(m_type, m_datum, field); }
    JQDataPtr DigitalData() const  // two dimensions: samples and signals
    {
        // A digital waveform keeps a digital table in its samples field, and the table's field 1
        // is the array. For a digital table, the datum is that table itself.
        const JQDataPtr table = m_waveType == kWDDigitalTable ? JQDataPtr(m_type, m_datum) : Field(kSamples);
        return FieldOf(table.GetTD(), table.GetData(), 1);
    }
    int32_t* ErrorCode() const
    {
        const JQDataPtr error = Field(kError);
        return static_cast<int32_t*>(FieldOf(error.GetTD(), error.GetData(), 1).GetData());
    }
    void SetTimes(const ATime128& start, double interval)
    {
        Field(kStartTime).SetDatumFromTimestamp(start);
        Field(kInterval).SetDatumFromDouble(interval);
    }
    MgErr ResetHeader()
    {
        if (!HasHeader(m_waveType))
            return kNoErr;
        SetTimes(ATime128(), 1.0);
        const JQDataPtr error = Field(kError), attributes = Field(kAttributes);
        const MgErr err = error.GetTD().ResetToDefaultData(error.GetData());
        return err ? err : attributes.GetTD().ResetToDefaultData(attributes.GetData());
    }

    // Gives the address of the field that holds the variant pointer. A null result means that the
    // type has no such field; a null pointer in the field means that there are no attributes yet.
    JqVariant** Attributes() const { return HasHeader(m_waveType) ? static_cast<JqVariant**>(Field(kAttributes).GetData()) : nullptr; }
    MgErr SetAttribute(const char* name, const void* value, const TDR& type)
    {
        JqVariant** const attributes = Attributes();
        return !attributes ? kArgErr : CodeOf([=] { return JqVariantSetAttributeByName(attributes, name, value, type); });
    }
    // Without a type, this only returns whether the attribute exists.
    MgErr GetAttribute(const char* name, OrNull<void*> value, const TDR& type) const
    {
        JqVariant** const attributes = Attributes();
        return CodeOf([=]() -> MgErr {
            if (!attributes)
                return kArgErr;
            if (!*attributes || !(*attributes)->HasAttributeNamed(name))
                return kNoAttributeErr;
            return type ? (*attributes)->GetAttribute(name, value, type) : kNoErr;
        });
    }
    int32_t GetNumber(const char* name, OrNull<void*> value, const TDR& type) const { return MgErrToHResult(GetAttribute(name, value, type)); }

    template <class Buffer> bool MayTakeBack(const Buffer* buffer) const
    {
        // A null owner is accepted, because Waves clears it: its buffers come from temporary
        // waveforms that are gone when the buffers return.
        if (buffer && (!buffer->owner || buffer->owner == this))
            return true;
        BROKEN_RULE();
        return false;
    }
};

int32_t Waveform::AccessSamples(WDAccessModes mode, WDBuffer* bufferInOut)
{
    if (!bufferInOut) {
        BROKEN_RULE();
        return kFailedResult;
    }
    if (m_waveType != kWDFloat64 && m_waveType != kWDInt16)
        return kFailedResult;
    // The requested count is read from the buffer here, before the assignment below overwrites it.
    // Without kWDResize, the incoming contents don't matter.
    if (mode & kWDResize)
        if (const MgErr err = ResizeWaveformSamples(m_type, m_datum, bufferInOut->count))
            return MgErrToHResult(err);
    // Nothing is copied: the buffer points into the array itself, so a later resize can make its
    // pointer invalid.
    const JQDataPtr samples = Field(kSamples);
    const int32_t count = samples.NumElts(), first = 0;
    *bufferInOut = {.interval = Field(kInterval).GetDatumAsDouble(),
               .startTime = Field(kStartTime).GetDatumAsDouble(),
               .mode = mode & ~kWDResize,
               .count = count,
               .type = m_waveType,
               .samples = count ? GetEltPtr(samples.GetTD(), *static_cast<UHandle*>(samples.GetData()), &first) : nullptr,
               .sampleSize = 8,
               .errorCode = *ErrorCode(),
               .owner = this,
               .version = kWaveVersion,
               .unused = {}};
    return 0;
}

int32_t Waveform::UnaccessSamples(WDBuffer* accessedBuffer)
{
    if (!MayTakeBack(accessedBuffer))
        return kFailedResult;
    if (m_waveType != kWDFloat64 && m_waveType != kWDInt16 && m_waveType != kWDDigitalWaveform)
        return 0;
    // Samples were changed in place, so only times and error are written back. The start time
    // passes through a double here; AccessSamples_v2 and UnaccessSamples_v2 pass the timestamp
    // itself.
    SetTimes(ATime128(accessedBuffer->startTime), accessedBuffer->interval);
    return SetError(accessedBuffer->errorCode, nullptr);
}

// Unlike AccessSamples, this never resizes: the count is output only, and kWDResize has no effect
// beyond being returned in the mode. Samples must be allocated before.
int32_t Waveform::AccessSamples_v2(WDAccessModes mode, WDBuffer_v2* buffer)
{
    if (!buffer) {
        BROKEN_RULE();
        return kFailedResult;
    }
    *buffer = {.startTime = {}, .interval = 1.0, .version = kWaveVersion, .mode = mode, .count = 0, .signals = 0, .type = m_waveType,
               .samples = nullptr, .zero = 0, .errorCode = 0, .owner = this, .unused = 0};
    // The buffer already holds empty defaults here, so a caller sees zero samples even when this
    // fails.
    if (!IsDigital(m_waveType) && !HasAnalogSamples(m_waveType))
        return kFailedResult;
    // A digital table skips this and keeps the default start time and the interval 1.0.
    if (HasHeader(m_waveType)) {
        Field(kStartTime).GetDatumAsTimestamp(&buffer->startTime);
        buffer->interval = Field(kInterval).GetDatumAsDouble();
    }
    const JQDataPtr samples = IsDigital(m_waveType) ? DigitalData() : Field(kSamples);
    const UHandle array = *static_cast<UHandle*>(samples.GetData());
    buffer->count = array ? GetDimensionSize(*array, 0) : 0;
    // An analog waveform counts as one signal. Digital data of 100 samples by 8 signals gives
    // count 100 and signals 8.
    buffer->signals = !IsDigital(m_waveType) ? 1 : array ? GetDimensionSize(*array, 1) : 0;
    const int32_t first[2] = {};
    if (samples.NumElts())
        buffer->samples = GetEltPtr(samples.GetTD(), array, first);
    return 0;
}

int32_t Waveform::UnaccessSamples_v2(WDBuffer_v2* accessedBuffer)
{
    if (!MayTakeBack(accessedBuffer))
        return kFailedResult;
    if (!HasHeader(m_waveType))
        return 0;
    SetTimes(accessedBuffer->startTime, accessedBuffer->interval);
    return SetError(accessedBuffer->errorCode, nullptr);
}

int32_t Waveform::AllocateDigitalSamples(int32_t samples, int32_t signals, int32_t)
{
    if (!IsDigital(m_waveType))
        return kFailedResult;
    const JQDataPtr data = DigitalData();
    // The order must match the dimensions of DigitalData, which AccessSamples_v2 reads as samples
    // first and signals second.
    const int32_t sizes[] = {samples, signals};
    if (samples < 0 || signals < 0 || TDRNumDims(data.GetTD()) != 2) {
        BROKEN_RULE();
        return kFailedResult;
    }
    const MgErr err = SetArraySizes(static_cast<const TDArrayBaseImp*>(data.GetTD().GetTDImpPtr().Get()), 2, static_cast<UHandle*>(data.GetData()), sizes);
    return MgErrToHResult(err ? err : ResetHeader());
}

int32_t Waveform::GetAttributeStr(const char* name, int32_t size, char* buffer)
{
    AutoDSHandle<LStrHandle> text;
    const MgErr err = GetAttribute(name, text.Slot(), GetStringTD());
    const int32_t length = LHStrLen(text);
    // Strictly less, to leave room for the final zero: 5 characters need a size of 6. Otherwise
    // the buffer stays unchanged and the result is kBadArgumentResult, unless GetAttribute failed
    // with its own error.
    const bool fits = length < size;
    if (fits) {
        std::copy_n(LHStrBuf(text), length, buffer);
        buffer[length] = 0;
    }
    return err || fits ? MgErrToHResult(err) : kBadArgumentResult;
}

int32_t Waveform::SetArrayAttribute(const char* name, NumberTypeCode typeCode, const void* data, int32_t count)
{
    return MgErrToHResult(CodeOf([=, this] {
        OwnedArrayDataPtr array(TDTypeCode(typeCode & 0xFF));
        const MgErr err = count < 0 ? kArgErr : array.SetElements(TDTypeCode(typeCode & 0xFF), data, count);
        return err ? err : SetAttribute(name, array.GetData(), array.GetTD());
    }));
}

int32_t Waveform::GetArrayAttribute(const char* name, NumberTypeCode typeCode, OrNull<void*> data, int32_t capacity, int32_t* count)
{
    if (JqVariant** const attributes = Attributes(); attributes && !*attributes)
        return 0;  // success: unlike other attributes, an array may be missing
    // The exception above covers only a waveform whose variant is null. If other attributes exist,
    // a missing name gives kNoAttributeErr, and a type without attributes gives kArgErr.
    return MgErrToHResult(CodeOf([=, this] {
        OwnedArrayDataPtr array(TDTypeCode(typeCode & 0xFF));
        const MgErr err = capacity < 0 ? kArgErr : GetAttribute(name, array.GetData(), array.GetTD());
        if (!err)
            array.GetElements(TDTypeCode(typeCode & 0xFF), data, capacity, count);
        return err;
    }));
}

class Waves final : public WaveRecord<Waves, IWaves> {
public:
    using WaveRecord::WaveRecord;

    int32_t Count(int32_t* count) override { return *count = NumWaveforms(), 0; }
    // The new object holds one reference, which the caller must release. It points into the array,
    // so it must not be used after Allocate or RemoveAll, which can move or drop the element.
    int32_t Item(int32_t index, IWaveform** item) override
    {
        if (index < 0 || index >= NumWaveforms())
            return kFailedResult;
        *item = ViewWaveform(ElementTD(), ElementAt(index));
        return *item ? 0 : kNoMemoryResult;
    }
    int32_t Remove(int32_t) override
    {
        BROKEN_RULE();
        return kFailedResult;
    }
    int32_t Allocate(WDType type, int32_t count, int32_t samplesOrKeep) override
    {
        return type == kWDSameType || type == m_waveType ? MgErrToHResult(ResizeWaveformArray(m_type, Array(), count, samplesOrKeep)) : kFailedResult;
    }
    int32_t RemoveAll() override { return MgErrToHResult(ResizeWaveformArray(m_type, Array(), 0, -1)); }
    int32_t SetError(int32_t, OrNull<const char*>) override { return kFailedResult; }

    int32_t AccessSamples(WDAccessModes mode, int32_t count, WDBuffer* buffersInOut) override
    {
        return ForEach(count, buffersInOut, [=](Waveform& waveform, WDBuffer* buffer) { return waveform.AccessSamples(mode, buffer); });
    }
    int32_t UnaccessSamples(int32_t count, WDBuffer* accessedBuffers) override
    {
        return ForEach(count, accessedBuffers, [](Waveform& waveform, WDBuffer* buffer) { return waveform.UnaccessSamples(buffer); });
    }
    int32_t AccessSamples_v2(WDAccessModes mode, int32_t count, WDBuffer_v2* buffers) override
    {
        return ForEach(count, buffers, [=](Waveform& waveform, WDBuffer_v2* buffer) { return waveform.AccessSamples_v2(mode, buffer); });
    }
    int32_t UnaccessSamples_v2(int32_t count, WDBuffer_v2* accessedBuffers) override
    {
        return ForEach(count, accessedBuffers, [](Waveform& waveform, WDBuffer_v2* buffer) { return waveform.UnaccessSamples_v2(buffer); });
    }

private:
    UHandle* Array() const { return static_cast<UHandle*>(m_datum); }
    int32_t NumWaveforms() const { return JQDataPtr(m_type, m_datum).NumElts(); }
    TDR ElementTD() const { return TDRArrayBase(m_type).GetEltTD(); }
    void* ElementAt(int32_t index) const { return GetEltPtr(m_type, *Array(), &index); }

    // Calls use(waveform, buffer) for the first `count` waveforms. The waveform objects exist only
    // during this call, so the buffers don't refer to them afterwards.
    template <class Buffer, class Use> int32_t ForEach(int32_t count, Buffer* buffers, Use use)
    {
        // Checked before the first call, so too large a count changes nothing. A negative count
        // passes and does nothing, with success as the result.
        if (count > NumWaveforms())
            return kFailedResult;
        if (count > 0 && !buffers) {
            BROKEN_RULE();
            return kFailedResult;
        }
        int32_t result = 0;
        for (int32_t i = 0; i < count && !result; i++) {
            Waveform waveform(ElementTD(), ElementAt(i), Waveform::kTemporary);
            result = use(waveform, &buffers[i]);
            // Without this, the buffer would keep the address of a waveform that ends with this
            // round, and MayTakeBack could refuse it later.
            buffers[i].owner = nullptr;
        }
        return result;
    }
};

// Shows a single waveform through the interface for collections. The number is fixed at one, so
// removing fails and only index 0 exists.
class OneWaveform final : public WaveRecord<OneWaveform, ISomeWaves> {
public:
    using WaveRecord::WaveRecord;

    int32_t Count(int32_t* count) override { return *count = 1, 0; }
    int32_t Item(int32_t index, IWaveform** item) override
    {
        if (index)
            return kFailedResult;
        *item = ViewWaveform(m_type, m_datum);
        return *item ? 0 : kNoMemoryResult;
    }
    int32_t Remove(int32_t) override { return kFailedResult; }
    int32_t Allocate(WDType, int32_t count, int32_t samplesOrKeep) override
    {
        return count == 1 ? MgErrToHResult(ResizeWaveformSamples(m_type, m_datum, samplesOrKeep)) : kBadArgumentResult;
    }
    int32_t RemoveAll() override { return kFailedResult; }
    int32_t SetError(int32_t code, OrNull<const char*> text) override { return Waveform(m_type, m_datum, Waveform::kTemporary).SetError(code, text); }
};

// Relies on the compiler's object layout, with the table pointer at the start of the object.
const void* TableOf(const IUnknown& object) { return *reinterpret_cast<const void* const*>(&object); }

}  // namespace

const void* GetComVTable(WaveTable kind)
{
    switch (kind) {
    // The table is shared by all objects of the class and stays valid after this temporary ends.
    // The null type and datum are never used.
    case kWaveformTable: return TableOf(Waveform(TDR(), nullptr, Waveform::kTemporary));
    case kWavesTable: return TableOf(Waves(TDR(), nullptr, Waves::kTemporary));
    case kOneWaveformTable: return TableOf(OneWaveform(TDR(), nullptr, OneWaveform::kTemporary));
    }
    BROKEN_RULE();
    return nullptr;
}

// Compares tables before any cast, because an outside object has an unknown layout. Such an object
// gives an empty result with a null datum, which callers use to tell it apart.
WaveObjectData DataOfWaveObject(OrNull<IUnknown*> object)
{
    static const void* const waveformTable = GetComVTable(kWaveformTable);
    static const void* const wavesTable = GetComVTable(kWavesTable);
    static const void* const oneWaveformTable = GetComVTable(kOneWaveformTable);
    const void* const table = object ? TableOf(*object) : nullptr;
    if (table && table == waveformTable)
        return static_cast<Waveform*>(object)->Data();
    if (table && table == wavesTable)
        return static_cast<Waves*>(object)->Data();
    return table && table == oneWaveformTable ? static_cast<OneWaveform*>(object)->Data() : WaveObjectData();
}

// The object keeps only the pointer, so the datum must outlive it and stay at its address. Returns
// null if there is no memory.
IWaveform* ViewWaveform(const TDR& waveformTD, void* datumToKeep) { return new (std::nothrow) Waveform(waveformTD, datumToKeep, Waveform::kView); }

ISomeWaves* ViewAsWaves(const TDR& waveformTD, void* datumToKeep)
{
    return new (std::nothrow) OneWaveform(waveformTD, datumToKeep, OneWaveform::kView);
}

static MgErr MakeWaveObject(IUnknown** object, MeasureDataFlavor flavor, bool isArray)
{
    const MDTClass* const kind = GetMDTClass(flavor);
    if (!kind)
        return kFailureErr;
    const TDR& type = isArray ? kind->GetTDRArray() : kind->GetTDR();
    // Cleared memory matters for the cleanup below, which may deflate a datum that InflateDefData
    // filled only in part.
    void* const datum = type ? DSNewPClr(type.DataSize()) : nullptr;
    if (!datum)
        return kMemErr;
    MgErr err = type.InflateDefData(datum, kForNewDatum, kClearsFirst);
    if (!err) {
        if (isArray)
            *object = new (std::nothrow) Waves(type, datum, Waves::kOwner);
        else
            *object = new (std::nothrow) Waveform(type, datum, Waveform::kOwner);
        err = *object ? kNoErr : kMemErr;
    }
    // No object took the datum if there is an error, so it is disposed of here and not twice.
    if (err) {
        type.DeflateDatum(datum, true);
        DSDisposePtr(datum);
    }
    return err;
}

int32_t NewWaveObject(IUnknown** object, MeasureDataFlavor flavor, bool isArray)
{
    *object = nullptr;
    // CodeOf also turns thrown errors into a code. *object was set to null first, so it is null
    // after a failure.
    return MgErrToHResult(CodeOf([=] { return MakeWaveObject(object, flavor, isArray); }));
}
