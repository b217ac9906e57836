#include "panels/serving/OpenPanel.h"
#include "context/ContextIterators.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "loading/KQLoad.h"
#include "panels/messages/UnitMessages.h"
#include "panels/serving/DebuggedUnits.h"
#include "panels/serving/PanelClones.h"
#include "panels/units/OnTargetPath.h"
#include "panels/units/PanelAccess.h"
#include "panels/viewers/PanelControl.h"
#include "panels/viewers/PanelMode.h"
#include "panels/viewers/RemoteFPObserver.h"
#include "server/refs/KQRef.h"
#include "server/refs/Unopened.h"
#include "units/Gexon.h"
#include "units/graph/KQLinkObj.h"
#include "units/testset/TestSet.h"
#include "units/testset/TestSetCleanup.h"

// -- Finding the unit

// Splits a panel's name into the names of libraries and of the unit, which may become names of folders. The parts are separated by a
// slash, as in the addresses of web pages, or by a colon, as in the names that are sent with panels.
static QualifiedName ParsePanelName(const std::string& text)
{
    QualifiedName name;
    for (size_t start = 0; start <= text.size();) {
        const size_t end = std::min(text.find_first_of("/:", start), text.size());
        const std::string part = text.substr(start, end - start);
        const bool isName = !part.empty() && part != "." && part != ".." && part.find_first_of(std::string("\\\0", 2)) == part.npos;
        OrThrow(isName ? name.InsertPart(part, name.GetNumParts()) : kPanelNotFoundErr);
        start = end + 1;
    }
    return name;
}

static bool MayShow(const Gexon* unit) { return KQAccessAllowed(unit->GetOriginal()->m_identity); }

// Loads the unit, but only if the client may see it.
static Gexon* LoadForPanel(LinkIdentity identity)
{
    constexpr uint64_t kFlags = LoadStateFlags::kForceIdle | LoadStateFlags::kNoDialog | LoadStateFlags::kNoErrorDialog | LoadStateFlags::kNoWarnings |
                                LoadStateFlags::kSuppressDocMods;
    Gexon* unit = nullptr;
    MgErr err = SetOnTargetPath(&identity);
    OrThrow(err || KQAccessAllowed(identity) ? kNoErr : kPanelRefusedErr);
    if (!err)
        (void)GetInstHandle(identity, &unit, kFlags, nullptr, &err);
    if (!unit)
        DBG_REPORT(kDPrintf, identity << " can't be loaded for a panel client, err=" << err);
    return unit;
}

static Gexon* FindKQForRemotePanel(const std::string& text)
{
    OrThrow(RemovalOfAll::IsOf(gMyComputerJQContext) ? kPanelNotFoundErr : kNoErr);
    const LinkIdentity identity(ParsePanelName(text), gMyComputerJQContext, nullptr);
    Gexon* unit = FindKQByIdentity(identity);  // finds a loaded unit wherever its file is
    if (!unit)
        unit = LoadForPanel(identity);
    OrThrow(unit && !(unit->m_flags3 & kKQLeaving) ? kNoErr : kPanelNotFoundErr);
    return unit;
}

// Finds a loaded unit: debuggers never cause one to be loaded.
static Gexon* FindKQForDebugger(const std::string& text, JQContext* context)
{
    Gexon* const unit = FindKQByName(ParsePanelName(text), context);
    OrThrow(unit && !(unit->m_flags3 & kKQLeaving) ? kNoErr : kPanelNotSentErr);
    return unit;
}

// -- Checking that it has a panel to show

static MgErr HasPanel(const Gexon* unit)
{
    if (!MayShow(unit))
        return kPanelRefusedErr;
    if (!IsStandardFamily(unit->Kind()) && unit->Kind() != kPolyKQ)
        return kPanelKindErr;
    return unit->m_execution.GetKQExecState() ? kNoErr : kPanelBrokenErr;
}

static MgErr CheckPanel(Gexon* unit)
{
    if (const MgErr err = HasPanel(unit))
        return err;
    EnterRemotePanelMode(unit);
    if (!(unit->m_instrState & (kKQNoPatching | kKQEditing)))
        return kNoErr;
    LeaveRemotePanelMode(unit);
    return kPanelEditedErr;
}

