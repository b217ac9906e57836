// The two forms in which outside code knows a type: the address of its descriptor, or in older code
// a flat record (FlatWalk.h). A descriptor lives at least as long as the object that returned it.
// Null means no type. Flat records that outside code receives are valid until their reference is
// closed, or the engine ends.
#pragma once
#include "types/core/descriptors/TDR.h"
#include "types/core/variants/DataVersion.h"

using TypeDesc = const void*;  // the address of a type's descriptor
using TDP = const int16_t*;  // a flat record (FlatWalk.h)

// These also return null if there is no memory.
TDR TypeOf(OrNull<TypeDesc> type);
TDR TypeOf(OrNull<TDP> record, uint32_t version = gJQAPIVersion);
inline TypeDesc DescOf(const TDR& type) { return type.GetTDImpPtr().Get(); }

// Returns the connector pane of a reference. It is freed with the reference.
TDP FlatPaneOf(uint32_t kqRef, const TDR& pane);
void ForgetFlatPane(uint32_t kqRef);
void ReleaseTypeForms();  // call at the end of the engine; also releases types that outside code still has

extern "C" {

// Returns an object that the caller must release. Returns null if the engine is ending, too.
TypeDesc ConvertTDRToCInterfaceTypeDesc(OrNull<const TDR*> type);
TDR* ConvertCInterfaceTypeDescToTDR(OrNull<TypeDesc> type);
void ReleaseCInterfaceAllocatedTDR(OrNull<TDR*> typeGivenAway);

// These return the type of one terminal.
TypeDesc TypeDescNFromCPTM(OrNull<TypeDesc> pane, int32_t terminal);
TDP TDPNFromCPTM(OrNull<TDP> pane, int32_t terminal);

// These return the types of properties and of methods' parameters. The first argument, a reference,
// isn't used.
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
int32_t GetScalarTypeFromTypeDesc(OrNull<TypeDesc> type);  // numbers and Booleans have codes of their own here; kNoScalar for other types
TypeDesc GetClusterTypeDescFromMeasData(OrNull<TypeDesc> type);  // the type of a waveform's samples
int32_t IsDigitalTable(OrNull<TypeDesc> type);

}
