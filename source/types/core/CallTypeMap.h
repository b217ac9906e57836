// The type map of the data space used to call a unit, and the types in it.
#pragma once
#include "types/core/DSTM.h"
#include <memory>

class TDRCluster;
class TDRFunction;

constexpr int32_t kDSHeaderSize = 516;
const TDR& GetRepeatedBlockDSHeaderTD();                  // the bytes at the start of each data space
TDRCluster MakeParamTableClusterTD(uint32_t parameterCount);  // null if memory is short

// CreateCallDSTM makes the type map for calling a unit with this connector pane. Its entries are the header, the
// table of parameters and the parameters. It returns null if the parameters can't form a cluster or there is no
// memory for the map, and throws if the map can't hold the entries.
enum CallMapEntry : uint32_t { kCallTableEntry = 1, kCallParametersEntry };
std::unique_ptr<DSTM> CreateCallDSTM(const TDRFunction& connectorPane);
