/*
 * Keeps a copy of signal values in the data space, so that probes can show them after the code has
 * run. The header holds one buffer for the values and an array with the offset of each; both are
 * made and disposed together. EnableAfterProbesForDS() or KeepSignalValues() creates them,
 * StoreAfterProbeValues() fills them from the live signals, and GetProbedValue() reads them back.
 * Creation and disposal happen under the lock in the header. Signals and nodes are counted from 1
 * here, so entry 0 of the offsets stays unused.
 */
#include "services/probes/AfterProbes.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/Temporarily.h"
#include "core/memory/AutoDeletor.h"
#include "core/threads/ThMutex.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IDebuggee.h"
#include "services/probes/ProbeSupport.h"
#include "types/core/DSTM.h"
#include "types/core/TDHooks.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDSubArray.h"
#include "types/kinds/refnums/TDContainerRefnum.h"
#include "types/kinds/texts/TDString.h"
#include "units/Gexon.h"
#include <algorithm>
#include <memory>
#include <new>

// Values are stored as arrays, not as views: the data that a view shows may be gone when the value is asked for.
static TDR TypeOfData(const TDR& type)
{
    if (type.IsSubStringOnly())
        return GetStringTD();
    if (!type.IsSubArrayOnly())
        return type;
    const TDRArrayBase view(type);
    return TDRArray(int32_t(view.GetNumDims()), view.GetEltTD());
}

// The signal must be within the header's signals, which the callers check. Without a type map, or
// with an entry outside it, the type is empty.
static TDR TypeOfSignal(const DSHeader* header, int32_t signal)
{
    const uint32_t entry = header->signals[signal].type;
    return header->typeMap && entry < header->typeMap->GetSize() ? TypeOfData(header->typeMap->GetTME(entry).GetTD()) : TDR();
}

TDR GetKeptType(OrNull<DataSpace*> dataSpace, int32_t signal)
{
    const DSHeader* const header = dataSpace ? dataSpace->Header() : nullptr;
    return header && header->signals && 0 < signal && signal < header->afterProbeCount ? TypeOfSignal(header, signal) : TDR();
}

const void* GetProbedValue(OrNull<DataSpace*> dataSpace, int32_t signal, bool kept, TDR* type)
{
    // The two branches can give different types for one signal: a live value may be a view, while
    // a kept one has the type from TypeOfData().
    if (!kept)
        return GetSignalDataPtr(signal, dataSpace, type, nullptr);
    *type = GetKeptType(dataSpace, signal);
    return GetAfterProbeDataPtr(signal, dataSpace);
}

TDR GetProbeDataType(const TDR& typeOrNone, OrNull<const void*> value)
{
    // For a class the declared type may be more general than the object in the value, so the value
    // is asked. The declared type remains the answer if the comparison stores no other.
    TDR actual = typeOrNone;
    if (value && typeOrNone.IsUDClassInst())
        (void)typeOrNone.CompareClassData(0, value, typeOrNone, &actual);
    return actual;
}

MgErr CopyProbeValue(const TDR& type, const void* value, const TDR& shownType, void* shown)
{
    // The types differ when a view is stored as an array or string, for example; a plain copy
    // would then misread the data.
    return CodeOf([&] { return type == shownType ? type.CopyData(value, shown, nullptr, 0) : type.CopyDataConvert(shownType, value, shown, 0); });
}

MgErr ConvertForProbe(const TDR& type, const void* value, OrNull<const Gexon*> probed, const TDR& shownType, void* shown)
{
    const TDR actual = GetProbeDataType(type, value);
    if (actual == shownType)
        return actual.CopyData(value, shown, nullptr, 0);
    // The conversion takes the context of the probed unit from a global variable, which is set for
    // the rest of this function and then restored.
    const Temporarily context(&gCopyDataConvertSourceContextForProbe, probed ? probed->GetContext() : nullptr);
    return CodeOf([&] { return actual.CopyDataConvert(shownType, value, shown, kConvertForProbe); });
}

static void* KeptDatum(DSHeader* header, int32_t signal)
{
    // The offset shares its number with the kSignalSeen flag, which must be masked out before the
    // number is used as an offset.
    return *header->afterProbeBuffer + (uint32_t(header->afterProbeOffsets[signal]) & ~kSignalSeen);
}

static void MarkNodes(DSHeader* header, bool on)
{
    for (int32_t node = 1; node < header->debugNodeCount; node++)
        Component<IDebuggee>::Get().ChangeProbeFlag(header, node, kKeepsValues, on);
}

// The caller must hold the lock. The two local owners free the memory on return, but the header
// keeps its pointers until the values are deflated, since KeptDatum() reads them there.
static void Dispose(DSHeader* header)
{
    const std::unique_ptr<int32_t[]> offsets(header->afterProbeOffsets);
    const AutoDSHandle<UHandle> buffer(header->afterProbeBuffer);
    if (!offsets && !buffer.Get())
        return;
    // Values may own memory outside the buffer, such as strings, so they are released before it.
    for (int32_t signal = 1; offsets && buffer.Get() && signal < header->afterProbeCount; signal++)
        (void)TypeOfSignal(header, signal).DeflateDatum(KeptDatum(header, signal), true);
    header->afterProbeOffsets = nullptr;
    header->afterProbeBuffer = nullptr;
    MarkNodes(header, false);
}

