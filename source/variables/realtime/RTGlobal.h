// Variables for time-critical loops, which exist only in this engine and never make a thread wait.
// Those that hold a single value are a cell that nodes read and write. Those that hold several are
// a FIFO, which compiled code uses directly.
#pragma once
#include "variables/nodes/RunTimeInterface.h"
#include "variables/realtime/FIFOHelpers.h"

// The configuration in the unit's file.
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
    // If this fails, the node keeps the error, and each access returns it.
    MgErr Reserve(const TDR& type, DSHeader* dataSpace, fq::variable::NodeData* node) override;
    MgErr Unreserve(const TDR& type, DSHeader* dataSpace, fq::variable::NodeData* node) override;
    bool ShouldPreventReadDataModification() override { return true; }
    int32_t Read(const TDR& type, DSHeader* dataSpace, fq::variable::NodeData* node, void* data, OrNull<ATime128*> time, Bool32* errorStatus,
                 OrNull<uint8_t*> waitFlag) override;
    int32_t Write(const TDR& type, DSHeader* dataSpace, fq::variable::NodeData* node, const void* data, Bool32* errorStatus,
                  uint8_t* unused) override;
    // Adds no text, because the variable's name is enough.
    bool AddErrorStringToErrorCluster(fq::variable::NodeData* node, int32_t code, std::string* source) override { return code; }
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
    // GlobalVariableRTGlobalReserve and GlobalVariableRTGlobalUnreserve do the work.
    MgErr Reserve(const TDR& type, DSHeader* dataSpace, fq::variable::NodeData* node) override { return kNoErr; }
    MgErr Unreserve(const TDR& type, DSHeader* dataSpace, fq::variable::NodeData* node) override { return kNoErr; }
    bool ShouldPreventReadDataModification() override { return true; }
};

// For compiled code (category 1). Returns the refnum of the variable's FIFO. The first node creates
// the FIFO, and the last one deletes it. typeIndex is an index into the data space's type map. Call
// GlobalVariableRTGlobalUnreserve after each call, even after a failed one.
void GlobalVariableRTGlobalReserve(DSHeader* dataSpace, uint32_t typeIndex, fq::variable::NodeData* node, void* datum, uint32_t* fifo,
                                   MgErr* status, Bool32 timestamps);
void GlobalVariableRTGlobalUnreserve(OrNull<fq::variable::NodeData*> node, uint32_t unused);

namespace fq::variable::RT {

// Makes a FIFO without a name for values of the type. Returns kArgErr if they contain texts or
// arrays that don't fit into a slot.
[[nodiscard]] MgErr MakeVariableFifo(const TDR& type, const RTFIFOShape& shape, bool timestamps, uint32_t* fifo);
// Gives the datum of a reading node an array with room for all elements.
[[nodiscard]] MgErr PrepareDatum(const TDR& type, const RTFIFOShape& shape, const NodeData& node, void* datum);

}  // namespace fq::variable::RT
