#include "server/refs/CallGate.h"
#include "context/JQContext.h"
#include "server/refs/KQRef.h"
#include <new>

constinit CallGate CallGate::s_first[kPageGates];
constinit std::atomic<CallGate*> CallGate::s_pages[kMaxCookies / kPageGates] = {s_first};  // pages are never deleted

CallGate* CallGate::Make(uint32_t ref)
{
    std::atomic<CallGate*>& page = s_pages[(ref & kPlace) / kPageGates];
    if (!page)
        page = new (std::nothrow) CallGate[kPageGates];
    CallGate* const gate = Find(ref);
    if (gate)
        gate->m_word = ref & kGeneration;
    return gate;
}

void CallGate::Open(DataSpace* called, const JQContext* callers)
{
    m_dataSpace = called;
    m_context = callers;
    m_word |= kOpen;
}

PausedCalls::PausedCalls(KQRef& ref) : m_ref(ref) { ref.gate->Close(); }

// True if calls of the reference can begin without the lock. The reference must belong to a program of this engine, without a proxy caller.
// While a call from another context runs, calls take the lock: such a call holds the application, and its end must release that hold.
static bool MayBeCalledAtOnce(const KQRef& ref)
{
    const JQContext* const context = ref.app->GetContext();
    return ref.reservation == kKQRefReserved && !(ref.kqroFlags & kKqroMarked) && ref.app->IsThisApp() && !ref.proxyCaller &&
           !ref.dataSpaceOverride && ref.targetDS && !ref.callsFromElsewhere && context && !context->IsRemoteExecution();
}

PausedCalls::~PausedCalls()
{
    if (MayBeCalledAtOnce(m_ref))
        m_ref.gate->Open(m_ref.targetDS, m_ref.app->GetContext());
}
