/*
 * Copies waveform data into or out of an object that the caller passes as a bare pointer.
 * DataOfWaveObject first tells whether the object is one of the program's own; if so, its data is
 * converted directly with its type. Otherwise each waveform goes through a temporary float64 copy,
 * whose view offers the same kind of buffer calls as the outside object, so that samples can be
 * copied from buffer to buffer. The helpers throw on errors, and the two entry points turn that
 * into a code with CodeOf.
 */
#include "data/waveforms/WaveExchange.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "data/space/TempDatum.h"
#include "data/waveforms/MeasureClasses.h"
#include "data/waveforms/WaveObjects.h"
#include "types/core/variants/DataPtr.h"
#include "types/kinds/containers/ArrayData.h"
#include <algorithm>

namespace {

// Holds one reference to a waveform from a collection and releases it at the end of its scope. If
// the constructor throws, the destructor doesn't run, so it never meets a null m_item.
class Item {
public:
    Item(ISomeWaves* waves, int32_t index)
    {
        OrThrow(waves->Item(index, &m_item));
        OrThrow(m_item);
    }
    ~Item() { m_item->Release(); }
    Item(const Item&) = delete;
    Item& operator=(const Item&) = delete;
    IWaveform* Get() const { return m_item; }

private:
    IWaveform* m_item = nullptr;
};

// A copy of a waveform with doubles as samples.
class AsDoubles {
public:
    explicit AsDoubles() : m_type(GetMDTClass(kFloat64Waveform)->GetTDR())
    {
        m_datum.Init(m_type);
        OrThrow(m_datum.GetData());
    }
    void Take(const TDR& type, OrNull<const void*> datum)
    {
        OrThrow(CopyConvertMeasureData(datum, m_datum.GetData(), TDRMeasureData(type).GetFlavor(), kFloat64Waveform, 0));
    }
    void Give(const TDR& type, void* datum) const
    {
        OrThrow(CopyConvertMeasureData(m_datum.GetData(), datum, kFloat64Waveform, TDRMeasureData(type).GetFlavor(), 0));
    }
    // The view only points to m_datum, so the caller must release it before this object ends.
    IWaveform* View() { return OrThrow(ViewWaveform(m_type, m_datum.GetData())); }

private:
    TDR m_type;
    TempDatum m_datum;
};

// Copies nothing unless both buffers hold doubles, since there is no conversion here.
void CopySamples(OrNull<const void*> from, WDType fromType, OrNull<void*> to, WDType toType, int32_t count)
{
    if (from && to && count > 0 && fromType == kWDFloat64 && toType == kWDFloat64)
        std::copy_n(static_cast<const double*>(from), count, static_cast<double*>(to));
}

void ToForeign(const TDR& type, OrNull<const void*> datum, IWaveform* object)
{
    AsDoubles source;
    source.Take(type, datum);
    IWaveform* const view = source.View();
    // Errors are caught as a code, so that the view is released before they are thrown again.
    const MgErr err = CodeOf([&] {
        WDBuffer_v2 from;
        OrThrow(view->AccessSamples_v2(kWDRead, &from));
        OrThrow(object->AllocateSamples(from.count));
        WDBuffer to = {};
        OrThrow(object->AccessSamples(kWDWrite, &to));
        to.startTime = double(from.startTime);
        to.interval = from.interval;
        to.errorCode = from.errorCode;
        (void)object->SetError(from.errorCode, nullptr);  // some objects don't take the code from the buffer
        // The object may report another count than the one requested; the smaller count keeps the
        // copy inside both buffers.
        CopySamples(from.samples, from.type, to.samples, to.type, std::min(from.count, to.count));
        OrThrow(object->UnaccessSamples(&to));
    });
    view->Release();
    OrThrow(err);
}

// Copies the data of an outside library's object, which remains unchanged.
void FromForeign(IWaveform* object, const TDR& type, void* datum)
{
    AsDoubles destination;
    IWaveform* const view = destination.View();
    const MgErr err = CodeOf([&] {
        WDBuffer from = {};
        OrThrow(object->AccessSamples(kWDRead, &from));
        // Allocating resets the view's header and can move its samples, so it must come before the
        // buffer is fetched and the times are set.
        OrThrow(view->AllocateSamples(from.count));
        WDBuffer_v2 to;
        OrThrow(view->AccessSamples_v2(kWDWrite, &to));
        to.startTime = ATime128(from.startTime);
        to.interval = from.interval;
        CopySamples(from.samples, from.type, to.samples, to.type, to.count);
        OrThrow(view->UnaccessSamples_v2(&to));
    });
    view->Release();
    OrThrow(err);
    // Only reached without an error, so a failed read leaves this datum as it was.
    destination.Give(type, datum);
}

MgErr Refuse(const char* routine)
{
    DBG_REPORT(kDWarn, routine << " : No support for this waveform object");
    return kArgErr;
}

}  // namespace

MgErr BldDllConvertJQDataToFQCOMTDR(void* datum, const TDR* type, void* waveObject, WaveShape shape)
{
    if (!waveObject || (shape != kOneWave && shape != kWaveArray))
        return Refuse("BldDllConvertJQDataToFQCOMTDR");
    const WaveObjectData own = DataOfWaveObject(static_cast<IUnknown*>(waveObject));
    if (own.datum)
        return type->CopyDataConvert(own.type, datum, own.datum, 0);
    return CodeOf([&] {
        if (shape == kOneWave)
            return ToForeign(*type, datum, static_cast<IWaveform*>(waveObject));
        auto* const waves = static_cast<IWaves*>(waveObject);
        const int32_t count = JQDataPtr(*type, datum).NumElts();
        // -1 leaves the samples alone, as ToForeign allocates them for each waveform.
        OrThrow(waves->Allocate(kWDFloat64, count, -1));
        for (int32_t i = 0; i < count; i++)
            ToForeign(TDRArrayBase(*type).GetEltTD(), GetEltPtr(*type, *static_cast<UHandle*>(datum), &i), Item(waves, i).Get());
    });
}

MgErr BldDllConvertFQCOMToJQDataTDR(void* waveObject, const TDR* type, void* datum, WaveShape shape)
{
    if (!waveObject || (shape != kOneWave && shape != kWaveArray))
        return Refuse("BldDllConvertFQCOMToJQDataTDR");
    const WaveObjectData own = DataOfWaveObject(static_cast<IUnknown*>(waveObject));
    if (own.datum)
        return own.type.CopyDataConvert(*type, own.datum, datum, 0);
    return CodeOf([&] {
        if (shape == kOneWave)
            return FromForeign(static_cast<IWaveform*>(waveObject), *type, datum);
        auto* const waves = static_cast<IWaves*>(waveObject);
        int32_t count = 0;
        OrThrow(waves->Count(&count));
        auto* const array = static_cast<UHandle*>(datum);
        // The elements are addressed only after this, since resizing can move the array.
        OrThrow(ResizeWaveformArray(*type, array, count, -1));
        for (int32_t i = 0; i < count; i++)
            FromForeign(Item(waves, i).Get(), TDRArrayBase(*type).GetEltTD(), GetEltPtr(*type, *array, &i));
    });
}