MgErr PrepareRemotePanelInstance(FPServerConnection& connection, Gexon* unit, uint32_t* ref, bool counted)
{
    const KQRefOptions options = kKQRefTrusted | kKQRefAnyKind | kKQRefNoAccessCheck | (counted ? kKQRefPlain : kKQRefUncounted);
    if (const MgErr err = KQRefGetByPtr(unit, ref, options, nullptr, nullptr))
        return err;
    const bool clones = unit->IsReentrant() && !connection.Debugs();
    MgErr err = clones ? TakePanelClone(*ref) : kNoErr;
    if (!err)
        err = CodeOf([&] {
            Gexon* const shown = OrThrow(UnitOfRefnum(*ref));
            return connection.Serve({*ref, shown, unit->m_identity.GetDelimitedName(), false, clones, shown->m_execution.dataBlock->Header()->fpElementCount, !counted});
        });
    if (err)
        clones ? GiveBackPanelClone(*ref, false) : void(KQRefRelease(*ref));
    return err;
}

// -- Opening

// Returns whether the client has so many clones of the unit that a further one would keep others waiting when the client leaves.
static bool HasEnoughOf(const Gexon* unit, const ServedUnits& units)
{
    constexpr int32_t kMostClones = 256;
    int32_t clones = 0;
    return units.Any([&](const ServedUnit& each) { return each.hasClone && each.unit->GetOriginal() == unit && ++clones == kMostClones; });
}

// Opens the unit and returns the client's number for it, or 0 if the client has disconnected. Throws the error if the unit can't be
// opened.
static uint32_t OpenFor(ClientCommand& command, Gexon* unit)
{
    FPServerConnection& connection = command.connection;
    if (connection.Debugs())
        EnterRemotePanelMode(unit);
    MgErr refused = connection.Debugs() ? kNoErr : CheckPanel(unit);
    uint32_t ref = connection.units.ServerRefnumOfKQ(unit);
    if (!refused && connection.IsOpen() && !ref && (HasEnoughOf(unit, connection.units) || PrepareRemotePanelInstance(connection, unit, &ref)))
        refused = kPanelNotSentErr;
    if (refused || !connection.IsOpen()) {  // the client may have disconnected while the unit was loaded
        if (IsValidKQ(unit)) {  // releasing a reference may have unloaded the unit
            LeaveRemotePanelMode(unit);
            CloseUnopened(unit);
        }
        OrThrow(refused);
        return 0;
    }
    if (const MgErr err = SendKQDownloadInfo(connection, ref, command.header.sequence)) {
        (void)connection.CloseKQForConnection(ref);
        OrThrow(err);
    }
    return ref;
}

static void OpenByName(ClientCommand& command, const std::string& name)
{
    JQContext* const context = command.connection.GetJQContext();
    (void)OpenFor(command, command.connection.Debugs() ? FindKQForDebugger(name, context) : FindKQForRemotePanel(name));
}

static void SendAgain(ClientCommand& command)
{
    const uint32_t ref = command.header.serverRef;
    OrThrow(command.connection.units.Find(ref) && command.Unit() ? kNoErr : kPanelNotFoundErr);
    OrThrow(command.connection.Debugs() || MayShow(command.Unit()) ? kNoErr : kPanelRefusedErr);
    OrThrow(SendKQDownloadInfo(command.connection, ref, command.header.sequence));
}

void OpenPanel(ClientCommand& command)
{
    const std::string name = command.Text();
    const MgErr err = CodeOf([&] { command.header.serverRef ? SendAgain(command) : OpenByName(command, name); });
    if (!err)
        return;
    DBG_REPORT(kDPrintf, "The panel of \"" << name.c_str() << "\" can't be sent to a panel client, err=" << err);
    SendRefusal(command.connection, command.header.sequence, err, name);
}

