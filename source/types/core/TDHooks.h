// What the descriptor layer needs from higher layers. Start-up sets each hook once, before any descriptor is made;
// they are read without a lock.
#pragma once
#include "types/core/descriptors/TDR.h"

class IJQObjectManagerForTDCore;
class IMDTManagerForTDCore;
class IObjectManagerForTDCore;
class IReferenceManagerForTDCore;
class JQDataReader;
class JQDataWriter;

// Declares a hook gName, which is null until SetName is called.
#define TD_HOOK(Name, ...)                              \
    inline constinit std::type_identity_t<__VA_ARGS__> g##Name = {}; \
    inline void Set##Name(std::type_identity_t<__VA_ARGS__> value) { g##Name = value; }

// The largest alignment of data on the platform that the engine runs on.
TD_HOOK(DSAlignment, int32_t)
// Called with true before unused descriptors are collected, and with false afterwards.
TD_HOOK(GarbageCollectingListener, void (*)(bool))  // may be null
// Stores the refnum of the reference object with this name and type. Creates the object if there is none.
TD_HOOK(FindRefObjTDRProc, MgErr (*)(const LStr* name, void* refnum, const TDR& type))
// Returns the context for a cookie, which is how flat types of class instances refer to it. Returns null if there is
// none.
TD_HOOK(ContextFromCookieProc, const JQContext* (*)(uint32_t cookie))  // may be null
TD_HOOK(CookieFromContextProc, uint32_t (*)(const JQContext* context))  // may be null
// Replaces the event code in *value with its value in the enum of event types.
TD_HOOK(EventToEventTypeEnumProc, void (*)(uint32_t event, uint32_t* value))  // may be null
// Read and write a descriptor in the form used by streams up to kLastOldTDVersion. Writing returns the number of
// bytes written.
TD_HOOK(ReadOldTDProc, TDR (*)(JQDataReader* reader))
TD_HOOK(WriteOldTDProc, uint32_t (*)(JQDataWriter* writer, const TDR& type))
// Reads one datum of the oldest variant format.
TD_HOOK(OleVariantUnFlattenDataProc, MgErr (*)(JQDataReader* reader, void* datum))
// Counts the handles that a datum holds, and the bytes of the datum with all its handles. Either output may be null.
TD_HOOK(CompleteDataSizeProc, void (*)(const void* datum, int32_t size, const TDR& type, int32_t* handles, int32_t* bytes))  // may be null
// Compares two data of one type. Returns a negative number, 0 or a positive number.
TD_HOOK(CompareDataTDRProc, int32_t (*)(const TDR& type, const void* a, const void* b, int32_t crossContext, int32_t flat))  // may be null
// Whether a variant may be wired to a terminal of any other type.
TD_HOOK(CoerceFromJqVariant, Bool32)
// The managers that refnum types need; see types/kinds/refnums/RefnumServices.h.
TD_HOOK(ReferenceManagerForTDCore, IReferenceManagerForTDCore*)
TD_HOOK(ObjectManagerForTDCore, IObjectManagerForTDCore*)
TD_HOOK(JQObjectManagerForTDCore, IJQObjectManagerForTDCore*)
// Writes the content of a queue or notifier as text, for a probe.
TD_HOOK(CopyDSMechToStringForProbeFunc, MgErr (*)(const TDR& type, const JQContext* context, const void* refnum, void* string))  // may be null
// Returns an error if the type needs a class that is not loaded.
TD_HOOK(TDRContainsUnresolvedForDiagUDClassProc, MgErr (*)(const TDR& type))  // may be null
// Default values and conversions of measurement data; see types/kinds/measurement/MeasureDataServices.h.
TD_HOOK(MDTManagerForTDCore, IMDTManagerForTDCore*)
#undef TD_HOOK

// The context of the data that the calling thread is converting for a probe.
inline thread_local constinit const JQContext* gCopyDataConvertSourceContextForProbe = nullptr;
