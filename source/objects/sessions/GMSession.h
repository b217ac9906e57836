// The sessions behind refnums of types that outside libraries define: compiled code and libraries open them, register those
// that they opened themselves, ask for them and close them. A session is a number of the library's.
//
// Libraries are called without any lock. While one opens a session its object counts as busy, and others wait.
#pragma once
#include "objects/OMIds.h"
#include "objects/OMRCProps.h"
#include "objects/RefObject.h"
#include "objects/sessions/SessionCleanup.h"
#include "platform/OutsideApi.h"
#include "types/core/variants/JQDataWriter.h"

// Holds a refnum, or null; one that has gone counts as null.
using RefnumVariable = RefObject**;

// Holds null or a refnum, which is used again if it has that name, and gets the session's.
using SessionRefnumPlace = RefObject**;

class DSTM;
class JQDataReader;
class JQDataWriter;
struct DSHeader;
struct GMEventParam;
struct GMRCClassDefinition;

struct GMSesnInfo {
    const char* className;  // null: unknown. Stays as long as the engine runs
    uint32_t index;
    uint32_t lastIndex;
    uint8_t isProxied;
};

extern "C" {

// -- Classes of sessions, with the procedures of the library. One that is registered stays as it is.
OUTSIDE_API MgErr GMRegisterRCGenSessionInfo(OrNull<const char*> kindName, OrNull<const char*> className, OrNull<const char*> library, OrNull<const char*> open,
                                             OrNull<const char*> close, SessionCleanupMode cleanupMode, LibraryRefnumKind kind,
                                             CallingConvention callingConvention, OrNull<const char*> registerEvent, OrNull<const char*> unregisterEvent,
                                             OrNull<const char*> openWithContext);
MgErr GMRegisterRCGenSessionInfoViaClassDef(const GMRCClassDefinition* definition);
MgErr GMRegisterRCGenSessionInfoWithParent(GMRCClassDefinition* definition);  // with all that descend from it, and its ancestors

// -- The session of a refnum; 0, and no error, for a number that is no object or has none. hasId may be null, and becomes 1
// when the session's class is known. kArgErr: no place for the session.
MgErr GMCookieToSesn(OrNull<const RefObject*> refnum, uint32_t* session, OrNull<Bool32*> hasId);
OUTSIDE_API MgErr GMHandleToSesn(const RefObject* const* refnum, uint32_t* session, OrNull<Bool32*> hasId);  // kArgErr: no refnum
OUTSIDE_API MgErr UDCookieToSesn(OrNull<const RefObject* const*> refnum, uint32_t* session);
OUTSIDE_API MgErr UDCookieToName(LStrHandle* name, OrNull<const RefObject* const*> refnum);
// Of one that has several, that of a class: its own, or one that it descends from.
MgErr GMCookieAndClassToSesn(OrNull<const RefObject*> refnum, OrNull<const GMRCClassDefinition*> definition, uint32_t* session,
                             OrNull<Bool32*> hasId);
MgErr GMCookieAndClassToSesnExt(OrNull<const RefObject*> refnum, OrNull<const GMRCClassDefinition*> definition, uint32_t* session,
                                GMSesnInfo* info, OrNull<Bool32*> hasId);
// With the two words of the number that tells variables of one name apart.
// pair has room for two words: the number that tells variables of one name apart.
MgErr GMCookieAndClassToSesnExt2(OrNull<const RefObject*> refnum, OrNull<const GMRCClassDefinition*> definition, uint32_t* session,
                                 OrNull<GMSesnInfo*> info, uint32_t* pair, OrNull<Bool32*> hasId);

// -- Opening. By name: the refnum's name says what is to be opened. Types with strict inheritance need a definition, in which
// the class of the object or one of its ancestors is found: kNoOMClassErr.
MgErr GMOpenSesn(OrNull<const char*> kindName, OrNull<const char*> className, LibraryRefnumKind kind, RefnumVariable refnumInOut, const DSTM* map,
                 int32_t tmi, Bool32 byName);
MgErr GMOpenSesnWithClassDef(const GMRCClassDefinition* definition, LibraryRefnumKind kind, RefnumVariable refnumInOut, const DSTM* map,
                             int32_t tmi, Bool32 byName);

// -- Registration of a session that is open. Mode 0: what the class says.
MgErr GMRegisterSesn(OrNull<const LStrHandle*> name, uint32_t session, RefnumVariable refnumInOut, OrNull<RefObject**> out, const DSTM* map,
                     int32_t tmi, SessionCleanupMode cleanupMode);
// Libraries register what they opened themselves, and with the first one the class. A refnum of another name gets another
// object. unique: whether names differ in the case of letters only; the others leave that to the class.
OUTSIDE_API MgErr UDRegisterSesn(OrNull<LStrHandle> name, uint32_t session, LStrHandle kindName, LStrHandle className, SessionRefnumPlace refnum,
                                 SessionCleanupMode cleanupMode, OrNull<LStrHandle> library, CallingConvention callingConvention, OrNull<LStrHandle> open,
                                 OrNull<LStrHandle> close);
OUTSIDE_API MgErr UDRegisterSesnKind(OrNull<LStrHandle> name, uint32_t session, LStrHandle kindName, LStrHandle className, LibraryRefnumKind kind,
                                     SessionRefnumPlace refnum, SessionCleanupMode cleanupMode, OrNull<LStrHandle> library, CallingConvention callingConvention,
                                     OrNull<LStrHandle> open, OrNull<LStrHandle> close);
OUTSIDE_API MgErr UDRegisterSesnKind2(OrNull<LStrHandle> name, uint32_t session, LStrHandle kindName, LStrHandle className, LibraryRefnumKind kind,
                                      SessionRefnumPlace refnum, SessionCleanupMode cleanupMode, OrNull<LStrHandle> library, CallingConvention callingConvention,
                                      OrNull<LStrHandle> open, OrNull<LStrHandle> close, OrNull<LStrHandle> registerEvent, OrNull<LStrHandle> unregisterEvent);
OUTSIDE_API MgErr UDRegisterSesnKind3(OrNull<LStrHandle> name, uint32_t session, LStrHandle kindName, LStrHandle className, LibraryRefnumKind kind,
                                      SessionRefnumPlace refnum, SessionCleanupMode cleanupMode, OrNull<LStrHandle> library, CallingConvention callingConvention,
                                      OrNull<LStrHandle> open, OrNull<LStrHandle> close, OrNull<LStrHandle> registerEvent, OrNull<LStrHandle> unregisterEvent,
                                      Bool32 unique);  // unique: the case of letters counts
OUTSIDE_API MgErr UDRegisterSesnKind4(OrNull<LStrHandle> name, uint32_t session, LStrHandle kindName, LStrHandle className, LibraryRefnumKind kind,
                                      SessionRefnumPlace refnum, SessionCleanupMode cleanupMode, OrNull<LStrHandle> library, CallingConvention callingConvention,
                                      OrNull<LStrHandle> open, OrNull<LStrHandle> openWithContext, OrNull<LStrHandle> close, OrNull<LStrHandle> registerEvent,
                                      OrNull<LStrHandle> unregisterEvent, Bool32 unique);  // unique: the case of letters counts
OUTSIDE_API MgErr UDRegisterSesnFlatten(OrNull<LStrHandle> name, uint32_t session, LStrHandle kindName, LStrHandle className, LibraryRefnumKind kind,
                                        SessionRefnumPlace refnum, SessionCleanupMode cleanupMode, OrNull<LStrHandle> library,
                                        CallingConvention callingConvention, OrNull<LStrHandle> open, OrNull<LStrHandle> close, OrNull<LStrHandle> flatten,
                                        OrNull<LStrHandle> unflatten);
OUTSIDE_API MgErr UDRegisterSesnFlatten2(OrNull<LStrHandle> name, uint32_t session, LStrHandle kindName, LStrHandle className, LibraryRefnumKind kind,
                                         SessionRefnumPlace refnum, SessionCleanupMode cleanupMode, OrNull<LStrHandle> library,
                                         CallingConvention callingConvention, OrNull<LStrHandle> open, OrNull<LStrHandle> close, OrNull<LStrHandle> flatten2,
                                         OrNull<LStrHandle> unflatten);
OUTSIDE_API MgErr UDRegisterSesnFlattenEvents(OrNull<LStrHandle> name, uint32_t session, LStrHandle kindName, LStrHandle className,
                                              LibraryRefnumKind kind, SessionRefnumPlace refnum, SessionCleanupMode cleanupMode, OrNull<LStrHandle> library,
                                              CallingConvention callingConvention, OrNull<LStrHandle> open, OrNull<LStrHandle> close, OrNull<LStrHandle> flatten2,
                                              OrNull<LStrHandle> unflatten, OrNull<LStrHandle> registerEvent, OrNull<LStrHandle> unregisterEvent);

// -- The end. Named objects stay, for others that know the name.
MgErr GMCloseSesn(OrNull<RefObject*> refnum);             // calls the library
MgErr GMDisposeSesnInternal(RefnumVariable refnumInOut);  // the same, and the program's cleanup forgets it
MgErr GMDisposeSesnPrivate(RefnumVariable refnumInOut);  // without the library
OUTSIDE_API MgErr UDUnregisterSesn(RefnumVariable refnumInOut);
// The object that has the session goes, with or without a name. kFailureErr: no kind of refnums
MgErr UDRemoveSesnKind(uint32_t session, OrNull<LStrHandle> kindName, OrNull<LStrHandle> className, LibraryRefnumKind kind, int32_t unused);
OUTSIDE_API MgErr UDRemoveSesn(uint32_t session, OrNull<LStrHandle> kindName, OrNull<LStrHandle> className, Bool32 unregister);  // unregister isn't read
MgErr GMRegisterCleanupForCleanOnIdleWithKQ(RefObject* refnum);

// -- Events. Adds one to a class, unless it has one of that code. kNoOMClassErr
MgErr GMAddRCGenEventInfo(LibraryRefnumKind kind, OrNull<const char*> kindName, OrNull<const char*> className, int32_t count,
                          const GMEventParam* params, OrNull<const DSTM*> map, int32_t eventCode);

// -- Arrays of such refnums, as arrays of their names and of their sessions. Sources and destinations are data of the types.
MgErr CpyCvtStrArrayToUDRefnumArrayDSTM(const DSTM* map, int32_t typeIndex, const void* source, void* destination);
MgErr CpyCvtUDRefnumArrayToStrArrayDSTM(const DSTM* map, int32_t typeIndex, const void* source, void* destination,
                                        int32_t unused);
MgErr CpyCvtUDRefnumArrayToSessionArrayDSTM(const DSTM* map, int32_t typeIndex, const void* source, void* destination);
MgErr CpyCvtSessionArrayToUDRefnumArrayDSTM(const DSTM* map, int32_t typeIndex, const void* source, void* destination);

}

