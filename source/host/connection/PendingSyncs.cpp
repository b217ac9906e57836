// Elements that wait until the development host has caught up with their units.
#include "core/DebugStream.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/ExecQ.h"
#include "exec/systems/ExecThreadLoop.h"
#include "host/connection/Channels.h"
#include "units/KQDataSpace.h"
#include <algorithm>

bool ParkElement(RTProtocol* protocol, const RTPendingSync& waiting)
{
    const ThMutexHolder holder(gRTRights);
    const auto connection = HeldConnection(protocol);
    if (connection)
        connection->pendingSyncs.push_back(waiting);
    return connection != nullptr;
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
    QElement* const element = IsLiveDataSpace(waiting.dataSpace) ? QEFromIdx(waiting.dataSpace->Header(), waiting.element) : nullptr;
    if (element)
        EnQRunQ(element);
    return true;
}

static bool IsOfUnit(const DataSpace* dataSpace, const Gexon* unit) { return IsLiveDataSpace(dataSpace) && dataSpace->Header()->unit == unit; }

void ResumeWaitingElements(RTConnection& connection, const Gexon* unit)
{
    std::vector<RTPendingSync> all;
    {
        const ThMutexHolder holder(gRTRights);
        all = connection.pendingSyncs;
    }
    for (const RTPendingSync& waiting : all) {
        if (unit && !IsOfUnit(waiting.dataSpace, unit))
            continue;
        DBG_REPORT(kDPrintf, "qe=" << waiting.element << "(dsH=" << DbgFmtPtr(waiting.dataSpace) << ") FROM uQSynchronizeList");
        ResumeWaitingElement(connection, waiting);
    }
}
