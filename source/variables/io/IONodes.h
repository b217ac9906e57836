// How compiled units access I/O variables. Channels of this machine are read and written through
// calls. Channels of other machines are variables on the network, whose values pass through a FIFO.
// Only linking shows which of the two applies, so each node has a second node, the delegate, which
// works in one of these ways.
#pragma once
#include "variables/nodes/RunTimeInterface.h"

namespace fq::variable {

// Serves the delegates for local channels. Their volatile data begins with the address. This
// interface isn't registered.
class IndustrialRunTimeLocalInterface final : public IVariableRunTimeProcs {
public:
    hyx::Guid GetID() const override;
    uint32_t GetConfigSize() const override { return 0; }
    MgErr InitConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath, VariableConfig config,
                                 void** volatileData) override
    {
        return kNoErr;
    }
    MgErr DisposeConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath, VariableConfig config,
                                    OrNull<VolatileData> volatileData) override { return kNoErr; }
    MgErr Reserve(const TDR& type, DSHeader* dataSpace, NodeData* node) override;  // if this fails, each access returns the error
    MgErr Unreserve(const TDR& type, DSHeader* dataSpace, NodeData* node) override;
    bool ShouldPreventReadDataModification() override { return true; }
    int32_t Read(const TDR& type, DSHeader* dataSpace, NodeData* node, void* data, OrNull<ATime128*> time, Bool32* errorStatus,
                 OrNull<uint8_t*> waitFlag) override;
    int32_t Write(const TDR& type, DSHeader* dataSpace, NodeData* node, const void* data, Bool32* errorStatus, uint8_t* unused) override;
    bool AddErrorStringToErrorCluster(NodeData* node, int32_t code, std::string* source) override;
    bool CanGenerateError() override { return true; }
    bool MightWaitOnFirstCall() override { return true; }
    uint32_t GetOccurrence(NodeData* node) override { return 0; }
};

class IndustrialRunTimeInterface final : public IVariableRunTimeCustomGencode {
public:
    struct StaticConfig {  // the configuration in the unit's file
        LStrHandle address;
        uint8_t unused4[6];
        uint8_t isRemote;  // access it through the network, even if it is on this machine
        uint8_t unused11;
        uint32_t depth, arrayLength, pointsPerWaveform;  // size of the FIFO
        bool HasSameFIFO(const StaticConfig& other) const
        {
            return depth == other.depth && arrayLength == other.arrayLength && pointsPerWaveform == other.pointsPerWaveform;
        }
    };
    static_assert(sizeof(StaticConfig) == 24);

    hyx::Guid GetID() const override;
    void Init() override;
    uint32_t GetConfigSize() const override { return sizeof(StaticConfig); }
    bool HaveSameDatum(VariableConfig config, VariableConfig other) const override
    {
        return static_cast<const StaticConfig*>(config)->HasSameFIFO(*static_cast<const StaticConfig*>(other));
    }
    bool HasConfigAddress() const override { return true; }
    MgErr InitConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath, VariableConfig config,
                                 void** volatileData) override;
    MgErr DisposeConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath, VariableConfig config,
                                    OrNull<VolatileData> volatileData) override;
    MgErr Reserve(const TDR& type, DSHeader* dataSpace, NodeData* node) override;
    MgErr Unreserve(const TDR& type, DSHeader* dataSpace, NodeData* node) override;
    bool ShouldPreventReadDataModification() override { return true; }

    MgErr InitDelegate(NodeData* node, bool* isLocal);  // node->state becomes the delegate

private:
    IndustrialRunTimeLocalInterface m_local;
    IVariableRunTimeBase* m_remote = nullptr;  // owned by the registry
};

}  // namespace fq::variable

// For compiled code (category 45), called when the unit is loaded and when it is unloaded. Accesses
// use *delegate: through calls if *isLocal is 1, otherwise through the routines for FIFOs.
// *delegate is null if node is null.
MgErr SharedVariableIndustrialInit(OrNull<fq::variable::NodeData*> node, fq::variable::NodeData** delegate, uint8_t* isLocal);
MgErr SharedVariableIndustrialDispose(OrNull<fq::variable::NodeData*> node);
