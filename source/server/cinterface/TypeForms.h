// Outside code knows a type by the address of its descriptor, which lives at least as long as whatever gave it; older code by a flat
// record (FlatWalk.h). Null stands for no type. Records that it is given stay as they are until the references they belong to are
// closed, or the engine ends.
#pragma once
#include "types/core/descriptors/TDR.h"
#include "types/core/variants/DataVersion.h"

using TypeDesc = const void*;  // the address of a type's descriptor
using TDP = const int16_t*;  // a flat record (FlatWalk.h)

// Null also without memory.
TDR TypeOf(OrNull<TypeDesc> type);
TDR TypeOf(OrNull<TDP> record, uint32_t version = gJQAPIVersion);
inline TypeDesc DescOf(const TDR& type) { return type.GetTDImpPtr().Get(); }

// The connector pane of a reference, which goes with it.
TDP FlatPaneOf(uint32_t kqRef, const TDR& pane);
void ForgetFlatPane(uint32_t kqRef);
void ReleaseTypeForms();  // at the engine's end, also types that outside code still holds

extern "C" {

// A reference that the caller gives back. Null: also when the engine ends.
TypeDesc ConvertTDRToCInterfaceTypeDesc(OrNull<const TDR*> type);
TDR* ConvertCInterfaceTypeDescToTDR(OrNull<TypeDesc> type);
void ReleaseCInterfaceAllocatedTDR(OrNull<TDR*> typeGivenAway);

// Of one terminal.
TypeDesc TypeDescNFromCPTM(OrNull<TypeDesc> pane, int32_t terminal);
TDP TDPNFromCPTM(OrNull<TDP> pane, int32_t terminal);

// Of properties and methods' parameters. The reference isn't looked at.
TypeDesc GetAppPropertyTypeDesc(uint32_t unused, uint32_t property);
TypeDesc GetKQPropertyTypeDesc(uint32_t unused, uint32_t property);
TypeDesc GetAppMethParamTypeDesc(uint32_t unused, uint32_t method, int32_t parameter);
TypeDesc GetKQMethParamTypeDesc(uint32_t unused, uint32_t method, int32_t parameter);
TDP GetAppPropertyTDP(uint32_t unused, uint32_t property);
TDP GetKQPropertyTDP(uint32_t unused, uint32_t property);
TDP GetAppMethParamTDP(uint32_t unused, uint32_t method, int32_t parameter);
TDP GetKQMethParamTDP(uint32_t unused, uint32_t method, int32_t parameter);
// Projects, their items and libraries have no members in this engine.
TypeDesc ProjectPropertyTypeDesc(uint32_t unused, uint32_t unused2);
TypeDesc ProjectMethParamTypeDesc(uint32_t unused, uint32_t unused2, int32_t unused3);

constexpr int32_t kNoScalar = 15;
int32_t GetScalarTypeFromTypeDesc(OrNull<TypeDesc> type);  // of numbers and Booleans, by a numbering of its own
TypeDesc GetClusterTypeDescFromMeasData(OrNull<TypeDesc> type);  // of a waveform's samples
int32_t IsDigitalTable(OrNull<TypeDesc> type);

}
