// Variables on the network whose values pass through a FIFO of the node: compiled code reads or writes the FIFO, and the
// publish-subscribe module moves the values.
#pragma once
#include "platform/OutsideApi.h"
#include "variables/network/Connection.h"
#include "variables/nodes/RunTimeInterface.h"
#include "variables/realtime/FIFOHelpers.h"

class JqVariant;

namespace fq::variable {

// As the unit's file has it.
struct RTSharedStaticConfig {
    LStrHandle address;
    int32_t setting1, setting2;  // these go to the module
    uint32_t unused12;
    uint8_t option;  // the module gets its opposite
    uint8_t unused17[3];
    RT::RTFIFOShape shape;
};
static_assert(sizeof(RTSharedStaticConfig) == 32);

// I/O variables that are served elsewhere have one in their own, at its beginning.
struct RTSharedVolatileData {
    ResolvedAddress address;
};

class RTSharedRunTimeInterface : public IVariableRunTimeCustomGencode {
public:
    hyx::Guid GetID() const override;  // {EAE6F5FE-8E7C-483b-8F9C-5C16D103A4B3}
    uint32_t GetConfigSize() const override { return sizeof(RTSharedStaticConfig); }
    bool HaveSameDatum(VariableConfig config, VariableConfig other) const override
    {
        return static_cast<const RTSharedStaticConfig*>(config)->shape == static_cast<const RTSharedStaticConfig*>(other)->shape;
    }
    bool HasConfigAddress() const override { return true; }
    MgErr InitConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath, VariableConfig config,
                                 void** volatileData) override;
    MgErr DisposeConfigVolatileData(const TDR& type, OrNull<JQContext*> context, const std::string& variablePath, VariableConfig config,
                                    OrNull<VolatileData> volatileData) override;
    MgErr Reserve(const TDR& type, DSHeader* dataSpace, NodeData* node) override { return kNoErr; }  // the routines below do it
    MgErr Unreserve(const TDR& type, DSHeader* dataSpace, NodeData* node) override { return kNoErr; }
    bool ShouldPreventReadDataModification() override { return true; }
};

// The module's number for the values of a waveform. 0, reported: it has none.
uint16_t GetWaveformYArrayFlexType(const TDR& waveform);

}  // namespace fq::variable

// For compiled code (category 45): a FIFO of the node's own, and the module's subscription to the variable. The type is an index
// of the data space's type map. Each reservation is followed by a release, also one that failed.
void SharedVariableRTSharedReserve(DSHeader* dataSpace, uint32_t typeIndex, fq::variable::NodeData* node, void* datum, uint32_t* fifo,
                                   uint32_t* subscriptionWord, MgErr* status, Bool32 timestamps, uint32_t word);
int32_t SharedVariableRTSharedUnreserve(fq::variable::NodeData* node, uint32_t fifoOrNone);
int32_t SharedVariableRTSharedGenErrorString(fq::variable::NodeData* node, LStrHandle* source);  // 1: *source says where an error comes from

// For whoever moves values between variants and FIFOs; found by name. A text is an array of its bytes.
extern "C" {
// The value's bytes, which stay the variant's: elements, or the datum itself with *blockStart null. Null: there are none.
OUTSIDE_API void* SharedVariableRTSharedGetDataPtr(JqVariant* value, uint32_t* byteCount, uint32_t* elementSize,
                                                   void** blockStart);
// The source's bytes as data of the destination's type, which may have to hold them. kVariableTypeErr: they can't be.
OUTSIDE_API int32_t SharedVariableRTSharedConvertAndGetDataPtr(OrNull<JqVariant*> destination, JqVariant* source, void** data, uint32_t* byteCount);
}
