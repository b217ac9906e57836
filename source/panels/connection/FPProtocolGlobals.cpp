#include "panels/connection/FPProtocolGlobals.h"
#include "config/CfgTokens.h"
#include "config/ConfigManager.h"
#include "context/JQContext.h"
#include "core/JQExcept.h"
#include "core/threads/Lock.h"
#include "exec/dataspace/CodeMsg.h"
#include "net/AccessLists.h"
#include "net/NConn.h"
#include "panels/connection/FPConnWriteQueElm.h"
#include "panels/serving/FPServerConnection.h"
#include <algorithm>
#include <map>

constinit FPProtocolGlobals gFP;

// A missing setting, or 0, leaves the default.
template <class Word> static void ReadNumber(int32_t token, Word* value)
{
    int32_t number = 0;
    if (!CfgGetDefault(kCfgI32, CfgToken(token), &number) && number)
        *value = Word(number);
}

void ProtocolGlobals::Init()
{
    ReadNumber(286, &stallLimit);
    ReadNumber(287, &queueLimit);
    ReadNumber(269, &netLoadInterval);
    ReadNumber(270, &netLoadItems);
}

JQContext* ProtocolGlobals::GetContext() const { return gMyComputerJQContext; }

void FPProtocolGlobals::Init()
{
    const uint32_t until = connections;
    *this = FPProtocolGlobals();  // an engine that is started anew may have been told less
    connections = until;
    ProtocolGlobals::Init();
    ReadNumber(271, &controlTime);
    gDefaultUnitAccessLevel = controlTime;
    int32_t value = 0;
    if (!CfgGetDefault(kCfgI32, CfgToken(445), &value))
        pingInterval = uint32_t(std::max(value, 0));
    if (!CfgGetDefault(kCfgI32, CfgToken(446), &value))
        inactivityLimit = uint32_t(std::max(value, 0));
    if (!CfgGetDefault(kCfgBool, CfgToken(447), &value))
        checksInactivity = value;
    value = true;
    (void)CfgGetDefault(kCfgBool, "FPClientAllowed", &value);
    asksHosts = value;
    InitFPClientCodePtrs();
}

// -- The table

namespace {

struct ConnTable {
    Lock<"panel connections"> lock;
    std::map<uint32_t, FPServerConnectionPtr> connections;
};

ConnTable& Table()
{
    static ConnTable table;
    return table;
}

}  // namespace

FPServerConnectionPtr HeldFPConnection(uint32_t number)
{
    const std::lock_guard lock(Table().lock);
    const auto found = Table().connections.find(number);
    return found == Table().connections.end() ? nullptr : found->second;
}

std::vector<FPServerConnectionPtr> AllFPConnections()
{
    std::vector<FPServerConnectionPtr> all;
    const std::lock_guard lock(Table().lock);
    for (const auto& [number, connection] : Table().connections)
        all.push_back(connection);
    return all;
}

FPServerConnectionPtr NewFPServerConnection(ProtocolGlobals& globals, const NCAddr& peer, uint32_t socket, bool debugs)
{
    FPServerConnectionPtr made;
    const MgErr err = CodeOf([&] {
        static uint32_t lastNumber = 0;
        made = std::make_shared<FPServerConnection>(globals, ++lastNumber, peer, debugs);
        const std::lock_guard lock(Table().lock);
        Table().connections.emplace(lastNumber, made);
    });
    if (err) {
        (void)NCClose(socket);
        return nullptr;
    }
    made->Accept(socket);
    globals.connections++;
    return made;
}

void ForgetFPConnection(uint32_t number)
{
    FPServerConnectionPtr ended;  // without the lock
    const std::lock_guard lock(Table().lock);
    if (auto node = Table().connections.extract(number))
        ended = std::move(node.mapped());
}

void CleanUpFPPConnections()
{
    for (const FPServerConnectionPtr& connection : AllFPConnections())
        connection->Close(kNoErr);
}

MgErr StartFrontPanels()
{
    gFP.Init();
    return FPConnWriteQueElm::InitPool();
}

void EndWithGoodbye(FPServerConnection& connection)
{
    connection.Close(kNoErr);
    connection.Close(kConnClosedErr);
}

void StopFrontPanels()
{
    for (const FPServerConnectionPtr& connection : AllFPConnections())
        EndWithGoodbye(*connection);
}
