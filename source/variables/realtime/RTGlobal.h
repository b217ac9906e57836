// Variables of this engine alone for time-critical loops: nobody waits for anybody. One value deep they are a cell that
// nodes read and write; deeper ones are a FIFO, which compiled code uses itself.
#pragma once
#include "variables/nodes/RunTimeInterface.h"
#include "variables/realtime/FIFOHelpers.h"

// As the unit's file has it.
struct RTGlobalStaticConfig {
    uint8_t timestamps;
    uint8_t unused1[7];
    fq::variable::RT::RTFIFOShape shape;

    static bool HaveSameDatum(VariableConfig config, VariableConfig other)
    {
        const auto &a = *static_cast<const RTGlobalStaticConfig*>(config), &b = *static_cast<const RTGlobalStaticConfig*>(other);
        return !a.timestamps == !b.timestamps && a.shape == b.shape;
    }
};
static_assert(sizeof(RTGlobalStaticConfig) == 20);

class RTGlobalNonBufferedRunTimeInterface final : public fq::variable::IVariableRunTimeProcs {
public:
    fq::hyx::Guid GetID() const override;
    uint32_t GetConfigSize() const override { return sizeof(RTGlobalStaticConfig); }
    bool HaveSameDatum(VariableConfig config, VariableConfig other) const override { return RTGlobalStaticConfig::HaveSameDatum(config, other); }
    MgErr InitConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath, VariableConfig config,
                                 void** volatileData) override;
    MgErr DisposeConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath, VariableConfig config,
                                    OrNull<VolatileData> volatileData) override;
    // A node keeps its error: each access answers that.
    MgErr Reserve(const TDR& type, DSHeader* dataSpace, fq::variable::NodeData* node) override;
    MgErr Unreserve(const TDR& type, DSHeader* dataSpace, fq::variable::NodeData* node) override;
    bool ShouldPreventReadDataModification() override { return true; }
    int32_t Read(const TDR& type, DSHeader* dataSpace, fq::variable::NodeData* node, void* data, OrNull<ATime128*> time, Bool32* errorStatus,
                 OrNull<WaitFlag> waitFlag) override;
    int32_t Write(const TDR& type, DSHeader* dataSpace, fq::variable::NodeData* node, const void* data, Bool32* errorStatus,
                  uint8_t* unused) override;
    bool AddErrorStringToErrorCluster(fq::variable::NodeData* node, int32_t code, std::string* source) override { return code; }  // the name is enough
    bool CanGenerateError() override { return true; }
    bool MightWaitOnFirstCall() override { return false; }
    uint32_t GetOccurrence(fq::variable::NodeData* node) override;
};

class RTGlobalBufferedRunTimeInterface final : public fq::variable::IVariableRunTimeCustomGencode {
public:
    fq::hyx::Guid GetID() const override;
    uint32_t GetConfigSize() const override { return sizeof(RTGlobalStaticConfig); }
    bool HaveSameDatum(VariableConfig config, VariableConfig other) const override { return RTGlobalStaticConfig::HaveSameDatum(config, other); }
    MgErr InitConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath, VariableConfig config,
                                 void** volatileData) override;
    MgErr DisposeConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath, VariableConfig config,
                                    OrNull<VolatileData> volatileData) override;
    MgErr Reserve(const TDR& type, DSHeader* dataSpace, fq::variable::NodeData* node) override { return kNoErr; }  // the routines below do it
    MgErr Unreserve(const TDR& type, DSHeader* dataSpace, fq::variable::NodeData* node) override { return kNoErr; }
    bool ShouldPreventReadDataModification() override { return true; }
};

// For compiled code (category 1): the refnum of the variable's FIFO, which the first node makes and the last one deletes.
// The type is an index of the data space's type map. Each reservation is followed by a release, also one that failed.
void GlobalVariableRTGlobalReserve(DSHeader* dataSpace, uint32_t typeIndex, fq::variable::NodeData* node, void* datum, uint32_t* fifo,
                                   MgErr* status, Bool32 timestamps);
void GlobalVariableRTGlobalUnreserve(OrNull<fq::variable::NodeData*> node, uint32_t unused);

namespace fq::variable::RT {

// A FIFO without a name for values of the type. kArgErr: they hold texts or arrays that no slot has room for.
[[nodiscard]] MgErr MakeVariableFifo(const TDR& type, const RTFIFOShape& shape, bool timestamps, uint32_t* fifo);
// Reading nodes get an array with room for all elements.
[[nodiscard]] MgErr PrepareDatum(const TDR& type, const RTFIFOShape& shape, const NodeData& node, void* datum);

}  // namespace fq::variable::RT
