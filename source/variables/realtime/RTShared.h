// Variables on the network whose values pass through a FIFO of the node. Compiled code reads or
// writes the FIFO, and the publish-subscribe module transfers the values.
#pragma once
#include "platform/OutsideApi.h"
#include "variables/network/Connection.h"
#include "variables/nodes/RunTimeInterface.h"
#include "variables/realtime/FIFOHelpers.h"

class JqVariant;

namespace fq::variable {

// The configuration in the unit's file.
struct RTSharedStaticConfig {
    LStrHandle address;
    int32_t setting1, setting2;  // both are passed to the module
    uint32_t unused12;
    uint8_t option;  // the module gets the opposite value
    uint8_t unused17[3];
    RT::RTFIFOShape shape;
};
static_assert(sizeof(RTSharedStaticConfig) == 32);

// The volatile data of I/O variables that another machine serves begins with one of these.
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
    // SharedVariableRTSharedReserve and SharedVariableRTSharedUnreserve do the work.
    MgErr Reserve(const TDR& type, DSHeader* dataSpace, NodeData* node) override { return kNoErr; }
    MgErr Unreserve(const TDR& type, DSHeader* dataSpace, NodeData* node) override { return kNoErr; }
    bool ShouldPreventReadDataModification() override { return true; }
};

// Returns the module's number for the type of a waveform's values. Returns 0, and reports it, if
// the module has none.
uint16_t GetWaveformYArrayFlexType(const TDR& waveform);

}  // namespace fq::variable

// For compiled code (category 45). Makes a FIFO for the node, and has the module subscribe to the
// variable. typeIndex is an index into the data space's type map. Call
// SharedVariableRTSharedUnreserve after each call, even after a failed one.
void SharedVariableRTSharedReserve(DSHeader* dataSpace, uint32_t typeIndex, fq::variable::NodeData* node, void* datum, uint32_t* fifo,
                                   uint32_t* subscriptionWord, MgErr* status, Bool32 timestamps, uint32_t word);
int32_t SharedVariableRTSharedUnreserve(fq::variable::NodeData* node, uint32_t fifoOrNone);
// Returns 1 if *source says where an error comes from.
int32_t SharedVariableRTSharedGenErrorString(fq::variable::NodeData* node, LStrHandle* source);

// Outside code that moves values between variants and FIFOs finds these functions by name. A text
// is an array of its bytes.
extern "C" {
// Returns the value's bytes, which still belong to the variant: the elements of an array or, with
// *blockStart null, the datum itself. Returns null if there are none.
OUTSIDE_API void* SharedVariableRTSharedGetDataPtr(JqVariant* value, uint32_t* byteCount, uint32_t* elementSize,
                                                   void** blockStart);
// Converts the source's bytes to the destination's type. The destination may have to store the
// result. Returns kVariableTypeErr if the conversion isn't possible.
OUTSIDE_API int32_t SharedVariableRTSharedConvertAndGetDataPtr(OrNull<JqVariant*> destination, JqVariant* source, void** data, uint32_t* byteCount);
}
