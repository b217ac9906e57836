/*
 * Reads the settings and keeps the table through which connections are found by number. A new
 * connection is entered in one map, moves to the hidden one when it begins to end, and is dropped
 * from there at last. One lock guards both maps, while the functions that list connections hand
 * out copies, so that callers can close connections without holding it. StartFrontPanels has to
 * run before connections are made, since it also prepares the pool for their queued messages.
 */
#include "panels/connection/FPProtocolGlobals.h"
#include "config/Settings.h"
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

// Returns the default for a setting of 0, too.
static uint32_t NumberOrDefault(SettingId id)
{
    const int32_t number = ReadSetting(id);
    return uint32_t(number ? number : GetDefaultSetting(id));
}

void ProtocolGlobals::Init()
{
    stallLimit = NumberOrDefault("RemotePanel.StallLimit");
    // A negative setting turns into a huge unsigned number and ends at the cap: -1 becomes
    // 4294967295, then 1000000. The cap leaves room in int32_t for the value count that SendPacket
    // adds.
    queueLimit = int32_t(std::min(NumberOrDefault("RemotePanel.QueueLimit"), 1'000'000u));  // connections add to it
    netLoadInterval = NumberOrDefault("RemotePanel.NetLoadInterval");
    netLoadItems = NumberOrDefault("RemotePanel.NetLoadItems");
}

JQContext* ProtocolGlobals::GetContext() const { return gMyComputerJQContext; }

void FPProtocolGlobals::Init()
{
    // The assignment below resets every member, but this count goes on over restarts.
    const uint32_t until = connections;
    *this = FPProtocolGlobals();  // when the engine is restarted, fewer settings may be given than before
    connections = until;
    ProtocolGlobals::Init();
    controlTime = NumberOrDefault("RemotePanel.ControlTime");
    gDefaultUnitAccessLevel = controlTime;
    // Unlike with NumberOrDefault, 0 is kept here because it means no pings; negative numbers
    // become 0 as well.
    pingInterval = uint32_t(std::max(ReadSetting("RemotePanel.PingInterval"), 0));
    inactivityLimit = uint32_t(std::max(ReadSetting("RemotePanel.InactivityLimit"), 0));
    checksInactivity = ReadSetting("RemotePanel.CheckInactivity");
    asksHosts = ReadSetting("FPClientAllowed");
    InitFPClientCodePtrs();
}

// -- The table

namespace {

struct ConnTable {
    Lock<"panel connections"> lock;
    std::map<uint32_t, FPServerConnectionPtr> connections, hidden;
};

ConnTable& Table()
{
    static ConnTable table;
    return table;
}

}  // namespace

FPServerConnectionPtr HeldFPConnection(uint32_t conn)
{
    const std::lock_guard lock(Table().lock);
    const auto found = Table().connections.find(conn);
    return found == Table().connections.end() ? nullptr : found->second;
}

static std::vector<FPServerConnectionPtr> ListOf(const std::map<uint32_t, FPServerConnectionPtr>& connections)
{
    std::vector<FPServerConnectionPtr> all;
    const std::lock_guard lock(Table().lock);
    for (const auto& [number, connection] : connections)
        all.push_back(connection);
    return all;
}

std::vector<FPServerConnectionPtr> AllFPConnections() { return ListOf(Table().connections); }
std::vector<FPServerConnectionPtr> HiddenFPConnections() { return ListOf(Table().hidden); }

FPServerConnectionPtr NewFPServerConnection(ProtocolGlobals& globals, const NCAddr& peer, uint32_t socket, bool debugs)
{
    FPServerConnectionPtr made;
    const MgErr err = CodeOf([&] {
        // Changed outside the lock, which relies on connections being made by the main loop only.
        // The first number is 1.
        static uint32_t lastNumber = 0;
        made = std::make_shared<FPServerConnection>(globals, ++lastNumber, peer, debugs);
        const std::lock_guard lock(Table().lock);
        Table().connections.emplace(lastNumber, made);
    });
    // The socket reaches the connection only in Accept, so after a failure it must be closed here.
    if (err) {
        (void)NCClose(socket);
        return nullptr;
    }
    made->Accept(socket);
    globals.connections++;
    return made;
}

void HideFPConnection(uint32_t conn)
{
    const std::lock_guard lock(Table().lock);
    // Moving the node allocates nothing, so this can't fail for lack of memory. If the number is
    // unknown the node is empty and nothing is inserted.
    Table().hidden.insert(Table().connections.extract(conn));
}

void ForgetFPConnection(uint32_t conn)
{
    FPServerConnectionPtr ended;  // destroyed after the lock is released
    const std::lock_guard lock(Table().lock);
    if (auto node = Table().hidden.extract(conn))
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
    // The first call queues the goodbye, tries to write it and returns with the connection still
    // open; this one has an error code and therefore ends it without waiting. If the first call
    // has already closed it, this does nothing.
    connection.Close(kConnClosedErr);
}

void StopFrontPanels()
{
    for (const FPServerConnectionPtr& connection : AllFPConnections())
        EndWithGoodbye(*connection);
}
