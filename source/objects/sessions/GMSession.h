// The sessions behind refnums of types that outside libraries define: compiled code and libraries open them, register those
// that they opened themselves, ask for them and close them. A session is a number of the library's.
//
// Libraries are called without any lock. While one opens a session its object counts as busy, and others wait.
#pragma once
#include "objects/RefObject.h"

class DSTM;
struct GMRCClassDefinition;

struct GMSesnInfo {
    const char* className;  // null: unknown. Stays as long as the engine runs
    uint32_t index;
    uint32_t lastIndex;
    uint8_t isProxied;
};

extern "C" {

// -- Classes of sessions, with the procedures of the library. One that is registered stays as it is.
MgErr GMRegisterRCGenSessionInfo(const char* kindName, const char* className, const char* library, const char* open, const char* close,
                                 int32_t cleanupMode, int16_t kind, int32_t callingConvention, const char* registerEvent,
                                 const char* unregisterEvent, const char* openWithContext);
MgErr GMRegisterRCGenSessionInfoViaClassDef(const GMRCClassDefinition* definition);
MgErr GMRegisterRCGenSessionInfoWithParent(GMRCClassDefinition* definition);  // with all that descend from it, and its ancestors

// -- The session of a refnum; 0, and no error, for a number that is no object or has none. hasId may be null, and becomes 1
// when the session's class is known. kArgErr: no place for the session.
MgErr GMCookieToSesn(const RefObject* refnum, uint32_t* session, int32_t* hasId);
MgErr GMHandleToSesn(const RefObject* const* refnum, uint32_t* session, int32_t* hasId);  // kArgErr: no refnum
MgErr UDCookieToSesn(const RefObject* const* refnum, uint32_t* session);
MgErr UDCookieToName(LStrHandle* name, const RefObject* const* refnum);
// Of one that has several, that of a class: its own, or one that it descends from.
MgErr GMCookieAndClassToSesn(const RefObject* refnum, const GMRCClassDefinition* definition, uint32_t* session, int32_t* hasId);
MgErr GMCookieAndClassToSesnExt(const RefObject* refnum, const GMRCClassDefinition* definition, uint32_t* session, GMSesnInfo* info, int32_t* hasId);

// -- Opening. By name: the refnum's name says what is to be opened. Types with strict inheritance can't be opened yet:
// kNotSupportedErr.
MgErr GMOpenSesn(const char* kindName, const char* className, int16_t kind, RefObject** refnum, const DSTM* map, int32_t index, int32_t byName);
MgErr GMOpenSesnWithClassDef(const GMRCClassDefinition* definition, int16_t kind, RefObject** refnum, const DSTM* map, int32_t index, int32_t byName);

// -- Registration of a session that is open. Mode 0: what the class says.
MgErr GMRegisterSesn(const LStrHandle* name, uint32_t session, RefObject** refnum, RefObject** out, const DSTM* map, int32_t index, int32_t cleanupMode);
MgErr UDRegisterSesn(LStrHandle name, uint32_t session, LStrHandle kindName, LStrHandle className, RefObject** refnum, int32_t cleanupMode,
                     LStrHandle library, int32_t callingConvention, LStrHandle open, LStrHandle close);
MgErr UDRegisterSesnKind(LStrHandle name, uint32_t session, LStrHandle kindName, LStrHandle className, int16_t kind, RefObject** refnum,
                         int32_t cleanupMode, LStrHandle library, int32_t callingConvention, LStrHandle open, LStrHandle close);

// -- The end. Named objects stay, for others that know the name.
MgErr GMCloseSesn(RefObject* refnum);             // calls the library
MgErr GMDisposeSesnInternal(RefObject** refnum);  // the same, and the program's cleanup forgets it
MgErr GMDisposeSesnPrivate(RefObject** refnum);   // without the library
MgErr UDUnregisterSesn(RefObject** refnum);
MgErr GMRegisterCleanupForCleanOnIdleWithKQ(RefObject* refnum);

}

// Stores a session of the refnum, whose object is made if need be. The caller holds the mutex.
[[nodiscard]] MgErr GMRegisterSesnTDR(const LStr* name, uint32_t session, RefObject** refnum, const TDR& type, int32_t cleanupMode,
                                      const JQContext* context);
