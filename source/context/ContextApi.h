// Contexts as plain functions, for servers, protocols and the start of the engine. They return error codes and
// never throw.
#pragma once
#include "config/ConfigTypes.h"
#include "context/JQContext.h"
#include "platform/OutsideApi.h"

// Releases the caller's reference and sets *context to null. Returns kNoContextErr, and changes nothing, if that
// is no context.
MgErr CloseJQContextObj(OrNull<JQContext**> contextInOut);
// Finds the context of that name, or makes it, and adds a reference for the caller. The context lies beside the
// parent, or on this machine if parent is null. Returns null on failure, with the reason in *err, which may be
// null.
// execSelector chooses among a target's execution behaviours. This engine's targets have one, and ignore the
// number.
JQContext* OpenJQContextUnder(OrNull<JQContext*> parent, ConstPStr name, JQContextFlags flags, JQContextState state, bool mustBeNew,
                              OrNull<ConfigManager*> config, int32_t execSelector, OrNull<MgErr*> err);
// Makes a private context.
JQContext* OpenJQContextUnderMyComputer(ConstPStr name, OrNull<ConfigManager*> config, OrNull<MgErr*> err, JQContextFlags flags);
// Makes a name that no context has yet, such as "PREFIX Untitled  2". A null prefix means "AppInstance". A long
// prefix is cut.
void NewUntitledJQContextName(PStr out, OrNull<ConstPStr> prefix);

extern uint8_t gDEFAULT_JQCONTEXT_NAME[256];  // name of the main context
inline ConstPStr GetDefaultJQContextName() { return gDEFAULT_JQCONTEXT_NAME; }
inline JQContext* GetMyComputerJQContext() { return gMyComputerJQContext; }

CPP_API MgErr TakeAllJQContextsOffline();  // returns the first error of any context

// -- Applications by reference. Functions return kNoContextErr if the reference has no context.
JQContext* JQContextFromAppRef(uint32_t appRef);
extern "C" {
[[nodiscard]] MgErr TargetAppGetConfigSettings(uint32_t appRef, SettingType type, ConstPStr name, void* value);
[[nodiscard]] MgErr TargetAppSetConfigSettings(uint32_t appRef, SettingType type, ConstPStr name, const void* value,
                                               Bool32 inMemoryOnly);
OUTSIDE_API [[nodiscard]] MgErr TargetURL(uint32_t appRef, LStrHandle* out);
OUTSIDE_API [[nodiscard]] MgErr TargetClassName(uint32_t appRef, LStrHandle* out);  // returns kBadObjRefErr without a context
OUTSIDE_API MgErr IsRunningBuiltAppKQs(uint32_t appRef, OrNull<int32_t*> out);
// These functions give every caller the same answer in this engine.
inline MgErr TargetGetPPSymbol(...) { return kNotSupportedErr; }
inline MgErr TargetModelName(...) { return kNotSupportedErr; }
inline MgErr TargetIfdefinedPPSymbol(...) { return kNoErr; }
inline int32_t TargetProject(...) { return 0; }
inline int32_t TargetItemFromAppRef(...) { return 0; }
inline int32_t IsBuildContext(...) { return 0; }
inline MgErr GetComputingDeviceConfig(...) { return kNoErr; }
}

// -- Units, through the context that owns them. If the context runs no units, ContextRunKQ returns kWrongStateErr
// and the others return kNoExecBehaviorErr.
MgErr ContextRunKQ(Gexon* unit, bool retrySuspended, bool askEditor, bool flushAutoSaves);  // returns kKQBadErr if the editor refuses
MgErr ContextResetKQ(DataSpace* ds, bool wait);
void ContextResetDataSpace(DataSpace* ds, bool wait);
CPP_API MgErr ContextDoResetKQ(Gexon* unit);
void ContextSendKQDoneStarted(Gexon* unit);  // notifies the context's observers
void ContextSendKQDoneComplete(Gexon* unit);
bool IndicatorConstantsEnabledForKQ(const Gexon* unit);
