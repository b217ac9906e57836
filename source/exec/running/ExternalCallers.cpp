#include "exec/running/ExternalCallers.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "exec/interfaces/IExecKQ.h"
#include "exec/systems/EContext.h"
#include "files/paths/PathRef.h"
#include <algorithm>
#include <cstring>
#include <vector>

static constinit std::vector<ExternalCallerAbortProc> gAbortProcs;

MgErr SetupExternalCallerAbortNotification(ExternalCallerAbortProc proc)
{
    if (!proc || std::ranges::count(gAbortProcs, proc))
        return kArgErr;
    return CodeOf([=] { gAbortProcs.push_back(proc); });
}

MgErr ClearExternalCallerAbortNotification(ExternalCallerAbortProc proc) { return std::erase(gAbortProcs, proc) ? kNoErr : kArgErr; }

void NotifyExternalCallerAbort(ConstPStr fileName)
{
    for (const ExternalCallerAbortProc proc : std::vector(gAbortProcs))
        proc(fileName);
}

void MarkParamTableEventCallback(DSHeader* header)
{
    if (header->paramTable)
        header->paramTable->flags |= kCallRunsUnstepped;
}

void KQCodeFailure(DSHeader* header, int32_t procIndex)
{
    uint8_t name[256];
    ExecUnits().DelimitedName(header->unit, name);
    DBG_REPORT(kDAbort, "Failure in proc " << procIndex << " of " << DbgFmtPStr(name));
}

MgErr GetCurrentExecutingKQPath(char* buffer, int32_t size)
{
    const QElement* const running = GetCurrentQElement();
    Gexon* const unit = running && running->dataSpace->unit ? ExecUnits().RealKQ(running->dataSpace->unit) : nullptr;
    if (!unit || !buffer || size <= 0)
        return kArgErr;
    return CodeOf([&] {
        const std::string text = PathRef(ExecUnits().GetKQPath(unit)).ToString(PathRef::kStringUnix);
        buffer[text.copy(buffer, size_t(size) - 1)] = 0;
    });
}
