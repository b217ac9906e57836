#include "exec/calls/Callers.h"
#include "components/IProbeRuntime.h"
#include "components/IUDClass.h"
#include "core/threads/ThMutex.h"
#include "exec/calls/Turns.h"
#include "context/KQTypes.h"
#include "exec/interfaces/IExecKQ.h"
#include "text/strings/LString.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/texts/TDString.h"
#include <string>
#include <vector>

const QElement* GetCallingElement(const DSHeader* header)
{
    const QElement* const caller = __atomic_load_n(&header->entry.caller, __ATOMIC_ACQUIRE);
    return caller && caller->dataSpace != header ? caller : nullptr;
}

DSHeader* GetCallerDS(const DSHeader* header, OrNull<Gexon**> unit)
{
    const QElement* const caller = GetCallingElement(header);
    DSHeader* const calling = caller ? caller->dataSpace : nullptr;
    if (unit)
        *unit = calling ? calling->unit : nullptr;
    return calling;
}

bool IsTopCallerProxyKQ(OrNull<const DSHeader*> header)
{
    if (!header)
        return false;
    while (const DSHeader* const calling = GetCallerDS(header, nullptr))
        header = calling;
    return DSUnitKind(header) == kPxCallerKQ;
}

bool IsDynamicDispatchKQ(OrNull<Gexon*> unit) { return Component<IUDClass>::Get().FindDynamicDispatchInputTerminal(unit) != -1; }

bool GetCallerNIdx(DSHeader* header, OrNull<Gexon**> unit, OrNull<int32_t*> node)
{
    const ThMutexHolder holder(header->entry.rights);
    const QElement* const caller = GetCallingElement(header);
    const KQParamTable* const call = caller ? CallOf(caller) : nullptr;
    if (unit)
        *unit = caller ? caller->dataSpace->unit : nullptr;
    if (node)
        *node = call ? call->callerNode : 0;
    return caller;
}

using Names = std::vector<std::string>;

// Returns the data space of the clump that waits for a smart probe. No unit calls a probe, so this clump stands for
// its caller.
static DSHeader* ProbedDS(const DSHeader* header, Names& names)
{
    if (!header->probedElement)
        return nullptr;
    names.push_back("*** PROBE of signal #" + std::to_string(Component<IProbeRuntime>::Get().GetProbedSignal(header->unit)));
    return header->probedElement->dataSpace;
}

static Names NamesOfCallers(OrNull<const DSHeader*> header)
{
    Names names;
    const ThMutexHolder holder(header->entry.rights);
    while (header && header->unit) {
        names.push_back(ExecUnits().QualifiedName(header->unit));
        header = Component<IProbeRuntime>::Get().IsSmartProbe(header->unit) ? ProbedDS(header, names) : GetCallerDS(header, nullptr);
    }
    return names;
}

static MgErr StoreNames(const Names& names, UHandle* array, int32_t* size)
{
    if (const MgErr err = Set1DArraySizeFromTDR(GetStringTD(), array, uint32_t(names.size())))
        return err;
    LStrHandle* text = names.empty() ? nullptr : (*reinterpret_cast<LStrArrayHandle>(*array))->elements;
    for (const std::string& name : names) {
        if (const MgErr err = LStrFromPtr(text++, int32_t(name.size()), name.data()))
            return err;
        *size += int32_t(name.size());
    }
    return kNoErr;
}

MgErr GetCallChain(DSHeader* runningHeader, UHandle* names, OrNull<int32_t*> count, OrNull<int32_t*> size)
{
    int32_t unused;
    int32_t& number = *(count ? count : &unused);
    number = 0;
    const QElement* const running = GetCurrentQElement();
    if (!runningHeader || !names || !running || running->dataSpace != runningHeader)
        return kArgErr;
    const Names chain = NamesOfCallers(runningHeader);
    number = int32_t(chain.size());
    int32_t& length = *(size ? size : &unused);
    length = 0;
    return StoreNames(chain, names, &length);
}

MgErr CallChain(UHandle names)
{
    const QElement* const running = GetCurrentQElement();
    return running ? GetCallChain(running->dataSpace, &names, nullptr, nullptr) : kArgErr;
}
