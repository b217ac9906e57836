#include "variables/io/IONodes.h"
#include "core/IUnknown.h"
#include "hyx/KavloURL.h"
#include "hyx/osdep/LocalHost.h"
#include "text/strings/StringUtils.h"
#include "variables/io/IOVRuntime.h"
#include "variables/nodes/InterfaceRegistry.h"
#include "variables/nodes/NodeRoutines.h"
#include "variables/realtime/RTShared.h"

namespace fq::variable {

// -- Channels of this machine

// The node's data begins with the resolved address of the variable.
static const std::string& AddressOf(const NodeData* node) { return static_cast<const ResolvedAddress*>(node->record->volatileData)->address; }
static IOVRuntimeImplementation* ChannelOf(const NodeData* node) { return static_cast<IOVRuntimeImplementation*>(node->state); }

hyx::Guid IndustrialRunTimeLocalInterface::GetID() const { return hyx::Guid(GuidOf("1205AC33-4AD6-4A2D-B4E9-DF87BE969CC3")); }

MgErr IndustrialRunTimeLocalInterface::Reserve(const TDR& type, DSHeader*, NodeData* node)
{
    auto* const channel = new IOVRuntimeImplementation;
    node->state = channel;
    if (node->option2)
        channel->setDeferredError(kIOOptionErr);
    int32_t unused;
    if (channel->setURL(AddressOf(node), &unused))
        return kNoErr;
    channel->setImmediate(StdStringFromLStr(node->options).find("Mode=Immediate") != std::string::npos);
    if (const int32_t code = channel->openChecked(type, &unused))
        channel->setDeferredError(code);
    return kNoErr;
}

MgErr IndustrialRunTimeLocalInterface::Unreserve(const TDR&, DSHeader*, NodeData* node)
{
    if (IOVRuntimeImplementation* const channel = ChannelOf(node)) {
        channel->close();
        delete channel;
    }
    node->state = nullptr;
    return kNoErr;
}

// Tries again to open a channel that didn't exist before. Each access does this until it succeeds.
static int32_t OpenAnew(const TDR& type, IOVRuntimeImplementation* channel)
{
    TDR unused;
    int32_t status;
    if (IOVRuntimeImplementation::getVarDatatype(hyx::WString(channel->address().c_str()), &unused))
        return kStaleChannelErr;
    channel->setDeferredError(kNoErr);
    const int32_t code = channel->openChecked(type, &status);
    if (code)
        channel->setDeferredError(kStaleChannelErr);
    return code;
}

template <class Access> static int32_t AccessChannel(const TDR& type, NodeData* node, Bool32* errorStatus, Access access)
{
    *errorStatus = 1;
    IOVRuntimeImplementation* const channel = ChannelOf(node);
    if (!channel)
        return kFailureErr;
    const int32_t code = access(*channel);
    if (code != kStaleChannelErr || !*errorStatus)
        return code;
    const int32_t opened = OpenAnew(type, channel);
    return opened ? opened : access(*channel);
}

int32_t IndustrialRunTimeLocalInterface::Read(const TDR& type, DSHeader* dataSpace, NodeData* node, void* data, OrNull<ATime128*> time,
                                              Bool32* errorStatus, OrNull<uint8_t*>)
{
    return AccessChannel(type, node, errorStatus,
                         [&](IOVRuntimeImplementation& channel) { return channel.readVariable(data, time, fq::variable::IOVRuntimeImplementation::Mode(channel.isImmediate()), errorStatus); });
}

int32_t IndustrialRunTimeLocalInterface::Write(const TDR& type, DSHeader* dataSpace, NodeData* node, const void* data, Bool32* errorStatus,
                                               uint8_t*)
{
    return AccessChannel(type, node, errorStatus,
                         [&](IOVRuntimeImplementation& channel) { return channel.writeVariable(data, fq::variable::IOVRuntimeImplementation::Mode(channel.isImmediate()), errorStatus); });
}

bool IndustrialRunTimeLocalInterface::AddErrorStringToErrorCluster(NodeData* node, int32_t code, std::string* source)
{
    if (code)
        *source = AddressOf(node);
    return code;
}

// -- Variables of either kind

namespace {

struct IOVolatileData {
    RTSharedVolatileData remote;  // must be first: the interface for remote variables reads the data as its own
    RTSharedStaticConfig remoteConfig;
    bool isLocal;
};

}  // namespace

static bool IsOnThisMachine(const std::string& address)
{
    const hyx::WString text(address.data(), address.size());
    const hyx::KavloURL url(hyx::IsValidKavloURL(text) ? text : hyx::WString());
    return url.getKind() == hyx::KavloURL::kLocalMachine || (url.size() && hyx::osdep::IsLocalHost(url.begin()->getName()));
}

hyx::Guid IndustrialRunTimeInterface::GetID() const { return hyx::Guid(GuidOf("3B7321DC-0962-48D3-A3EB-19D6BE8017C6")); }

void IndustrialRunTimeInterface::Init()
{
    m_remote = VariableRunTimeInterfaceRegistry::lookup(hyx::Guid(GuidOf("EAE6F5FE-8E7C-483B-8F9C-5C16D103A4B3")));
}

MgErr IndustrialRunTimeInterface::InitConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath, VariableConfig config,
                                                         void** volatileData)
{
    const StaticConfig& io = *static_cast<const StaticConfig*>(config);
    auto data = std::make_unique<IOVolatileData>();
    data->remote.address = ResolveVariableAddress(context, variablePath, io.address);
    data->isLocal = !io.isRemote && IsOnThisMachine(data->remote.address.address);
    data->remoteConfig = {.address = io.address, .setting1 = -1, .setting2 = int32_t(io.depth), .unused12 = 0, .option = io.depth > 1, .unused17 = {},
                          .shape = {io.depth, io.arrayLength, io.pointsPerWaveform}};
    *volatileData = data.release();
    return kNoErr;
}

