// Contexts as plain functions, for servers, protocols and the start: errors are codes, nothing here throws.
#pragma once
#include "config/ConfigTypes.h"
#include "context/JQContext.h"
#include "platform/OutsideApi.h"

// Gives the caller's reference back and clears *context. kNoContextErr: that is no context; it stays.
MgErr CloseJQContextObj(OrNull<JQContext**> contextInOut);
// The context of that name beside the parent, or on this machine without one, with a reference for the caller; it is
// made if there is none. Null: *err (which may be null) says why.
// execSelector: which execution behaviour a target makes for a context. This engine's targets have only one, and read no number.
JQContext* OpenJQContextUnder(OrNull<JQContext*> parent, ConstPStr name, JQContextFlags flags, JQContextState state, bool mustBeNew,
                              OrNull<ConfigManager*> config, int32_t execSelector, OrNull<MgErr*> err);
JQContext* OpenJQContextUnderMyComputer(ConstPStr name, OrNull<ConfigManager*> config, OrNull<MgErr*> err, JQContextFlags flags);  // a private one
// "PREFIX Untitled  2": a name that no context has. Null: "AppInstance". A long prefix is cut.
void NewUntitledJQContextName(PStr out, OrNull<ConstPStr> prefix);

extern uint8_t gDEFAULT_JQCONTEXT_NAME[256];  // of the main context
inline ConstPStr GetDefaultJQContextName() { return gDEFAULT_JQCONTEXT_NAME; }
inline JQContext* GetMyComputerJQContext() { return gMyComputerJQContext; }

OUTSIDE_API MgErr TakeAllJQContextsOffline();  // the first error of any

// -- The application behind a reference. kNoContextErr: there is none.
JQContext* JQContextFromAppRef(uint32_t appRef);
extern "C" {
[[nodiscard]] MgErr TargetAppGetConfigSettings(uint32_t appRef, SettingType type, ConstPStr name, void* value);
[[nodiscard]] MgErr TargetAppSetConfigSettings(uint32_t appRef, SettingType type, ConstPStr name, const void* value,
                                               Bool32 inMemoryOnly);
OUTSIDE_API [[nodiscard]] MgErr TargetURL(uint32_t appRef, LStrHandle* out);
OUTSIDE_API [[nodiscard]] MgErr TargetClassName(uint32_t appRef, LStrHandle* out);  // kBadObjRefErr without a context
OUTSIDE_API MgErr IsRunningBuiltAppKQs(uint32_t appRef, OrNull<int32_t*> out);
// What this engine answers to everybody.
inline MgErr TargetGetPPSymbol(...) { return kNotSupportedErr; }
inline MgErr TargetModelName(...) { return kNotSupportedErr; }
inline MgErr TargetIfdefinedPPSymbol(...) { return kNoErr; }
inline int32_t TargetProject(...) { return 0; }
inline int32_t TargetItemFromAppRef(...) { return 0; }
inline int32_t IsBuildContext(...) { return 0; }
inline MgErr GetComputingDeviceConfig(...) { return kNoErr; }
}

// -- Units, through the context that owns them. kNoExecBehaviorErr (a run: kWrongStateErr) when it runs none.
MgErr ContextRunKQ(Gexon* unit, bool retrySuspended, bool askEditor, bool flushAutoSaves);  // kKQBadErr: the editor refuses
MgErr ContextResetKQ(DataSpace* ds, bool wait);
void ContextResetDataSpace(DataSpace* ds, bool wait);
OUTSIDE_API MgErr ContextDoResetKQ(Gexon* unit);
void ContextSendKQDoneStarted(Gexon* unit);  // to the context's observers
void ContextSendKQDoneComplete(Gexon* unit);
bool IndicatorConstantsEnabledForKQ(const Gexon* unit);
