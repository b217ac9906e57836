// The type map of a data space from which a unit is called, and the types in it.
#pragma once
#include "types/core/DSTM.h"
#include <memory>

class TDRCluster;
class TDRFunction;

constexpr int32_t kDSHeaderSize = 516;
const TDR& GetRepeatedBlockDSHeaderTD();                  // the bytes at the start of every data space
TDRCluster MakeParamTableClusterTD(uint32_t parameterCount);  // null without memory

// For a unit with that connector pane: header, table of parameters, parameters. Null: the parameters cannot be put
// together, or there is no memory for the map. Throws when the map cannot hold them.
enum CallMapEntry : uint32_t { kCallTableEntry = 1, kCallParametersEntry };
std::unique_ptr<DSTM> CreateCallDSTM(const TDRFunction& connectorPane);