MgErr IndustrialRunTimeInterface::DisposeConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath,
                                                            VariableConfig config, OrNull<VolatileData> volatileData)
{
    delete static_cast<IOVolatileData*>(volatileData);
    return kNoErr;
}

MgErr IndustrialRunTimeInterface::InitDelegate(NodeData* node, bool* isLocal)
{
    auto& data = *static_cast<IOVolatileData*>(node->record->volatileData);
    IVariableRunTimeBase* const interface = data.isLocal ? &m_local : m_remote;
    const void* const config = data.isLocal ? node->record->config : &data.remoteConfig;
    const SmartPtr<VariableRunTimeRecord> record(new VariableRunTimeRecord(*node->record, interface, config, &data));
    node->state = NewNodeData(node->direction, node->option1, node->option2, node->options, record.get());
    *isLocal = data.isLocal;
    return node->state ? kNoErr : kMemErr;
}

static NodeData* DelegateOf(const NodeData* node) { return static_cast<NodeData*>(node->state); }

MgErr IndustrialRunTimeInterface::Reserve(const TDR& type, DSHeader* dataSpace, NodeData* node)
{
    IVariableRunTimeBase* const interface = InterfaceOf(DelegateOf(node));
    return interface ? interface->Reserve(type, dataSpace, DelegateOf(node)) : kFailureErr;
}

MgErr IndustrialRunTimeInterface::Unreserve(const TDR& type, DSHeader* dataSpace, NodeData* node)
{
    IVariableRunTimeBase* const interface = InterfaceOf(DelegateOf(node));
    return interface ? interface->Unreserve(type, dataSpace, DelegateOf(node)) : kFailureErr;
}

}  // namespace fq::variable

using namespace fq::variable;

static IndustrialRunTimeInterface* IndustrialOf(OrNull<const NodeData*> node) { return dynamic_cast<IndustrialRunTimeInterface*>(InterfaceOf(node)); }

MgErr SharedVariableIndustrialInit(OrNull<NodeData*> node, NodeData** delegate, uint8_t* isLocal)
{
    *delegate = nullptr;
    *isLocal = 0;
    if (!node)
        return kNoErr;
    IndustrialRunTimeInterface* const interface = IndustrialOf(node);
    bool local = false;
    const MgErr err = interface ? interface->InitDelegate(node, &local) : kFailureErr;
    *isLocal = local;
    *delegate = err ? nullptr : DelegateOf(node);
    return err;
}

MgErr SharedVariableIndustrialDispose(OrNull<NodeData*> node)
{
    if (node && node->state && IndustrialOf(node))
        DisposeNodeData(static_cast<NodeData*>(std::exchange(node->state, nullptr)));
    return kNoErr;
}