// Returns watchers instead of pointers, because opening one unit may unload another.
static std::vector<LinkObjWatcher> ShownUnits(const FPServerConnection& connection)
{
    std::vector<LinkObjWatcher> units;
    if (!JQContext::IsValidContext(connection.GetJQContext()))
        return units;
    for (TestSetIterator each(connection.GetJQContext()); each; ++each) {
        const Gexon& unit = **each;
        if (!unit.IsClone() && !unit.IsEmbedded() && !(unit.m_flags3 & kKQLeaving) && !HasPanel(&unit) && !connection.units.ServerRefnumOfKQ(&unit))
            units.emplace_back(unit.m_linkObj);
    }
    return units;
}

void OpenAllPanels(ClientCommand& command)
{
    FPServerConnection& connection = command.connection;
    bool any = false;
    for (const LinkObjWatcher& each : ShownUnits(connection)) {
        uint32_t ref = 0;
        const MgErr err = each.Get() && connection.IsOpen() ? CodeOf([&] { ref = OpenFor(command, GetKQFromLinkObj(each.Get())); }) : kNoErr;
        OrThrow(err == kMemErr ? err : kNoErr);
        if (ref)
            connection.lastUnit = ref, any = true;
    }
    FPMsgInfo end(any ? kFPKQsAnnounced : kFPMainKQDone);
    (void)connection.SendPacket(std::move(end.Answering(command.header, any ? kNoErr : kNoDebuggableUnitErr)));
}

// -- The panel has arrived

// Sends the marks of nodes if other debuggers may have set some. Otherwise asks the client for its own marks.
static MgErr SendDebuggerState(FPServerConnection& connection, uint32_t ref)
{
    const bool others = connection.Debugs() && connection.GetProtocolGlobals().connections > 1;
    return connection.SendPacket(FPMsgInfo(others ? kFPKQInfoWithDebugState : kFPNodeFlagsRequest, ref));
}

static MgErr ShowPanel(ClientCommand& command, uint32_t owner)
{
    FPServerConnection& connection = command.connection;
    const uint32_t ref = command.header.serverRef;
    Gexon* const unit = command.Unit();
    const bool hadIt = FindRemoteFPObserver(unit, &connection);
    if (hadIt)
        DBG_REPORT(kDPrintf, "Already added to KQ's FP Observer List");
    else if (const MgErr err = AddRemoteFPObserver(unit, connection, 0, ref, owner))
        return err;
    Gexon* const outer = connection.units.Find(owner) ? UnitOfRefnum(owner) : nullptr;
    if (RemoteFPObserver* const outside = outer ? FindRemoteFPObserver(outer, &connection) : nullptr)
        (void)outside->AddSubPanelKQ(ref);  // otherwise control of the inner panel doesn't follow that of the outer one
    if (hadIt)
        TellPanelControlAgain(connection, unit);
    MgErr err = SendDebuggerState(connection, ref);
    if (!err && connection.Debugs() && !command.Space()->Header()->windowOpen)
        return kNoErr;
    if (!err)
        err = SendAllControlValues(connection, ref);
    return err ? err : SendKQState(connection, ref);
}

// Registers the client as a viewer of the panel, and sends it the values.
void commands::PanelHasArrived(ClientCommand& command)
{
    FPServerConnection& connection = command.connection;
    const uint32_t ref = command.header.serverRef;
    const FPOpCode opCode = command.header.opCode;
    const uint32_t owner = opCode == kFPClientDownloadSubKQAck ? command.header.Words<FPInsideWords>().owner : 0;
    MgErr err = command.header.error;
    if (!err)
        err = command.Unit() ? ShowPanel(command, owner) : kArgErr;
    if (!err && connection.lastUnit && connection.lastUnit == ref)
        LastUnitHasCome(connection, opCode == kFPClientDownloadMainKQAck);
    if (!err)
        return;
    DBG_REPORT(kDPrintf, "Server::CommandAction: for kFPClientDownloadKQAck, received errorCode = " << err);
    (void)connection.CloseKQForConnection(ref);
    if (connection.Debugs() && command.header.error && opCode != kFPClientDownloadMainKQAck)
        connection.Close(command.header.error);  // a debugger can't continue without the unit
}
