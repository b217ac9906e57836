#include "exec/panel/OwnValues.h"
#include "components/IJQMain.h"
#include "core/JQExcept.h"
#include "core/threads/Atomic.h"
#include "core/threads/Lock.h"
#include "data/space/WholeCopy.h"
#include "exec/calls/Turnstile.h"
#include "exec/dataspace/CProcs.h"
#include "exec/panel/DCOCopy.h"
#include "exec/panel/DCOTransfer.h"
#include <map>
#include <utility>

// -- New defaults for running units

namespace {

// New defaults that wait until their unit is idle. Each value is used only under its unit's lock.
class NewDefaults {
public:
    TempDatum* Find(DSHeader* header, int32_t element)
    {
        const std::lock_guard guard(m_lock);
        const auto found = m_values.find({header, element});
        return found == m_values.end() ? nullptr : &found->second;
    }
    // Returns the first panel element with a waiting value; below 0 if there is none.
    int32_t FirstOf(DSHeader* header)
    {
        const std::lock_guard guard(m_lock);
        const auto first = m_values.lower_bound({header, 0});
        return first == m_values.end() || first->first.first != header ? -1 : first->first.second;
    }
    // Returns the next unit with waiting values; null if there is none.
    DSHeader* NextUnit(OrNull<DSHeader*> header)
    {
        const std::lock_guard guard(m_lock);
        const auto next = m_values.upper_bound({header, INT32_MAX});
        return next == m_values.end() ? nullptr : next->first.first;
    }
    TempDatum& Make(DSHeader* header, int32_t element)
    {
        const std::lock_guard guard(m_lock);
        return m_values[{header, element}];
    }
    void Remove(DSHeader* header, int32_t element)
    {
        std::unique_lock guard(m_lock);
        const auto removed = m_values.extract({header, element});
        guard.unlock();  // the value is deleted without the lock
    }

private:
    Lock<"new defaults"> m_lock;
    std::map<std::pair<DSHeader*, int32_t>, TempDatum> m_values;
};

}  // namespace

static NewDefaults& Waiting()
{
    static NewDefaults defaults;
    return defaults;
}

void ForgetNewDefaults(DSHeader* header)
{
    for (int32_t element = Waiting().FirstOf(header); element >= 0; element = Waiting().FirstOf(header))
        Waiting().Remove(header, element);
}

// Starts a timer to try again: no notice is sent when a run ends, and programs may call a unit for months without
// reserving it anew.
static void LookAgainSoon() { Component<IJQMain>::Get().StartTimer(kNewDefaultsTimer, 1000); }

static MgErr KeepAsNewDefault(DSHeader* header, const FPDCOInfoTableEntry* element, const void* value)
{
    const TDR type = DCOValueType(header, element);
    return CodeOf([&] {
        TempDatum& kept = Waiting().Make(header, element->dcoIdx);
        const bool isFirst = !kept.GetData();
        if (isFirst)
            kept.Init(type);
        const MgErr err = kept.GetData() ? CopyWhole(type, value, kept.GetData(), [&](void* copy) { return type.CopyData(value, copy, DSGetKQContext(header), 0); })
                                         : kMemErr;
        if (err && isFirst)
            Waiting().Remove(header, element->dcoIdx);
        OrThrow(err);
        LookAgainSoon();
    });
}

// -- Which thread has the data space

// Returns whether threads have to take turns with the data space. Before its initialisation no clump can run it.
static bool TakesTurns(const DSHeader* header) { return header->initialized && header->entry.tag == kKQEntryRecTag; }

static bool TryVisit(DSHeader* header)
{
    if (!TakesTurns(header))
        return true;
    return header->isSubroutine ? !AtomicExchangeSet(header->entry.busy) : Turnstile(header).TryVisit();
}

static void EndVisit(DSHeader* header)
{
    if (!TakesTurns(header))
        return;
    if (header->isSubroutine)
        AtomicExchangeClear(header->entry.busy);
    else
        Turnstile(header).EndVisit();
}

OwnValues::OwnValues(DSHeader* header) : m_header(header), m_lock(header->entry.rights), m_atRest(TryVisit(header))
{
    if (m_atRest)
        PutWhatWaits();
}

OwnValues::~OwnValues()
{
    if (m_atRest)
        EndVisit(m_header);
}

// -- The values

void* OwnValues::Find(const FPDCOInfoTableEntry* element) const
{
    if (!m_atRest && element->isIndicator)
        return nullptr;
    const TempDatum* const next = Waiting().Find(m_header, element->dcoIdx);
    return next ? next->GetData() : DSData(m_header, element->dataOffset);
}

MgErr OwnValues::Put(const FPDCOInfoTableEntry* element, const void* value) const
{
    uint8_t* const own = DSData(m_header, element->dataOffset);
    return CodeOf([&] {
        const MgErr err = CopyDCOValue(m_header, element, value, own);
        if (err || !m_header->isSubroutine || !element->alsoOperate)
            return err;
        return CopyDCOValue(m_header, element, own, DSData(m_header, OperateOffset(element)));
    });
}

MgErr OwnValues::SetDefault(const FPDCOInfoTableEntry* element, const void* value)
{
    if (!m_atRest)
        return element->isIndicator ? kNoErr : KeepAsNewDefault(m_header, element, value);
    const MgErr err = Put(element, value);
    if (!err)
        Waiting().Remove(m_header, element->dcoIdx);  // removes a value that waited because there was no memory
    return err;
}

// Stores the waiting values. Those that there is no memory for go on waiting.
void OwnValues::PutWhatWaits() const
{
    for (int32_t i = Waiting().FirstOf(m_header); i >= 0; i = Waiting().FirstOf(m_header)) {
        const FPDCOInfoTableEntry* const element = DSFPElement(m_header, i);
        if (element && Put(element, Waiting().Find(m_header, i)->GetData()) == kMemErr)
            return;
        Waiting().Remove(m_header, i);
    }
}

void PutNewDefaults()
{
    for (DSHeader* header = Waiting().NextUnit(nullptr); header; header = Waiting().NextUnit(header))
        const OwnValues own(header);
    if (Waiting().NextUnit(nullptr))
        LookAgainSoon();
}

MgErr CopyOwnValue(DSHeader* header, const FPDCOInfoTableEntry* element, void* destination)
{
    {
        const OwnValues own(header);
        if (const void* const value = own.Find(element))
            return CopyDCOValue(header, element, value, destination);
    }
    return ReadDCOTransferData(header, element->dcoIdx, destination, kTransferAlways, nullptr, nullptr);
}