// Stores session index of the refnum, whose object is made if need be. The caller holds the mutex. kArgErr: no refnum type,
// or no such place: objects with more than one session have to get the places first.
[[nodiscard]] MgErr GMRegisterSesnTDR(OrNull<const LStr*> name, uint32_t sessionOrNone, int32_t index, RefnumVariable refnumInOut, const TDR& refnumType,
                                      SessionCleanupMode cleanupMode, OrNull<const JQContext*> context);
OUTSIDE_API void GMCloseRefObjSesn(RefObject* refnum);  // without the library
RefObject* GMFindObjectOfSession(uint32_t session, const std::string& kindNameOrNone);  // the newest one; null: nobody has it
// Tells the library that nobody waits for events of the session any more.
MgErr GMUnregisterSesnEvents(uint32_t session, const TDROMId& idOrNone, int32_t eventCode, int32_t eventArgument);

// -- The state behind a refnum, which only its library understands, as data. Data that no library wants are kept, and written
// again. The size, which is also written if asked for; datum is for the library and may be null.
// writerMode: what a value is written for, as JQDataWriter::GetMode says. 0x1000: for a panel elsewhere that shows it; 0x2000: for one that doesn't; 0: for anything else.
int32_t GMFlatRefnumDataSizeFlatten(const TDR& refnumType, OrNull<const RefObject*> refnum, bool write, OrNull<DSHeader*> dataSpace,
                                    OrNull<const void*> datum, OrNull<JQDataWriter*> writer, int32_t writerMode);
[[nodiscard]] MgErr GMFlatRefnumDataUnflatten(const TDR& refnumType, OrNull<RefnumVariable> refnumInOut, JQDataReader* reader);  // null: passes over them
// A session of its own for the destination. Without one in the source the destination is closed.
[[nodiscard]] MgErr GMCopyRefnumByValCore(const TDR& refnumType, RefObject* const* source, RefnumVariable destinationInOut);
