/*
 * Switches measuring on and off for each context and hands out flattened snapshots. A start puts
 * the context into a shared set, sets the global mode, attaches the trace observer and gives
 * records to the data spaces. A stop takes the context out, and the mode drops to 0 once the set
 * is empty. The records and the observer go only when no execution context is marked as profiling
 * any more. The size and the contents of a snapshot come from the bytes that the latest collection
 * stored, not from the running units.
 */
#include "debugger/profiler/KQProfiler.h"
#include "context/ContextApi.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/threads/Lock.h"
#include "debugger/EachDataSpace.h"
#include "debugger/profiler/ProfileRecords.h"
#include "debugger/profiler/ProfileSnapshot.h"
#include "debugger/trace/TraceObserver.h"
#include "exec/systems/ESystem.h"
#include "text/streams/BinDataWriter.h"
#include <algorithm>
#include <map>
#include <set>

namespace {

class ProfiledContexts {
public:
    // Setting the same context twice gives true, then false. SetProfilerState uses this to tell a
    // new profile from a repeated start, which must keep its runs.
    bool Set(const JQContext* context, bool on)  // returns false if nothing has changed
    {
        const std::lock_guard guard(m_lock);
        return on ? m_contexts.insert(context).second : m_contexts.erase(context) != 0;
    }
    void Clear()
    {
        const std::lock_guard guard(m_lock);
        m_contexts.clear();
    }
    bool Has(const JQContext* context)
    {
        const std::lock_guard guard(m_lock);
        return m_contexts.contains(context);
    }
    bool HasAny()
    {
        const std::lock_guard guard(m_lock);
        return !m_contexts.empty();
    }

private:
    Lock<"KQProfiler"> m_lock;
    std::set<const JQContext*> m_contexts;
};

}  // namespace

static ProfiledContexts gProfiled;

static MgErr MeasureUnits(const JQContext* context, bool isNewProfile)
{
    MgErr err = kNoErr;
    if (!context->IsRemoteRTExecEngine())
        ForEachDataSpace(context, [&](DataSpace* each) {
            // A record can outlive its profile, as it stays until the last thread stops measuring.
            // Without this step its old runs would count in the new profile.
            if (isNewProfile)
                ForgetProfiledRuns(each);
            // Keeps the first error. After it no more records are made, but old runs are still
            // discarded.
            err = err ? err : InitProfStats(each);
        });
    return err;
}

void DisposeAllProfStatsIfOff()
{
    // With the mode at 0, a thread may still be inside a measured run and write to its record, so
    // both conditions are needed.
    if (!IsKQProfilingOff() || AnyEContextObserved())
        return;
    // DetachThingFromExec returns kArgErr for a thing that isn't attached, hence the check.
    if (GetTraceObserver()->IsAttached(kProfilerThing))
        (void)GetTraceObserver()->DetachThingFromExec(kProfilerThing);
    ForEachDataSpace(nullptr, [](DataSpace* each) { (void)DisposeProfStats(each); });
}

MgErr InitAllocProfStats(OrNull<DataSpace*> dataSpace)
{
    Gexon* const unit = dataSpace ? dataSpace->Header()->unit : nullptr;
    return unit && gProfiled.Has(unit->GetContext()) ? InitProfStats(dataSpace) : kNoErr;
}

// The record may remain for a while after the profiler is switched off.
static bool HasRecord(const Gexon* unit)
{
    const DataSpace* const dataSpace = unit->m_execution.dataBlock;
    return dataSpace && dataSpace->Header()->profile;
}

namespace {

class KQProfiler final : public IContextProfiler {
    void SetProfilerState(bool on, OrNull<JQContext*> context) override
    {
        // Without a context this stops all profiling, even if "on" is true.
        if (!on || !context)
            return Stop(context);
        const MgErr err = CodeOf([&]() -> MgErr {
            // The set and the mode change before the data spaces are visited, so that
            // InitAllocProfStats already accepts data spaces created from here on.
            const bool isNewProfile = gProfiled.Set(context, true);
            gKQProfile.mode = 1;
            if (!GetTraceObserver()->IsAttached(kProfilerThing))
                OrThrow(GetTraceObserver()->AttachThingToExec(kProfilerThing));
            return MeasureUnits(context, isNewProfile);
        });
        if (!err)
            return;
        DBG_REPORT(kDWarn, "The profiler can't start, err=" << err);
        // Takes back the set entry and, if no other context is left, the mode. Other contexts stay
        // profiled.
        Stop(context);
    }

