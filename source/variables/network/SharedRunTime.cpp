#include "variables/network/SharedRunTime.h"
#include "components/SlowCalls.h"
#include "core/IUnknown.h"
#include "core/JQExcept.h"
#include "variables/network/Connection.h"

namespace fq::variable {

using Connection = NetworkPublishedRuntimeImplementation;

static Connection* ConnectionOf(const NodeData* node) { return static_cast<Connection*>(node->state); }
static const ResolvedAddress& AddressOf(const NodeData* node) { return *static_cast<const ResolvedAddress*>(node->record->volatileData); }

hyx::Guid SharedRunTimeInterface::GetID() const { return hyx::Guid(GuidOf("A042DD0E-A89E-4630-9BDE-FFF8596DAC40")); }

MgErr SharedRunTimeInterface::InitConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath, VariableConfig config,
                                                     void** volatileData)
{
    *volatileData = new ResolvedAddress(ResolveVariableAddress(context, variablePath, static_cast<const SharedStaticConfig*>(config)->address));
    return kNoErr;
}

MgErr SharedRunTimeInterface::DisposeConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath, VariableConfig config,
                                                        OrNull<VolatileData> volatileData)
{
    delete static_cast<ResolvedAddress*>(volatileData);
    return kNoErr;
}

MgErr SharedRunTimeInterface::Reserve(const TDR&, DSHeader*, NodeData* node)
{
    return CodeOf([&] {
        auto connection = std::make_unique<Connection>(node->direction ? Connection::kWrites : Connection::kReads, node->option2 != 0);
        const auto& config = *static_cast<const SharedStaticConfig*>(node->record->config);
        const MgErr err = connection->connectForNode(AddressOf(node).address, node->direction, node->option1, config.parameterA, config.parameterB);
        if (AddressOf(node).fallback)
            connection->warnIfSound(kAliasUnresolvedErr);
        node->state = connection.release();
        return err;
    });
}

MgErr SharedRunTimeInterface::Unreserve(const TDR&, DSHeader*, NodeData* node)
{
    if (Connection* const connection = static_cast<Connection*>(std::exchange(node->state, nullptr)))
        MakeSlowCall([connection] { delete connection; });
    return kNoErr;
}

int32_t SharedRunTimeInterface::Read(const TDR& type, DSHeader* dataSpace, NodeData* node, void* data, OrNull<ATime128*> time,
                                     Bool32* errorStatus, OrNull<uint8_t*> waitFlag)
{
    return ConnectionOf(node) ? ConnectionOf(node)->read(type, data, time, errorStatus, waitFlag) : int32_t(kFailureErr);
}

int32_t SharedRunTimeInterface::Write(const TDR& type, DSHeader* dataSpace, NodeData* node, const void* data, Bool32* errorStatus, uint8_t*)
{
    return ConnectionOf(node) ? ConnectionOf(node)->write(type, data, errorStatus) : int32_t(kFailureErr);
}

bool SharedRunTimeInterface::AddErrorStringToErrorCluster(NodeData* node, int32_t, std::string* source)
{
    *source = AddressOf(node).address;
    return true;
}

uint32_t SharedRunTimeInterface::GetOccurrence(NodeData* node)
{
    return ConnectionOf(node) ? ConnectionOf(node)->getOccurrence(node->direction ? Connection::kWrites : Connection::kReads) : 0;
}

}  // namespace fq::variable