// Calculates where each value is stored, and the size of all values.
static MgErr PlaceValues(const DSHeader* header, int32_t* offsets, int32_t* size)
{
    constexpr int32_t kLargestScalar = 8;
    int64_t next = 0;
    for (int32_t signal = 1; signal < header->afterProbeCount; signal++) {
        const TDR type = TypeOfSignal(header, signal);
        if (!type)
            return kArgErr;
        // Each value starts at the next place that suits its type. If the last value ends at 9,
        // the size becomes (9 + 7) & -8 = 16.
        offsets[signal] = type.AlignDatum(int32_t(next));
        next = int64_t(offsets[signal]) + type.DataSize();
        // Checked in 64 bits after each value, so that neither the next offset nor the rounding
        // below can overflow 32 bits.
        if (next > INT32_MAX - kLargestScalar)
            return kMemErr;
    }
    *size = int32_t(next + kLargestScalar - 1) & -kLargestScalar;
    return kNoErr;
}

// Replaces existing fields with new ones that hold default values; the caller must hold the lock.
// The header receives the offsets after the layout and the buffer have succeeded, so earlier
// errors leave it without them.
static MgErr MakeFields(DSHeader* header)
{
    Dispose(header);
    if (header->afterProbeCount < 0 || (header->afterProbeCount && !header->signals))
        return kArgErr;
    // The additional entry keeps the array from being empty. The entries start at 0, so no signal
    // counts as seen.
    std::unique_ptr<int32_t[]> offsets(new (std::nothrow) int32_t[header->afterProbeCount + 1]{});
    if (!offsets) {
        DBG_REPORT(kDWarnInternal, "Could not allocate After Probes offset ... out of memory");
        return kMemErr;
    }
    int32_t size = 0;
    if (const MgErr err = PlaceValues(header, offsets.get(), &size))
        return err;
    header->afterProbeBuffer = DSNewHClr(uint32_t(size));
    if (!header->afterProbeBuffer)
        return kMemErr;
    header->afterProbeOffsets = offsets.release();
    for (int32_t signal = 1; signal < header->afterProbeCount; signal++)
        if (const MgErr err = TypeOfSignal(header, signal).InflateDefData(KeptDatum(header, signal), kForNewDatum, kClearsFirst)) {
            // The buffer was created cleared, so the values that weren't reached are zeros rather
            // than random bytes when they are deflated.
            Dispose(header);
            return err;
        }
    return kNoErr;
}

MgErr EnableAfterProbesForDS(Gexon* unit)
{
    DataSpace* const dataSpace = unit ? unit->m_execution.dataBlock : nullptr;
    if (!dataSpace)
        return kArgErr;
    DSHeader* const header = dataSpace->Header();
    const ThMutexHolder lock(header->entry.rights);
    // Existing values are kept: other threads may be reading them.
    const MgErr err = header->afterProbeOffsets ? kNoErr : MakeFields(header);
    // Nodes are marked even if the fields existed, because KeepSignalValues() creates fields
    // without marking nodes.
    if (!err)
        MarkNodes(header, true);
    // Callers get just three results: success, kArgErr, or kMemErr for everything else.
    return err == kNoErr || err == kArgErr ? err : kMemErr;
}

void DisableAfterProbes(Gexon* unit)
{
    if (!unit)
        DBG_REPORT(kDWarnInternal, "NULL kq passed to DisableAfterProbes");
    else if (!unit->m_execution.dataBlock)
        DBG_REPORT(kDWarnInternal, "Bad DSHeader passed to DisableAfterProbes");
    else
        DisposeAfterProbeFields(unit->m_execution.dataBlock);
}

void DisposeAfterProbeFields(DataSpace* dataSpace)
{
    if (!dataSpace) {
        DBG_REPORT(kDWarnInternal, "Bad DSHeader passed to DisposeAfterProbeFields");
        return;
    }
    DSHeader* const header = dataSpace->Header();
    const ThMutexHolder lock(header->entry.rights);
    Dispose(header);
}

// Takes no lock; KeepSignalValues() calls it with the lock held. firstSignal must be at least 1.
void StoreAfterProbeValues(DataSpace* dataSpace, int32_t firstSignal, int32_t count)
{
    DSHeader* const header = dataSpace->Header();
    if (!header->afterProbeOffsets || !header->afterProbeBuffer)
        return;
    // Signals past the end are left out: with an afterProbeCount of 10, 3 signals from 8 on become
    // 8 and 9. A start beyond the end gives a negative number and no rounds.
    const int32_t left = std::min(count, header->afterProbeCount - firstSignal);
    for (int32_t signal = firstSignal; signal < firstSignal + left; signal++) {
        TDR type;
        const void* const value = GetSignalDataPtr(signal, dataSpace, &type, nullptr);
        // The flag is set after a successful copy, so a signal that has had none isn't taken for
        // seen. Setting it again changes nothing.
        if (value && !CopyProbeValue(type, value, TypeOfSignal(header, signal), KeptDatum(header, signal)))
            header->afterProbeOffsets[signal] |= int32_t(kSignalSeen);
    }
}

void KeepSignalValues(DataSpace* dataSpace, int32_t firstSignalOrNone, int32_t count)
{
    DSHeader* const header = dataSpace->Header();
    const ThMutexHolder lock(header->entry.rights);
    // Creates the fields on first use, so values can be kept without a call of
    // EnableAfterProbesForDS(). If that fails, nothing is stored and no error is reported.
    if (firstSignalOrNone > 0 && (header->afterProbeOffsets || !MakeFields(header)))
        StoreAfterProbeValues(dataSpace, firstSignalOrNone, count);
}
