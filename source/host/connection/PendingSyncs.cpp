// Elements that wait until the development host has caught up with their units.
#include "core/DebugStream.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/ExecQ.h"
#include "exec/systems/ExecThreadLoop.h"
#include "host/connection/Channels.h"
#include "units/testset/TestSet.h"
#include <algorithm>
#include <optional>

bool ParkElement(RTProtocol* protocol, const RTPendingSync& waiting)
{
    const ThMutexHolder holder(gRTRights);
    const auto connection = HeldConnection(protocol);
    if (!connection || !protocol->HasHost())  // a peer that hasn't identified itself as a host would never answer
        return false;
    connection->pendingSyncs.push_back(waiting);
    return true;
}

static bool Take(RTConnection& connection, const RTPendingSync& waiting)
{
    const ThMutexHolder holder(gRTRights);
    auto& list = connection.pendingSyncs;
    const auto found = std::ranges::find(list, waiting);
    if (found == list.end())
        return false;
    list.erase(found);
    return true;
}

bool ResumeWaitingElement(RTConnection& connection, const RTPendingSync& waiting)
{
    if (!Take(connection, waiting))
        return false;
    QElement* const clump = IsLiveDataSpace(waiting.dataSpace) ? QEFromIdx(waiting.dataSpace->Header(), waiting.element) : nullptr;
    if (clump)
        EnQRunQ(clump);
    return true;
}

template <class Test> static void ResumeIf(RTConnection& connection, Test test)
{
    const auto at = [&](size_t place) {
        const ThMutexHolder holder(gRTRights);
        const auto& list = connection.pendingSyncs;
        return place < list.size() ? std::optional(list[place]) : std::nullopt;
    };
    size_t kept = 0;
    while (const std::optional<RTPendingSync> waiting = at(kept)) {
        if (!test(*waiting)) {
            kept++;
            continue;
        }
        DBG_REPORT(kDPrintf, "qe=" << waiting->element << "(dsH=" << DbgFmtPtr(waiting->dataSpace) << ") FROM uQSynchronizeList");
        ResumeWaitingElement(connection, *waiting);
    }
}

void ResumeWaitingElements(RTConnection& connection, OrNull<const Gexon*> unit)
{
    ResumeIf(connection, [=](const RTPendingSync& waiting) {
        return !unit || (IsLiveDataSpace(waiting.dataSpace) && waiting.dataSpace->Header()->unit == unit);
    });
}

static bool IsStopped(const RTPendingSync& waiting)
{
    const QElement* const clump = IsLiveDataSpace(waiting.dataSpace) ? QEFromIdx(waiting.dataSpace->Header(), waiting.element) : nullptr;
    return clump && IsStopped(*clump);
}

void ResumeStoppedClumps()
{
    for (RTConnection* const connection : gRTConnectionList)
        ResumeIf(*connection, [](const RTPendingSync& waiting) { return IsStopped(waiting); });
}
