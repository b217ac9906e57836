#include "gencode/GeneratedCodeProfiler.h"
#include "core/ServiceRegistry.h"
#include <new>

namespace {

class GeneratedCodeProfilerImpl final : public IGeneratedCodeProfiler {
public:
    GexonData* CreateGexonData() override { return new (std::nothrow) GexonData; }
    void DestroyGexonData(GexonData* data) override { delete data; }
};

bool IsTimed(GencodeProfileMode mode) { return mode >= kHRTimeRaw && mode <= kHiResClockNs; }

}  // namespace

IGeneratedCodeProfiler* GetGeneratedCodeProfilerInterface()
{
    static constinit GeneratedCodeProfilerImpl profiler;
    return &profiler;
}

IServiceObject* GetGenCodeService()
{
    static BasicService service("GenCode", {});
    return &service;
}

namespace GeneratedCodeProfiler {

DataSpaceResultTableEntry* InitCallback(DataSpaceResultTableEntry* table, uint32_t index)
{
    table[index] = {{}, {}, 0, index, kResultTag};
    return &table[index];
}

void BeginCallback(DataSpaceResultTableEntry* table, uint32_t index, GencodeProfileMode mode)
{
    if (IsTimed(mode))
        (void)HRTimeGetNow(&table[index].start);
}

void EndCallback(DataSpaceResultTableEntry* table, uint32_t index, GencodeProfileMode mode)
{
    DataSpaceResultTableEntry& entry = table[index];
    const bool hasBegun = entry.start.seconds;  // false if a client has reset the results since the call began
    if (IsTimed(mode) && hasBegun) {
        _HRTime now;
        (void)HRTimeGetNow(&now);
        const _HRTime spent = HRTimeElapsed(&entry.start, &now);
        entry.accumulated = HRTimeSum(&entry.accumulated, &spent);
    }
    entry.count++;
}

}  // namespace GeneratedCodeProfiler
