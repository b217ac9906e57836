#include "debugger/ISetDebuggerState.h"
#include <new>

using namespace fq::jq::remoteobject;

ISetDebuggerState::ISetDebuggerState(RDomain rDomain, bool isServer)
    : RemoteObj(rDomain, isServer), m_builder(this, nullptr, ServerRef(), rDomain)
{
    if (RemoteObj::AddRChannel(&m_toItself))
        throw std::bad_alloc();
}

ISetDebuggerState::~ISetDebuggerState() { (void)RemoteObj::RemoveRChannel(&m_toItself); }

void ISetDebuggerState::SetServerRef(uint32_t refOrNone)
{
    RemoteObj::SetServerRef(refOrNone);
    m_builder.SetServerRef(refOrNone);
}

MgErr ISetDebuggerState::AddRChannel(OrNull<RChannel*> channel)
{
    const MgErr err = RemoteObj::AddRChannel(channel);
    LookForObservers();
    return err;
}

MgErr ISetDebuggerState::RemoveRChannel(OrNull<RChannel*> channel)
{
    const MgErr err = RemoteObj::RemoveRChannel(channel);
    LookForObservers();
    return err;
}

// Counts and stores under one lock, so that the latest count is always the one that remains.
void ISetDebuggerState::LookForObservers()
{
    const std::lock_guard lock(m_observerLock);
    m_isObserved = CountChannels() > 1;
    m_wasObserved = m_wasObserved || m_isObserved;
}

// If there is no memory to tell the observers of a change, they are disconnected: otherwise a clump could be held without their knowing.
void ISetDebuggerState::CommitMethod(const AsyncMethod& method)
{
    if (!IsObserved())
        return method.Execute(this);
    MgErr err = m_builder.BeginTransaction(method, kGenericTxID);
    if (err)
        method.Execute(this);
    else
        err = m_builder.EndTransaction();
    if (err)
        MirrorsMissChange(err);
}
