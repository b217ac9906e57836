// Calls of units from outside of compiled code: by exported functions, callbacks and clients. The caller fills the unit's
// call record and waits on its own thread until the unit has run.
#pragma once
#include "components/IAppServerExec.h"
#include "core/lists/PtrCache.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/EContext.h"
#include "types/core/descriptors/TDR.h"
#include <atomic>
#include <vector>

// How a unit treats a terminal for which a call from outside passes nothing; 0: the record has the caller's value. The rest is
// the data size.
enum ParamClass : uint32_t { kParamOut = 0x20000000, kParamByValue = 0x40000000, kParamInPlace = 0x80000000 };

// Classifies those that aren't 0. kArgErr: no function type, or no parameters.
MgErr InitParamTableFlags(KQParam* paramsInOut, const TDR& connectorPane);  // params: one for each terminal

// Runs the unit that the proxy caller's data space stands for. Without a context, on one of its own for the calling thread.
// kUnspecifiedErr: nothing ran. keepPauseMark: a single step stops inside the unit.
MgErr CallKQEntryOnECTX(DSHeader* proxyHeader, OrNull<EContext*> runner, Bool32 keepPauseMark);

// Data spaces of one reentrant unit, so that several threads can call it at the same time. More are made on the main
// thread when all are taken; until then a caller waits. After the first failure to make one, everybody gets that error.
class KQEntryPoint : private PtrCache<DSHeader> {
public:
    explicit KQEntryPoint(uint32_t localKQRef);  // on the main thread. Throws JQExcept
    // These two on the main thread, too. Nobody gets a data space any more; what still runs is stopped, and waited for up to a second.
    void Close();
    void Dispose();  // the same, then its end. Who has a data space keeps it alive until he gives it back

    // Any thread. The calling thread has an execution context between these two. Its caller passes every value and wants every
    // output, until he says otherwise of a terminal.
    [[nodiscard]] MgErr ReserveDS(DSHeader** header);
    MgErr ReleaseDS(DSHeader* header);

    MgErr GetRefAttribute(void* data) const;  // a uint32_t: the unit's number at the server
    bool IsClosing() const { return m_closing; }
    const TDR* const* ParamTDs() const { return m_paramTDs.data(); }  // the types of the terminals

private:
    ~KQEntryPoint() override;
    int32_t CacheExhausted() override;
    static void PostedGrowth(KQEntryPoint* self);
    void GrowForCallers();
    void IncreaseKQEPCache();
    [[nodiscard]] MgErr AddDS();
    void Hold() { m_users++; }
    void Drop();
    void ResetAll();
    void ReleaseRefs();

    uint32_t m_kqRef;
    Gexon* m_targetKQ = nullptr;
    std::vector<uint32_t> m_refs;            // one for each data space; its own
    std::atomic<MgErr> m_error = kNoErr;
    std::vector<TDR> m_types;
    std::vector<const TDR*> m_paramTDs;
    std::atomic<bool> m_closing = false;
    std::atomic<int32_t> m_callers = 0;      // who has a data space or waits for one
    std::atomic<int32_t> m_users = 1;        // these, growth that is under way, and the owner
};

// The same for callers that don't throw. A null entry point or data space: kUnspecifiedErr.
MgErr CreateKQEntryPoint(KQEntryPoint** entryPoint, uint32_t localKQRef);
void DisposeKQEntryPoint(KQEntryPoint** entryPoint);
MgErr ReserveKQEPDS(KQEntryPoint* entryPoint, DSHeader** header, OrNull<const TDR* const**> paramTDs);
MgErr ReleaseKQEPDS(KQEntryPoint* entryPoint, DSHeader* header);
