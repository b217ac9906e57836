// What the descriptor layer needs of higher ones. Start-up sets each of these once, before any descriptor
// is made; they are read without a lock.
#pragma once
#include "types/core/descriptors/TDR.h"

class IJQObjectManagerForTDCore;
class IMDTManagerForTDCore;
class IObjectManagerForTDCore;
class IReferenceManagerForTDCore;
class JQDataReader;
class JQDataWriter;

// A hook gName that is null until SetName has been called.
#define TD_HOOK(Name, ...)                              \
    inline constinit std::type_identity_t<__VA_ARGS__> g##Name = {}; \
    inline void Set##Name(std::type_identity_t<__VA_ARGS__> value) { g##Name = value; }

// The largest alignment of data on the target we run on.
TD_HOOK(DSAlignment, int32_t)
// Told true before a collection of unused descriptors, false after it.
TD_HOOK(GarbageCollectingListener, void (*)(bool))  // or null
// Stores the refnum of the reference object with that name and type, which is made if there is none.
TD_HOOK(FindRefObjTDRProc, MgErr (*)(const LStr* name, void* refnum, const TDR& type))
// The context with that cookie, as flat types of class instances have it; null: none.
TD_HOOK(ContextFromCookieProc, const JQContext* (*)(uint32_t cookie))  // or null
TD_HOOK(CookieFromContextProc, uint32_t (*)(const JQContext* context))  // or null
// Exchanges an event's code in *value for its place in the enum of event types.
TD_HOOK(EventToEventTypeEnumProc, void (*)(uint32_t event, uint32_t* value))  // or null
// A descriptor in the form of streams up to kLastOldTDVersion. Writing gives the bytes written.
TD_HOOK(ReadOldTDProc, TDR (*)(JQDataReader* reader))
TD_HOOK(WriteOldTDProc, uint32_t (*)(JQDataWriter* writer, const TDR& type))
// Reads one datum of the oldest variant format.
TD_HOOK(OleVariantUnFlattenDataProc, MgErr (*)(JQDataReader* reader, void* datum))
// Counts the handles of a datum, and its bytes with theirs. An output may be null.
TD_HOOK(CompleteDataSizeProc, void (*)(const void* datum, int32_t size, const TDR& type, int32_t* handles, int32_t* bytes))  // or null
// Orders two data of one type: negative, 0 or positive.
TD_HOOK(CompareDataTDRProc, int32_t (*)(const TDR& type, const void* a, const void* b, int32_t crossContext, int32_t flat))  // or null
// Whether a variant may be wired to a terminal of any other type.
TD_HOOK(CoerceFromJqVariant, Bool32)
// What refnum types need of the managers behind the refnums; see types/kinds/refnums/RefnumServices.h.
TD_HOOK(ReferenceManagerForTDCore, IReferenceManagerForTDCore*)
TD_HOOK(ObjectManagerForTDCore, IObjectManagerForTDCore*)
TD_HOOK(JQObjectManagerForTDCore, IJQObjectManagerForTDCore*)
// The text of what is in a queue or notifier, for a probe.
TD_HOOK(CopyDSMechToStringForProbeFunc, MgErr (*)(const TDR& type, const JQContext* context, const void* refnum, void* string))  // or null
// An error while a type needs a class that is not loaded.
TD_HOOK(TDRContainsUnresolvedForDiagUDClassProc, MgErr (*)(const TDR& type))  // or null
// Default values and conversions of measurement data; see types/kinds/measurement/MeasureDataServices.h.
TD_HOOK(MDTManagerForTDCore, IMDTManagerForTDCore*)
#undef TD_HOOK

// The context of the data that the calling thread converts for a probe.
inline thread_local constinit const JQContext* gCopyDataConvertSourceContextForProbe = nullptr;
