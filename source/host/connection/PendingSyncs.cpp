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
    if (!connection || !protocol->HasHost())  // who has just come would never answer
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

static bool IsOfUnit(const DataSpace* dataSpace, const Gexon* unit) { return IsLiveDataSpace(dataSpace) && dataSpace->Header()->unit == unit; }

void ResumeWaitingElements(RTConnection& connection, const Gexon* unit)
{
    const auto at = [&](size_t place) {
        const ThMutexHolder holder(gRTRights);
        const auto& list = connection.pendingSyncs;
        return place < list.size() ? std::optional(list[place]) : std::nullopt;
    };
    size_t kept = 0;
    while (const std::optional<RTPendingSync> waiting = at(kept)) {
        if (unit && !IsOfUnit(waiting->dataSpace, unit)) {
            kept++;
            continue;
        }
        DBG_REPORT(kDPrintf, "qe=" << waiting->element << "(dsH=" << DbgFmtPtr(waiting->dataSpace) << ") FROM uQSynchronizeList");
        ResumeWaitingElement(connection, *waiting);
    }
}
