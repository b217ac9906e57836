#include "panels/serving/LoadImage.h"
#include "components/IProbeRuntime.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/panel/PanelData.h"
#include "linker/graph/LinkObj.h"
#include "loading/KQLoad.h"
#include "loading/LoadSources.h"
#include "net/PacketBlocks.h"
#include "panels/messages/UnitMessages.h"
#include "panels/serving/DebuggedUnits.h"
#include "panels/units/DSPackage.h"
#include "panels/units/OnTargetPath.h"
#include "panels/viewers/RemoteFPObserver.h"
#include "server/refs/KQRef.h"
#include "text/strings/StringUtils.h"
#include "units/Gexon.h"
#include <cstring>

namespace {

// Precedes the unit's file and its values. Big-endian.
struct KQMemImage {
    uint32_t reservedA;
    uint32_t probeFlags;  // KQFlags3 of a plain probe
    uint32_t instrState;
    uint32_t reservedB;
    uint8_t name[256];
    uint8_t otherName[256];
    uint32_t hostWords[2];
    int32_t kind;
    uint32_t reservedC;
    uint32_t asksForUpdates;
    uint32_t hasRemotePanel;
    uint32_t reservedD[3];
    uint32_t probedRef;   // the unit on whose wire the probe is put; 0 if the unit is no probe
    uint32_t probedNode;
    uint32_t probedSignal;
    uint32_t reservedE[4];
};
static_assert(sizeof(KQMemImage) == 592 && offsetof(KQMemImage, probedRef) == 564);

class ImageLoad {
public:
    explicit ImageLoad(ClientCommand& command) : m_connection(command.connection), m_data(command.data) {}

    void Run()
    {
        Prepare([this] { Read(), Load(), OrThrow(SetUp()); });
        OrThrow(Serve());
        Prepare([this] { OrThrow(ObserveForDebugger(&m_connection.GetRChannel(), m_unit)); });
        OrThrow(AddRemoteFPObserver(m_unit, m_connection, 0, m_ref));
        if (m_image.probedRef || m_image.hasRemotePanel)
            OrThrow(ShowToDebugger(m_connection, m_unit, true));
        if (m_image.probedRef)
            OrThrow(Hook());
    }
    // Sends what the debugger can't assign to a unit before it has the unit's number.
    MgErr TellOfPanel()
    {
        if (m_image.probedRef && m_unit->Kind() == kStandardKQ)
            SendSubKQs(m_connection);
        return SendAllControlValues(m_connection, m_ref);
    }
    uint32_t Ref() const { return m_ref; }
    void Drop()  // closes or unloads a unit that can't be used
    {
        if (m_ref)
            (void)m_connection.CloseKQForConnection(m_ref);
        else if (m_object.Get())
            (void)m_unit->MarkAndPurge(0, 1);
    }

private:
    using Bytes = std::span<const uint8_t>;

    // Reports every error of the work as one code, since debuggers know only one for a unit that doesn't fit.
    template <class Work> static void Prepare(Work work)
    {
        if (const MgErr err = CodeOf(work)) {
            DBG_REPORT(kDPrintf, "The unit that a remote debugger has sent can't be used, err=" << err);
            OrThrow(kArgErr);
        }
    }
    void Read();
    void Load();
    MgErr SetUp();
    MgErr Serve();
    MgErr Hook();

    FPServerConnection& m_connection;
    Bytes m_data, m_file, m_values;
    KQMemImage m_image = {};
    Gexon* m_unit = nullptr;
    LinkObjWatcher m_object{nullptr};  // watches the unit, which may be unloaded with its reference
    uint32_t m_ref = 0;
};

}  // namespace

void ImageLoad::Read()
{
    OrThrow(m_data.size() < sizeof m_image ? kCorruptErr : kNoErr);
    std::memcpy(&m_image, m_data.data(), sizeof m_image);
    m_data = m_data.subspan(sizeof m_image);
    Bytes skipped;
    for (Bytes* const block : {&m_file, &skipped, &skipped, &skipped, &m_values})
        OrThrow(TakeBlock(&m_data, block) ? kNoErr : kCorruptErr);
    OrThrow(m_file.empty() || !m_image.name[0] ? kCorruptErr : kNoErr);
    DBG_REPORT(kDPrintf, "LoadKQFromMemImage: kqSize = " << m_file.size() << ", opDataHandleSz = " << m_values.size());
}

