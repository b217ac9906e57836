// Calls of units from outside compiled code: by exported functions, callbacks and clients. The
// caller fills in the unit's call record, and waits on its own thread until the unit has finished.
#pragma once
#include "components/IAppServerExec.h"
#include "core/lists/PtrCache.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/EContext.h"
#include "types/core/descriptors/TDR.h"
#include <atomic>
#include <vector>

// How a unit treats a terminal if an outside call passes no value for it. 0 means that the record
// contains the caller's value. The remaining bits are the size of the data.
enum ParamClass : uint32_t { kParamOut = 0x20000000, kParamByValue = 0x40000000, kParamInPlace = 0x80000000 };

// Sets the ParamClass of each terminal whose size in paramsInOut isn't 0. paramsInOut has one entry
// for each terminal. Returns kArgErr if the pane isn't a function type or has no parameters.
MgErr InitParamTableFlags(KQParam* paramsInOut, const TDR& connectorPane);

// Runs the unit that a proxy caller's data space stands for. With a null runner, creates a context
// for the calling thread. Returns kUnspecifiedErr if nothing was run. If keepPauseMark is set, a
// single step pauses inside the unit.
MgErr CallKQEntryOnECTX(DSHeader* proxyHeader, OrNull<EContext*> runner, Bool32 keepPauseMark);

// A set of data spaces for one reentrant unit, so that several threads can call it at the same
// time. When all are in use, the caller waits while the main thread creates more. Once that has
// failed, all further callers receive the error.
class KQEntryPoint : private PtrCache<DSHeader> {
public:
    explicit KQEntryPoint(uint32_t localKQRef);  // call on the main thread; throws JQExcept
    // Call Close and Dispose on the main thread. Close stops giving out data spaces, stops the
    // calls in progress and waits for them for up to a second.
    void Close();
    void Dispose();  // like Close; then deletes the object, as soon as all data spaces in use have been given back

    // Any thread may call these two functions. Between them the thread has an execution context. By
    // default a call passes a value for every terminal and wants every output; the caller can
    // change that for each terminal in the call record.
    [[nodiscard]] MgErr ReserveDS(DSHeader** header);
    MgErr ReleaseDS(DSHeader* header);

    MgErr GetRefAttribute(void* data) const;  // stores a uint32_t: the unit's number at the server
    bool IsClosing() const { return m_closing; }
    const TDR* const* ParamTDs() const { return m_paramTDs.data(); }  // types of the terminals

private:
    ~KQEntryPoint() override;
    int32_t CacheExhausted() override;
    static void PostedGrowth(KQEntryPoint* self);
    void GrowForCallers();
    void IncreaseKQEPCache();
    [[nodiscard]] MgErr AddDS();
    void Hold() { m_users++; }
    void Drop();
    void StopCalls(uint32_t timeoutMs);
    void ReleaseRefs();

    uint32_t m_kqRef;
    Gexon* m_targetKQ = nullptr;
    std::vector<uint32_t> m_refs;  // one for each data space, owned by this object
    std::atomic<MgErr> m_error = kNoErr;
    std::vector<TDR> m_types;
    std::vector<const TDR*> m_paramTDs;
    std::atomic<bool> m_closing = false;
    std::atomic<int32_t> m_callers = 0;  // threads that have a data space or wait for one
    std::atomic<int32_t> m_users = 1;    // the callers, a growth in progress, and the owner
};

// The same operations for callers that can't handle exceptions. They return kUnspecifiedErr for a
// null entry point or data space.
MgErr CreateKQEntryPoint(KQEntryPoint** entryPoint, uint32_t localKQRef);
void DisposeKQEntryPoint(KQEntryPoint** entryPoint);
MgErr ReserveKQEPDS(KQEntryPoint* entryPoint, DSHeader** header, OrNull<const TDR* const**> paramTDs);
MgErr ReleaseKQEPDS(KQEntryPoint* entryPoint, DSHeader* header);