    // Stops profiling one context, or all if it is null. Threads that run units stop measuring by themselves. After the last one has
    // stopped, its event frees the records.
    void Stop(OrNull<const JQContext*> context)
    {
        if (context)
            gProfiled.Set(context, false);
        else
            gProfiled.Clear();
        gKQProfile.mode = gProfiled.HasAny();
        DisposeAllProfStatsIfOff();
    }

    MgErr CollectProfileData(JQContext* context) override
    {
        if (!gProfiled.Has(context)) {
            DBG_REPORT(kDPrintf, "GatherSnapshotData: nothing is profiled,gKQProfile.state==" << gKQProfile.mode);
            return kArgErr;
        }
        return CodeOf([&] {
            const ProfileSnapshot snapshot = GatherSnapshot(context);
            // Flattened before the map is touched: if memory runs out, the previous snapshot of
            // this context remains.
            Bytes bytes = Flattened(snapshot);
            // Drops the bytes of contexts that no longer exist, which would otherwise pile up.
            std::erase_if(m_snapshots, [](const auto& each) { return !JQContext::IsValidContext(each.first); });
            m_snapshots[context] = std::move(bytes);
            gKQProfile.snapshotTime = snapshot.time;
        });
    }
    uint32_t ProfileDataSize(JQContext* context) override
    {
        const auto found = m_snapshots.find(context);
        return found == m_snapshots.end() ? kSizeWithoutUnits : uint32_t(found->second.size());
    }
    void WriteProfileData(uint8_t* buffer, uint32_t size, JQContext* context) override
    {
        const auto found = m_snapshots.find(context);
        if (found == m_snapshots.end())
            std::fill_n(buffer, size, 0);
        else
            std::copy_n(found->second.begin(), std::min<size_t>(size, found->second.size()), buffer);
    }

    MgErr DisposeProfStats(DataSpace* dataSpace) override { return ::DisposeProfStats(dataSpace); }
    void ProfLinkUpdate(Gexon* caller, Gexon* callee) override
    {
        if (HasRecord(caller))
            AddProfiledCallee(caller, callee);
    }
    void ProfUnlinkUpdate(Gexon* caller, Gexon* callee) override
    {
        // A caller without a record goes on if its context is profiled; RemoveProfiledCallee then
        // reports each data space that lacks one.
        if (HasRecord(caller) || (IsStandardFamily(caller->Kind()) && gProfiled.Has(caller->GetContext())))
            RemoveProfiledCallee(caller, callee);
    }

    using Bytes = std::vector<uint8_t>;

    // Flattens a snapshot once, for two packets: one asks for the size and the next for the contents.
    static Bytes Flattened(const ProfileSnapshot& snapshot)
    {
        // Size of a unit with two calls. A good guess matters, as the handle grows slowly.
        constexpr uint32_t kUsualUnit = 500;
        // For three units this reserves 13 + 3 * 500 = 1513 bytes. It is only a start size.
        HandleOutputBuf output(kSizeWithoutUnits + uint32_t(snapshot.rows.size()) * kUsualUnit);
        BinDataWriter writer(&output, GetNonSwappingEndianizer());
        FlattenSnapshot(snapshot, writer);
        const UHandle bytes = output.GetHandle(false);
        // Checked before the bytes are copied, so that an incomplete snapshot isn't stored.
        OrThrow(writer.GetError());
        return {*bytes, *bytes + output.GetBytesWritten()};
    }

    // The sum of what FlattenSnapshot writes ahead of the rows: 4 bytes reserved, 4 for the time,
    // 1 for the memory flag and 4 for the number of rows.
    static constexpr uint32_t kSizeWithoutUnits = 13;  // all bytes are 0 before the first snapshot
    std::map<JQContext*, Bytes> m_snapshots;           // the latest snapshot of each application
};

}  // namespace

IContextProfiler* GetKQProfiler()
{
    static KQProfiler profiler;
    return &profiler;
}