void ImageLoad::Load()
{
    constexpr uint64_t kFlags = LoadStateFlags::kNoSearch | LoadStateFlags::kNoWarnings | LoadStateFlags::kNoErrorDialog |
                                LoadStateFlags::kDoNotCloseKQRF | LoadStateFlags::kLoadKQCloneMapFromKQRsrc;
    LinkIdentity identity(QualifiedName(StdStringFromPStr(m_image.name)), m_connection.GetJQContext(), nullptr);
    OrThrow(SetOnTargetPath(&identity));
    OrThrow(FindKQByIdentity(identity) ? kFailureErr : kNoErr);  // a load would return the unit that already has this name
    AutoDSHandle<UHandle> file;
    OrThrow(DSCopyBlockToHandle(file.Slot(), m_file.data(), uint32_t(m_file.size())));
    LoadInstrumentSource* source = nullptr;
    OrThrow(OpenKQSourceFromHandle(&source, file.Detach(), kTakesHandle));
    MgErr err = kNoErr;
    (void)GetInstHandle(identity, &m_unit, kFlags, nullptr, &err, &source);
    if (source)
        (void)source->Close(m_unit);
    OrThrow(m_unit ? kNoErr : err ? err : kFailureErr);
    m_object.Watch(m_unit->m_linkObj);
    DBG_REPORT(kDPrintf, "Successfully loaded " << m_unit);
}

MgErr ImageLoad::SetUp()
{
    DataSpace* const space = m_unit->m_execution.dataBlock;
    if (!space || !m_unit->m_execution.GetKQExecState())
        return kFailureErr;
    DSHeader* const header = space->Header();
    const KQInstrState marks = KQInstrState(m_image.instrState) & (kKQDebugRecords | kKQDebugFlag2);
    std::memcpy(m_unit->m_hostWords, m_image.hostWords, sizeof m_unit->m_hostWords);
    m_unit->m_instrState |= marks;
    if (const MgErr err = EnsureUpdateQueue(header))
        return err;
    header->debugRequest |= uint8_t((marks & kKQDebugRecords ? 1 : 0) | (marks & kKQDebugFlag2 ? 2 : 0));
    header->wantsNewValues = header->panelUpdateLatch = uint8_t(m_image.asksForUpdates);
    DSRecalcNeedsDebugCheck(header);
    return m_values.empty() ? kNoErr : UnpackDSData(space, m_values, false);
}

// Hands the unit to the connection, which closes it when it ends.
MgErr ImageLoad::Serve()
{
    if (!m_connection.IsOpen())
        return kConnClosedErr;
    if (const MgErr err = KQRefGetByPtr(m_unit, &m_ref, kKQRefTrusted | kKQRefAnyKind | kKQRefNoAccessCheck, nullptr, nullptr))
        return err;
    const int32_t elements = m_unit->m_execution.dataBlock->Header()->fpElementCount;
    const MgErr err = m_connection.Serve({.ref = m_ref, .unit = m_unit, .name = m_unit->m_identity.GetDelimitedName(), .isFromImage = true,
                                          .hasClone = false, .elementCount = elements});
    if (err)
        (void)KQRefRelease(std::exchange(m_ref, 0));
    return err;
}

MgErr ImageLoad::Hook()
{
    DataSpace* const probed = m_connection.units.Find(m_image.probedRef) ? TargetDSOfRefnum(m_image.probedRef) : nullptr;
    if (!probed)
        return kArgErr;
    if (m_unit->Kind() == kProbeKQ)
        m_unit->m_flags3 |= KQFlags3(m_image.probeFlags);
    return Component<IProbeRuntime>::Get().HookProbe(m_unit, probed, m_image.probedNode, m_image.probedSignal);
}

void LoadKQFromMemImage(ClientCommand& command)
{
    ImageLoad load(command);
    const MgErr err = CodeOf([&] { load.Run(); });
    if (err) {
        DBG_REPORT(kDPrintf, "A remote debugger's unit can't be loaded, err=" << err);
        load.Drop();
    }
    FPMsgInfo reply(kFPLoadProbeReply, err ? 0 : load.Ref());
    MgErr sent = command.connection.SendPacket(std::move(reply.Answering(command.header, err)));
    if (!err && !sent)
        sent = load.TellOfPanel();
    if (sent)
        DBG_REPORT(kDPrintf, "The unit that a remote debugger has sent can't be shown to it, err=" << sent);
}
